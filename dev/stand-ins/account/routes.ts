import { accountRoutes } from './account.ts'
import { digitalPersonRoutes } from './digital-person.ts'
import { operationRoutes } from './operations.ts'
import { paymentRoutes } from './payments.ts'
import { publishingRoutes } from './publishing.ts'
import type { Route } from './service.ts'

/** Everything that the account server answers. */
export const routes: Route[] = [
  ...accountRoutes,
  ...paymentRoutes,
  ...operationRoutes,
  ...digitalPersonRoutes,
  ...publishingRoutes,
]
