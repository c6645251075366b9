import { cpSync, linkSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'

// The folder of somebody who has made many videos, out of the folder of somebody with one. Whatever names something of that
// video, a record as well as a file, is there once more for each of the others; only ids and times differ.

// biome-ignore lint/suspicious/noExplicitAny: stored records, as they are
type Json = any
type Copy = (text: string, number: number) => string

const BETWEEN = 8 * 3600_000 // three videos a day
const TIMES = /\b1\d{12}\b|\b20\d\d-\d\d-\d\dT[\d:.]+Z/g

const read = (file: string): Json => JSON.parse(readFileSync(file, 'utf8'))
/** Never the id itself, and for each number another one. */
const numbered = (id: string, number: number) =>
  id.slice(0, -4) + (Number.parseInt(id.slice(-4), 16) ^ number).toString(16).padStart(4, '0')
const anyOf = (ids: string[]) => new RegExp([...new Set(ids)].join('|'), 'g')

function earlier(time: string, by: number): string {
  if (!time.includes('T')) return String(Number(time) - by)
  return new Date(Date.parse(time) - by).toISOString()
}

/** Makes `folder` with so many videos, and so many accounts on each platform. */
export function grow(one: string, folder: string, { videos, accounts }: { videos: number; accounts: number }): void {
  cpSync(one, folder, { recursive: true, filter: file => !/Singleton|\/instance$/.test(file) })
  const at = (...names: string[]) => join(folder, ...names)
  const logins = read(at('Publishing/platforms/accounts.json')) as { id: string; name: string; alias: string }[]
  const { tasks } = read(at('Library/media-tasks.json'))
  const { creations } = read(at('Library/frontend-state.json'))
  const { deliveries } = read(at('Publishing/publishing/publishing.json'))
  const covers = readdirSync(at('Publishing/publishing/covers')).map(name => name.replace(/\.\w+$/, ''))
  const own = anyOf([
    ...[...tasks, ...creations, ...deliveries].map(({ id }: Json) => id),
    ...deliveries.map(({ batchId }: Json) => batchId),
    ...covers,
  ])
  const accountIds = anyOf(logins.map(({ id }) => id))
  const copy: Copy = (text, number) =>
    text
      .replace(own, id => numbered(id, number))
      .replace(accountIds, id => (number % accounts ? numbered(id, number % accounts) : id))
      .replace(TIMES, time => earlier(time, number * BETWEEN))

  for (const part of ['Library', 'Publishing'])
    for (const name of readdirSync(at(part), { recursive: true, encoding: 'utf8' })) {
      const file = at(part, name)
      if (name.search(own) >= 0 && statSync(file).isFile())
        for (let number = 1; number < videos; number++) link(file, at(part, copy(name, number)))
      else if (name.endsWith('.json') && !name.endsWith('accounts.json')) {
        const document = JSON.parse(readFileSync(file, 'utf8').replaceAll(one, folder))
        writeFileSync(file, JSON.stringify(multiplied(document, own, videos, copy)))
      }
    }
  addRows(at('Publishing/kesto.sqlite'), videos, text => text.replaceAll(one, folder), copy)
  addAccounts(folder, logins, accounts)
  addLibrary(at('Library/media-tasks.json'), videos)
}

function link(file: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true })
  linkSync(file, to)
}

/** The lists of a document and its maps, with the same for the other videos. */
function multiplied(document: Json, own: RegExp, videos: number, copy: Copy): Json {
  const grown = Object.entries(document).map(([name, part]) => {
    if (typeof part !== 'object' || part === null) return [name, part]
    const entries = Object.entries(part)
    const mine = JSON.stringify(entries.filter(entry => JSON.stringify(entry).search(own) >= 0))
    const copies = Array.from({ length: videos - 1 }, (_, at) => JSON.parse(copy(mine, at + 1)) as typeof entries)
    if (!Array.isArray(part)) return [name, { ...part, ...Object.fromEntries(copies.flat()) }]
    const rows = copies.map(entries => entries.map(([, row]) => row))
    return [name, name === 'tasks' ? [...part, ...rows.flat()] : [...rows.reverse().flat(), ...part]] // tasks: newest first
  })
  return Object.fromEntries(grown)
}

