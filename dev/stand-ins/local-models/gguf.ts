import { closeSync, ftruncateSync, openSync, writeSync } from 'node:fs'

// Writes model files in the form that llama.cpp reads.

type Value = string | boolean | { u32: number } | { f32: number } | string[] | { f32s: number[] } | { i32s: number[] }

export interface Tensor {
  name: string
  /** The length of a row first. */
  shape: number[]
  /** Rows that aren't zero. */
  rows?: Map<number, Float32Array>
}

const FLOAT = 4 // bytes
const ALIGNMENT = 32
const aligned = (place: number) => Math.ceil(place / ALIGNMENT) * ALIGNMENT

const number = (bytes: 4 | 8, value: number) => {
  const out = Buffer.alloc(bytes)
  if (bytes === 4) out.writeUInt32LE(value)
  else out.writeBigUInt64LE(BigInt(value))
  return out
}
const text = (value: string) => Buffer.concat([number(8, Buffer.byteLength(value)), Buffer.from(value)])
const list = (type: number, items: Buffer[]) =>
  Buffer.concat([number(4, 9), number(4, type), number(8, items.length), ...items])
const floats = (values: Iterable<number>) => Buffer.from(Float32Array.from(values).buffer)

function encoded(value: Value): Buffer {
  if (typeof value === 'string') return Buffer.concat([number(4, 8), text(value)])
  if (typeof value === 'boolean') return Buffer.concat([number(4, 7), Buffer.from([Number(value)])])
  if (Array.isArray(value)) return list(8, value.map(text))
  if ('u32' in value) return Buffer.concat([number(4, 4), number(4, value.u32)])
  if ('f32' in value) return Buffer.concat([number(4, 6), floats([value.f32])])
  if ('f32s' in value)
    return list(
      6,
      value.f32s.map(item => floats([item])),
    )
  return list(
    5,
    value.i32s.map(item => number(4, item)),
  )
}

export function writeGguf(file: string, facts: Record<string, Value>, tensors: Tensor[]): void {
  let end = 0
  const places = tensors.map(({ shape }) => {
    const place = end
    end = aligned(end + shape.reduce((a, b) => a * b, FLOAT))
    return place
  })
  const head = Buffer.concat([
    Buffer.from('GGUF'),
    number(4, 3),
    number(8, tensors.length),
    number(8, Object.keys(facts).length),
    ...Object.entries(facts).flatMap(([key, value]) => [text(key), encoded(value)]),
    ...tensors.flatMap(({ name, shape }, i) => [
      text(name),
      number(4, shape.length),
      ...shape.map(side => number(8, side)),
      number(4, 0),
      number(8, places[i]!),
    ]),
  ])
  const start = aligned(head.length)
  const handle = openSync(file, 'w')
  try {
    writeSync(handle, head)
    ftruncateSync(handle, start + end)
    for (const [i, { shape, rows = [] }] of tensors.entries())
      for (const [row, values] of rows)
        writeSync(
          handle,
          new Uint8Array(values.buffer),
          0,
          values.byteLength,
          start + places[i]! + row * shape[0]! * FLOAT,
        )
  } finally {
    closeSync(handle)
  }
}
