import type { TestContext } from 'node:test'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'
import { type Opened, openSignedIn } from '../back-end/open.ts'

pictures.small = true

/** Says enough for three scenes in some ten seconds. */
const SCRIPT =
  '手冲咖啡总是又苦又涩？多半错在这三点。第一，水太烫。第二，磨得太细。第三，冲得太久。改掉这三点，明早就再试一杯吧。'

export interface WithTalk extends Opened {
  /** What every operation on the talk's video names. */
  own: { projectId: string; creationId: string }
  mainId: string
}

/** A back end in which a presenter has spoken. */
export async function openWithTalk(t: TestContext, answers?: Partial<Dialogs>): Promise<WithTalk> {
  const opened = await openSignedIn(t, answers)
  const { host } = opened
  const own = { projectId: 'p', creationId: 'c' }
  const { characters } = await host.resources(JSON.stringify({ projects: [{ id: 'p', name: '工程' }], works: [] }))
  const { id: characterId, voiceId } = characters[0]!
  const speech = await host.speech({ ...own, text: SCRIPT, voiceId })
  const talk = await host.talk({ ...own, speechId: speech.id, characterId })
  return { ...opened, own, mainId: talk.id }
}
