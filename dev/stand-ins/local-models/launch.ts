// The application on a simulated machine, which is described in the file that the environment names.
import { readFileSync } from 'node:fs'
import { run } from '../../../src/desktop/process.ts'
import { simulatedMachine } from './machine.ts'

await run(simulatedMachine(JSON.parse(readFileSync(process.env.LANYIN_MACHINE!, 'utf8'))))
