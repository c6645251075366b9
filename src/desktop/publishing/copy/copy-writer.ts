import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { CoverAspect, CoverIds, DraftContent, GeneratedDraft } from '../../../shared/publishing/draft.ts'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import { resolvePlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import { isRecord, publicationPreferences } from '../../../shared/publishing/platform-settings.ts'
import { type PlatformId, platformIds } from '../../../shared/publishing/platforms.ts'
import { mainTitleIssues } from '../../../shared/publishing/titles.ts'
import type { ChatMessage } from '../../models/language-model.ts'
import { checkedDraft, isRequestId } from '../records/draft.ts'
import type {
  CopySuggestion,
  FileStamp,
  GenerationRequest,
  PublicationContext,
  StartingContent,
  VideoAnalysis,
} from '../records/generation-request.ts'
import type { Publishing } from '../records/publishing.ts'
import { isSource } from '../records/save-draft.ts'
import type { Work } from '../records/works.ts'
import { generatePublishDraft, UnusableAnswer } from './ask.ts'
import { mergeCopy, mergeGeneratedPlatforms } from './merge.ts'
import { type GenerationSource, generationSource, matchesGenerationSource } from './source.ts'

type Mode = GenerationRequest['mode']

/** A question with the key under which it is paid: asked again, it brings the same answer. */
export interface PaidQuestion {
  key: string
  projectId: string
  mode: Mode
}

export interface CopyServices {
  /** Where a new request is to be worked on. */
  mode(): Mode
  chat(question: PaidQuestion & { messages: ChatMessage[] }): Promise<unknown>
  watch(question: PaidQuestion & { file: FileStamp }): Promise<Partial<VideoAnalysis>>
  captureCover(workId: string, seconds: number, aspect: CoverAspect): Promise<string>
  bilibiliLists(): Pick<PublicationContext, 'bilibiliPartitions' | 'bilibiliCreationStatements'>
}

interface Flight {
  run: Promise<GeneratedDraft>
  requestId: string
  fingerprint: string
}

/**
 * Has the words of works written, one request for a work at a time. All that was paid for is on disk before the next
 * step, so that whatever stops a request, it goes on from there.
 */
export class CopyWriter {
  readonly #publishing: Publishing
  readonly #services: CopyServices
  readonly #flights = new Map<string, Flight>()

  constructor(publishing: Publishing, services: CopyServices) {
    this.#publishing = publishing
    this.#services = services
  }

  /** Its file must keep its name meanwhile. */
  isWriting(workId: string): boolean {
    return this.#flights.has(`${this.#publishing.owner()}\0${workId}`)
  }

  async generateDraft(workId: string, requestId?: string | null, options: unknown = {}): Promise<GeneratedDraft> {
    const { overwriteManual = false, ...others } = isRecord(options) ? options : { none: true }
    if (typeof overwriteManual !== 'boolean' || Object.keys(others).length) throw new Error('发布信息生成选项无效')
    const source = generationSource(this.#publishing, workId)
    if (requestId != null) this.#assertUsable(requestId)
    const key = `${source.owner}\0${workId}`
    const flight = this.#flights.get(key)
    if (flight) {
      if (flight.fingerprint !== source.fingerprint || (requestId != null && requestId !== flight.requestId))
        throw new Error('该作品正在生成发布信息，请等待完成')
      return flight.run
    }
    const known = this.#find(source, requestId)
    if (known?.status === 'complete' && known.result) return this.#known(known, known.result)
    const request = known ?? this.#create(source, requestId ?? randomUUID(), overwriteManual)
    this.#note(request, { status: 'running' })
    const run = this.#complete(request, source).finally(() => this.#flights.delete(key))
    this.#flights.set(key, { run, requestId: request.requestId, fingerprint: source.fingerprint })
    return run
  }

  #assertUsable(requestId: string): void {
    if (!isRequestId(requestId)) throw new Error('发布信息生成请求无效')
    const isOpenElsewhere = (one: GenerationRequest) =>
      one.requestId === requestId && (one.status === 'migrated_history' || one.migration?.remoteResultUnknown === true)
    if (this.#publishing.state.generationRequests.some(isOpenElsewhere))
      throw new Error('这条历史发布信息的云端结果尚未确认，请重新生成发布信息')
  }

  /** The request that an earlier call left: one to go on with, or one whose words nobody has taken yet. */
  #find(source: GenerationSource, requestId?: string | null): GenerationRequest | undefined {
    const requests = this.#publishing.own('generationRequests')
    const matches = (request: GenerationRequest) => matchesGenerationSource(this.#publishing, request, source)
    if (requestId == null)
      return requests.findLast(
        ({ status, result, acknowledged, ...request }) =>
          request.workId === source.work.id &&
          (status === 'running' || status === 'retryable' || (status === 'complete' && !!result && !acknowledged)) &&
          matches({ status, ...request }),
      )
    const named = requests.find(request => request.requestId === requestId)
    if (named && !matches(named)) throw new Error('作品内容已变化，请重新生成发布信息')
    return named
  }

  #create(source: GenerationSource, requestId: string, overwriteManual: boolean): GenerationRequest {
    const { work, owner, fingerprint, context } = source
    const { title = '', shortTitle = '', description = '', tags = [], settings } = this.#publishing.draft(work.id) ?? {}
    const now = Date.now()
    const content: StartingContent = { title, shortTitle, description, tags, platforms: settings?.platforms ?? {} }
    // The last answer was of no use, but what was seen in the video is paid for.
    const failed = this.#publishing
      .own('generationRequests')
      .findLast(one => one.status === 'failed' && matchesGenerationSource(this.#publishing, one, source))
    const request: GenerationRequest = structuredClone({
      requestId,
      owner,
      workId: work.id,
      fingerprint,
      mode: this.#services.mode(),
      status: 'running' as const,
      overwriteManual,
      startingTitles: { title, shortTitle },
      startingContent: content,
      context: {
        ...context,
        duration: context.duration || (work.config.media?.duration ?? 0),
        ...this.#services.bilibiliLists(),
        publishPreferences: publicationPreferences(settings),
        contentOnly: true as const,
        shortTitleSchemaVersion: 1 as const,
        sharedCopySchemaVersion: 1 as const,
      },
      createdAt: now,
      updatedAt: now,
      ...(failed?.visualAnalysis && { visualAnalysis: failed.visualAnalysis }),
    })
    this.#publishing.change([], state => {
      state.generationRequests = [...state.generationRequests, request]
    })
    return request
  }

  #note(request: GenerationRequest, values: Partial<GenerationRequest>): void {
    this.#publishing.change([request], () => Object.assign(request, values, { updatedAt: Date.now() }))
  }

  async #complete(request: GenerationRequest, source: GenerationSource): Promise<GeneratedDraft> {
    const assertCurrent = () => this.#assertCurrent(source)
    try {
      const copy = await this.#copy(request, source.work, assertCurrent)
      const coverTime = withinVideo(copy.coverTime, source.work)
      const coverIds = { portrait: '', landscape: '' }
      for (const aspect of ['portrait', 'landscape'] as const) {
        coverIds[aspect] = await this.#services.captureCover(source.work.id, coverTime, aspect)
        assertCurrent()
      }
      const result = this.#result(request, { ...copy, coverTime }, coverIds)
      this.#note(request, { status: 'complete', result, acknowledged: false })
      return structuredClone(result)
    } catch (error) {
      this.#note(request, { status: error instanceof UnusableAnswer ? 'failed' : 'retryable' })
      throw error
    }
  }

  #assertCurrent({ owner, work }: GenerationSource): void {
    if (this.#publishing.sources.owner() !== owner) throw new Error('账号已退出或变化，发布信息生成已停止')
    const { projectId, type, stamp } = this.#publishing.work(work.id)
    if (!isDeepStrictEqual([projectId, type, stamp], [work.projectId, work.type, work.stamp]))
      throw new Error('作品已变更，请重新生成发布信息')
  }

  async #copy(request: GenerationRequest, work: Work, assertCurrent: () => void): Promise<CopySuggestion> {
    const { requestId, mode, titleReviewSuggestion, titleReviewWarning: titleWarning } = request
    if (request.suggestion) return { ...request.suggestion, ...(titleWarning && { titleWarning }) }
    if (titleReviewSuggestion) return { ...titleReviewSuggestion, ...(titleWarning && { titleWarning }) }
    const question = { key: `publish:${requestId}`, projectId: work.projectId, mode }
    let { context } = request
    if (context.needsVideoAnalysis) {
      const seen = request.visualAnalysis ?? (await this.#watch(request, question, work))
      assertCurrent()
      context = withVideo(context, seen, work)
    }
    const suggestion = await generatePublishDraft(context, messages => this.#services.chat({ ...question, messages }))
    this.#note(request, { suggestion })
    assertCurrent()
    return suggestion
  }

  async #watch(request: GenerationRequest, question: PaidQuestion, { stamp }: Work): Promise<VideoAnalysis> {
    const seen = await this.#services.watch({ ...question, key: `${question.key}:vision`, file: stamp })
    const { description, tags = [], parts = [] } = seen
    if (!description?.trim()) throw new UnusableAnswer('视频理解未返回内容，请核对原调用结果后重试')
    const visualAnalysis = { description, tags, parts }
    this.#note(request, { visualAnalysis })
    return visualAnalysis
  }

  /** The draft is read only now: what the user has saved meanwhile counts. */
  #result(request: GenerationRequest, copy: CopySuggestion, coverIds: CoverIds): GeneratedDraft {
    const { workId, requestId: generationRequestId } = request
    const saved = this.#publishing.draft(workId)
    const requests = this.#publishing.own('generationRequests')
    const origin = saved && requests.find(one => isSource(one, saved))
    const baseline = origin && (origin.suggestion ?? origin.titleReviewSuggestion ?? origin.result)
    const merged = mergeCopy({ request, copy, saved, baseline, untouched: isUntouched(saved) })
    const now = Date.now()
    const latest = this.#publishing.state.generationRequests.map(({ result }) => (result?.generatedAt ?? 0) + 1)
    const generatedAt = Math.max(now, ...latest)
    const input = { ...merged, accountIds: saved?.accountIds ?? [], coverIds, generatedAt, generationRequestId }
    const draft = checkedDraft(input, { allowInvalidTitleLength: true })
    const { generationNotice, shortTitleWarning, copyFieldErrors } = copy
    const titleWarning =
      mainTitleIssues(draft.title).join('；') || (draft.title === copy.title ? copy.titleWarning : undefined)
    const platformWarnings = warningsOf(draft)
    return {
      ...draft,
      generatedAt,
      generationRequestId,
      ...(titleWarning && { titleWarning }),
      ...(generationNotice && { generationNotice }),
      ...(shortTitleWarning && { shortTitleWarning }),
      ...(copyFieldErrors && { copyFieldErrors }),
      ...(Object.keys(platformWarnings).length && { platformWarnings }),
      workId,
      updatedAt: now,
    }
  }

  /** Words that were written before, in the draft as it is now. */
  #known({ workId, overwriteManual, startingContent }: GenerationRequest, result: GeneratedDraft): GeneratedDraft {
    const saved = this.#publishing.draft(workId)
    if (!saved) return structuredClone(result)
    const { settings, accountIds } = saved
    const known: GeneratedDraft = { ...result, settings, accountIds }
    if (overwriteManual && startingContent) {
      const rows = [result.settings.platforms ?? {}, settings.platforms, undefined, startingContent.platforms] as const
      known.settings = { ...result.settings, ...settings, platforms: mergeGeneratedPlatforms(...rows) }
      known.fieldOrigins = { ...result.fieldOrigins }
      for (const key of ['title', 'shortTitle', 'description', 'tags'] as const) {
        const now = saved[key] ?? (key === 'tags' ? [] : '')
        if (isDeepStrictEqual(now, startingContent[key])) continue
        Object.assign(known, { [key]: now })
        if (key === 'title' || key === 'shortTitle') known.fieldOrigins[key] = saved.fieldOrigins?.[key] ?? 'manual'
      }
    }
    return structuredClone(known)
  }
}

