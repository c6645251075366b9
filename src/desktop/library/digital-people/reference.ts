import { randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { type AvatarReferenceView, avatarRatios } from '../../../shared/library/avatar.ts'
import { rm } from '../../base/files.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { signedIn } from './ownership.ts'

// Pictures of the user's own that a digital person is to look like.

const LARGEST = 10 << 20
const LONGEST_SIDE = 2048

export async function importReference(engine: Engine, file: string): Promise<AvatarReferenceView> {
  const owner = signedIn(engine)
  const source = await probe(file)
  const isPicture = /^\.(png|jpe?g|webp)$/i.test(extname(file)) && source.width > 0 && source.height > 0
  if (!isPicture || source.bytes > LARGEST) throw new Error('请选择10 MB以内的PNG、JPG或WEBP图片')
  const { ratio, width, height } = referenceSize(source)
  const id = `avatar-ref-${randomUUID()}`
  const folder = join(engine.root, 'avatar-inputs')
  const target = join(folder, `${id}.png`)
  await mkdir(folder, { recursive: true })
  const scale = ['-frames:v', '1', '-vf', `scale=${width}:${height}`, target]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', file, ...scale]).catch(cause => {
    throw new Error('参考图片无法读取', { cause })
  })
  if (engine.account?.user?.id !== owner) {
    await rm(target)
    throw new Error('账号已变化，请重新选择图片')
  }
  engine.state.avatarReferences = { ...engine.state.avatarReferences, [id]: { owner } }
  const url = engine.register(id, target)
  await engine.save()
  return { id, url, width, height, ratio }
}

const divisor = (a: number, b: number): number => (b ? divisor(b, a % b) : a)

/** The greatest size with even sides that keeps the picture's shape and is no larger than the picture. */
function referenceSize(source: { width: number; height: number }) {
  const shared = divisor(source.width, source.height)
  const [across, down] = [source.width / shared, source.height / shared]
  const ratio = `${across}:${down}`
  if (!(avatarRatios as readonly string[]).includes(ratio))
    throw new Error('图片画幅需为9:16、3:4、1:1、4:3或16:9，请先裁剪后上传')
  const multiple = Math.floor(Math.min(shared, LONGEST_SIDE / Math.max(across, down)) / 2) * 2
  if (multiple < 2) throw new Error('图片尺寸过小')
  return { ratio, width: across * multiple, height: down * multiple }
}

/** Fails unless the picture is there and belongs to the signed-in user. */
export function assertReference(engine: Engine, id: string): void {
  if (engine.state.avatarReferences?.[id]?.owner !== signedIn(engine)) throw new Error('请重新选择参考图片')
  engine.file(id)
}

/** How the service is given a picture. */
export const referenceImage = (engine: Engine, id: string | undefined): Promise<string> | undefined =>
  id ? readFile(engine.file(id), 'base64') : undefined
