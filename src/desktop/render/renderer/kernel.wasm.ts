// The compositor's work on pixels, sixteen at a time. A plane is one channel: `pitch` bytes a row, a multiple of 16.
// Colours are BT.709 video levels, multiplied by their alpha. `kernel.wasm` is made from this by `npm run kernel`.

export function alloc(size: i32): usize {
  return heap.alloc(size + 64)
}

export function free(at: usize): void {
  heap.free(at)
}

export function fill(at: usize, size: i32, value: u8): void {
  memory.fill(at, value, size)
}

/** v * a / 255, rounded. */
function scale(v: v128, a: v128): v128 {
  const half = i16x8.splat(128)
  let low = i16x8.add(i16x8.extmul_low_i8x16_u(v, a), half)
  let high = i16x8.add(i16x8.extmul_high_i8x16_u(v, a), half)
  low = i16x8.shr_u(i16x8.add(low, i16x8.shr_u(low, 8)), 8)
  high = i16x8.shr_u(i16x8.add(high, i16x8.shr_u(high, 8)), 8)
  return i8x16.narrow_i16x8_u(low, high)
}

// Loaded from its middle backwards: the first lanes are kept, the rest cleared.
const lanes: usize = memory.data(32)
memory.fill(lanes, 255, 16)

/** Lays one plane over another. Without an alpha plane the picture is opaque. */
export function over(
  to: usize,
  toPitch: i32,
  from: usize,
  alpha: usize,
  pitch: i32,
  columns: i32,
  rows: i32,
  opacity: i32,
): void {
  const full = i8x16.splat(-1)
  const fade = i8x16.splat(<i8>opacity)
  for (let row = 0; row < rows; row++) {
    const copied = !alpha && opacity === 255
    if (copied) memory.copy(to, from, columns)
    for (let x = copied ? columns : 0; x < columns; x += 16) {
      let a = alpha ? v128.load(alpha + x) : full
      if (!v128.any_true(a)) continue
      let s = v128.load(from + x)
      if (columns - x < 16) {
        const kept = v128.load(lanes + 16 - (columns - x))
        a = v128.and(a, kept)
        s = v128.and(s, kept)
      }
      if (opacity < 255) {
        a = scale(a, fade)
        s = scale(s, fade)
      }
      v128.store(to + x, i8x16.add_sat_u(s, scale(v128.load(to + x), v128.not(a))))
    }
    to += toPitch
    from += pitch
    if (alpha) alpha += pitch
  }
}

/** Multiplies a plane by another of the same size. */
export function mask(plane: usize, cover: usize, size: i32): void {
  for (let i = 0; i < size; i += 16) v128.store(plane + i, scale(v128.load(plane + i), v128.load(cover + i)))
}

// ---- shapes

const LINES = 8
const spans: usize = memory.data(LINES * 16, 16)

/** How much of each pixel a rounded rectangle covers; rows at its corners are measured on eight lines. */
export function cover(
  plane: usize,
  pitch: i32,
  rows: i32,
  left: f64,
  top: f64,
  right: f64,
  bottom: f64,
  rx: f64,
  ry: f64,
): void {
  memory.fill(plane, 0, pitch * rows)
  for (let row = max(0, <i32>Math.floor(top)); row < min(rows, <i32>Math.ceil(bottom)); row++) {
    let from = right
    let to = left
    let solidFrom = left
    let solidTo = right
    for (let line = 0; line < LINES; line++) {
      const y = row + (line + 0.5) / LINES
      const beyond = max(0.0, max(top + ry - y, y - bottom + ry))
      const inset = beyond > 0 && ry > 0 ? rx * (1 - Math.sqrt(max(0.0, 1 - (beyond * beyond) / (ry * ry)))) : 0
      const outside = y < top || y > bottom
      const start = outside ? right : left + inset
      const end = outside ? right : right - inset
      store<f64>(spans + line * 16, start)
      store<f64>(spans + line * 16, end, 8)
      from = min(from, start)
      to = max(to, end)
      solidFrom = max(solidFrom, start)
      solidTo = min(solidTo, end)
    }
    const at = plane + row * pitch
    const solid = max(0, <i32>Math.ceil(solidFrom))
    const solidEnd = min(pitch, <i32>Math.floor(solidTo))
    for (let x = max(0, <i32>Math.floor(from)); x < min(pitch, <i32>Math.ceil(to)); x++) {
      if (x === solid && solidEnd > x) {
        memory.fill(at + x, 255, solidEnd - x)
        x = solidEnd - 1
        continue
      }
      let sum = 0.0
      for (let line = 0; line < LINES; line++) {
        const start = max(<f64>x, load<f64>(spans + line * 16))
        sum += max(0.0, min(x + 1.0, load<f64>(spans + line * 16, 8)) - start)
      }
      store<u8>(at + x, <u8>Math.round((sum / LINES) * 255))
    }
  }
}

