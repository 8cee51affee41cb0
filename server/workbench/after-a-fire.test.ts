/** The works has burnt: whoever writes something off leaves nobody waiting for it, and whoever acts next hears of it. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { FAN } from '../testing/devices'
import { openFactory, OWNER } from '../testing/factory'
import { material } from '../testing/materials'

const app = await shareTestApp()
const { by, idOf } = await openFactory(app, 492)

/**
 * Title and content are joined by a full-width colon, so one pattern can check both.
 */
const unread = async (who: string): Promise<string[]> =>
  (await by(who, 'GET /notice/list')).list.flatMap(
    ({ is_read, title, content }: { is_read: boolean; title: string; content: string }) =>
      is_read ? [] : `${title}：${content}`,
  )
/**
 * A group that the board does not list counts as 0. A zero therefore says something only beside a
 * higher count under the same name, as with 待安排生产 below, which goes 0, 1, 0.
 */
const waiting = async (who: string, name: string) =>
  (await by(who, 'GET /todo/board')).groups.find((group: { name: string }) => group.name === name)?.count ?? 0

test('an order whose goods were written off is no longer to be sent, but to be made again', async () => {
  // Takes an order through to finished goods, so each call leaves 60 chairs in stock and an order
  // that can be sent.
  const order = async (customer_name: string, deliver_date: string) => {
    const items = [{ product_code: 'CY', product_name: '餐椅', unit: '把', qty: 60, price: 380 }]
    const head = { customer_id: 0, customer_name, order_date: '', deliver_date }
    const { id: order_id } = await by('业务员', 'POST /so/save', { ...head, items })
    await by('业务员', 'POST /so/to-wo', { order_id })
    const [{ id: wo_id }] = (await by('业务员', `GET /so/detail?id=${order_id}`)).wos
    await by('车间主任', 'POST /wo/finish', { wo_id, good_qty: 60, bad_qty: 0 })
    return order_id
  }
  // The order that is due later is saved first. If goods went out by order of saving, the states
  // expected below would be the other way round.
  const late = await order('青禾学校', '2099-12-20')
  const early = await order('湖滨民宿', '2099-11-30')
  expect([await waiting('业务员', '待发货结算'), await waiting('业务员', '待安排生产')]).toEqual([2, 0])

  // Two orders brought in 120 chairs, and 50 burn. Of the 70 left, 60 cover the early order and 10
  // go to the late one, which then lacks 50. The text in `rel` comes back in the notice as the
  // reason.
  const burnt = { kind: '出库', sku: 'CY', wh: 'WH-02', qty: 50, loc: '', rel: '火灾报废', by: '' }
  await by('仓管员', 'POST /wms/doc/book', burnt)
  const states = async () => {
    const { list } = await by('业务员', 'GET /so/list')
    return [early, late].map((order) => list.find(({ id }: { id: number }) => id === order))
  }
  // What is left goes to the order that is due first.
  expect(await states()).toMatchObject([
    { ready: true, missing: [], makeable: false },
    { ready: true, missing: [{ qty: 50 }], makeable: true },
  ])
  // The list must match in full, so no notice that the goods of 青禾学校 have come in may still be
  // unread beside the one that says they are short.
  expect(await unread('业务员')).toEqual([
    expect.stringMatching(
      /^⚠️ 订单的货不够了：SO-\d+-\d+ 青禾学校 · 餐椅 50 把 已出库（火灾报废），请重新生产$/,
    ),
    expect.stringMatching(/^📦 订单的货已入库：SO-\d+-\d+ 湖滨民宿/),
  ])
  expect(await waiting('业务员', '待安排生产')).toBe(1)
  // The order already had a work order, yet it can be dispatched a second time, and that takes it
  // off the list.
  await by('业务员', 'POST /so/to-wo', { order_id: late })
  expect(await waiting('业务员', '待安排生产')).toBe(0)
})

