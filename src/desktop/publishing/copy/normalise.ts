import { type SharedCopy, sharedCopyFields } from '../../../shared/publishing/copy.ts'
import type { PlatformSettings } from '../../../shared/publishing/draft.ts'
import { isRecord } from '../../../shared/publishing/platform-settings.ts'
import {
  type PlatformId,
  type PlatformLimits,
  platformIds,
  platformMetadata,
} from '../../../shared/publishing/platforms.ts'
import { channelsTitleText, mainTitleIssues, shortTitleIssues } from '../../../shared/publishing/titles.ts'
import type { CopySuggestion, PublicationContext } from '../records/generation-request.ts'

// Makes a draft's words out of whatever the model answered. The answer is paid for: what breaks a rule is marked for the
// user to mend, or, in the older forms, made to fit. Nothing is thrown away and nobody is asked again.

type Answer = Record<string, unknown>
const rowsFor = <Row>(row: (platform: PlatformId) => Row) =>
  Object.fromEntries(platformIds.map(id => [id, row(id)])) as Record<PlatformId, Row>

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const isMoment = (value: unknown, { duration }: PublicationContext): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 && (!(duration > 0) || value < duration)

export function normalizePublishCopy(input: unknown, context: PublicationContext): CopySuggestion {
  const answer = isRecord(input) ? input : {}
  if (context.sharedCopySchemaVersion === 1) return sharedSuggestion(answer, context)
  const hasShortTitle = context.shortTitleSchemaVersion === 1 || 'shortTitle' in answer
  return platformSuggestion(answer, context, hasShortTitle)
}

function sharedSuggestion(answer: Answer, context: PublicationContext): CopySuggestion {
  const copy = {
    title: trimmed(answer.title),
    shortTitle: trimmed(answer.shortTitle),
    description: trimmed(answer.description),
    tags: (Array.isArray(answer.tags) ? answer.tags : []).map(tag => String(tag).trim()),
  } satisfies SharedCopy
  const errors = sharedCopyFields(copy)
  return {
    ...copy,
    copySchemaVersion: 1,
    fieldOrigins: { title: 'ai', shortTitle: 'ai' },
    coverTime: isMoment(answer.coverTime, context) ? answer.coverTime : 0,
    chapters: [],
    settings: { platforms: rowsFor(() => ({})) },
    ...(Object.keys(errors).length && { copyFieldErrors: errors }),
    ...(errors.title && { titleWarning: errors.title }),
    ...(errors.shortTitle && { shortTitleWarning: errors.shortTitle }),
  }
}

/** Whole characters from the start that fit into so many units. */
export function clip(value: string, maximum: number): string {
  let text = ''
  for (const character of value) {
    if (text.length + character.length > maximum) break
    text += character
  }
  return text.trim()
}

const clean = (value: unknown) => trimmed(value).replace(/\s+/g, ' ')

function topics(value: unknown, { tags, tagLength }: PlatformLimits): string[] {
  const pieces = (Array.isArray(value) ? value : [])
    .filter(entry => typeof entry === 'string')
    .flatMap(entry => entry.split(/[#\s,，;；]+/))
    .map(piece => clip(piece.replace(/[^\p{L}\p{N}_]/gu, ''), tagLength))
  return [...new Set(pieces.filter(Boolean))].slice(0, tags)
}

const common = { description: 500, tags: 4, tagLength: 20, combined: 500 }

function platformSuggestion(answer: Answer, context: PublicationContext, hasShortTitle: boolean): CopySuggestion {
  const rows = answerRows(answer)
  const first = platformIds.map(id => rows[id]).find(row => clean(row?.title)) ?? {}
  const evidence = evidenceOf(context)
  const baseTitle = clean(answer.title) || clean(first.title) || clip(evidence, 16) || '视频作品分享'
  const baseDescription =
    clean(answer.description) || clean(first.description) || evidence || '分享这段视频中的画面与记录。'

  const titleOf = (row: Answer, limit: number): string => {
    if (hasShortTitle) return typeof row.title === 'string' ? clean(row.title) : baseTitle
    return clip(channelsTitleText(clean(row.title) || baseTitle) || '视频作品分享', limit)
  }
  const fitted = (row: Answer, limits: PlatformLimits) => {
    const title = titleOf(row, limits.title)
    const tags = topics(row.tags ?? answer.tags, limits)
    const around = [title, tags.map(tag => `#${tag}`).join(' ')].filter(Boolean).join('\n').length + 2
    const room = limits.combined === null ? limits.description : Math.max(0, limits.combined - around)
    const description = clip(clean(row.description) || baseDescription, Math.min(limits.description, room))
    return { title, description, tags }
  }

  const copy = fitted(answer, { ...common, title: hasShortTitle ? 80 : 16 })
  const platforms = rowsFor((id): PlatformSettings => {
    const { limits, words } = platformMetadata[id]
    const row = fitted(rows[id] ?? {}, limits)
    return row.tags.length < words.leastTopics ? { ...row, tags: ['视频记录'] } : row
  })
  const coverTime = isMoment(answer.coverTime, context) ? answer.coverTime : middleOfFirstShot(context)
  const suggestion = { ...copy, coverTime, chapters: [], settings: { platforms } }
  if (!hasShortTitle) return suggestion
  const shortTitle = trimmed(answer.shortTitle)
  const [titleWarning, shortTitleWarning] = [mainTitleIssues(copy.title), shortTitleIssues(shortTitle)].map(issues =>
    issues.join('；'),
  )
  return {
    ...suggestion,
    shortTitle,
    fieldOrigins: { title: 'ai', shortTitle: 'ai' },
    ...(titleWarning && { titleWarning }),
    ...(shortTitleWarning && { shortTitleWarning }),
  }
}

/** What the answer says for single platforms. */
function answerRows({ settings, platforms }: Answer): Partial<Record<PlatformId, Answer>> {
  const rows = (isRecord(settings) ? settings.platforms : undefined) ?? platforms
  return isRecord(rows) ? Object.fromEntries(Object.entries(rows).filter(([, row]) => isRecord(row))) : {}
}

const evidenceOf = ({ videoAnalysis, shots, captions, assets }: PublicationContext): string =>
  [
    videoAnalysis?.description,
    ...shots.map(({ text }) => text),
    ...captions.map(({ text }) => text),
    ...assets.map(({ description, analysis }) => description || analysis),
  ]
    .map(clean)
    .filter(Boolean)
    .join(' ')

export function middleOfFirstShot({ shots, duration }: PublicationContext): number {
  const middle = (shots.find(shot => (shot.duration ?? 0) > 0)?.duration ?? 0) / 2
  return duration > 0 ? Math.max(0, Math.min(middle, duration - 0.05)) : middle
}
