import { buildDesktop } from '../dev/build/build.ts'
await buildDesktop()