// ---- resampling

/**
 * A table with the rows (or columns) that make up each one of the result: the first of them, then `taps` weights with a
 * sum of 255, or less where the source ends and is not held. The filter is a triangle, wider where the picture shrinks.
 */
export function weigh(table: usize, count: i32, origin: f64, step: f64, size: i32, taps: i32, hold: bool): void {
  const reach = max(1.0, step)
  for (let i = 0; i < count; i++) {
    const centre = (i + 0.5 + origin) * step - 0.5
    const from = <i32>Math.floor(centre - reach) + 1
    const first = max(0, min(from, size - taps))
    const at = table + i * (4 + taps)
    store<i32>(at, first)
    memory.fill(at + 4, 0, taps)
    let total = 0.0
    for (let k = from; k < centre + reach; k++) total += 1 - Math.abs(k - centre) / reach
    let sum = 0.0
    let given = 0
    for (let k = from; k < centre + reach; k++) {
      sum += ((1 - Math.abs(k - centre) / reach) / total) * 255
      const share = <i32>Math.round(sum) - given
      given += share
      if (!hold && (k < 0 || k >= size)) continue
      const slot = at + 4 + min(taps - 1, max(0, min(size - 1, max(0, k)) - first))
      store<u8>(slot, load<u8>(slot) + share)
    }
  }
}

const block: usize = memory.data(512, 16)

/** Mixes rows by a table and writes the result turned by 90 degrees: done twice, it resamples both ways. */
export function mix(
  from: usize,
  pitch: i32,
  columns: i32,
  to: usize,
  toPitch: i32,
  outputs: i32,
  table: usize,
  taps: i32,
): void {
  const half = i16x8.splat(128)
  for (let j = 0; j < outputs; j += 16) {
    for (let x = 0; x < columns; x += 16) {
      for (let k = 0; k < 16; k++) {
        const at = table + min(j + k, outputs - 1) * (4 + taps)
        let source = from + load<i32>(at) * pitch + x
        let low = half
        let high = half
        for (let t = 0; t < taps; t++) {
          const v = v128.load(source)
          const weight = v128.load8_splat(at + 4 + t)
          low = i16x8.add(low, i16x8.extmul_low_i8x16_u(v, weight))
          high = i16x8.add(high, i16x8.extmul_high_i8x16_u(v, weight))
          source += pitch
        }
        low = i16x8.shr_u(i16x8.add(low, i16x8.shr_u(low, 8)), 8)
        high = i16x8.shr_u(i16x8.add(high, i16x8.shr_u(high, 8)), 8)
        v128.store(block + k * 16, i8x16.narrow_i16x8_u(low, high))
      }
      turn(to + x * toPitch + j, toPitch)
    }
  }
}

/** Writes the 16 x 16 block transposed: four rounds of a perfect shuffle. */
function turn(to: usize, pitch: i32): void {
  let a = block
  let b = block + 256
  for (let round = 0; round < 4; round++) {
    for (let i = 0; i < 8; i++) {
      const p = v128.load(a + i * 16)
      const q = v128.load(a + i * 16 + 128)
      v128.store(b + i * 32, i8x16.shuffle(p, q, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23))
      v128.store(b + i * 32 + 16, i8x16.shuffle(p, q, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31))
    }
    const swap = a
    a = b
    b = swap
  }
  for (let i = 0; i < 16; i++) v128.store(to + i * pitch, v128.load(a + i * 16))
}

