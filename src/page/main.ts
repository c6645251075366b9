/*
 * Starts the page: wiring and globals come first, then the starting route is chosen, then the
 * parts start, with the snapshot poll last.
 */
import { startDispatch } from './frame/dispatch.ts'
import { chooseStartRoute } from './frame/product.ts'
import { startProduct } from './frame/product-start.ts'
import { startSnapshotPoll } from './frame/snapshot-poll.ts'
import { startWorkspace } from './frame/workspace.ts'
import { publish } from './globals.ts'
import { startKit } from './kit/start.ts'
import { connect } from './wiring.ts'

connect()
publish()
chooseStartRoute()
startKit()
startDispatch()
startWorkspace()
startProduct()
startSnapshotPoll()
