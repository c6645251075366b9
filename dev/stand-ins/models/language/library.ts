import { readdirSync, readFileSync } from 'node:fs'
import { topicOf } from './idea.ts'

// The scripts that the model knows, each with its storyboard beside it. In `scripts/`:
//
//   # title of the video
//   words by which an idea finds it: of its own subject, never of what many subjects share
//   > first sentence | what the picture says meanwhile      (one of them is told, ">3" with the third thought)
//   = kind heading                                           (a thought that can be told without the others)
//   a sentence | what the picture says meanwhile
//   < last sentence | what the picture says meanwhile        (one of them is told)

const KINDS = {
  步骤: 'process',
  要点: 'features',
  对比: 'comparison',
  数字: 'price',
  时间: 'timeline',
  观点: 'statement',
} as const
export type SceneType = (typeof KINDS)[keyof typeof KINDS] | 'closing' | 'network'

export interface Line {
  says: string
  shows: string
}

/** Sentences that belong together, and the picture that they share. */
export interface Thought {
  type: SceneType
  heading: string
  lines: Line[]
}

export interface Opening extends Thought {
  leadsTo: number // the thought that answers it
}

export interface Script {
  title: string
  words: string[]
  openings: Opening[]
  thoughts: Thought[]
  endings: Thought[]
}

function line(text: string): Line {
  const [says = '', shows = ''] = text.split(' | ')
  return { says: says.trim(), shows: shows.trim() }
}

function read(text: string): Script {
  const [title = '', about = '', ...rest] = text.trim().split('\n')
  const script: Script = {
    title,
    words: about.split(' ').filter(Boolean),
    openings: [],
    thoughts: [],
    endings: [],
  }
  for (const row of rest) {
    const [, sign, kind = '', heading = ''] = /^([>=<]\d?) (\S+) ?(.*)$/.exec(row) ?? []
    if (sign?.[0] === '>')
      script.openings.push({
        type: 'statement',
        heading: title,
        lines: [line(row.slice(sign.length))],
        leadsTo: Number(sign[1] ?? 1) - 1,
      })
    else if (sign === '<') script.endings.push({ type: 'closing', heading: title, lines: [line(row.slice(2))] })
    else if (sign === '=') script.thoughts.push({ type: KINDS[kind as keyof typeof KINDS], heading, lines: [] })
    else script.thoughts.at(-1)!.lines.push(line(row))
  }
  return script
}

const folder = new URL('scripts/', import.meta.url)

const shelf = (file: string): Script[] =>
  readFileSync(new URL(file, folder), 'utf8')
    .split(/^# /m)
    .filter(text => text.trim())
    .map(read)

/** Scripts on subjects of everyday life, those of one field together. */
export const fields: Script[][] = readdirSync(folder)
  .filter(file => file !== 'anything.txt')
  .map(shelf)

/** What is said of a subject that nobody has prepared: it stands where they say {主题}. */
export const anything = shelf('anything.txt')

export const TOPIC = '{主题}'

const ABOUT = 0.3 // of a subject's letters: 血压高能不能喝咖啡 isn't about coffee

/** How much of an idea a script is about, by the letters that its words cover. */
function relevance(idea: string, { title, words }: Script): number {
  if (idea.includes(title)) return idea.length
  const covered = new Set<number>()
  for (const word of words)
    for (let at = idea.indexOf(word); at >= 0; at = idea.indexOf(word, at + 1))
      for (let i = 0; i < word.length; i++) covered.add(at + i)
  return covered.size
}

/** The scripts on an idea, the best first, and after them others of its field; none when it is about something else. */
export function scriptsOn(idea: string): { about: Script[]; near: Script[] } | undefined {
  const rated = fields.flatMap(field => field.map(script => ({ script, field, covers: relevance(idea, script) })))
  const [best, ...others] = rated.sort((a, b) => b.covers - a.covers)
  if (!best || best.covers < Math.max(2, ABOUT * topicOf(idea).length)) return undefined
  const about = [best, ...others.filter(({ covers }) => covers > 0.6 * best.covers)].map(({ script }) => script)
  const near = [...best.field, ...rated.map(({ script }) => script)].filter(script => !about.includes(script))
  return { about, near: [...new Set(near)] }
}
