/** A call as the account server relays it to a model service. */
export interface ModelRequest {
  method: string
  path: string
  contentType: string
  body: Buffer
}

export interface ModelReply {
  status: number
  body: Buffer
}

/** One kind of model service, under the paths that it answers. */
export interface ModelFamily {
  matches(path: string): boolean
  answer(call: ModelRequest): ModelReply | Promise<ModelReply>
}

export const jsonReply = (content: unknown, status = 200): ModelReply => ({
  status,
  body: Buffer.from(JSON.stringify(content)),
})