test('a work order whose pieces burnt before they were received ends, and its order is dispatched again', async () => {
  const items = [{ product_code: '', product_name: '茶几', unit: '张', qty: 10, price: 300 }]
  const head = { customer_id: 0, customer_name: '湖滨民宿', order_date: '', deliver_date: '2099-12-01' }
  const { order_no: order } = await by('业务员', 'POST /so/save', { ...head, items })
  const { sku } = await by('仓管员', 'POST /mat/save', material({ name: '木板', unit: '张', price: 9 }))
  // All 9 boards that come in are picked below, which is where the 9张 in the question comes from.
  const stocked = { kind: '入库', sku, wh: 'WH-01', qty: 9, loc: '', rel: '', by: '' }
  await by('仓管员', 'POST /wms/doc/book', stocked)
  const plan = { order, qty: 10, unit: '张', machine: '', team: '', plan: '', due: '' }
  const { no } = await by(OWNER, 'POST /prod/wo/save', plan)
  await by('车间主任', 'POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 9, by: '' })
  // 4 of 10 pieces are not the whole order, so receiving is refused. The 6 bad ones reported later
  // bring it to 4 + 6 = 10, and the call is then answered.
  await by('车间主任', 'POST /prod/wo/report', { no, qty: 4 })
  await expect(by('车间主任', 'POST /prod/wo/received', { no })).rejects.toThrow('该工单尚未完工')
  // Taken before the work order ends and compared as a difference, so whatever else waits for the
  // owner does not matter.
  const before = await waiting(OWNER, '待安排生产')
  await by('车间主任', 'POST /prod/wo/report', { no, qty: 0, bad: 6 })
  // Without `confirmed` the answer is a question; the same call is then repeated with it.
  const { question } = await by('车间主任', 'POST /prod/wo/received', { no })
  expect(question).toContain('已领 木板 9张，没用完的请退回仓库')
  await by('车间主任', 'POST /prod/wo/received', { no, confirmed: true })
  expect(await unread('仓管员')).toContainEqual(expect.stringMatching(/^⛔ 工单已结束：.*茶几 不用再做了/))
  expect(await waiting(OWNER, '待安排生产')).toBe(before + 1)
  const { products } = await by(OWNER, `GET /prod/wo/draft?order=${order}`)
  // The draft offers all 10 pieces again, including the 4 that were reported good.
  expect(products).toMatchObject([{ prod: '茶几', qty: 10 }])
})

test('a machine that is scrapped stops its line, and the accountant takes it out of the books', async () => {
  const leader = { id: `u${idOf('车间主任')}`, name: '车间主任' }
  const plan = { name: '二厂生产线', machines: ['带锯'], leader, cap: 100, type: '', team: '' }
  const { id: line } = await by(OWNER, 'POST /line/new', plan)
  const { id } = await by(OWNER, 'POST /bizdata/device/save', { ...FAN, name: '带锯', line })
  await by('车间主任', 'POST /line/switch', { id: line, run: true })
  // No field here holds the device's id. The name 带锯 is what the asset and the device have in
  // common.
  const asset = { name: '带锯', cat: 'machine', origin_value: '120000', buy_date: '2024-01-10' }
  const rest = { spec: '', use_dept: '', location: '', keeper: '', dep_years: '', salvage_rate: '' }
  await by('会计', 'POST /fin/asset/save', { id: 0, ...asset, ...rest })

  const scrapped = { id, as: '报废', reason: '火灾烧毁' }
  // The reply names the line only because it was switched on above.
  expect(await by('设备管理员', 'POST /device/shelve', scrapped)).toEqual({ stoppedLine: line })
  expect(await unread('车间主任')).toContain('⛔ 产线已停机：二厂生产线：带锯 已报废')
  expect(await unread('会计')).toContain(
    `⛔ 设备已报废：${id} 带锯 已报废\n固定资产 FA-0001 带锯 仍在计提折旧，请在「固定资产」中删除`,
  )
})
