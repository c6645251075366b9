import { platformIds } from '../../shared/publishing/platforms.ts'
import type { Publishers } from './engine/publish-run.ts'
import { publisher } from './engine/publisher.ts'
import { platforms } from './platforms.ts'

export const publishers: Publishers = Object.fromEntries(platformIds.map(id => [id, publisher(platforms[id])]))
