/*
 * Drives inspection orders and samplings through the endpoints of a shared test app and reads the
 * results back from the stats, boards, to-dos and notices. `raise` writes an inspection order
 * straight into the database, `submit` posts its verdict as a signed-in user, and `stats` fetches
 * the figures. The tests work on one company and clear nothing between them. The first one expects
 * exact totals and must therefore run before the others, which look for their own entry or for the
 * newest one.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { refuse } from '../../base/endpoints'
import { type Hears, letHear } from '../../base/hears'
import { raiseInspection } from './door'
import { addToDay } from '../../production/work-done/daily-output'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)

/**
 * Runs in a change of its own, so the order is stored before the test goes on. With `found` it is
 * raised with its verdict already given, and `at` dates it back.
 */
const raise = (
  qty: number,
  source_no = 'WO-1',
  ...rest: [found?: Parameters<typeof raiseInspection>[2], at?: string]
) =>
  app.database.change(({ sql }) =>
    raiseInspection(
      { sql, session: { company: OTHER_COMPANY } },
      { source_type: 'semi', source_no, mat_name: '内页', qty },
      ...rest,
    ),
  )
/**
 * Quantities travel as text, as they are typed: an empty `ng_qty` is accepted and counts as none
 * failed.
 */
const submit = (id: number, ok_qty: string, ng_qty: string, by = token) =>
  app.call('POST /qc/insp/submit', { token: by, body: { id, ok_qty, ng_qty, defect_type: '色差', note: '' } })
const stats = async () => (await app.call('GET /qc/insp/stats', { token })).data

const released: number[] = []
/**
 * Stands in for whatever waits for a verdict. It stays registered for the whole file and notes the
 * ids it has released, and an order whose source is 已关闭 makes it refuse.
 */
const release: Hears['inspected'] = async (_, { id, source_no }) =>
  source_no === '已关闭' ? refuse('工单已关闭') : released.push(id)
letHear([{ inspected: [release] }])

test('the figures and the board add up orders and samplings of their period', async () => {
  // Forty days back lies outside the month and the board's 30 days. Were it counted, `checked`
  // would be 800 instead of 300 and `rejected` 2 instead of 1.
  await raise(500, 'PO-1', { ok_qty: 0, ng_qty: 500, inspector: '甲' }, `${dayText(-40)} 09:00:00`)
  await submit((await raise(100)).id, '90', '10')
  await submit((await raise(100)).id, '100', '')
  const waiting = await raise(70)
  const sample = (checked: number, defects: number) =>
    app.call('POST /aiqc/save', {
      token,
      body: { batch: 'B1', product: '', checked, defects, defect_type: '色差', note: '' },
    })
  // Refused are a sampling of nothing and one with more defects than pieces checked, so that just
  // the third enters the totals below.
  expect([(await sample(0, 0)).ok, (await sample(5, 6)).ok, (await sample(100, 5)).ok]).toEqual([
    false,
    false,
    true,
  ])

  // Two judged orders and one sampling make 300 checked. Failed are 10 + 0 + 5 = 15, which leaves
  // 285 good, or 95 %. The 70 that still wait count as pending but not as checked.
  expect(await stats()).toEqual({
    pending: 1,
    passed: 1,
    rejected: 1,
    month: { rate: 95, checked: 300, ok: 285, ng: 15, ng_rate: 5 },
    ever: expect.arrayContaining([{ unit: '', reports: 1, all: 100, good: 95 }]),
  })
  // Arrays must match in length here too, so neither the waiting order nor the old one may show up
  // in `recent`. 色差 counts twice, with 10 + 5 pieces: the order without failures named it as well
  // but adds nothing.
  expect((await app.call('GET /aiqc/board?days=30', { token })).data).toMatchObject({
    total: { rate: 95, batches: 3, checked: 300, ok: 285, ng: 15, ng_rate: 5 },
    defects: [{ type: '色差', qty: 15, cnt: 2 }],
    trend: [{ d: dayText().slice(5), checked: [{ qty: 300, unit: '件' }], rate: 95 }],
    recent: [{ result: '合格' }, { result: '部分合格' }],
    manual: [{ batch: 'B1', checked: 100 }],
  })
  // Whoever has mistyped a sampling takes it back, and nobody else does.
  const [mistyped] = (await app.call('GET /aiqc/board', { token })).data!.manual
  const undo = async (by: string) =>
    (await app.call('POST /aiqc/undo', { token: by, body: { id: mistyped!.id } })).ok
  // The calls run in this order: a colleague is refused, the one who entered it succeeds, and a
  // second try finds nothing left to undo.
  expect([
    await undo(await app.signIn('manager', OTHER_COMPANY)),
    await undo(token),
    await undo(token),
  ]).toEqual([false, true, false])
  expect((await stats())!.month.checked).toBe(200)

  const { groups } = (await app.call('GET /todo/board', { token })).data!
  expect(groups[0]).toMatchObject({ type: 'qc', count: 1, items: [{ no: waiting.qc_no, qty: 70 }] })
})

test('a failed ton counts as a thousand kilograms', async () => {
  const emulsion = {
    source_type: 'purchase',
    source_no: 'PO-9',
    mat_name: '水性乳液',
    unit: '吨',
    qty: 2.5,
  } as const
  await app.database.change(({ sql }) =>
    raiseInspection({ sql, session: { company: OTHER_COMPANY } }, emulsion, {
      ok_qty: 2.4,
      ng_qty: 0.1,
      inspector: '甲',
    }),
  )
  // Here the figures keep the unit of the order, while the board below turns 2.4 吨 into 2400 kg.
  // Other units are there from the tests before, hence the search for one entry.
  expect((await stats())!.ever).toContainEqual({ unit: '吨', reports: 1, all: 2.5, good: 2.4 })
  const { total } = (await app.call('GET /aiqc/board', { token })).data!
  expect(total.okOf).toContainEqual({ qty: 2400, unit: 'kg' })
})

