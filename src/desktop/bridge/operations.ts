import { accountOperations } from './account-operations.ts'
import { applicationOperations } from './application-operations.ts'
import { avatarOperations } from './avatar-operations.ts'
import { creationOperations } from './creation-operations.ts'
import type { HostOperations } from './host-bridge.ts'
import { libraryOperations } from './library-operations.ts'
import type { Services } from './services.ts'

/** Everything that the page can ask of the back end. */
export const createOperations = (services: Services): HostOperations => ({
  ...accountOperations(services),
  ...applicationOperations(services),
  ...creationOperations(services),
  ...avatarOperations(services),
  ...libraryOperations(services),
})
