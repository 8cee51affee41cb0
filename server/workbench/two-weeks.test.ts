/**
 * Everybody works for two weeks by nothing but what waits for them on the to-do board. Whatever they settle is gone there,
 * for all, and nothing is left in the end.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { TODO_ORDER, type TodoGroup } from '../../api/workbench/todos'
import { DAY, dayText, instantOf } from '../../api/times'
import { gridOfSeats } from '../../api/meetings/rules'
import { shareTestApp } from '../testing/app'
import { FAN } from '../testing/devices'
import { FIELD_PUNCH } from '../testing/employees'
import { openFactory, OWNER } from '../testing/factory'
import { blank, orderOf } from '../testing/hand-overs'
import { material, newStore, newSupplier } from '../testing/materials'
import { settling } from '../testing/settling'
import { stockRows } from '../warehouse/stock/rows'

const app = await shareTestApp()
/**
 * `by` sends a request as a named person and `idOf` gives that person's user id. All steps below
 * go through them, so rights apply as they do for real users.
 */
const { by, people, idOf, inside } = await openFactory(app, 493)
const settle = settling(by, idOf)
afterAll(() => void vi.useRealTimers())

/**
 * Taken from the real clock before any faking, so that every simulated day counts from the same
 * start.
 */
const first = instantOf(dayText())
/**
 * Only `Date` is faked. Real timers keep running, otherwise requests that wait on one would hang.
 * Day 2 at hour 20 is `first` plus 68 hours.
 */
const setClock = (day: number, hour = 9) =>
  vi.useFakeTimers({ toFake: ['Date'], now: first + day * DAY + hour * 3_600_000 })

/** What waits for somebody, each thing with its kind. */
async function waiting(who: string) {
  const { groups }: { groups: TodoGroup[] } = await by(who, 'GET /todo/board')
  // Kind and content together serve as the identity of a thing, since items of different kinds
  // have no common key. An item whose content changes therefore counts as a new one.
  return groups.flatMap(({ type, items }) =>
    items.map((item) => ({ type, item, text: JSON.stringify([type, item]) })),
  )
}

/** The kinds of what everybody has done, and of what was left to the owner. */
const [done, owners] = [new Set<string>(), new Set<string>()]

/** Somebody does what waits for them. Answers whether there was anything that they could do. */
async function workOff(who: string) {
  let goesOn = false
  // The list is read once, before the first step. What a step brings up for the same person is
  // left to the next round.
  for (const { type, item, text } of await waiting(who)) {
    // Asks the server anew each time, because settling one thing can change the rest of the board.
    const isThere = async () => (await waiting(who)).some((each) => each.text === text)
    // The last step may have settled it with another.
    if (!(await isThere()) || (await settle[type](who, item as never)) === false) continue
    // A settler that answers anything but `false` claims to have done its work, so the very same
    // entry must have left the board. This also keeps the rounds from going on forever over one
    // thing.
    expect(await isThere(), `${who} has done ${text}`).toBe(false)
    done.add(type)
    if (who === OWNER) owners.add(type)
    goesOn = true
  }
  return goesOn
}

/** Everybody works until nobody can go on. The owner does only what is left to them. */
async function workTogether() {
  // The owner's turn stands in the loop's update: `||=` calls `workOff(OWNER)` only if the round
  // has moved nothing. If the owner then settles something, the others get another round, as it
  // may have passed work on to them. The loop ends when neither has anything left that they can
  // do.
  for (let goesOn = true; goesOn; goesOn ||= await workOff(OWNER)) {
    goesOn = false
    // People work one after the other, not at once, so that two of them never settle the same
    // thing at the same time.
    for (const who of people) if (who !== OWNER && (await workOff(who))) goesOn = true
  }
}

/**
 * Set on day 1, and needed by the orders and the invoice of later days.
 */
let party = ''
/**
 * Set on day 0, which has to run before all other days.
 */
let [steel, device, worker] = ['', '', '']
const unsaid = blank('contact', 'tel', 'addr', 'tag')
const purchase = {
  采购类别: '辅料',
  采购明细: '切削液  2  ¥ ｜ 合计 ¥0.00',
  采购总金额: '0',
  采购事由: '换液',
}

