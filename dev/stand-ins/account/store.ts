import { createHash, randomBytes, randomUUID, scryptSync } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { ServiceCall } from './history.ts'
import type { Operation } from './operations.ts'
import type { PublishHold, PublishPrice } from './publishing.ts'

// What the account server remembers: in memory, and in a file too when it has to outlive its process.

export interface User {
  id: string
  username: string
  email: string
  nickname: string
  password: string // salted digest
  balance: number
}

export interface LedgerRow {
  id: string
  user: string
  at: number
  delta: number
  balance: number
  kind: string
  reference: string
}

export interface Order {
  id: string
  user: string
  channel: string
  offer_id: string
  request_key: string
  status: 'PENDING' | 'PAID' | 'EXPIRED'
  amount_cents: number
  credits: number
  expires_at: number
}

/** What the server would send by e-mail. */
export interface Mail {
  to: string
  subject: string
  text: string
}

interface State {
  users: User[]
  sessions: Record<string, { user: string; product: string }> // by the digest of the token
  operations: Record<string, Operation> // by user and task
  services: Record<string, ServiceCall> // by user and request
  ledger: LedgerRow[] // newest first
  orders: Order[]
  publishHolds: Record<string, PublishHold> // by user and delivery
  publishPrice: PublishPrice
}

export const DEMO_USER = { email: 'demo@lanyin.example', password: 'lanyin-demo', nickname: '小岚' }
const WELCOME_CREDITS = 5000

const digest = (value: string) => createHash('sha256').update(value).digest('hex')
const scrambled = (password: string, salt: string) => `${salt}:${scryptSync(password, salt, 32).toString('hex')}`

export class Store {
  readonly state: State
  readonly mails: Mail[] = []
  onMail: (mail: Mail) => void = () => {}
  /** Origin of the page on which orders are paid. */
  paymentGateway = ''
  /** Of every account: where its talking videos of standard quality are made. */
  edition = 'CLOUD'
  /** Where the packages of models for the user's own machine lie. */
  packages: Record<string, { url: string; size: number; sha256: string; version: string }> = {}
  /** How long an order can be paid. */
  orderLife = 15 * 60_000
  readonly #file?: string

  constructor(file?: string) {
    this.#file = file
    const known = file && existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as State) : undefined
    const publishing = { publishHolds: {}, publishPrice: { unit_price: 2, price_version: 1 } }
    const nobody = { users: [], sessions: {}, operations: {}, services: {}, ledger: [], orders: [] }
    this.state = { ...nobody, ...publishing, ...known }
    if (!known) this.addUser(DEMO_USER)
  }

  save(): void {
    if (!this.#file) return
    mkdirSync(dirname(this.#file), { recursive: true })
    writeFileSync(`${this.#file}.tmp`, JSON.stringify(this.state), { mode: 0o600 })
    renameSync(`${this.#file}.tmp`, this.#file)
  }

  addUser({ email, password, nickname }: typeof DEMO_USER): User {
    const salt = randomBytes(16).toString('hex')
    const user = { id: randomUUID(), username: email, email, nickname, password: scrambled(password, salt), balance: 0 }
    this.state.users.push(user)
    this.book(user, WELCOME_CREDITS, 'RECHARGE', 'welcome')
    return user
  }

  findUser(email: string): User | undefined {
    return this.state.users.find(user => user.email.toLowerCase() === email.trim().toLowerCase())
  }

  hasPassword(user: User, password: string): boolean {
    return scrambled(password, user.password.split(':')[0]!) === user.password
  }

  setPassword(user: User, password: string): void {
    user.password = scrambled(password, randomBytes(16).toString('hex'))
    this.endSessions(user)
  }

  sessionOf(token: string): { user: User; product: string } | undefined {
    const session = this.state.sessions[digest(token)]
    const user = this.state.users.find(({ id }) => id === session?.user)
    return user && { user, product: session!.product }
  }

  hasSession({ id }: User, product: string): boolean {
    return Object.values(this.state.sessions).some(session => session.user === id && session.product === product)
  }

  /** A user has one live session in each product: the new one ends the other. */
  openSession(user: User, product: string): string {
    this.endSessions(user, product)
    const token = randomBytes(32).toString('base64url')
    this.state.sessions[digest(token)] = { user: user.id, product }
    this.save()
    return token
  }

  endSessions({ id }: User, product?: string): void {
    for (const [token, session] of Object.entries(this.state.sessions))
      if (session.user === id && (product ?? session.product) === session.product) delete this.state.sessions[token]
    this.save()
  }

  send(mail: Mail): void {
    this.mails.push(mail)
    this.onMail(mail)
  }

  /** Changes a user's credits and writes the line that says why. */
  book(user: User, delta: number, kind: string, reference: string): void {
    user.balance += delta
    this.state.ledger.unshift({
      id: randomUUID(),
      user: user.id,
      at: Date.now(),
      delta,
      balance: user.balance,
      kind,
      reference,
    })
    this.save()
  }
}
