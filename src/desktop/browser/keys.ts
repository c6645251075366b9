import type { Protocol } from 'devtools-protocol'

// The keys that pages are given, as the debugging protocol wants them told.

const CONTROL = 2
const named = (key: string, code: number, text?: string) => ({ key, code: key, windowsVirtualKeyCode: code, text })

export const KEYS = {
  Enter: named('Enter', 13, '\r'),
  Tab: named('Tab', 9),
  Backspace: named('Backspace', 8),
  Delete: named('Delete', 46),
  Escape: named('Escape', 27),
  Home: named('Home', 36),
  End: named('End', 35),
  ArrowLeft: named('ArrowLeft', 37),
  ArrowUp: named('ArrowUp', 38),
  ArrowRight: named('ArrowRight', 39),
  ArrowDown: named('ArrowDown', 40),
  Space: { ...named('Space', 32, ' '), key: ' ' },
  SelectAll: { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: CONTROL, commands: ['selectAll'] },
} satisfies Record<string, Omit<Protocol.Input.DispatchKeyEventRequest, 'type'>>

export type Key = keyof typeof KEYS