/** A time that the model wrote before anybody knew how long the work is would fail every cover. */
function withinVideo(seconds: number, { config }: Work): number {
  const { duration = 0 } = config.media ?? {}
  return duration > 0 ? Math.max(0, Math.min(seconds, duration - 0.05)) : seconds
}

function withVideo(context: PublicationContext, seen: VideoAnalysis, { id, stamp, config }: Work): PublicationContext {
  const { description, tags } = seen
  const asset = { id: `work-${id}`, name: basename(stamp.path), description, tags, analysis: description }
  const duration = context.duration || (config.media?.duration ?? 0)
  return { ...context, videoAnalysis: seen, assets: [...context.assets, asset], duration }
}

/** Every new work has a draft with a title that nobody wrote. */
const isUntouched = (saved: DraftContent | undefined): boolean =>
  !!saved && !saved.description && !saved.tags.length && !saved.shortTitle && !saved.fieldOrigins?.title

function warningsOf(draft: DraftContent): Partial<Record<PlatformId, string>> {
  const rows = platformIds
    .filter(platform => draft.settings.platforms?.[platform])
    .map(platform => [platform, platformCopyIssues(platform, resolvePlatformDraft(draft, platform)).join('；')])
  return Object.fromEntries(rows.filter(([, issues]) => issues))
}
