/*
 * Drives carriers and shipments through the app's endpoints and reads the outcome back from the
 * lists. The tests share one app with its demonstration data and build on each other: ids and
 * numbers count on from the five carriers and two shipments there, and the third test deletes
 * carrier 1001, so those after it send with 1002. Moving or adding a test can therefore change the
 * numbers that another one expects.
 */
import { expect, test } from 'vitest'
import type { ListChanges } from '../../../api/lists'
import type { Stored } from '../../../api/records'
import { dayText } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
const post = (path: string, body: object, token = app.manager) =>
  app.call(`POST /logi/${path}`, { token, body })
/**
 * The list comes as pairs of key and row, and a pair without a row is left out. Sorted by key, the
 * newest entry is the last, which the tests count on when they take `at(-1)`.
 */
async function listOf<Name extends 'carriers' | 'logiOrders'>(name: Name, token = app.manager) {
  const reply = await app.call(`GET /lists?${name}=`, { token })
  return (reply.data![name] as ListChanges<Stored<Name>>).rows
    .toSorted(([a], [b]) => a - b)
    .flatMap(([, row]) => row ?? []) as Stored<Name>[]
}

const goods = (name: string, wt: number) => ({ name, spec: '', vol: 0.1, wt, qty: 2 })
/**
 * The line with the blank name is dropped on saving, so 1000 + 2000 = 3000 is the weight and 2 + 2
 * = 4 the pieces.
 */
const order = {
  vid: 1001,
  items: [goods('春联', 1000), goods(' ', 500), goods('福字', 2000)],
  from: '',
  via: '',
  to: '成都',
  whId: 'WH-02',
  fromAddr: '',
  fromTel: '',
  toCo: '',
  toAddr: '',
  toTel: '',
  car: '整车',
}

test('a carrier keeps its rating through an edit, and an old page makes no second one of it', async () => {
  const first = (await listOf('carriers'))[0]!
  const edit = (id: number, was: object, now: object) => post('vendor/save', { id, was, now })
  // The rating isn't the form's to set: 1 is sent along, yet the carrier keeps its 5.
  expect((await edit(first.id, { pay: first.pay }, { pay: '现结', rate: 1 })).ok).toBe(true)
  expect((await edit(3, {}, { pay: '现结' })).msg).toMatch('不存在')
  // A whole row with an id but without `was` is what an old page sends; it must neither overwrite
  // the carrier nor add one.
  expect((await post('vendor/save', { ...first, pay: '年结' })).msg).toMatch('页面已更新，请刷新后重试')
  const fresh = { ...first, id: undefined }
  expect((await post('vendor/save', { ...fresh, name: ' ' })).msg).toBe('请填写名称')
  expect((await post('vendor/save', { ...fresh, name: '新车队' })).data).toEqual({ id: 1006 })
  const all = await listOf('carriers')
  expect([all[0], all.at(-1)]).toMatchObject([
    { pay: '现结', rate: 5 },
    { name: '新车队', rate: 4 },
  ])
  // `fresh` had copied the first carrier's licence date, so that is the old value here. Nine days
  // are within the 30 of the reminder.
  await edit(1006, { licExp: first.licExp }, { licExp: dayText(9) })
  const { reminders } = (await app.call('GET /dashboard/cfg', { token: app.manager })).data!
  expect(reminders.flatMap(({ lines }) => lines)).toContain(`新车队 驾驶证（${dayText(9)}）`)
})

test("a worker sees the carriers without the drivers' identity numbers", async () => {
  expect((await listOf('carriers'))[0]).toHaveProperty('driverId')
  expect((await listOf('carriers', app.staff))[0]).not.toHaveProperty('driverId')
})

test('the back end sums, prices and numbers a shipment, which outlives its carrier', async () => {
  // State and sales order are sent along but ignored: the shipment starts at 待接单 and has no
  // `soNo`.
  const { no } = (await post('order/save', { ...order, st: '已签收', soNo: 'SO-1' })).data
  expect(no).toMatch(/^LG\d{6}003$/)
  await post('order/save', { ...order, fee: 0 })
  await post('vendor/del', { id: 1001 })
  const [placed, free] = (await listOf('logiOrders')).slice(-2)
  // The fee is 3 tonnes at ¥106, the middle of the carrier's 61 to 151. A fee that is given stays,
  // even 0.
  expect(placed).toMatchObject({
    no,
    st: '待接单',
    vname: '渝蓉通运输有限公司',
    cargo: '春联 等2项',
    weight: 3000,
    vol: 0.2,
    pieces: 4,
    fee: 318,
    from: '',
    wh: { name: '成品仓' },
  })
  expect(placed).not.toHaveProperty('soNo')
  expect(free!.fee).toBe(0)

  await post('order/del', { id: free!.id })
  // The deleted shipment had the fourth number, which isn't given out again.
  expect((await post('order/save', { ...order, vid: 1002 })).data.no).toMatch(/005$/)
})

test('the goods of one sale get one delivery note', async () => {
  const sent = { ...order, vid: 1002, sent: 'S-2200' }
  const { no } = (await post('order/save', sent)).data
  expect((await post('order/save', sent)).msg).toBe(`S-2200 已有发货单 ${no}`)
})

test.each([
  [{ vid: 3 }, '请先在比价结果里选一家物流商'],
  [{ items: [goods('', 10)] }, '请至少填写一行商品明细'],
  [{ whId: 'WH-99' }, '仓库不存在'],
])('a shipment with %j is refused', async (wrong, msg) => {
  expect((await post('order/save', { ...order, vid: 1002, ...wrong })).msg).toBe(msg)
})

test('a shipment takes each step once and in order, and its tracking tells them', async () => {
  await post('order/save', { ...order, vid: 1002 })
  const { id } = (await listOf('logiOrders')).at(-1)!
  const step = (status: string, trackingNo = '', token = app.manager) =>
    post('order/status', { id, status, trackingNo }, token)
  expect((await step('已签收')).msg).toBe('该单状态为「待接单」，下一步是「已接单」')
  expect((await step('已接单', '', await app.signIn('admin', OTHER_COMPANY))).msg).toMatch('不存在')
  // Two people take the same step at once, and just one of them may succeed.
  expect(
    (await Promise.all([step('已接单'), step('已接单', '', app.admin)])).filter(({ ok }) => ok),
  ).toHaveLength(1)
  await step('运输中', 'YD1')
  await step('已签收')
  expect((await step('运输中')).msg).toBe('该单已签收，流程结束')
  // The last step came with an empty tracking number, which must not wipe out YD1.
  const { trackingNo, track } = (await listOf('logiOrders')).at(-1)!
  expect(trackingNo).toBe('YD1')
  expect(track.map(({ node }) => node)).toEqual(['已下单', '已接单', '运输中', '已签收'])
})
