import type { Asset, MusicJob } from '../../../state/types.ts'

/** A piece of music, the task that makes it, or both. */
export interface MusicItem {
  job?: MusicJob
  asset?: Asset
}

const OLD_SAMPLES = '历史预置配乐' // they came with an earlier version and are in no list

export const isBuiltIn = ({ id }: Pick<Asset, 'id'>): boolean => id.startsWith('bgm-')

/** What is being made, then what the user brought in, then what ships. Nothing is listed twice. */
export function musicItems(jobs: MusicJob[], assets: Asset[]): MusicItem[] {
  const pieces = assets.filter(({ category }) => category !== OLD_SAMPLES)
  const byId = new Map(pieces.map(asset => [asset.id, asset]))
  const made = jobs.flatMap(job => {
    const asset = byId.get(job.assetId ?? '')
    if (asset) byId.delete(asset.id)
    return asset || job.status !== 'success' ? [{ job, asset }] : [] // else its music was removed
  })
  const rest = [...byId.values()].sort((one, other) => Number(isBuiltIn(one)) - Number(isBuiltIn(other)))
  return [...made, ...rest.map(asset => ({ asset }))]
}