/** The works, a fifth of them in the bin. */
function addRows(file: string, videos: number, moved: (text: string) => string, copy: Copy): void {
  const database = new DatabaseSync(file)
  const first = moved(JSON.stringify(database.prepare('SELECT * FROM tasks').get()))
  const columns = Object.keys(JSON.parse(first))
  database.exec('BEGIN; DELETE FROM tasks')
  const insert = database.prepare(`INSERT INTO tasks (${columns}) VALUES (${columns.map(() => '?')})`)
  const discard = database.prepare('INSERT INTO library_trash VALUES (?, ?, ?, ?)')
  for (let number = 0; number < videos; number++) {
    const row = JSON.parse(number ? copy(first, number) : first)
    insert.run(...columns.map(name => row[name]))
    if (videos >= 100 && number % 5 === 4) discard.run('work', row.id, row.project_id, row.created_at)
  }
  database.exec('COMMIT')
  database.close()
}

/** More accounts on each platform, with the browsers that are logged in there. */
function addAccounts(folder: string, logins: { id: string; name: string; alias: string }[], accounts: number): void {
  const profiles = readdirSync(join(folder, 'Partitions'))
  for (const login of [...logins])
    for (let number = 1; number < accounts; number++) {
      const id = numbered(login.id, number)
      logins.push({ ...login, id, name: `${login.name} ${number}`, alias: `账号 ${number}` })
      for (const name of profiles.filter(name => name.includes(login.id)))
        cpSync(join(folder, 'Partitions', name), join(folder, 'Partitions', name.replace(login.id, id)), {
          recursive: true,
        })
    }
  writeFileSync(join(folder, 'Publishing/platforms/accounts.json'), JSON.stringify(logins))
}

/** Clips, half as many as videos, and a presenter and a voice for every sixteen. */
function addLibrary(file: string, videos: number): void {
  const library = read(file)
  const { files, characters, materials, userVoices, tasks } = library
  const [presenter] = characters
  const { billingOwner, id: speech } = tasks.find(({ operation }: Json) => operation === 'speech')
  const video = files[presenter.videoId]
  const poster = files[presenter.posterId]
  const media = { width: 1080, height: 1920, duration: 12, video: true, audio: true, bytes: presenter.bytes }
  const projectId = tasks.find(({ payload }: Json) => payload.projectId).payload.projectId
  for (let number = 0; number < videos / 2; number++) {
    const id = `material-b${number}`
    Object.assign(files, { [id]: video, [`${id}-poster`]: poster })
    materials.push({
      ...media,
      id,
      projectId,
      title: `视频 ${number}`,
      description: '剪刀斜着剪开花茎，切口朝向镜头',
      tags: ['剪根', '特写'],
      category: '导入素材',
      videoId: id,
      posterId: `${id}-poster`,
      kind: '视频',
      state: '可用',
      analysisStatus: 'success',
      billingOwner,
      metadata: media,
    })
  }
  for (let number = 0; number < videos / 16; number++) {
    const id = `person-own-${number}`
    Object.assign(files, { [id]: video, [`${id}-poster`]: poster })
    characters.push({
      ...presenter,
      id,
      name: `形象 ${number}`,
      videoId: id,
      posterId: `${id}-poster`,
      sample: undefined,
    })
    const referencePath = files[`output-${speech}`]
    userVoices.push({
      id: `user-${number}`,
      name: `音色 ${number}`,
      custom: true,
      owner: billingOwner,
      referencePath,
      duration: 6,
    })
  }
  writeFileSync(file, JSON.stringify(library))
}
