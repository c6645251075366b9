// Opens a page that the application doesn't ship, at an address that stays: npx tsx dev/open-page.ts studio
import { openBrowser } from '../test/page/browser.ts'
import { pages } from './build/build-page.ts'

const FIRST_PORT = 47_900 // what a page has stored belongs to its address

const [name = ''] = process.argv.slice(2)
const place = Object.keys(pages).indexOf(name)
if (place < 1) {
  console.error(`名称应为 ${Object.keys(pages).slice(1).join('、')}`)
  process.exit(1)
}
const port = FIRST_PORT + place
const { url, close } = await openBrowser(name, port).catch((error: NodeJS.ErrnoException) => {
  console.error(error.code === 'EADDRINUSE' ? `已经打开：http://127.0.0.1:${port}/` : error.message)
  process.exit(1)
})
console.log(`${url}，按 Ctrl+C 结束`)
process.once('SIGINT', close)
