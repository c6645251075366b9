import { meets } from '../faults.ts'
import type { QuestionKind } from './chat.ts'
import { scriptsOn } from './library.ts'

// What a work says where it is published: a title by its subject, and the work's own sentences below.

interface Asked {
  brief: string
  captions: { text: string }[]
  duration: number
  videoAnalysis?: { description: string; tags: string[] }
}

const plain = (text: string) => text.replace(/[^\p{Script=Han}A-Za-z0-9 ]/gu, '')

/** Whole sentences from the start, at most so long. */
function beginning(text: string, longest: number): string {
  let kept = ''
  for (const sentence of text.match(/[^。！？!?\n]+[。！？!?]?/g) ?? []) {
    if (kept.length + sentence.length > longest) break
    kept += sentence.trim()
  }
  return kept || text.slice(0, longest)
}

export const publishCopyQuestion: QuestionKind = {
  recognises: ({ asked }) => asked.contentOnly === true && asked.sharedCopySchemaVersion === 1,
  answer({ asked }) {
    const { brief, captions, duration, videoAnalysis } = asked as unknown as Asked
    const said =
      brief || captions.map(({ text }) => text).join('') || videoAnalysis?.description || '分享生活中的一个片段。'
    const script = scriptsOn(said)?.about[0]
    const heading = plain(script?.title ?? beginning(said, 16))
    const topics = script?.words ?? videoAnalysis?.tags ?? []
    return {
      title: meets('longTitle') ? `${heading}看完这一条你就全都明白了记得收藏起来慢慢看` : heading.slice(0, 20),
      shortTitle: heading.slice(0, 10),
      description: beginning(said, 160),
      tags: [...new Set([...topics.map(plain), '知识分享'])].filter(Boolean).slice(0, 4),
      coverTime: Math.min(0.7, duration / 2), // the title is there, whole
      chapters: [],
    }
  },
}