test('of a finished batch that is rejected in whole or in part, the store and the sales side hear', async () => {
  const manager = await app.signIn('manager', OTHER_COMPANY)
  const goods = { source_type: 'finish', source_no: 'WO-77', mat_name: '画册', qty: 30 } as const
  const { id } = await app.database.change(({ sql }) =>
    raiseInspection({ sql, session: { company: OTHER_COMPANY } }, goods),
  )
  await submit(id, '0', '30')
  const { list } = (await app.call('GET /notice/list', { token: manager })).data!
  expect(JSON.stringify(list[0])).toMatch(/成品检验不合格.*批次 WO-77/)

  const next = await app.database.change(({ sql }) =>
    raiseInspection({ sql, session: { company: OTHER_COMPANY } }, { ...goods, source_no: 'WO-78' }),
  )
  // 26 + 4 make up the 30 of the batch. A partial rejection is told too, with just the failed
  // pieces in the notice.
  await submit(next.id, '26', '4')
  const [notice] = (await app.call('GET /notice/list', { token: manager })).data!.list
  expect(JSON.stringify(notice)).toMatch(/成品检验不合格.*批次 WO-78 4件/)
})

test('the owner takes back what a colleague has entered, who may have left since', async () => {
  const colleague = await app.signIn('manager', OTHER_COMPANY)
  const entered = { batch: 'B2', product: '', checked: 50, defects: 40, defect_type: '', note: '' }
  await app.call('POST /aiqc/save', { token: colleague, body: entered })
  await app.call('POST /energy/save', {
    token: colleague,
    body: { area: '总表', kwh: 9e5, cost: 0, note: '' },
  })
  const { id: order } = await raise(8)
  // All three entries are the colleague's, yet the admin may undo them. The other way round, the
  // first test sees a manager refused.
  await submit(order, '0', '8', colleague)
  const [sampling] = (await app.call('GET /aiqc/board', { token })).data!.manual
  const [reading] = (await app.call('GET /energy/board', { token })).data!.manual
  expect([sampling, reading]).toMatchObject([{ mayUndo: true }, { mayUndo: true }])
  for (const [path, id] of [
    ['/aiqc/undo', sampling!.id],
    ['/energy/undo', reading!.id],
    ['/qc/insp/undo', order],
  ] as const)
    expect(await app.call(`POST ${path}`, { token, body: { id } }), path).toMatchObject({ ok: true })
})

test('the rate of production comes from its reports', async () => {
  await app.database.change(async (change) => {
    // 190 good of 200 reported is 95 %. The inspections of the earlier tests have other results
    // and must not flow into this rate.
    const made = { good: 190, bad: 10, reported: { good: 190, bad: 10 } }
    const whose = { day: dayText(), step: '整单报工', op: '整单报工', machine: '', worker: 'u3', unit: '件' }
    await addToDay({ ...change, session: { company: OTHER_COMPANY } }, { ...whose, ...made })
  })
  expect((await app.call('GET /aiqc/board', { token })).data!.prod).toEqual({ rate: 95 })
})

// In floating point 0.1 + 0.2 is slightly more than 0.3, so the first row passes only if the sum
// is compared with some tolerance. The refused rows leave 0.1 unaccounted for, reach 0.3 with a
// negative number, or hold no number; a refusal has no `result`.
test.each([
  ['0.1', '0.2', '部分合格'],
  ['0', '0.3', '不合格'],
  ['0.2', '0', undefined],
  ['0.4', '-0.1', undefined],
  ['好', '0.3', undefined],
])('of 0.3, %s passed and %s failed: %s', async (ok, ng, result) => {
  expect((await submit((await raise(0.3)).id, ok, ng)).data?.result).toBe(result)
})

test('a verdict releases what waits once, and stands only together with that', async () => {
  const { id } = await raise(10)
  expect((await submit(id, '10', '0', app.admin)).msg).toBe('检验单不存在')
  // Both verdicts are sent at once, and which of them wins is left open. One must be refused, and
  // the listener must have noted the order a single time.
  const replies = await Promise.all([submit(id, '10', '0'), submit(id, '0', '10')])
  expect(replies.filter(({ ok }) => ok)).toHaveLength(1)
  expect(released.filter((each) => each === id)).toHaveLength(1)

  // Mistyped findings are taken back by whoever typed them, and the order waits again.
  const undo = (by: string) => app.call('POST /qc/insp/undo', { token: by, body: { id } })
  expect((await undo(await app.signIn('manager', OTHER_COMPANY))).ok).toBe(false)
  expect([(await undo(token)).ok, (await undo(token)).msg]).toEqual([true, '该检验单还没有检验结果'])
  expect((await submit(id, '9', '1')).data?.result).toBe('部分合格')

  // The listener's refusal has to undo the verdict as well: the caller gets its message, and the
  // order is still first among those that wait.
  const closed = await raise(10, '已关闭')
  expect((await submit(closed.id, '10', '0')).msg).toBe('工单已关闭')
  const { list } = (await app.call(`GET /qc/insp/list?result=${encodeURIComponent('待检')}`, { token })).data!
  expect(list[0]!.id).toBe(closed.id)
})
