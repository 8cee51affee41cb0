/*
 * Checks how lists reach a device: through a cursor that brings what has changed, and through
 * windows that cut out a part. A list of memos made here serves for the details, and the last
 * block goes through all registered lists. Rows are mostly written through `change` and read back
 * over the endpoints. The tests share one application and build on rows that earlier ones left, so
 * their order matters, and taking one out changes the numbers that later ones expect.
 */
import { Type } from '@sinclair/typebox'
import { describe, expect, test, vi } from 'vitest'
import type { ListChanges } from '../../api/lists'
import { findCaller } from '../base/caller'
import { type Acting, list, type List, sources } from '../base/lists'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../testing/app'
import { deleting, saving } from '../base/plain-lists'

interface Memo {
  id: number
  user: number
  day: string
  price?: number
  note?: string
}

/** Workers see their own rows, and prices need the price right. */
const MEMOS = (list as (name: string, options: object) => unknown)('memos', {
  key: 'id',
  read: 'member',
  // `of` tells whose row it is and `at` gives its day. The windows select by these two with `of=`
  // and `during=`.
  of: ({ user }: Memo) => user,
  at: ({ day }: Memo) => day,
  open: ({ note }: Memo) => note === '待办',
  visible: ({ user }: Memo, caller: Acting['session']) => caller.role !== 'staff' || user === caller.user,
  seesAll: ({ seesPrices }: Acting['session']) => seesPrices,
  othersSee: 'id user day note',
}) as List<Memo>

const app = await shareTestApp()
/**
 * The staff user has this id in both companies, so roles and the price right are set by it.
 */
const WORKER = 3
const [stranger, worker] = [
  await app.signIn('admin', OTHER_COMPANY),
  await app.signIn('staff', OTHER_COMPANY),
]

/**
 * Looks the caller up by a token inside the change, so `work` runs with the rights which that user
 * has at that moment.
 */
function change<T>(work: (change: Acting) => Promise<T>, token = app.admin) {
  return app.database.change(async ({ sql }) =>
    work({ sql, session: (await findCaller(sql, `Bearer ${token}`))! }),
  )
}
const put = (...rows: Memo[]) =>
  change(async (change) => {
    for (const row of rows) await MEMOS.put(change, row)
  })

/** A device that follows the list, and answers what it has after a load. */
function device(token: string) {
  const held = new Map<number, Memo>()
  let cursor = ''
  return async function load(): Promise<Memo[]> {
    const changes = (await app.call(`GET /lists?memos=${cursor}`, { token })).data!.memos as ListChanges<Memo>
    // The clearing has to come before the rows of the same reply are applied, or it would throw
    // them away again.
    if (changes?.afresh) held.clear()
    for (const [place, row] of changes?.rows ?? []) void (row ? held.set(place, row) : held.delete(place))
    cursor = changes?.cursor ?? cursor
    return changes?.more ? load() : [...held].sort(([a], [b]) => a - b).map(([, row]) => row)
  }
}
const ids = (rows: unknown[]) => (rows as Memo[]).map(({ id }) => id)

test('a device follows new, changed, deleted and handed-over rows, and gets only what its user may see', async () => {
  const [own, boss] = [device(app.staff), device(app.admin)]
  await put(...[1, 2, 3].map((id) => ({ id, user: id === 2 ? 1 : WORKER, day: '2026-11-30', price: 9 })))
  // `rev` counts the changes of the list: the three rows were put one after another, as changes 1,
  // 2 and 3.
  expect(await own()).toEqual([1, 3].map((id) => ({ id, user: WORKER, day: '2026-11-30', rev: id })))
  expect(await boss()).toMatchObject([{ price: 9 }, { price: 9 }, { price: 9 }])

  // Row 1 is taken from the worker and row 2 given to them. Their device must drop row 1 although
  // it still exists for others.
  await put({ id: 1, user: 1, day: '2026-11-30' }, { id: 2, user: WORKER, day: '2026-12-01', price: 7 })
  await change((change) => MEMOS.remove(change, 3))
  expect([ids(await own()), ids(await boss())]).toEqual([[2], [1, 2]])

  // No row changes here, only the right.
  await app.call('POST /stock/perm/set', { token: app.admin, body: { user_id: WORKER, see_price: 1 } })
  expect(await own()).toMatchObject([{ id: 2, price: 7 }])
  await app.call('POST /stock/perm/set', { token: app.admin, body: { user_id: WORKER, see_price: 0 } })
  expect((await own())[0]).not.toHaveProperty('price')
})