// ---- screenshots

/** Turns the filtered rows of a PNG back into bytes; each row begins with the number of its filter. */
export function unfilter(data: usize, stride: i32, rows: i32, bytes: i32): void {
  for (let y = 0; y < rows; y++) {
    const row = data + y * (stride + 1) + 1
    const filter = load<u8>(row - 1)
    for (let x = 0; x < stride; x++) {
      const left = x < bytes ? 0 : <i32>load<u8>(row + x - bytes)
      const up = y ? <i32>load<u8>(row + x - stride - 1) : 0
      let guess = 0
      if (filter === 1) guess = left
      else if (filter === 2) guess = up
      else if (filter === 3) guess = (left + up) >> 1
      else if (filter === 4) {
        const corner = x < bytes || !y ? 0 : <i32>load<u8>(row + x - stride - 1 - bytes)
        const toLeft = abs(up - corner)
        const toUp = abs(left - corner)
        const toCorner = abs(left + up - corner - corner)
        guess = toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
      }
      store<u8>(row + x, load<u8>(row + x) + guess)
    }
  }
}

/** Pixels to planes: luma and alpha, and both colours and alpha again at half the size. */
export function split(
  data: usize,
  stride: i32,
  bytes: i32,
  width: i32,
  height: i32,
  pitch: i32,
  luma: usize,
  alpha: usize,
  blue: usize,
  red: usize,
  halfAlpha: usize,
): void {
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2) {
      let r: f32 = 0
      let g: f32 = 0
      let b: f32 = 0
      let a: f32 = 0
      for (let k = 0; k < 4; k++) {
        const from = data + (y + (k >> 1)) * (stride + 1) + 1 + (x + (k & 1)) * bytes
        const share = bytes === 4 ? <f32>load<u8>(from, 3) / 255 : 1
        if (share === 0) continue
        const R = load<u8>(from) * share
        const G = load<u8>(from, 1) * share
        const B = load<u8>(from, 2) * share
        const to = (y + (k >> 1)) * pitch + x + (k & 1)
        store<u8>(luma + to, <u8>(16 * share + 0.18259 * R + 0.61423 * G + 0.06201 * B + 0.5))
        store<u8>(alpha + to, <u8>(255 * share + 0.5))
        r += R
        g += G
        b += B
        a += share
      }
      if (a === 0) continue
      const to = (y >> 1) * (pitch >> 1) + (x >> 1)
      store<u8>(blue + to, <u8>((128 * a - 0.10064 * r - 0.33857 * g + 0.43922 * b) / 4 + 0.5))
      store<u8>(red + to, <u8>((128 * a + 0.43922 * r - 0.39894 * g - 0.04027 * b) / 4 + 0.5))
      store<u8>(halfAlpha + to, <u8>((255 * a) / 4 + 0.5))
    }
  }
}

/**
 * The pixels of a browser's canvas (blue, green, red and alpha, all scaled by alpha) as the planes of a surface.
 * Drawings are flat for the most part: four pixels like the last four cost nothing.
 */
