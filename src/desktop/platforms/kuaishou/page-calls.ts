import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { caller, prober } from '../engine/page-scripts.ts'
import type * as scripts from './in-page/main.ts'
import type { KuaishouPageState } from './page-state.ts'

export const call = caller<typeof scripts>()
export const probe = prober<KuaishouPageState>(platformMetadata.kuaishou.name)
