import type { Reply } from '../../../api/contract'
import type { Kind, RowChanges, StoredRow } from '../../../api/shell/records'
import { randomId } from '../../kit/random'
import { toast } from '../../kit/toast'
import { device, personalKey } from './device'
import { firstRows, onReload, refill, type Rows } from './lists'
import { apiGet, apiPost, settled } from '../rest'

export type SharedList<T> = T[] & {
  /** Takes the company's rows as they stand, with what this page has saved. */
  load(): Promise<Reply>
  /** Sends what changed since the last load or save. What was refused or got no answer goes with the next save. */
  save(): Promise<Reply>
}

interface Shared<T> extends Rows<T> {
  kind: Kind
  /** The field that tells the rows apart, or what makes their key. */
  id: keyof T | ((row: T) => string)
  /** Figures that several people change at once: the difference travels, and the back end adds it. */
  sums?: (keyof T & string)[]
}

/** A list that the company shares: colleagues on other devices see it, and their entries never wipe each other. */
export function shared<T extends object>({ kind, id, sums = [], ...rows }: Shared<T>): SharedList<T> {
  const list = [] as unknown as SharedList<T>
  const keyOf = (row: T) => (typeof id === 'function' ? id(row) : String(row[id]))
  /** Each row as the back end has it. */
  let known = new Map<string, StoredRow>()
  /** First rows that the back end may not have yet. */
  let unstored = new Map<string, StoredRow>()
  let saves = 0
  let unanswered: { change: RowChanges; sent: Map<string, StoredRow> } | undefined
  let queue: Promise<Reply> = Promise.resolve({ ok: true, data: null })

  function begin() {
    // A load that is on its way answers for the company before.
    saves++
    refill(list, firstRows(rows, { asWritten: true }))
    known = new Map(list.map((row) => [keyOf(row), structuredClone(row) as StoredRow]))
    unstored = new Map(known)
    unanswered = undefined
  }

  async function load(): Promise<Reply> {
    // What got no answer goes first: these rows would take its place.
    const sent = await (unanswered ? list.save() : queue)
    if (unanswered) return sent
    const left = await sendLeft()
    if (!left.ok) return left
    const since = saves
    const reply = await settled(apiGet(`/biz/store?kind=${kind}`))
    if (reply.ok && since !== saves) return load()
    const stored = reply.data?.[kind]
    if (!stored) return reply
    if (stored.length || !firstRows(rows).length) {
      const own = new Map(list.map((row) => [keyOf(row), row]))
      refill(
        list,
        stored.map(({ id, row }) => renewed(own.get(id), row as T)),
      )
      known = new Map(stored.map((each) => [each.id, structuredClone(each.row)]))
      unstored.clear()
    }
    return reply
  }

  async function push(): Promise<Reply> {
    const again = unanswered !== undefined
    const { change, sent } = unanswered ?? changes()
    if (!change.rows.length && !change.gone.length) return { ok: true, data: null }
    const company = known
    const reply = await post(change)
    if (company !== known) return reply
    unanswered = !reply.ok && reply.offline ? { change, sent } : undefined
    if (!reply.ok) return reply
    for (const gone of change.gone) known.delete(gone)
    for (const each of reply.data) take(each.id, each.row, sent.get(each.id)!)
    const stored = new Set(reply.data.map((each) => each.id))
    const deleted = change.rows.filter(({ id }) => !stored.has(id))
    for (const { id } of deleted) drop(id)
    const last = again ? await push() : reply
    return last.ok && deleted.length
      ? { ok: false, msg: `有 ${deleted.length} 条记录已被同事删除，对它们的修改没有保存` }
      : last
  }

  /** Leaves the change on the device until it is answered, for the page that comes after this one. */
  async function post(change: RowChanges) {
    const place = personalKey(`ly_unsent_${kind}`)
    const others = () => device.read<RowChanges[]>(place, []).filter(({ once }) => once !== change.once)
    device.write(place, [...others(), change])
    const reply = await settled(apiPost('/biz/store', change))
    if (reply.ok || !reply.offline) device.write(place, others())
    return reply
  }

  /** Sends what an earlier page left behind; what did arrive counts only once. */
  async function sendLeft(): Promise<Reply> {
    for (const change of device.read<RowChanges[]>(personalKey(`ly_unsent_${kind}`), [])) {
      const reply = await post(change)
      if (!reply.ok && reply.offline) return reply
      if (!reply.ok) toast(`上次的修改没有保存：${reply.msg}`, false)
    }
    return { ok: true, data: null }
  }

  function changes() {
    const sent = new Map(list.map((row) => [keyOf(row), structuredClone(row) as StoredRow]))
    const firstKnown = list.findIndex((row) => known.has(keyOf(row)))
    const changed: RowChanges['rows'] = []
    let at = 0
    for (const [key, row] of sent) {
      const old = known.get(key)
      const set: StoredRow = {}
      const add: Record<string, number> = {}
      // A field that was emptied travels as null.
      for (const field of Object.keys({ ...old, ...row })) {
        const value = row[field] ?? null
        if (sums.includes(field as keyof T & string)) {
          const more = Number(value) - Number(old?.[field] ?? 0)
          if (more) add[field] = more
        } else if (JSON.stringify(value) !== JSON.stringify(old?.[field] ?? null)) set[field] = value
      }
      const place = old ? undefined : at < firstKnown ? 'first' : 'last'
      const first = unstored.get(key)
      if (place || first || Object.keys(set).length || Object.keys(add).length)
        changed.push({ id: key, set, add, first, place })
      at++
    }
    const gone = [...known.keys()].filter((key) => !sent.has(key))
    return { change: { kind, once: randomId(), rows: changed, gone }, sent }
  }

  /** Takes a row as it now stands, keeping what was entered while the request was on its way. */
  function take(key: string, row: StoredRow, sent: StoredRow) {
    known.set(key, structuredClone(row))
    unstored.delete(key)
    const own = list.find((each) => keyOf(each) === key) as StoredRow | undefined
    if (!own) return
    for (const [field, value] of Object.entries(row)) {
      if (sums.includes(field as keyof T & string))
        own[field] = Number(own[field]) + Number(value) - Number(sent[field] ?? 0)
      else if (JSON.stringify(own[field]) === JSON.stringify(sent[field])) own[field] = value
    }
  }

  /** A colleague has deleted the row. */
  function drop(key: string) {
    known.delete(key)
    const at = list.findIndex((row) => keyOf(row) === key)
    if (at >= 0) list.splice(at, 1)
  }

  Object.defineProperties(list, {
    load: { value: load },
    save: {
      value() {
        saves++
        return (queue = queue.then(push))
      },
    },
  })
  begin()
  onReload(begin)
  return list
}

/** The row with the fields that it now has. Whoever holds it, such as an open form, still changes the list by it. */
function renewed<T extends object>(own: T | undefined, row: T): T {
  if (!own) return row
  for (const field of Object.keys(own)) if (!(field in row)) delete own[field as keyof T]
  return Object.assign(own, row)
}