export function planes(
  data: usize,
  width: i32,
  height: i32,
  pitch: i32,
  luma: usize,
  alpha: usize,
  blue: usize,
  red: usize,
  halfAlpha: usize,
): void {
  let lastUpper: u64 = 0
  let lastLower: u64 = 0
  let upperLuma: u16 = 0
  let lowerLuma: u16 = 0
  let upperAlpha: u16 = 0
  let lowerAlpha: u16 = 0
  let toBlue: u8 = 0
  let toRed: u8 = 0
  let toAlpha: u8 = 0
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2) {
      const from = data + (y * width + x) * 4
      const upper = load<u64>(from)
      const lower = load<u64>(from + width * 4)
      if (upper !== lastUpper || lower !== lastLower) {
        lastUpper = upper
        lastLower = lower
        let r: f32 = 0
        let g: f32 = 0
        let b: f32 = 0
        let a: f32 = 0
        for (let k = 0; k < 4; k++) {
          const pixel = <u32>((k < 2 ? upper : lower) >> (32 * (k & 1)))
          const B = <f32>(pixel & 255)
          const G = <f32>((pixel >> 8) & 255)
          const R = <f32>((pixel >> 16) & 255)
          const A = <f32>(pixel >> 24)
          const shade =
            (<u16>(<u8>(A * 0.0627451 + 0.18259 * R + 0.61423 * G + 0.06201 * B + 0.5))) << (<u16>(8 * (k & 1)))
          const share = (<u16>(pixel >> 24)) << (<u16>(8 * (k & 1)))
          if (k === 0) {
            upperLuma = shade
            upperAlpha = share
          } else if (k === 1) {
            upperLuma |= shade
            upperAlpha |= share
          } else if (k === 2) {
            lowerLuma = shade
            lowerAlpha = share
          } else {
            lowerLuma |= shade
            lowerAlpha |= share
          }
          r += R
          g += G
          b += B
          a += A
        }
        const middle = a * 0.50196078
        toBlue = <u8>((middle - 0.10064 * r - 0.33857 * g + 0.43922 * b) / 4 + 0.5)
        toRed = <u8>((middle + 0.43922 * r - 0.39894 * g - 0.04027 * b) / 4 + 0.5)
        toAlpha = <u8>(a / 4 + 0.5)
      }
      const to = y * pitch + x
      store<u16>(luma + to, upperLuma)
      store<u16>(luma + to + pitch, lowerLuma)
      store<u16>(alpha + to, upperAlpha)
      store<u16>(alpha + to + pitch, lowerAlpha)
      const half = (y >> 1) * (pitch >> 1) + (x >> 1)
      store<u8>(blue + half, toBlue)
      store<u8>(red + half, toRed)
      store<u8>(halfAlpha + half, toAlpha)
    }
  }
}

/** Writes how eight bytes each differ from the last ones: so many are the same, are all equal, or follow. */
export function pack(now: usize, last: usize, size: i32, to: usize): i32 {
  const start = to
  const end = now + size
  const back = last - now
  while (now < end) {
    const word = load<u64>(now)
    let next = now + 8
    if (load<u64>(now + back) === word) {
      while (next < end && load<u64>(next + back) === load<u64>(next)) next += 8
      store<u32>(to, (<u32>((next - now) >> 3)) << 2)
      to += 4
    } else if (next < end && load<u64>(next) === word) {
      while (next < end && load<u64>(next) === word) next += 8
      store<u32>(to, ((<u32>((next - now) >> 3)) << 2) | 1)
      store<u64>(to, word, 4)
      to += 12
    } else {
      while (next + 8 < end) {
        const other = load<u64>(next)
        if (
          other === load<u64>(next, 8) ||
          (other === load<u64>(next + back) && load<u64>(next, 8) === load<u64>(next + back, 8))
        )
          break
        next += 8
      }
      store<u32>(to, ((<u32>((next - now) >> 3)) << 2) | 2)
      memory.copy(to + 4, now, next - now)
      to += 4 + (next - now)
    }
    now = next
  }
  return <i32>(to - start)
}

/** Changes what was packed last into what has been packed now; writes nowhere else, whatever it is given. */
export function unpack(from: usize, packed: i32, to: usize, size: i32): void {
  const end = to + size
  const last = from + packed
  while (from + 4 <= last && to < end) {
    const head = load<u32>(from)
    const bytes = min<usize>((head >> 2) << 3, end - to)
    from += 4
    if ((head & 3) === 1) {
      const word = load<u64>(from)
      for (let at: usize = 0; at < bytes; at += 8) store<u64>(to + at, word)
      from += 8
    } else if ((head & 3) === 2) {
      memory.copy(to, from, min<usize>(bytes, last - from))
      from += bytes
    }
    to += bytes
  }
}