test('an unchanged list costs nothing, and a cursor from a database that was put back begins afresh', async () => {
  const { cursor } = (await app.call('GET /lists?stock=', { token: app.staff })).data!.stock as ListChanges
  expect((await app.call(`GET /lists?stock=${cursor}`, { token: app.staff })).data).toEqual({})
  expect((await app.call(`GET /lists?stock=9${cursor}`, { token: app.staff })).data).toMatchObject({
    stock: { afresh: true },
  })
})

test('a long list comes in several replies, and windows cut a part out of it', async () => {
  await put(
    ...Array.from({ length: 5200 }, (_, i) => ({
      id: 100 + i,
      user: i < 3 ? WORKER : 1,
      day: i % 2 ? '2025-02-01 08:00' : '2025-01-31',
    })),
  )
  // Rows 1 and 2 remain from the first test, which makes 5202. The worker owns row 2 and the first
  // three new ones.
  expect(await device(app.admin)()).toHaveLength(5202)
  expect(ids(await device(app.staff)())).toEqual([2, 100, 101, 102])

  expect((await app.call('GET /lists/count?list=memos', { token: app.staff })).data).toBe(4)

  const window = async (query: string, token = app.admin) => {
    const { rows, more } = (await app.call(`GET /lists/window?list=memos&${query}`, { token })).data!
    return [ids(rows), more]
  }
  // The newest go by place and not by day: rows 1 and 2 have days in 2026, yet 5299 and 5298 come
  // first.
  expect(await window('newest=2')).toEqual([[5299, 5298], true])
  expect(await window('during=2025-01&newest=2')).toEqual([[5298, 5296], true])
  expect(await window('during=2026')).toEqual([[2, 1], false])
  // `during` matches the beginning of the day, so 2025-02-01 also finds `2025-02-01 08:00`. Of the
  // worker's three new rows, only 101 has an odd index and so this day.
  expect(await window(`of=${WORKER}&during=2025-02-01`)).toEqual([[101], false])
  expect(await window('newest=3', app.staff)).toEqual([[102, 101, 100], true])
  expect(await window('of=1', app.staff)).toEqual([[], false])

  // What is still open comes with the newest rows, where its reader may see it.
  const open = { day: '2025-02-01', note: '待办' }
  await put({ id: 101, user: WORKER, ...open }, { id: 200, user: 1, ...open })
  expect(await window('newest=1')).toEqual([[5299, 200, 101], true])
  expect(await window('newest=1', app.staff)).toEqual([[102, 101], true])
  // With `during`, open rows aren't added to the newest, though 200 and 101 both fall in 2025.
  expect(await window('newest=1&during=2025')).toEqual([[5299], true])
  // None is older where all that is left is open, and so listed already.
  await put({ id: 2, user: WORKER, ...open })
  expect(await window('newest=3', app.staff)).toEqual([[102, 101, 100, 2], false])
})

test('plain master data: edits by two people both stand, a late or foreign one is refused, no key is given twice', async () => {
  const token = stranger
  const plain = { right: 'member', what: '备忘', describe: ({ day }: Memo) => day } as const
  const { run } = saving(MEMOS, {
    ...plain,
    fields: Type.Object({
      day: Type.String({ title: '日期' }),
      note: Type.Optional(Type.String()),
      price: Type.Optional(Type.Number()),
    }),
    // Key and user come from here. The `user` that some bodies below carry is not among the
    // fields, and the row ends with user 1.
    fresh: async (change) => ({ id: await MEMOS.newKey(change, Number), user: change.session.user }),
  })
  const save = (body: object, by = token) => change((change) => run({ ...change, body: body as never }), by)
  // `was` holds what the form showed when it was opened, and `now` what it holds when saved. A
  // field in `was` but not in `now` has been emptied, and a field in neither is left alone.
  const edit = (was: object, now: object, by = token) => save({ id: 1, was, now }, by)

  expect(await save({ day: 'first', note: 'a', price: 5, user: WORKER })).toEqual({ id: 1 })
  // Both opened their form on the first day.
  await edit({ day: 'first' }, { day: 'second', user: WORKER })
  // The day has changed since this form was opened, but the form doesn't touch it, so only the
  // note is compared and emptied.
  await edit({ note: 'a' }, {})
  await expect(edit({ day: 'first' }, { day: 'late' })).rejects.toMatchObject({
    msg: '「日期」刚被其他人改为「second」，请核对后再保存',
    stands: { day: 'second' },
  })
  // A 0 was entered as well.
  await edit({ price: 5 }, { price: 0 })
  await expect(edit({ price: 5 }, { price: 6 })).rejects.toMatchObject({ stands: { price: 0 } })
  await expect(edit({ day: 'second' }, {})).rejects.toThrow('请填写日期')
  // The worker may not see this row, so the refusal says that it doesn't exist.
  await expect(edit({ day: 'second' }, { day: 'not theirs' }, worker)).rejects.toThrow('不存在')
  const manager = await app.signIn('manager', OTHER_COMPANY)
  await expect(edit({}, { price: 1 }, manager)).rejects.toThrow('没有权限')
  expect(await change((change) => MEMOS.all(change), token)).toEqual([
    { id: 1, user: 1, day: 'second', price: 0, rev: 4 },
  ])

  await change((change) => deleting(MEMOS, plain).run({ ...change, body: { id: 1 } }), token)
  // Key 1 is free again, yet the next row gets 2, so an old reference can't come to mean a new
  // memo.
  expect(await save({ day: 'third' })).toEqual({ id: 2 })
})

