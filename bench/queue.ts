import type { DeliveryStatus } from '../src/shared/publishing/delivery.ts'
import { openBrowser } from '../test/page/browser.ts'
import { aDelivery } from '../test/platforms/delivery.ts'
import { click } from './page.ts'

const ALL = 40
const MOVING = 12
const ROUNDS = 31

/** How long script runs between a click in the queue and the repainted page, while deliveries tell of their progress. */
export default async function queue(): Promise<string> {
  const stage = await openBrowser('test/page/whole-page.ts')
  try {
    const [busy, quiet] = [await measure(stage, ALL, MOVING), await measure(stage, 1, 0)]
    return `a click among ${ALL} deliveries, ${MOVING} of them under way: ${busy.toFixed(1)} ms of script, ${(busy / quiet).toFixed(1)} times as much as with a single one; aim: under 50 ms`
  } finally {
    await stage.close()
  }
}

async function measure({ browser, url }: Awaited<ReturnType<typeof openBrowser>>, all: number, moving: number) {
  const page = await browser.newPage({ viewport: { width: 1440, height: 940 } })
  await page.goto(`${url}?pace=0`)
  const deliveries = Array.from({ length: all }, (_, at) => {
    const status: DeliveryStatus = at < moving ? 'uploading' : 'published'
    return aDelivery({ id: `${at}`, createdAt: at + 1, updatedAt: at + 1, status })
  })
  await page.evaluate(list => {
    fake.publishing.state.deliveries.push(...list)
    let percent = 0
    setInterval(() => {
      for (const delivery of fake.publishing.state.deliveries)
        if (delivery.status === 'uploading')
          Object.assign(delivery, { message: `正在上传 ${++percent % 100}%`, updatedAt: Date.now() })
      dispatchEvent(new Event('focus')) // the page asks at once, not only every two seconds
    }, 100)
  }, deliveries)
  await page.click('[data-route=publishQueue]')
  await page.waitForSelector('[role=tab]:has-text("已发布")')
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const tab = round % 2 ? '进行中' : '已发布'
    times.push(await click(page, `[role=tab]:has-text("${tab}")`, `[aria-selected=true]:has-text("${tab}")`))
  }
  await page.close()
  return times.sort((a, b) => a - b)[ROUNDS >> 1]!
}
