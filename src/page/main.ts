import { publish } from './globals.ts'
import { startKit } from './kit/start.ts'
import { startDispatch } from './shell/dispatch.ts'
import { startMaterialPoll } from './shell/material-poll.ts'
import { chooseStartRoute } from './shell/product.ts'
import { startProduct } from './shell/product-start.ts'
import { startWorkspace } from './shell/workspace.ts'
import { connect } from './wiring.ts'

connect()
publish()
chooseStartRoute()
startKit()
startDispatch()
startWorkspace()
startProduct()
startMaterialPoll()
