// Loaded before every test file: a test that never ends is named, and so is a file that something keeps alive.
import { after, afterEach, beforeEach } from 'node:test'

const LONGEST = 30 * 60_000 // of one test
const { setTimeout, clearTimeout } = globalThis // a test may put clocks of its own in their place

const end = why => {
  console.error(why)
  process.exit(1)
}
const running = new Map()
beforeEach(({ name }) => {
  running.set(name, setTimeout(end, LONGEST, `"${name}" has not ended after ${LONGEST / 60_000} minutes`))
})
afterEach(({ name }) => clearTimeout(running.get(name)))
after(() => setTimeout(end, 60_000, 'something still runs a minute after the last test').unref())
