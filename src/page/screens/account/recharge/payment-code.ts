import type { RechargeOrder } from '../../../../shared/account/account.ts'

// What the user pays with: a picture to scan, or the provider's own page. Nothing else of an order is ever shown as one.

/** The address of the provider's page; nothing when it isn't the one that the gateway has. */
export function paymentPage(order: RechargeOrder, gateway: string): string | undefined {
  const address = order.embedded_checkout_url ?? order.checkout_url ?? ''
  if (!URL.canParse(address)) return undefined
  const { origin, pathname, searchParams } = new URL(address)
  const isGateway = origin === gateway && pathname === '/gateway.do'
  return isGateway && searchParams.get('method') === 'alipay.trade.page.pay' ? address : undefined
}

/** Every answer signs the address anew; this is what stays the same for one payment. */
export function paymentOf(address: string): string {
  const { searchParams } = new URL(address)
  return JSON.stringify([searchParams.get('app_id'), searchParams.get('biz_content')])
}

export const isPicture = (data = ''): boolean => /^data:image\/(png|svg\+xml);base64,[A-Za-z\d+/]+=*$/.test(data)

const SIDE = 720
const DARK = 96

/** The smallest box around all dark pixels, its last ones included. */
export function darkBox({ data, width }: Pick<ImageData, 'data' | 'width'>) {
  let [left, top, right, bottom] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, -1, -1]
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! <= 128 || data[at]! >= DARK || data[at + 1]! >= DARK || data[at + 2]! >= DARK) continue
    const [x, y] = [(at / 4) % width, Math.floor(at / 4 / width)]
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x)
    bottom = Math.max(bottom, y)
  }
  return right < 0 ? undefined : { left, top, width: right - left + 1, height: bottom - top + 1 }
}

const load = async (source: string) => {
  const image = new Image()
  image.src = source
  await image.decode()
  return image
}

async function draw(source: string, branded: boolean): Promise<string> {
  const image = await load(source)
  const [width, height] = [image.naturalWidth, image.naturalHeight]
  const measured = new OffscreenCanvas(width, height).getContext('2d')!
  measured.drawImage(image, 0, 0)
  const box = darkBox(measured.getImageData(0, 0, width, height))
  if (!box) return source
  const canvas = Object.assign(document.createElement('canvas'), { width: SIDE, height: SIDE })
  const pen = canvas.getContext('2d')!
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, SIDE, SIDE)
  pen.imageSmoothingEnabled = false
  pen.drawImage(measured.canvas, box.left, box.top, box.width, box.height, 0, 0, SIDE, SIDE)
  if (branded) await sign(pen)
  return canvas.toDataURL()
}

/** WeChat's own mark in the middle, which a code with enough redundancy can do without. */
async function sign(pen: CanvasRenderingContext2D): Promise<void> {
  const glyph = await load('payment-logos/wechat.svg')
  const square = (place: number, side: number, radius: number, colour: string) => {
    pen.fillStyle = colour
    pen.beginPath()
    pen.roundRect(place, place, side, side, radius)
    pen.fill()
  }
  square(282, 156, 26, 'white')
  square(294, 132, 22, '#07c160')
  pen.filter = 'invert(1)' // the glyph is black
  pen.drawImage(glyph, 312, 312, 96, 96)
}

let last: { key: string; picture: Promise<string> } | undefined

/** The same code without its margin, in one size whatever the service sends. What can't be drawn is shown as it came. */
export function presentWeChatQR(source: string, branded: boolean): Promise<string> {
  const key = `${branded} ${source}`
  if (last?.key !== key) last = { key, picture: draw(source, branded).catch(() => source) }
  return last.picture
}
