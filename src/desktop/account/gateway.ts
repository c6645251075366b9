import type { ChargedRecord } from './local-context.ts'

export interface ModelCall {
  method?: 'GET' | 'POST'
  body?: unknown
  type?: string
  timeout?: number
}

/** The one door to the model services, with the charge of the task that is running. */
export interface Gateway {
  request(route: string, call?: ModelCall): Promise<Buffer>
  json<T>(route: string, call?: ModelCall): Promise<T>
  isMetered(): boolean
  run<T>(task: ChargedRecord, body: () => Promise<T>): Promise<T>
  admit(): Promise<void>
  material<T>(id: string, body: () => Promise<T>): Promise<T>
  inScope(): boolean
  cancelUnsubmitted(task: ChargedRecord): Promise<unknown>
}
