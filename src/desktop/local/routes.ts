/*
 * Answers the model routes on this computer by turning each order into a job in the task's own
 * folder. Speech, recognition and talking video are submitted to the same jobs object, and their
 * state and result are asked there by id; chat is handed through. A speech also needs a reference
 * recording and a file for its words, which are settled before its job is submitted.
 */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Task } from '../../shared/tasks/task.ts'
import { hash, hashFile } from '../base/digest.ts'
import { replaceFile } from '../base/files.ts'
import { shipped, voiceReferences } from '../base/resources.ts'
import type { Form } from '../models/multipart.ts'
import type { Answer, Given, ModelRoute, SpeechOrder } from '../models/routes.ts'
import { findVoice, isReference, recording } from '../narration/speech/voices.ts'
import type { Engine } from '../tasks/engine.ts'
import type { Chat } from './chat.ts'
import { folderOf, keepInput, type LocalJobs } from './jobs.ts'
import type { AsrJobRequest, InstalledModels, Runtime, TalkJobRequest, TtsJobRequest } from './types.ts'

// The routes of the cloud's model services, answered here with the same answers: who asks doesn't know the difference.

export interface Here {
  engine: Engine
  runtime: Runtime
  jobs: LocalJobs
  chat: Chat
  /**
   * Called anew for each speech, so a change of the installed models is seen.
   */
  models(): InstalledModels
  isReady(): boolean
}

export type LocalRoutes = { [R in ModelRoute]?: (task: Task, given: Given<R>) => Promise<Answer<R>> }

const YEAR = 31_536_000 // seconds

export function localRoutes({ engine, runtime, jobs, chat, models, isReady }: Here): LocalRoutes {
  const speak = async (task: Task, { input, duration_factor = 1 }: Pick<SpeechOrder, 'input' | 'duration_factor'>) => {
    const folder = folderOf(engine, task)
    // The voice comes from the task's payload, not from the order, whose voice isn't looked at
    // here.
    const reference = await referenceOf(engine, task as Task<'speech'>)
    return jobs.submit(task, 'tts', {
      referenceAudio: reference.file,
      referenceTextCacheFile: await wordsOf(engine, task, reference, models().asr?.name),
      text: runtime.speakable(input),
      durationFactor: duration_factor,
      output: join(folder, 'speech.raw.wav'),
      finalOutput: join(folder, 'speech.wav'),
    } satisfies TtsJobRequest)
  }

  // Anything but 'align' is plain recognition. The script comes from the form, or from the task's
  // payload if the form has none.
  const hear = async (task: Task, { fields, files }: Form) => {
    const folder = folderOf(engine, task)
    return jobs.submit(task, 'asr', {
      input: await keepInput(folder, 'audio.wav', bytesOf(files, 'file', '缺少字幕音频')),
      operation: fields.operation === 'align' ? 'align' : 'recognize',
      text: fields.text ?? (task as Task<'align'>).payload.text,
      workerOutput: join(folder, 'recognition.json'),
      output: join(folder, 'alignment.json'),
    } satisfies AsrJobRequest)
  }

  return {
    chat,
    audioHealth: async () => ({ ready: isReady() }),
    talkHealth: async () => ({ ready: isReady(), supported_resolutions: ['720p', '1080p'] }),

    // The recording is read where it lies: its id only has to tell it from others.
    async voiceReference(_, { files }) {
      // Nothing is stored: the id is the first 32 characters of the hash, so the same recording
      // gets the same id again.
      const recorded = bytesOf(files, 'file', '缺少参考音频')
      return { voice_id: hash(recorded).slice(0, 32), expires_at_epoch: Math.floor(Date.now() / 1000) + YEAR }
    },
    // An order with files is a form with sound to be heard; one without is text to be spoken.
    audioOrder: (task, order) => ('files' in order ? hear(task, order) : speak(task, order)),
    async speech(task, words) {
      // speak only submits the job. This route also starts it and fetches its result, where
      // callers of audioOrder ask for both by id.
      await speak(task, words)
      await jobs.start(task)
      return jobs.result(task, task.id)
    },
    async talkOrder(task, { fields, files }) {
      const folder = folderOf(engine, task)
      const missing = '缺少人物画面或口播音频'
      return jobs.submit(task, 'talk', {
        video: await keepInput(folder, 'visual.mp4', bytesOf(files, 'visual', missing)),
        audio: await keepInput(folder, 'audio.wav', bytesOf(files, 'audio', missing)),
        resolution: fields.resolution ?? '720p',
        output: join(folder, 'talk.mp4'),
        progress: join(folder, 'progress.json'),
      } satisfies TalkJobRequest)
    },
    audioJob: (task, id) => jobs.state(task, id),
    talkJob: (task, id) => jobs.state(task, id),
    audioResult: (task, id) => jobs.result(task, id),
    talkResult: (task, id) => jobs.result(task, id),
  }
}

function bytesOf(files: Form['files'], name: string, missing: string): Uint8Array {
  const file = files.find(one => one.name === name)
  if (!file) throw new Error(missing)
  return file.bytes
}

interface Reference {
  file: string
  text?: string // what is said in it, when it is one of ours
}

/** The recording of the voice that a speech is to have. */
async function referenceOf(engine: Engine, { payload: { voiceId } }: Task<'speech'>): Promise<Reference> {
  const voice = findVoice(engine, voiceId)
  if (voice && isReference(voice)) return { file: await recording(voice), text: voice.referenceText }
  // Reached for an unknown id, and also for a voice that was found but has no reference recording.
  const known = voiceReferences().voices.find(({ id }) => id === voiceId)
  if (!known) throw new Error('本地音色参考音频不可用，请选择已导入的音色')
  return { file: shipped('voice-references', known.file), text: known.text }
}

/** Where a recording's words are kept: they are heard once, if they aren't known. They stay as long as a task needs them. */
async function wordsOf(engine: Engine, task: Task, { file: recorded, text }: Reference, ear = ''): Promise<string> {
  // The name joins the recording's content with the recognizer's name: equal recordings share
  // their words, but another recognizer gets a file of its own and doesn't take over what the last
  // one heard.
  const name = hash((await hashFile(recorded)) + ear)
  const folder = join(engine.root, 'local-references')
  await mkdir(folder, { recursive: true })
  const file = join(folder, `${name}.txt`)
  // Known words are written only once. If there are none, the path is returned though the file may
  // not exist yet, and the speech job gets it as its cache file.
  if (text && !existsSync(file)) await replaceFile(file, text)
  // The same name goes to the engine and into the task's artifacts, which ties the shared file to
  // this task; artifacts the task already has are kept.
  const referenceText = `local-reference-text-${name}`
  engine.register(referenceText, file)
  task.artifacts = { ...task.artifacts, referenceText }
  return file
}
