import type { BillingCapability, LocalModel } from '../../shared/account/billing.ts'
import type { HardwareReport, PublicBundleSnapshot } from '../../shared/tasks/routing.ts'

// The border between what runs models on this machine (device, runtime, workers, pack) and what decides when they run,
// charges for them and answers the cloud's routes. The manager makes a `LocalRuntime` (runtime.ts) from RuntimeOptions and
// a `ModelPack` (pack/pack.ts) from PackOptions.

/** The machine that all of it runs on. Tests, and one option of `npm start`, give a simulated one. */
export interface System {
  platform: string
  arch: string
  memory: number // bytes
  disk?: number // free bytes of a simulated one
  /** Runs a program; fails with a ProgramError. */
  run(
    program: string,
    args: string[],
    options?: { timeout?: number; signal?: AbortSignal },
  ): Promise<{ stdout: string }>
  /** One request of a download. It follows redirects and has no limit of time but the signal. */
  fetch(url: string, options: { headers?: Record<string, string>; signal?: AbortSignal }): Promise<Download>
  /** Its card is only played, so the processor calculates. */
  simulated?: true
}

/** What of an answer a download reads. */
export interface Download {
  status: number
  url: string // after all redirects
  headers: { get(name: string): string | null }
  body: AsyncIterable<Uint8Array> | null
}

// ---- work with models (runtime.ts)

/** Whose place work takes: the language model's, or that of a worker. Some wait for the card, some don't. */
export type SlotKind = LocalModel
export type WorkerKind = Exclude<SlotKind, 'qwen'>

