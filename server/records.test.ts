/*
 * Two people send changes to one shared list, and a single read at the end checks what all of them
 * left behind.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestApp, type TestApp } from './testing/app'

let at: TestApp
beforeAll(async () => (at = await openTestApp()))
afterAll(() => at.close())

test('a shared list takes what each person changed, once, and never half a row', async () => {
  const [admin, manager] = [await at.signIn('admin'), await at.signIn('manager')]
  let sets = 0
  const save = (token: string, rows: object[], once = `changes-${sets++}`) =>
    at.call('POST /biz/store', { token, body: { kind: 'quotes', once, rows, gone: [] } })
  const first = { no: 'Q1', sum: 10, st: '待审批' }
  await save(admin, [{ id: 'Q1', set: { st: '已通过' }, first }])
  // Both calls carry the same `once`, so the second adds nothing: 10 + 5 gives 15, not 20. The 待审批
  // in `first` doesn't undo the 已通过 set before either.
  await save(manager, [{ id: 'Q1', set: {}, add: { sum: 5 }, first }], 'sent-twice')
  await save(manager, [{ id: 'Q1', set: {}, add: { sum: 5 }, first }], 'sent-twice')
  // Somebody deleted it; the changed field alone is no row.
  await save(manager, [{ id: 'Q2', set: { st: '已通过' } }])
  await save(manager, [{ id: 'Q3', set: { no: 'Q3' }, place: 'first' }])
  // Q3 is there already, so adding it again is refused instead of making a second row.
  expect(await save(admin, [{ id: 'Q3', set: { no: 'Q3' }, place: 'first' }])).toMatchObject({ ok: false })
  const { data } = await at.call('GET /biz/store?kind=quotes', { token: admin })
  expect(data!.quotes!.map(({ row }) => row)).toEqual([{ no: 'Q3' }, { no: 'Q1', sum: 15, st: '已通过' }])
})
