import { platformIds } from '../../shared/publishing/platforms.ts'
import type { Publishers } from './engine/publish-run.ts'
import { publisher } from './engine/publisher.ts'
import { platforms } from './platforms.ts'

/** Those that can publish. */
export const publishers: Publishers = Object.fromEntries(
  platformIds.flatMap(id => {
    const { services, form } = platforms[id]
    return services && form ? [[id, publisher({ services, form })]] : []
  }),
)