export interface Runtime {
  /** Where the language model answers while work of kind "qwen" runs: "/chat/completions" below `baseUrl`,
   * "/apply-template" and "/tokenize" at its root. The key is another one at every start of the application. */
  readonly server: { baseUrl: string; apiKey: string }
  /** Does work when its turn comes. Called off, it fails at once; an empty one of kind "qwen" only starts the server. */
  run<T>(kind: SlotKind, work: (signal: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T>
  /** Starts a worker for a request on the disk and tells how it ended. Belongs inside `run` of the same kind. */
  work(kind: WorkerKind, requestFile: string, signal?: AbortSignal): Promise<WorkerAnswer>
  /** Starts a model anew, to see that it can; fails with a `localFailure` that the user can read. Whether it can use the
   * "card" the engine that ships tells before there is any model. */
  check(kind: SlotKind | 'card', signal?: AbortSignal): Promise<void>
  /** A text as the voice can speak it, with its numbers written out. Fails, with the user's message, when a part of it
   * would be left out. */
  speakable(text: string): string
  /** Ends the language model's server. */
  stop(): Promise<void>
  /** Gives the card back once nothing waits, if the test is still true then. */
  releaseWhenIdle(idle: () => boolean): Promise<void>
  /** At the end of the application: ends the server and every worker, and doesn't wait. */
  close(): void
}

/**
 * "done": the result is marked (workers/mark.ts tells it). "again": the machine was in the way, not the request.
 * "impossible": the worker itself says that this request can't be done.
 */
export type WorkerAnswer = { outcome: 'done' } | { outcome: 'again' | 'impossible'; reason: string; log: string } // the reason is the user's, the log isn't

// Requests on the disk. All paths are absolute; where the models are is told at each start and never written down.

export interface TtsJobRequest {
  referenceAudio: string
  /** Keeps what the reference says, once that has been heard. */
  referenceTextCacheFile: string
  text: string
  durationFactor: number
  output: string
  finalOutput: string
}

export interface AsrJobRequest {
  input: string
  /** A known script wants every character's time, any other sound is told in phrases. */
  operation: 'align' | 'recognize'
  text: string
  workerOutput: string
  output: string
}

export interface TalkJobRequest {
  video: string
  audio: string
  resolution: string
  output: string
  progress: string // the file of WorkerProgress
}

export interface WorkerProgress {
  stage: string
  progress?: number
}

/** What a recognition worker writes; times are seconds. */
export interface RecognitionCues {
  cues: { start: number; end: number; text: string }[]
}

/** The proof, beside the request, that a worker has finished it. */
export interface WorkerCompletionMarker {
  version: 1
  kind: WorkerKind
  request_hash: string
  file: string
  bytes: number
  sha256: string
}

// ---- the pack of models (pack/)

/**
 * Whether work can run here. "absent": this build brings no pack. "needed" is prepared first, and new work waits for it.
 * "unusable": something is in its way, now or for good. Then the cloud does everything, as without a pack.
 */
export type PackReadiness = 'absent' | 'needed' | 'ready' | 'unusable'

/** What the pack itself tells of what the panel shows. */
export type PackSnapshot = Pick<PublicBundleSnapshot, 'root' | 'operation' | 'bundle'>

export interface Pack {
  /** The one place that says "ready". Cheap: it looks at sizes and times of the files. */
  readiness(): PackReadiness
  /** What its models can do on the card that was looked at; everything else belongs in the cloud. */
  capabilities(report: HardwareReport): ReadonlySet<BillingCapability>
  /** Where each model is now, whether it is ready or not. */
  models(): InstalledModels
  snapshot(): PackSnapshot
  /** Downloads, installs, checks and enables in the background; goes on where it ended. */
  prepare(): void
  /** The same, but every file is read again. */
  repair(): void
  /** The same without the user's wish, so that what he has paused stays paused. What is there already starts anew, and
   * serves meanwhile unless it is doubted. */
  recheck(options?: { doubted?: boolean }): void
  /** True when there was something to pause. */
  pause(): boolean
  /** Takes another folder. What it holds already is recognised, the present one changes nothing. */
  setRoot(root: string): Promise<void>
  close(): Promise<void>
}

export type InstalledModels = { [kind in SlotKind]?: InstalledModel }

export interface InstalledModel {
  name: string // what usage rows call it
  folder: string
  files: string[] // of "qwen": the model, then its eyes
}

/** What the manager gives the runtime. */
export interface RuntimeOptions {
  models(): InstalledModels
  /** The name of the card that was found suitable; a simulated machine has none that calculates. */
  card(): string | undefined
  logs: string // folder
  port?: number // tests run side by side
}

/** What the manager gives the pack. */
export interface PackOptions {
  system: System
  runtime: Runtime
  catalogue: PackCatalogue
  folder: string // keeps what is known of the pack
  defaultRoot: string // until the user chooses another
  /** Asks the account server where a package is now. */
  resourceDownload(packageId: string): Promise<PackageAddress>
  /** Fails while nothing may be prepared: another device, or work that is still running. */
  assertMayPrepare(): void
}

export interface PackageAddress {
  url: string
  size: number
  sha256: string
  version: string
}

/** The shipped list of what a pack consists of: `resources/local-bundle.json`, empty while there is no pack. */
export interface PackCatalogue {
  version: string
  store: string // where all packages lie, https with "/" at its end; then comes the version
  packages: BundlePackage[]
  resources: CatalogResource[]
}

/** One download: a file that gets its place, or an archive that is laid out below the root. */
export type BundlePackage = { id: string; size: number; sha256: string } & (
  | { type: 'file'; target: string }
  | {
      type: 'archive'
      unpackedBytes: number
      holds: string[] // ids of resources
      programs?: PackProgram[]
    }
)

/** An interpreter, or whatever else an engine would need that isn't the application's own. Its path is below the root. */
export interface PackProgram extends PackFile {
  name: string // the user's word for it
  check: string[] // arguments with which it shows that it runs here
}

export interface CatalogResource {
  id: string
  kind: SlotKind
  model: string // what usage rows call it
  minVramMB?: number
  work?: BillingCapability[] // where it isn't good enough for all that its kind does
  folder: string // below the root
  files: PackFile[]
}

export interface PackFile {
  path: string // below its resource's folder
  size: number
  sha256: string
}