test('devices that load while rows are written, handed over and deleted end with exactly their rows', async () => {
  const [own, boss] = [device(app.staff), device(app.admin)]
  const writing = Array.from({ length: 4 }, async (_, writer) => {
    for (let i = 0; i < 30; i++) {
      // Four writers share the 20 ids from 100 to 119, so they overwrite, hand over and delete
      // each other's rows.
      const id = 100 + ((i * 7 + writer * 3) % 20)
      if (i % 4) await put({ id, user: (i + writer) % 2 ? WORKER : 1, day: `${writer}-${i}` })
      else await change((change) => MEMOS.remove(change, id))
    }
  })
  const written = { isDone: false }
  // `finally` ends the loop below even when a write fails, and `await done` then reports the
  // failure.
  const done = Promise.all(writing).finally(() => (written.isDone = true))
  while (!written.isDone) await Promise.all([own(), boss(), new Promise(setImmediate)])
  await done
  expect(await own()).toEqual(await change((change) => MEMOS.shown(change), app.staff))
  expect(await boss()).toEqual(await change((change) => MEMOS.shown(change)))
})

test('of very large rows, a reply reads only a few more than it holds', async () => {
  const note = 'x'.repeat(50_000)
  const token = stranger
  await change(async (change) => {
    for (let id = 100; id < 500; id++) await MEMOS.put(change, { id, user: 1, day: '2024', note })
  }, token)
  // Watches how many rows the list hands over for one request, which the reply alone doesn't show.
  const reads = vi.spyOn(sources.get('memos')!, 'changes')
  const first = (await app.call('GET /lists?memos=', { token })).data!.memos as ListChanges
  expect((await Promise.all(reads.mock.results.map(({ value }) => value))).flat().length).toBeLessThan(110)
  // The 401 are the 400 large rows and the memo with id 2 that the test of plain master data left.
  expect([first.more, (await device(token)()).length]).toEqual([true, 401])
  const { rows, more } = (await app.call('GET /lists/window?list=memos', { token })).data!
  expect([rows.length < 400, more]).toEqual([true, true])
  await app.database.change(({ sql }) => sql`delete from list_rows where list = 'memos'`)
})

describe('every list', async () => {
  // A role of the company's own that permits nothing.
  await app.database.change(async ({ sql }) => {
    // Vitest runs the body of a `describe` while it collects the tests, so this role is in place
    // before the first test of the file begins.
    await sql`insert into roles (company, id, name, note, perms) values (${OTHER_COMPANY}, 77, '访客', '', '[]')`
    await sql`update members set role_id = 77 where company = ${OTHER_COMPANY} and user_id = ${WORKER}`
  })

  test.each([...sources])(
    '%s needs a session and its right, and shows another company nothing',
    async (name, { read }) => {
      // The `ref` 1 and the `at` 2026 fit the questions with `of=1` and `during=2026`, so neither
      // filter is what keeps this row out.
      await app.database.change(
        ({ sql }) => sql`
      insert into list_rows (company, list, key, place, version, ref, at, data)
      values (${COMPANY}, ${name}, 'secret', 9000, 9000, '1', '2026', '{"name":"甲方机密"}')`,
      )
      const asks = [
        `GET /lists?${name}=`,
        `GET /lists/window?list=${name}&of=1`,
        `GET /lists/window?list=${name}&during=2026`,
        `GET /lists/window?list=${name}`,
      ]
      for (const ask of asks) {
        expect((await app.call(ask)).status).toBe(401)
        const reply = await app.call(ask, { token: stranger })
        expect(reply.status).toBe(200)
        expect(JSON.stringify(reply)).not.toMatch(/甲方机密|"demo":true/)
        if (read === 'member') continue
        const refused = await app.call(ask, { token: worker })
        // `/lists` succeeds and puts the refusal in the place of the list, while a window is
        // refused as a whole.
        expect(refused.ok ? refused.data[name] : refused.msg).toContain('没有权限')
      }
    },
  )
})