/** What comes up on each day. */
const days: Record<number, () => Promise<unknown>> = {
  // Lays the ground for the later days: stock, a bill of materials, a device, suppliers, patrol
  // points and an employee's record.
  async 0() {
    steel = (await by(OWNER, 'POST /mat/save', material({ name: '钢板', unit: '张', price: 2, min: 100 })))
      .sku
    const stocked = { kind: '入库', sku: steel, wh: 'WH-01', loc: 'A-01', rel: '', by: '' }
    // The stock starts at 150, above the minimum of 100. With one sheet for each product and no
    // loss, the orders of 100, 30 and 400 need 530 sheets, so buying cannot be avoided.
    await by(OWNER, 'POST /wms/doc/book', { ...stocked, qty: 150 })
    const bill = { product_code: 'G1', product_name: '支架', sku: steel, mat_name: '', qty: 1, loss_pct: 0 }
    await by(OWNER, 'POST /cost/bom/save', bill)
    device = (await by(OWNER, 'POST /bizdata/device/save', FAN)).id
    const vendor = newSupplier({ name: '宏达钢材', mats: ['钢板'] })
    await by('采购员', 'POST /pur/vendor/save', vendor)
    await by('采购员', 'POST /archive/add', { ...unsaid, kind: 'supplier', name: '远山五金' })
    // Each row is an array with the record in second place. This takes the record of the first
    // row.
    const [[, form]] = (await by(OWNER, 'GET /lists?patrolForms=')).patrolForms.rows
    // The same person owns the points and walks them, so the patrols turn up on one board.
    const guard = { area: '东区', typeId: form.id, ownerId: idOf('巡检员'), users: [idOf('巡检员')] }
    for (const freq of ['每日 1 次', '每周 1 次', '每月 1 次'])
      await by(OWNER, 'POST /patrol/point/save', { point: `配电室 ${freq}`, freq, ...guard })
    const emps: { no: string; userId?: number }[] = await by(OWNER, 'GET /hr/emps')
    // Records of employees have numbers of their own, so the worker is looked up by user id. The
    // `!` holds as long as that person has such a record.
    worker = emps.find(({ userId }) => userId === idOf('操作工'))!.no
    // The date lies 33 days ahead, so on the last day, day 13, it is still 20 days away.
    await by(OWNER, 'POST /hr/emp/save', { no: worker, was: { ce: '' }, now: { ce: dayText(33) } })
  },
  async 1() {
    party = (await by('业务员', 'POST /archive/add', { ...unsaid, kind: 'customer', name: '远帆机械' })).id
    await by('业务员', 'POST /so/save', orderOf(party, 100))
    const terms = { no: 'XS-9', name: '年度合同', amount: 100, sign: '', term: '' }
    await by('业务员', 'POST /contract/add', { party, ...terms, from: dayText(), to: dayText(34) })
    // Adding the contract gives no id that is used here, so it is read back by customer and number
    // for the two nodes below.
    const { contract } = await by('业务员', `GET /contract/detail?party=${party}&no=XS-9`)
    const node = { contract: contract.id, kind: 'accept', amount: 0, dueDate: dayText(2) }
    await by('业务员', 'POST /ctr/node/save', { ...node, name: '验收', owner: '操作工' })
    // Unlike the node before, this one names no owner.
    await by('业务员', 'POST /ctr/node/save', { ...node, name: '回访', owner: '' })
    // The customer's id in the archive has a prefix of two characters, and this endpoint wants the
    // bare number behind it.
    const call = { customer_id: Number(party.slice(2)), type: 'call', content: '报价', next_date: dayText(3) }
    await by('业务员', 'POST /crm/follow/save', call)
  },
  async 2() {
    await by('操作工', 'POST /device/repair/report', { id: device, by: '', fault: '漏油', level: '中' })
    await by('操作工', 'POST /home/ticket/create', { device_id: 0, title: '卡纸', content: '', level: '中' })
    // The leave starts two days on, so there is time to decide on it before it begins.
    const leave = { type: '事假', from: dayText(2), to: dayText(2), reason: '' }
    await by('操作工', 'POST /hr/leave/submit', leave)
    await by('操作工', 'POST /att/field/submit', FIELD_PUNCH)
    await by('操作工', 'POST /att/fix/submit', { date: dayText(), period: '下班卡', reason: '忘了' })
    await by('车间主任', 'POST /approval/docs', { template: 'purchase', vals: purchase })
  },
  async 4() {
    const order = await by(OWNER, 'POST /so/save', orderOf(party, 30))
    // The order's own number ties the work order to it, with the same quantity of 30.
    const plan = { order: order.order_no, qty: 30, unit: '件', ...blank('machine', 'team', 'plan', 'due') }
    await by(OWNER, 'POST /prod/wo/save', plan)
    // The second warehouse has to exist before goods can be sent there, since the move names it by
    // id.
    const { id: toWh } = await by(OWNER, 'POST /wms/warehouse/save', newStore('二号仓', '原料'))
    const move = { sku: steel, fromWh: 'WH-01', qty: 5, toWh, toLoc: '', note: '' }
    await by('仓管员', 'POST /wms/move/send', move)
    // Due back in two days, well within the fortnight, so the loan can run out and be settled.
    const loan = { file: '劳动合同原件', use: '', out: dayText(), due: dayText(2) }
    await by('人事专员', 'POST /hr/archive/lend', { emp: worker, ...loan })
    const to = { dept: '质检部', pos: '检验员', date: dayText(3), kind: '平级调动', reason: '' }
    await by('人事专员', 'POST /hr/transfer/submit', { emp: worker, ...to })
  },
  async 5() {
    const visit = { ...blank('phone', 'org', 'reason', 'plate_no', 'idcard', 'host'), name: '罗师傅' }
    // The visitor is registered, then approved by the host, then let in, each step with the same
    // id. Nothing here signs the visitor out: that remains for somebody's board.
    const { id } = await by(OWNER, 'POST /park/access/visitor/save', { ...visit, host_id: idOf('仓管员') })
    await by('仓管员', 'POST /park/access/visitor/approve', { id, pass: 1 })
    await by(OWNER, 'POST /park/access/visitor/in', { id })
    // More than there is: the workshop has to wait for the buyer, and the buyer for the supplier.
    await by('业务员', 'POST /so/save', orderOf(party, 400))
  },
  async 6() {
    await by('操作工', 'POST /ops/save', { kind: 'in', mat_name: '胶水', qty: 2 })
    const notice = { title: '盘点', type: '通知', body: '—', scope: '全员', needRead: true, top: false }
    await by('人事专员', 'POST /ann/save', notice)
    const bill = {
      id: 0,
      customer: '远帆机械',
      amount: '500',
      ...blank('received', 'order_no', 'invoice_no'),
    }
    await by('会计', 'POST /ar/save', { ...bill, bill_date: dayText(), due_date: dayText(2) })
  },
  async 7() {
    const { id: supplier_id } = (await by('采购员', 'GET /lists/window?list=vendors')).rows[0]
    // 9,000 sheets at 9 come to 81,000, against a price of 2 on the material itself.
    const dear = {
      supplier_id,
      expect_date: dayText(1),
      wh: 'WH-01',
      items: [{ sku: steel, qty: 9000, price: 9 }],
    }
    await by('采购员', 'POST /pur/order/save', dear)
    // The count must state what the system holds now, and a week of work has changed that. It is
    // therefore read from the stock, and one more is reported as found, which leaves a difference
    // of 1 to decide on.
    const { qty: sys } = (await inside(stockRows)).find(({ sku, wh }) => sku === steel && wh === 'WH-01')!
    await by('仓管员', 'POST /wms/count/submit', {
      wh: 'WH-01',
      by: '',
      lines: [{ sku: steel, sys, real: sys + 1 }],
    })
    await by('业务员', 'POST /sales/invoice/save', { party, order: '', amt: 100, taxRate: 13, title: '' })
    // The department comes before its budget, and the budget before the claim and the request,
    // which both name them.
    await by(OWNER, 'POST /dept/save', { name: '生产部' })
    await by(OWNER, 'POST /expense/budget/add', { dept: '生产部', item: '办公费用', amt: 9000 })
    const expense = { dept: '生产部', item: '办公费用', memo: '扩产' }
    await by('财务总监', 'POST /expense/claim', { ...expense, amt: 90 })
    // Asks to raise the yearly budget from 9,000 to 20,000.
    await by('会计', 'POST /expense/request', { ...expense, scope: '年度', month: 1, newV: 20_000 })
    const message = { content: '底价', ckey: 'all', kind: 'chat', toId: 0 }
    await by('操作工', 'POST /msg/force/request', message)
    const { sku } = await by('仓管员', 'POST /mat/save', material({ name: '胶水', unit: '桶', price: 30 }))
    await by('仓管员', 'POST /inv/batch/in', {
      sku,
      name: '胶水',
      unit: '桶',
      qty: 5,
      wh: 'WH-01',
      exp_date: dayText(33),
    })
  },
  async 8() {
    const room = { name: '小会议室', location: '2F', capacity: 4, open_h: 7, close_h: 20, note: '' }
    // `need_approve` makes the booking below wait for the room's keeper instead of standing at
    // once.
    const keeping = { admin_ids: [idOf('会议室管理员')], need_approve: 1, remind_min: 15, photos: [] }
    const layout = { device_ids: [], seat_layout: gridOfSeats([], 1, 2) }
    const { id: room_id } = await by(OWNER, 'POST /meet/room/save', { ...room, ...keeping, ...layout })
    const time = { date: dayText(1), start: '10:00', end: '12:00', remind_min: 15 }
    await by('操作工', 'POST /meet/book', {
      room_id,
      title: '例会',
      ...time,
      attendees: 3,
      dept: '',
      note: '',
    })
    // The same visitor as on day 5, but nobody approves the visit here, so it has to be found on
    // the board.
    const visit = { ...blank('phone', 'org', 'reason', 'plate_no', 'idcard', 'host'), name: '罗师傅' }
    await by(OWNER, 'POST /park/access/visitor/save', { ...visit, host_id: idOf('仓管员') })
    // The guest can join only with the code that this invitation returns.
    const { code } = await by(OWNER, 'POST /company/invite/create', { deptName: '生产部', expireDays: 7 })
    const guest = { code, name: '新同事', phone: '13900000009', password: 'secret-1' }
    await by(OWNER, 'POST /company/invite/join', guest)
    const { slug } = await by('店长', 'POST /shop/site/create', { name: '小店' })
    await by('店长', 'POST /shop/product/save', { name: '名片', price: 10 })
    const [{ id }] = (await by('店长', 'GET /shop/products')).products
    const person = { customer: '周姐', phone: '13900000001', receipt: 'r'.repeat(43) }
    const cart = { cart: `${id}x1`, otype: '到店自取', total: '10' }
    // The site and its product must exist by now, as the address holds the site's slug and the
    // cart the product's id.
    await fromOutside(`/shop/${slug}/checkout`, { ...person, ...cart })
    await fromOutside('/factory/portal.html?cid=493', { ...person, product: '支架', qty: '100' })
  },
}

