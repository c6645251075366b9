import { accountRoutes } from './account.ts'
import { digitalPersonRoutes } from './digital-person.ts'
import { historyRoutes } from './history.ts'
import { localOperationRoutes } from './local-operations.ts'
import { operationRoutes } from './operations.ts'
import { paymentRoutes } from './payments.ts'
import { publishingRoutes } from './publishing.ts'
import { registrationRoutes } from './registration.ts'
import type { Route } from './service.ts'

/** Everything that the account server answers. */
export const routes: Route[] = [
  ...accountRoutes,
  ...registrationRoutes,
  ...historyRoutes,
  ...paymentRoutes,
  ...operationRoutes,
  ...localOperationRoutes,
  ...digitalPersonRoutes,
  ...publishingRoutes,
]
