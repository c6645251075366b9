import type { CatalogVoice } from '../../../shared/library/catalog.ts'
import type { UserVoice } from '../../../shared/library/library.ts'
import { catalog, isIntact, shipped } from '../../base/resources.ts'
import type { Engine } from '../../tasks/engine.ts'

/** A voice of the shipped catalogue, or one made from the user's own recording. */
export interface Voice extends CatalogVoice {
  referencePath?: string
}

export function findVoice(engine: Engine, id: string | undefined): Voice | undefined {
  const shippedVoice = catalog().voices.find(voice => voice.id === id)
  if (shippedVoice) return shippedVoice
  const own = ownVoices(engine).find(voice => voice.id === id)
  return own && { ...own, referencePath: engine.file(own.id) }
}

/** The voices that the signed-in user made; without accounts, all of them. */
export const ownVoices = (engine: Engine): UserVoice[] =>
  engine.state.userVoices.filter(({ owner }) => !engine.account || owner === engine.account.user?.id)

/** Does the speech service imitate a recording for this voice, rather than know it by its id? */
export const isReference = ({ referenceFile, referencePath }: Voice): boolean => !!(referenceFile ?? referencePath)

/** A shipped voice with the address of its sample, once both of its files are found whole. */
export async function resource(engine: Engine, voice: CatalogVoice): Promise<CatalogVoice & { url: string }> {
  await voiceFile(voice.referenceFile!, voice.referenceSha256!)
  return {
    ...voice,
    url: engine.register(`voice-${voice.id}`, await voiceFile(voice.previewFile!, voice.previewSha256!)),
  }
}

/** The recording that the speech service is given to imitate. */
export const recording = async ({ referencePath, referenceFile, referenceSha256 }: Voice): Promise<string> =>
  referencePath ?? voiceFile(referenceFile!, referenceSha256!)

async function voiceFile(name: string, sha256: string): Promise<string> {
  const file = shipped('vocaret-voices', name)
  if (await isIntact(file, sha256).catch(() => false)) return file
  throw new Error('内置音色资源校验失败')
}
