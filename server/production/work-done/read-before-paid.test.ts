/*
 * Types doubtful or late figures into a test plant and checks the question that comes back, the
 * wages and the finished quantity. Plants are opened through `askedPlant`, whose `call` wraps the
 * shared app: it notes the text of a question in `asked`, answers it and sends the same body
 * again. In a plant that says `same` the doubtful request ends in a refusal and pays nothing; in
 * one that says `other` the figure is taken. The default step pays 0.5 a piece, which is how the
 * expected wages come about.
 */
import { expect, test } from 'vitest'
import type { Reply } from '../../../api/contract'
import { dayText } from '../../../api/times'
import { shareTestApp, type TestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'
import { workOrderOf, WORKORDERS } from '../orders/records'
import { monthWages, PROCESS_LOGS } from '../structure/process-logs'

const app = await shareTestApp()
/**
 * Counted up before each plant is opened, so the tests share one app but no two plants share a
 * company or see each other's reports.
 */
let companies = 9600

/** A plant whose people answer each question as `says` tells, and which keeps what they were asked. */
async function askedPlant(says: 'same' | 'other', steps: object[] = [{}]) {
  const asked: string[] = []
  const call: TestApp['call'] = async (key, given) => {
    if (!key.startsWith('POST')) return app.call(key, given)
    // Starts empty on each call, so an answer holds for one request and its repeats. The next
    // doubtful request is asked about anew.
    const twins: Record<string, string> = {}
    // Ends on success or on a refusal without a `twin`. Answers pile up in `twins`, so a repeat
    // that meets a second question still carries the answer to the first.
    for (;;) {
      const reply: Reply = await app.call(key, { ...given, body: { ...(given!.body as object), twins } })
      if (reply.ok || !reply.twin) return reply as never
      asked.push(reply.msg!)
      twins[reply.twin.id] = says
    }
  }
  return { asked, ...(await openPlant({ ...app, call }, ++companies, '货架', steps)) }
}

const WAYS = ['工序报工', '扫码报工', '生产报工', '产线派工', '工单工序', '整单报工'] as const

test.each(WAYS)('600 typed for 60 by %s is asked about before it is paid', async (way) => {
  const { asked, dispatch, pick, ways, wages, order } = await askedPlant('same')
  const no = await dispatch('货架', 60, '裁切')
  await pick(no)
  await expect(ways[way](600, no, 1)).rejects.toThrow('请改正后再提交')
  expect(asked).toEqual(['本次报 600件，计划只有 60件。数量填对了吗？'])
  // The refusal must leave no trace: neither the order's finished count nor the wages move from
  // zero.
  expect([(await order(no)).done, await wages()]).toEqual([0, 0])
})

test('600 typed in place of a right 60 is asked about as well', async () => {
  const { asked, dispatch, ways, wages, inside, post } = await askedPlant('same')
  await ways.扫码报工(60, await dispatch('货架', 60, '裁切'), 1)
  // The last log is that of the scan just made, and its `no` is how a correction names it.
  const { no } = (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!
  await expect(post('/proc/undo', { no, qty: 600 }, 'staff')).rejects.toThrow('请改正后再提交')
  // 50 is under the plan of 60 and raises no question. It replaces the 60 instead of adding to it,
  // so the wages are 50 × 0.5 = 25.
  await post('/proc/undo', { no, qty: 50 }, 'staff')
  expect([asked, await wages()]).toEqual([['本次报 600件，计划只有 60件。数量填对了吗？'], 25])
})

test('600 typed for 60 is asked about on the second report already, and so is what a shift is corrected to', async () => {
  const { asked, dispatch, ways, wages, get, post, station } = await askedPlant('same')
  // A plan of 2000 lies far above 600, so here the question can only come from the earlier report
  // of 60.
  const no = await dispatch('货架', 2000, '裁切')
  await ways.扫码报工(60, no, 1)
  await expect(ways.扫码报工(600, no, 1)).rejects.toThrow('请改正后再提交')
  await post('/floor/end-report', { ...station(1), outQty: 60, bad: 0, inputs: [], energy: [] }, 'staff')
  const [{ id }] = (await get('/floor/shifts')).list
  // Raises the shift's output to 600 while 60 were reported, hence the 540 in the second question.
  // The wages stay at 60 × 0.5 = 30.
  const correct = { id, was: { outQty: 60 }, now: { outQty: 600 } }
  await expect(post('/floor/end-report/correct', correct, 'staff')).rejects.toThrow('请改正后再提交')
  const questions = ['本次报 600件，最近每次最多报 60件', '其中 540件 没有报工，不计工资']
  expect([asked, await wages()]).toEqual([questions.map((each) => `${each}。数量填对了吗？`), 30])
})

test('ten times the right number is also asked about where a worker’s reports hold a day’s pieces, or a few', async () => {
  const { asked, dispatch, ways } = await askedPlant('other')
  const no = await dispatch('货架', 9000, '裁切')
  // The most so far is nothing odd.
  for (const qty of [40, 190, 3, 180, 204]) await ways.工序报工(qty, no, 1)
  expect(asked).toEqual([])
  // 204 passed right after a best of 190, but 350 against 204 is asked about although it is less
  // than double.
  await ways.工序报工(350, no, 1)
  expect(asked).toEqual(['本次报 350件，最近每次最多报 204件。数量填对了吗？'])
})

test('ten times as many as a worker makes at other times are asked about, and so are 80 hours of a day', async () => {
  const { asked, dispatch, ways, post, get } = await askedPlant('other', [{ mode: '计时', rate: 30 }])
  const no = await dispatch('货架', 9000, '裁切')
  // These three are scanned while the 600 goes in another way, so the comparison must span the
  // ways of reporting.
  for (const qty of [40, 60, 50]) await ways.扫码报工(qty, no, 1)
  await ways.工序报工(600, no, 1)
  expect(asked.at(-1)).toBe('本次报 600件，最近每次最多报 60件。数量填对了吗？')
  const [op] = (await get(`/prod/wo?no=${no}`)).ops
  const report = { wo_no: no, op_id: op.id, op_seq: 1, op_name: '裁切', good_qty: 8, bad_qty: 0, remark: '' }
  await post('/prodreport/save', { ...report, hours: 80 }, 'staff')
  expect(asked.at(-1)).toBe('实际工时 80 小时。数量填对了吗？')
  // Whoever confirms it reads that, and what it costs.
  const [waiting] = (await get('/prodreport/list?pending=1')).list
  // The wage is 80 hours × 30 = 2400, and the 8 pieces play no part in it.
  expect(waiting).toMatchObject({ hours: 80, wage: 2400, doubt: '实际工时 80 小时' })
})

test('April’s tickets that are entered in May are paid in April, and so is a report whose day is corrected', async () => {
  const { dispatch, inside, post, rt, wages, order } = await askedPlant('other')
  const no = await dispatch('货架', 500, '裁切')
  // Forty days is longer than any month, so this day falls in an earlier month than today whenever
  // the test runs.
  const april = dayText(-40)
  const by = { id: 'u3', name: '李小满' }
  // The first seven characters are year and month. Given as both start and end, they limit the
  // result to that one month.
  const paid = async (day: string) =>
    (await inside((change) => monthWages(change, day.slice(0, 7), day.slice(0, 7)))).map(({ cents }) => cents)
  const { log } = await post('/proc/report', { rt, step: 1, qty: 40, wo: no, by, day: april })
  expect([log.date, await paid(april), await paid(dayText())]).toEqual([april, [2000], []])
  const second = (await post('/proc/report', { rt, step: 1, qty: 60, wo: no, by })).log
  expect(second.date).toBe(dayText())
  // Changes quantity and day at once. The earlier month then holds 40 + 50 = 90 pieces, at 0.5
  // each 4500 cents.
  await post('/proc/undo', { no: second.no, qty: 50, day: april })
  // The filter drops zero amounts: a row may remain in the current month as long as it carries no
  // money.
  expect([await paid(april), (await paid(dayText())).filter(Boolean)]).toEqual([[4500], []])
  expect([(await order(no)).done, await wages()]).toEqual([90, 45])
  await expect(post('/proc/undo', { no: second.no, qty: 50, day: dayText(1) })).rejects.toThrow(
    '不能晚于今天',
  )
})

test('a day of wiring needs no quantity, and its hours are paid, corrected and withdrawn', async () => {
  const { dispatch, post, get, order, wages, inside } = await askedPlant('other', [
    { mode: '计时', rate: 30 },
  ])
  const no = await dispatch('货架', 5, '裁切')
  const [op] = (await order(no)).ops
  const report = { wo_no: no, op_id: op.id, op_seq: 1, op_name: '裁切', good_qty: 0, bad_qty: 0, remark: '' }
  await expect(post('/prodreport/save', report, 'staff')).rejects.toThrow('请填写完成数量')
  await post('/prodreport/save', { ...report, hours: 8 }, 'staff')
  const [{ id }] = (await get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id, action: 'pass' })
  // 8 hours × 30 = 240 are paid, while the order's finished count stays at 0 because no pieces
  // were made.
  expect([await wages(), (await order(no)).done]).toEqual([240, 0])
  const log = (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!
  await post('/proc/undo', { no: log.no, qty: 0, hours: 6 })
  // Moves the day without naming hours, and the corrected 6 hours survive: 6 × 30 = 180. The same
  // call with neither hours nor day withdraws the log.
  await post('/proc/undo', { no: log.no, qty: 0, day: dayText(-1) })
  expect(await wages()).toBe(180)
  await post('/proc/undo', { no: log.no, qty: 0 })
  expect(await wages()).toBe(0)
})

test('an order for cartons is reported on in pairs, on each screen', async () => {
  const { dispatch, post, get, order, wages, inside } = await askedPlant('other')
  const no = await dispatch('货架', 30, '裁切')
  // Changes the unit on the stored order, so its 30 now means 30 cartons of 12, which the screens
  // must show as 360 pieces.
  await inside(async (change) =>
    WORKORDERS.put(change, { ...(await workOrderOf(change, no)), unit: '箱(12件)' }),
  )
  const [{ ops }] = (await get('/prodreport/orders')).orders
  expect(ops[0]).toMatchObject({ unit: '件', qty: 360, done: 0 })
  const board = await get(`/prod/op/board?op=${encodeURIComponent('裁切')}`)
  expect(board.orders[0]).toMatchObject({ unit: '件', qty: 360, rep_good: 0 })
  const named = { wo_no: no, op_id: ops[0].id, op_seq: 1, op_name: '裁切', bad_qty: 0, remark: '' }
  await post('/prodreport/save', { ...named, good_qty: 100, unit: '件' }, 'staff')
  const [waiting] = (await get('/prodreport/list?pending=1')).list
  expect(waiting).toMatchObject({ good_qty: 100, unit: '件', plan: 360, wage: 50 })
  await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
  // Whoever names no unit, as the assistant does, counts as the order does.
  await post('/prodreport/save', { ...named, good_qty: 2 }, 'staff')
  const [second] = (await get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id: second.id, action: 'pass' })
  // The 2 cartons count as 24 pieces, so 124 × 0.5 = 62 is paid. The operation's own count is in
  // cartons, 124 / 12 or about 10.333, hence the rounding.
  expect([await wages(), (await order(no)).ops[0].done]).toEqual([62, expect.closeTo(124 / 12, 3)])
})

test('an order of the sales chain has a plan, too, and without any order a dispatch does', async () => {
  const { asked, chain, post, rt, ways, wages } = await askedPlant('same')
  const { no } = await chain()
  await expect(ways.工序报工(1000, no, 1)).rejects.toThrow('请改正后再提交')
  // A dispatch of 60 with no work order behind it. The next report names no order either, so this
  // is the plan its 600 is measured against.
  const work = { rt, step: 1, qty: 60, hours: 0, plan: '', wo: '', members: [WORKER.id] }
  await post('/floor/dispatch/save', work)
  await expect(ways.扫码报工(600, '', 1)).rejects.toThrow('请改正后再提交')
  expect(asked).toEqual([
    '本次报 1,000件，计划只有 100件。数量填对了吗？',
    '本次报 600件，计划只有 60件。数量填对了吗？',
  ])
  expect(await wages()).toBe(0)
})
