import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { signIn } from '../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../dev/stand-ins/account/start.ts'
import { Store } from '../dev/stand-ins/account/store.ts'
import { command, ffmpeg } from '../src/desktop/base/media.ts'
import { callOf } from '../src/desktop/browser/connection.ts'
import { freshState } from '../src/desktop/tasks/state.ts'
import type { Character, Material, UserVoice } from '../src/shared/library/library.ts'
import { startApplication } from '../test/window/application.ts'
import { click } from './page.ts'

const MANY = 500
const FEW = 3
const ROUNDS = 5

/** Each tab with what it shows. Voices and music come in pages. */
const TABS = [
  ['people', '.people'],
  ['videos', '.materials'],
  ['images', '.materials'],
  ['voices', '.sounds'],
  ['bgm', '.two .sounds'],
  ['sfx', '.sounds'],
  ['captions', '.captions'],
] as const

/** How long script runs before a tab shows, and how evenly its list scrolls: with many things in it, and with three. */
export default async function library(): Promise<string> {
  const many = await measure(MANY)
  const few = await measure(FEW)
  const lines = TABS.map(([tab], at) => {
    const [open, frame] = many[at]!
    const [openFew, frameFew] = few[at]!
    const scrolling = frame && `; scrolling, 19 of 20 frames within ${frame.toFixed(0)} ms, ${frameFew.toFixed(0)} ms`
    return `${tab}: ${open.toFixed(0)} ms of script, ${openFew.toFixed(0)} ms with ${FEW}${scrolling || ''}`
  })
  return [`${MANY} people, videos, pictures, voices and pieces of music, against ${FEW} of each`, ...lines].join('\n')
}

async function measure(count: number): Promise<[open: number, frame: number][]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-library-'))
  const users = join(folder, 'users.json')
  const accounts = new Store(users)
  accounts.save()
  await fill(join(folder, 'Library'), count, accounts.state.users[0]!.id)
  const services = await startServices({ file: users })
  const application = (await startApplication({ folder, server: services.origin }))!
  const { page } = application
  try {
    page.setDefaultTimeout(120_000) // what ships is brought into the library first
    await signIn(page)
    await page.click('#project-manager-toggle')
    await page.click('[data-engineering-switch=spring]')
    await page.click('[data-route=assets]')
    const rounds: [number, number][][] = []
    for (let round = 0; round < ROUNDS; round++) {
      const times: [number, number][] = []
      for (const [tab, shown] of TABS) {
        const other = tab === 'people' ? 'sfx' : 'people'
        await page.click(`[data-action=sound-tab][data-id=${other}]`)
        const open = await click(page, `[data-action=sound-tab][data-id=${tab}]`, shown)
        times.push([open, await page.evaluate<number>(callOf(scrollThrough, shown))])
      }
      rounds.push(times)
    }
    const middle = (tab: number, which: 0 | 1) =>
      rounds.map(times => times[tab]![which]).sort((a, b) => a - b)[ROUNDS >> 1]!
    return TABS.map((_, tab) => [middle(tab, 0), middle(tab, 1)])
  } finally {
    await page.close()
    await application.ended
    await services.stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Runs in the page: goes down a list and answers what 19 of 20 frames keep within; 0 when there is nothing to scroll. */
const scrollThrough = async (shown: string) => {
  const list = document.querySelector(shown)!
  const frames: number[] = []
  let last = await new Promise(requestAnimationFrame)
  while (list.scrollTop + list.clientHeight < list.scrollHeight - 1) {
    list.scrollTop += 300
    const now = await new Promise<number>(requestAnimationFrame)
    frames.push(now - last)
    last = now
  }
  return frames.sort((a, b) => a - b)[Math.floor(frames.length * 0.95)] ?? 0
}

/** Writes what a user with so many things of every kind has on disk. They share their files. */
async function fill(root: string, count: number, owner: string): Promise<void> {
  mkdirSync(root)
  const [picture, sound] = [join(root, 'picture.jpg'), join(root, 'sound.wav')]
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=360x640', '-frames:v', '1', picture])
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'sine=d=6', sound])
  const state = freshState()
  const all = <T>(make: (number: number) => T): T[] => Array.from({ length: count }, (_, number) => make(number))
  const media = { width: 1080, height: 1920, duration: 12, video: true, audio: true, bytes: 1 << 20 }
  const keep = (id: string, file: string) => {
    state.files[id] = file
    return id
  }
  const material = (kind: Material['kind']) => (number: number) => {
    const id = `material-${kind === '图片' ? 'a' : kind === '视频' ? 'b' : 'c'}${number}`
    const file = kind === '音频' ? sound : picture
    const words = { title: `${kind} ${number}`, description: '剪刀斜着剪开花茎，切口朝向镜头', tags: ['剪根', '特写'] }
    const ids = { id, projectId: 'spring', videoId: keep(id, file), posterId: keep(`${id}-poster`, picture) }
    const more = { state: '可用' as const, analysisStatus: 'success' as const, billingOwner: owner }
    return { ...media, ...words, ...ids, ...more, kind, metadata: media, category: '导入音乐' } satisfies Material
  }
  state.materials = (['图片', '视频', '音频'] as const).flatMap(kind => all(material(kind)))
  state.characters = all(number => {
    const id = `person-${number}`
    const files = { videoId: keep(id, picture), posterId: keep(`${id}-poster`, picture), posterVersion: 2 }
    return { ...media, ...files, id, name: `形象 ${number}`, voiceId: '' } satisfies Character
  })
  state.userVoices = all(number => {
    const id = keep(`user-${number}`, sound)
    return { id, name: `音色 ${number}`, custom: true, owner, duration: 6 } satisfies UserVoice
  })
  writeFileSync(join(root, 'media-tasks.json'), JSON.stringify(state))
  const projects = [{ id: 'spring', name: '春季上新', created_at: 1 }]
  writeFileSync(join(root, 'frontend-state.json'), JSON.stringify({ projects, works: [] }))
}
