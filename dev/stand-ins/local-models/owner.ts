import { smallRuntime } from './runtime.ts'

// An application that is killed while its language model is loaded and a worker busy.

const [folder, port, requestFile] = process.argv.slice(2) as [string, string, string]
const runtime = smallRuntime(folder, Number(port))
await runtime.run('qwen', async () => {})
runtime.work('talk', requestFile)
process.send!('ready')
setInterval(() => {}, 1000)
