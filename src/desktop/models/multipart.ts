import { randomUUID } from 'node:crypto'

export interface FilePart {
  name: string
  ext: string
  mime: string
  bytes: Uint8Array
}

export interface Form {
  fields: Record<string, string>
  files: FilePart[]
}

/** A form with files, as the model services read it. */
export function multipart({ fields, files }: Form): { body: Buffer; type: string } {
  const boundary = `vocaret-${randomUUID()}`
  const part = (description: string, content: string | Uint8Array) => [
    Buffer.from(`--${boundary}\r\nContent-Disposition: form-data; ${description}\r\n\r\n`),
    Buffer.from(content),
    Buffer.from('\r\n'),
  ]
  const body = Buffer.concat([
    ...Object.entries(fields).flatMap(([name, value]) => part(`name="${name}"`, value)),
    ...files.flatMap(({ name, ext, mime, bytes }) =>
      part(`name="${name}"; filename="${name}.${ext}"\r\nContent-Type: ${mime}`, bytes),
    ),
    Buffer.from(`--${boundary}--\r\n`),
  ])
  return { body, type: `multipart/form-data; boundary=${boundary}` }
}
