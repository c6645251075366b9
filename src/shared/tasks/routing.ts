import type { BillingCapability } from '../account/billing.ts'
import type { ExecutionRoute } from './task.ts'

type Route = Pick<ExecutionRoute, 'executionMode' | 'billingMode'>

/** Where each kind of work runs on this device. */
export interface RoutingSnapshot extends Route {
  version: 1
  hardwareSupported: boolean
  hardwareState: 'checking' | 'supported' | 'unsupported' | 'error'
  preparationRequired: boolean
  preparationState: 'checking' | 'error' | 'resources' | 'ready'
  capabilityRoutes: { [C in BillingCapability]?: Route }
  message?: string
}
