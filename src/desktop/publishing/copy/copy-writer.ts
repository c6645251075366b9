import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { CoverAspect, GeneratedDraft } from '../../../shared/publishing/draft.ts'
import { isRequestId } from '../../../shared/publishing/draft-fields.ts'
import { isRecord, publicationPreferences } from '../../../shared/publishing/platform-settings.ts'
import { endsAttempt, UnusableAnswer } from '../../models/proof.ts'
import type {
  CopySuggestion,
  GenerationRequest,
  PublicationContext,
  VideoAnalysis,
} from '../records/generation-request.ts'
import type { Publishing } from '../records/publishing.ts'
import type { Work } from '../records/works.ts'
import { generatePublishDraft, type PaidQuestion, type TextQuestion } from './ask.ts'
import { generatedDraft, knownDraft } from './generated-draft.ts'
import { type GenerationSource, generationSource, matchesGenerationSource } from './source.ts'
import type { VideoQuestion } from './watch.ts'

export interface CopyServices {
  /** Where a new request is to be worked on. */
  mode(): GenerationRequest['mode']
  chat(question: TextQuestion): Promise<unknown>
  watch(question: VideoQuestion): Promise<Partial<VideoAnalysis>>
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
    return this.#flights.has(`${this.#publishing.owner()}/${workId}`)
  }

  async generateDraft(workId: string, requestId?: string | null, options: unknown = {}): Promise<GeneratedDraft> {
    const { overwriteManual = false, ...others } = isRecord(options) ? options : { none: true }
    if (typeof overwriteManual !== 'boolean' || Object.keys(others).length) throw new Error('发布信息生成选项无效')
    const source = generationSource(this.#publishing, workId)
    if (requestId != null) this.#assertUsable(requestId)
    const key = `${source.owner}/${workId}`
    const flight = this.#flights.get(key)
    if (flight) {
      if (flight.fingerprint !== source.fingerprint || (requestId != null && requestId !== flight.requestId))
        throw new Error('该作品正在生成发布信息，请等待完成')
      return flight.run
    }
    const known = this.#find(source, requestId)
    if (known?.status === 'complete' && known.result) return knownDraft(this.#publishing, known, known.result)
    const request = known ?? this.#create(source, requestId ?? randomUUID(), overwriteManual)
    this.#note(request, { status: 'running' })
    const run = this.#complete(request, source).finally(() => this.#flights.delete(key))
    this.#flights.set(key, { run, requestId: request.requestId, fingerprint: source.fingerprint })
    return run
  }

  #assertUsable(requestId: string): void {
    if (!isRequestId(requestId)) throw new Error('发布信息生成请求无效')
    const named = this.#publishing.state.generationRequests.filter(request => request.requestId === requestId)
    if (named.some(one => one.status === 'migrated_history' || one.migration?.remoteResultUnknown === true))
      throw new Error('这条历史发布信息的云端结果尚未确认，请重新生成发布信息')
  }

  /** The requests for the same file of the same work, the first one first. */
  #requestsFor(source: GenerationSource): GenerationRequest[] {
    return this.#publishing
      .own('generationRequests')
      .filter(one => one.workId === source.work.id && matchesGenerationSource(this.#publishing, one, source))
  }

  /** What an earlier call left: a request to go on with, or words that nobody has taken over yet. */
  #find(source: GenerationSource, requestId?: string | null): GenerationRequest | undefined {
    const requests = this.#requestsFor(source)
    if (requestId == null)
      return requests.findLast(
        ({ status, result, acknowledged }) =>
          status === 'running' || status === 'retryable' || (status === 'complete' && !!result && !acknowledged),
      )
    const named = this.#publishing.own('generationRequests').find(request => request.requestId === requestId)
    if (named && !requests.includes(named)) throw new Error('作品内容已变化，请重新生成发布信息')
    return named
  }

  #create(source: GenerationSource, requestId: string, overwriteManual: boolean): GenerationRequest {
    const { work, owner, fingerprint, context } = source
    const { title = '', shortTitle = '', description = '', tags = [], settings } = this.#publishing.draft(work.id) ?? {}
    const now = Date.now()
    // After an answer of no use the question is a new one, but what was seen in the video is paid for.
    const failed = this.#requestsFor(source).findLast(({ status }) => status === 'failed')
    const request: GenerationRequest = structuredClone({
      requestId,
      owner,
      workId: work.id,
      fingerprint,
      mode: this.#services.mode(),
      status: 'running' as const,
      overwriteManual,
      startingTitles: { title, shortTitle },
      startingContent: { title, shortTitle, description, tags, platforms: settings?.platforms ?? {} },
      context: {
        ...context,
        duration: context.duration || lengthOf(work),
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
    const { work } = source
    try {
      const copy = await this.#copy(request, source)
      const length = lengthOf(work)
      // The model may have written a time without knowing how long the work is.
      const coverTime = length ? Math.max(0, Math.min(copy.coverTime, length - 0.05)) : copy.coverTime
      const coverIds = { portrait: '', landscape: '' }
      for (const aspect of ['portrait', 'landscape'] as const) {
        coverIds[aspect] = await this.#services.captureCover(work.id, coverTime, aspect)
        this.#assertCurrent(source)
      }
      const result = generatedDraft(this.#publishing, request, { ...copy, coverTime }, coverIds)
      this.#note(request, { status: 'complete', result, acknowledged: false })
      return structuredClone(result)
    } catch (error) {
      this.#note(request, { status: endsAttempt(error as Error) ? 'failed' : 'retryable' })
      throw error
    }
  }

  async #copy(request: GenerationRequest, source: GenerationSource): Promise<CopySuggestion> {
    const { requestId, mode, titleReviewWarning } = request
    const paid = request.suggestion ?? request.titleReviewSuggestion
    if (paid) return titleReviewWarning ? { ...paid, titleWarning: titleReviewWarning } : paid
    const { work } = source
    const question: PaidQuestion = { key: `publish:${requestId}`, projectId: work.projectId, mode }
    let { context } = request
    if (context.needsVideoAnalysis) {
      const seen = request.visualAnalysis ?? (await this.#watch(request, question, work))
      this.#assertCurrent(source)
      context = withVideo(context, seen, work)
    }
    const suggestion = await generatePublishDraft(context, messages => this.#services.chat({ ...question, messages }))
    this.#note(request, { suggestion })
    this.#assertCurrent(source)
    return suggestion
  }

  async #watch(request: GenerationRequest, question: PaidQuestion, work: Work): Promise<VideoAnalysis> {
    const key = `${question.key}:vision`
    const seen = await this.#services.watch({ ...question, key, workId: work.id, file: work.stamp })
    const { description, tags = [], parts = [] } = seen
    if (!description?.trim()) throw new UnusableAnswer('视频理解未返回内容，请核对原调用结果后重试')
    const visualAnalysis = { description, tags, parts }
    this.#note(request, { visualAnalysis })
    return visualAnalysis
  }

  #assertCurrent({ owner, work }: GenerationSource): void {
    if (this.#publishing.sources.owner() !== owner) throw new Error('账号已退出或变化，发布信息生成已停止')
    const { projectId, type, stamp } = this.#publishing.work(work.id)
    if (!isDeepStrictEqual([projectId, type, stamp], [work.projectId, work.type, work.stamp]))
      throw new Error('作品已变更，请重新生成发布信息')
  }
}

const lengthOf = ({ config }: Work): number => config.media?.duration ?? 0

function withVideo(context: PublicationContext, seen: VideoAnalysis, work: Work): PublicationContext {
  const { id, stamp } = work
  const { description, tags } = seen
  const asset = { id: `work-${id}`, name: basename(stamp.path), description, tags, analysis: description }
  return {
    ...context,
    videoAnalysis: seen,
    assets: [...context.assets, asset],
    duration: context.duration || lengthOf(work),
  }
}
