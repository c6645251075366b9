import { Script } from 'node:vm'
import { type Node, parse } from 'acorn'

// The script of a drawing is read as a syntax tree: names in texts and comments mean nothing, names in code do. The frame
// that it runs in holds it back too; what is refused here can be told to the model, which then writes it anew.

const FORBIDDEN = new Set(
  (
    'eval Function fetch XMLHttpRequest WebSocket Worker SharedWorker importScripts setTimeout setInterval ' +
    'requestAnimationFrame addEventListener removeEventListener parent top opener location localStorage ' +
    'sessionStorage indexedDB RTCPeerConnection webkitRTCPeerConnection WebTransport WebAssembly Audio AudioContext ' +
    'webkitAudioContext'
  ).split(' '),
)
const GLOBALS = ['window', 'globalThis', 'self']

/** A node of any kind, with the fields that the rules ask for. */
type Code = Node & { [field: string]: Code | undefined } & { name?: string; computed?: boolean; shorthand?: boolean }

const refuse = (what: string): never => {
  throw new Error(`专属动效使用了不支持的宿主能力 ${what}`)
}
const noTimeline = (): never => {
  throw new Error('禁止创建新的时间轴，请直接使用宿主tl')
}
const noEndlessLoop = (): never => {
  throw new Error('请使用有界循环制作图形')
}

const RULES: Record<string, (node: Code, within: Code) => void> = {
  VariableDeclarator: ({ id }) => {
    if (id!.name === 'tl') noTimeline()
  },
  CallExpression: ({ callee }) => {
    if (callee!.object?.name === 'gsap' && callee!.property?.name === 'timeline') noTimeline()
  },
  WhileStatement: noEndlessLoop,
  DoWhileStatement: noEndlessLoop,
  ForStatement: ({ test }) => {
    if (!test) noEndlessLoop()
  },
  ImportExpression: ({ type }) => refuse(type),
  Identifier: (node, within) => {
    const name = node.name!
    if (!FORBIDDEN.has(name)) return
    const isKey = within.type === 'Property' && within.key === node && !within.computed && !within.shorthand
    const isPlace = // of a box, as in `style.top`
      name === 'top' &&
      within.type === 'MemberExpression' &&
      within.property === node &&
      !GLOBALS.includes(within.object!.name ?? '')
    if (!isKey && !isPlace) refuse(name)
  },
}

function visit(node: Code, within: Code): void {
  RULES[node.type]?.(node, within)
  for (const value of Object.values(node))
    for (const child of Array.isArray(value) ? value : [value])
      if (typeof (child as Code | null)?.type === 'string') visit(child as Code, node)
}

export function checkScript(js: string): void {
  const program = parse(js, { ecmaVersion: 'latest' }) as unknown as Code
  visit(program, program)
  new Script(`(function(){${js}\n})`) // compiled, never run
}
