/** How devices read the company's lists: what has changed since they last asked, or a window. */
import { type ListChanges, type ListsApi, MOST_IN_WINDOW, type Window } from '../../api/lists'
import { whatItTakes } from '../../api/rights'
import { hashOf, mayUse } from '../base/caller'
import { Json } from '../base/database'
import { demand, type Endpoints, refuse } from '../base/endpoints'
import { limitOf } from '../base/input'
import { type Acting, shownTo, type Source, sources } from '../base/lists'

/** The most that one reply holds, so that one company's long list doesn't keep the others waiting. */
const MOST_ROWS = 6000
const MOST_TEXT = 4_000_000
/** So many rows are read first. Their size tells how many more fit in. */
const FIRST_STEP = 100

/** What may still be read for a reply. */
interface Allowance {
  rows: number
  text: number
}

export const lists: Endpoints<ListsApi> = {
  'GET /lists': {
    right: 'member',
    async run(reading, query) {
      const { sql, session } = reading
      const versions = await sql<{ list: string; version: number }>`
        select list, version from list_versions where company = ${session.company}`
      const room = { rows: MOST_ROWS, text: MOST_TEXT }
      const parts = []
      for (const [name, cursor = ''] of Object.entries(query)) {
        const source = sourceOf(name)
        const version = versions.find(({ list }) => list === name)?.version ?? 0
        const text = mayUse(session, source.read)
          ? await changesOf(source, reading, cursor, version, room)
          : JSON.stringify(whatItTakes(session, source.read))
        if (text) parts.push(`${JSON.stringify(name)}:${text}`)
      }
      return new Json(`{${parts.join()}}`)
    },
  },

  'GET /lists/count': {
    right: 'member',
    async run(reading, { list, of }) {
      const source = sourceOf(list ?? '')
      if (!source.count) refuse('这份数据不能单独计数')
      return mayUse(reading.session, source.read) ? source.count(reading, of) : 0
    },
  },

  'GET /lists/newest': {
    right: 'member',
    async run({ sql, session }, { list = '' }) {
      sourceOf(list)
      const [found] = await sql<{ version: number }>`
        select version from list_versions where company = ${session.company} and list = ${list}`
      return { newest: found?.version ?? 0 }
    },
  },

  'GET /lists/window': {
    right: 'member',
    async run(reading, { list = '', key, of, during, newest }) {
      const source = sourceOf(list)
      if (!source.page) refuse('这份数据不能分段读取')
      demand(reading.session, source.read)
      const show = shownTo(reading.session, source, await source.sight?.(reading))
      const keyOf = (row: any) => row[source.key!]
      const isWhole = key === undefined && of === undefined && !during
      const open = (isWhole && (await source.open?.(reading))) || []
      const openKeys = new Set(open.map(keyOf))
      const most = limitOf(newest, MOST_IN_WINDOW)
      const isListed = (row: unknown) => openKeys.has(keyOf(row))
      const found = await windowOf(source, reading, { key, of, during }, most, show, isListed)
      const had = new Set(found.rows.map(keyOf))
      const older = open.filter((row) => !had.has(keyOf(row)))
      return { ...found, rows: [...found.rows, ...older.toReversed().flatMap((row) => show(row) ?? [])] }
    },
  },
}

/** The newest rows of the window that `show` lets through. There are `more` where an older one isn't listed anyway. */
async function windowOf(
  source: Source,
  reading: Acting,
  window: Window,
  most: number,
  show: ReturnType<typeof shownTo>,
  isListed: (row: unknown) => boolean,
) {
  const rows: any[] = []
  let before = Number.MAX_SAFE_INTEGER
  let step = source.visible ? FIRST_STEP : Math.min(FIRST_STEP, most + 1)
  // Rows that the caller may not see are passed over, until the window is full or enough has been read.
  for (const room = { rows: MOST_IN_WINDOW, text: 4 * MOST_TEXT }; hasRoom(room);) {
    const page = await source.page!(reading, { ...window, newest: step }, before)
    rows.push(...page.flatMap(({ data }) => show(JSON.parse(data!)) ?? []))
    const more = !rows.slice(most).every(isListed)
    if (more || page.length < step) return { rows: rows.slice(0, most), more }
    before = page.at(-1)!.place
    step = nextStep(page, room)
    if (!source.visible && rows.length <= most) step = Math.min(step, most + 1 - rows.length)
  }
  return { rows: rows.slice(0, most), more: true }
}

function sourceOf(name: string) {
  return sources.get(name) ?? refuse('系统已更新，请刷新页面后重试')
}

/** The JSON text of a list's `ListChanges`, or nothing when the device is up to date. It takes from `room`. */
async function changesOf(source: Source, reading: Acting, cursor: string, version: number, room: Allowance) {
  const { session } = reading
  const sight = await source.sight?.(reading)
  // A cursor holds the version that the device has, and a mark of everything that decided what it was shown.
  const { company, user, rights, name, dept } = session
  const mark = hashOf(
    JSON.stringify([company, user, rights, name, dept, sight]) + (source.othersSee ?? ''),
  ).slice(0, 10)
  const [, had = '', hadMark] = /^(\d{1,15})\.(.*)$/.exec(cursor) ?? []
  const afresh = hadMark !== mark || Number(had) > version
  let since = afresh ? 0 : Number(had)
  if (!afresh && since === version) return undefined

  const show = shownTo(session, source, sight)
  const textOf = (data: string) => {
    if (!source.visible && !source.othersSee) return data
    const row = JSON.parse(data)
    const shown = show(row)
    return shown === row ? data : JSON.stringify(shown)
  }
  const rows = []
  let more = since < version
  for (let step = FIRST_STEP; hasRoom(room);) {
    const changed = await source.changes(reading, since, step + 1)
    more = changed.length > step
    if (more) changed.pop()
    for (const { place, version: changedAt, data } of changed) {
      const text = data && textOf(data)
      // A device that begins afresh needn't hear of rows that are gone, unless one went while this reply was written.
      if (text || !afresh || changedAt > version) rows.push(`[${place},${text ?? null}]`)
      since = changedAt
    }
    step = nextStep(changed, room)
    if (!more) break
  }
  // The last versions may have no row, as when a key was removed that never was there.
  if (!more) since = Math.max(since, version)
  const head: Omit<ListChanges, 'rows'> = { cursor: `${since}.${mark}`, afresh, more }
  return `${JSON.stringify(head).slice(0, -1)},"rows":[${rows.join()}]}`
}

const hasRoom = ({ rows, text }: Allowance) => rows > 0 && text > 0

/** Takes the rows that were read from the room, and answers how many more of their size fit in. */
function nextStep(read: readonly { data: string | null }[], room: Allowance) {
  const text = read.reduce((length, { data }) => length + (data?.length ?? 0), 0)
  room.rows -= read.length
  room.text -= text
  return Math.min(room.rows, MOST_ROWS, Math.ceil((room.text * read.length) / (text || 1)) || 1)
}