/**
 * Posts as an HTML form would, with no token, as customers have no account. `days` may use this
 * constant although it stands above it, because its functions run only once the module has loaded.
 */
const fromOutside = (url: string, form: Record<string, string>) =>
  app.fastify.inject({
    method: 'POST',
    url,
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    payload: new URLSearchParams(form).toString(),
  })

test('two weeks pass, and everything is done', async () => {
  // Each day has two passes, at 9 and at 20 o'clock. The later one picks up what falls due during
  // the day.
  for (let day = 0; day < 14; day++)
    for (const hour of [9, 20]) {
      setClock(day, hour)
      // New records come only in the morning. Days 3 and 9 to 13 have no entry and bring only what
      // time itself brings up.
      if (hour === 9) await days[day]?.()
      await workTogether()
    }
  // The owner is among `people`, so nothing may be left there either.
  const left = await Promise.all(people.map(waiting))
  expect(left.flat().map(({ text }) => text)).toEqual([])
  // Nobody else may settle these, in a company with the recommended roles. The announcement is for everybody.
  expect([...owners].toSorted()).toEqual(
    'ann appr budget count field inside join move purchase release'.split(' '),
  )
  // Other tests tell of these.
  const elsewhere = 'alarm upkeep camera pick return review guest case'.split(' ')
  expect(TODO_ORDER.filter((type) => !done.has(type))).toEqual(elsewhere)
})
