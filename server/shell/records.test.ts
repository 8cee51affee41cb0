/*
 * Tests the shared rows through their endpoints, on one app that all tests here use. `send` posts
 * a change as the admin or the staff member and gives back the whole reply, refusals included;
 * `list` then reads what stands, as the admin.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { RowChanges } from '../../api/shell/records'
import { openTestApp, type TestApp } from '../testing/app'

let at: TestApp
let admin: string
let staff: string
beforeAll(async () => {
  at = await openTestApp()
  admin = await at.signIn('admin')
  staff = await at.signIn('staff')
})
afterAll(() => at.close())

describe('a shared list', () => {
  // Only the rows are emptied. The record of applied changes stays from test to test.
  beforeEach(() => at.database.change(({ sql }) => sql`delete from shared_rows`))

  // Each change needs a `once` of its own, since a repeated one is answered without being applied.
  // A test that wants a repeat passes its own, which replaces this one.
  let sent = 0
  const send = (token: string, change: Partial<RowChanges>) =>
    at.call('POST /biz/store', {
      token,
      body: { kind: 'leaves', once: `change ${sent++}`, rows: [], gone: [], ...change },
    })
  const list = async () => (await at.call('GET /biz/store?kind=leaves', { token: admin })).data!.leaves

  test('merges what two people change in one row, and adds up what both count', async () => {
    await send(admin, { rows: [{ id: 'L1', set: { who: '李', days: 1 }, add: { seen: 2 }, place: 'last' }] })
    // Either order must give the same row: the two set different fields, and the counts add up to
    // 2 + 5 - 1 = 6.
    await Promise.all([
      send(admin, { rows: [{ id: 'L1', set: { days: 3 }, add: { seen: 5 } }] }),
      send(staff, { rows: [{ id: 'L1', set: { note: '家事' }, add: { seen: -1 } }] }),
    ])
    expect(await list()).toEqual([{ id: 'L1', row: { who: '李', days: 3, note: '家事', seen: 6 } }])
  })

  test('begins with a first row where the company has none yet, and makes none of changed fields alone', async () => {
    const first = { who: '李', days: 1 }
    // `set` goes over `first`, so the new row starts with 2 days. The next change finds a row,
    // ignores its own `first` and adds 3, which makes 5.
    await send(admin, { rows: [{ id: 'L1', set: { days: 2 }, first }] })
    await send(staff, { rows: [{ id: 'L1', set: {}, add: { days: 3 }, first }] })
    // With neither `first` nor `place`, a change to an unknown id is passed over without an error.
    await send(staff, { rows: [{ id: 'deleted meanwhile', set: { days: 9 } }] })
    expect(await list()).toEqual([{ id: 'L1', row: { who: '李', days: 5 } }])
  })

  test('applies a change once, however often it is sent, and answers the rows as they stand', async () => {
    // The empty `first` is enough to create the row, and a count that isn't there yet starts from
    // 0.
    const change = { once: 'sent again', rows: [{ id: 'L1', set: {}, add: { seen: 1 }, first: {} }] }
    await Promise.all([send(staff, change), send(staff, change), send(staff, change)])
    expect((await send(staff, change)).data).toEqual([{ id: 'L1', row: { seen: 1 } }])
  })

  // A `place` marks a row as new, so an id that already stands is refused no matter who sends it.
  test.each([
    ['a colleague', () => staff],
    ['the user on another device', () => admin],
  ])(
    'keeps a row when %s enters another under its number, and nothing else of the change',
    async (_, who) => {
      await send(admin, { rows: [{ id: 'L1', set: { who: '李' }, place: 'first' }] })
      const rows: RowChanges['rows'] = [
        { id: 'L2', set: { who: '王' }, place: 'first' },
        { id: 'L1', set: { who: '王' }, place: 'first' },
      ]
      expect(await send(who(), { rows })).toMatchObject({
        ok: false,
        msg: '编号 L1 已被占用，请换一个编号',
      })
      expect(await list()).toEqual([{ id: 'L1', row: { who: '李' } }])
    },
  )

  test('keeps the order in which rows were put first or last', async () => {
    const put = (place: 'first' | 'last', ...ids: string[]) =>
      send(admin, { rows: ids.map((id) => ({ id, set: {}, place })) })
    // C and D get places 1 and 2. B then goes before them at 0 and A at -1, so a group put first
    // keeps its own order. E follows the highest place, at 3.
    await put('last', 'C', 'D')
    await put('first', 'A', 'B')
    await put('last', 'E')
    await send(admin, { gone: ['D'] })
    expect((await list())!.map(({ id }) => id)).toEqual(['A', 'B', 'C', 'E'])
  })

  test('is read and written only with the right of its module', async () => {
    // Asking for a barred kind by name is refused, while asking for everything just leaves that
    // kind out.
    expect(await at.call('GET /biz/store?kind=quotes', { token: staff })).toMatchObject({ status: 403 })
    expect(Object.keys((await at.call('GET /biz/store', { token: staff })).data!)).not.toContain('quotes')
    expect(await send(staff, { kind: 'quotes', rows: [{ id: 'Q1', set: {} }] })).toMatchObject({
      status: 403,
    })
  })
})
