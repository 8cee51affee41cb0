/** In a company of another trade than printing, each recommended role does a day of the work that its note promises. */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../../api/org/role-templates'
import { dayText, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { FAN } from '../../testing/devices'
import { material, newSupplier } from '../../testing/materials'

const app = await shareTestApp()
const { post, get } = await openCompany(app, 490)
/**
 * The days below take a `post` of their own that shadows this one, so a day that needs the owner
 * in between calls `asOwner`.
 */
const asOwner = post
const [today, month] = [dayText(), thisMonth()]
const PHOTO = 'data:image/jpeg;base64,/9j/4AAQ'
/** What a form leaves empty. */
const blank = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))

/**
 * A day gets its requests already bound to the person under test, so it doesn't borrow the owner's
 * rights by accident. What goes through `asOwner`, `hubOrder` or `claim` is still sent as the
 * owner.
 */
interface Day {
  /** Sends a request as who has the role. A refusal throws with its message. */
  post(path: string, body?: object): Promise<any>
  get(path: string): Promise<any>
  rows(list: string): Promise<any[]>
}

/**
 * The same person in the two forms that the requests take: `u3` here, the bare number 3 below.
 */
const member = { id: 'u3', name: '李小满' }
const staff = 3

// What the others bring: a material, an order, a leave and a claim.
const sku: string = (await post('/mat/save', material({ name: '冷轧钢板', unit: '张' }))).sku
await post('/hr/emp/enrol')
await post('/dept/save', { name: '生产部' })
const customer: string = (
  await post('/archive/add', {
    ...blank('contact', 'tel', 'addr', 'tag'),
    kind: 'customer',
    name: '远帆机械',
  })
).id
await post('/expense/budget/add', { dept: '生产部', item: '办公费用', amt: 9000 })
/**
 * A function and not a value, because the order exists only once the buyer's day has saved it.
 */
const hubOrder = async () => (await get('/pur/po/numbers'))[0].no as string
/**
 * Two roles decide on a claim, so each call enters a fresh one of 90.
 */
const claim = async () =>
  (await post('/expense/claim', { dept: '生产部', item: '办公费用', amt: 90, memo: '' })).no as string

/** In the order in which the work passes from one to the next. */
const DAYS: Record<string, (day: Day) => Promise<unknown>> = {
  // Leaves two orders for the warehouse, which receives them by separate paths: 100 sheets through
  // `/pur/order/save` and 10 screws through `/pur/po/save`.
  async 采购员({ post }) {
    const { id: vid } = await post('/pur/vendor/save', newSupplier({ name: '宏达钢材', mats: ['冷轧钢板'] }))
    await post('/pur/quotation/save', { vid, sku, price: 2, taxRate: 13, valid: dayText(30) })
    const items = [{ sku, qty: 100, price: 2 }]
    await post('/pur/order/save', { supplier_id: vid, expect_date: dayText(3), wh: 'WH-01', items })
    const supplier = { ...blank('contact', 'tel', 'addr', 'tag'), name: '远山五金' }
    const { id: supId } = await post('/archive/add', { kind: 'supplier', ...supplier })
    const terms = { unit: '个', ...blank('contractNo', 'payTerm', 'terms') }
    await post('/pur/po/save', { supId, name: '螺丝', qty: 10, price: 2, expectDate: today, ...terms })
  },

  async 仓管员({ post, get, rows }) {
    const [{ iid }] = (await rows('purchases')) as [{ iid: number }]
    // 100 arrive and 90 are good. The 10 rejected ones are what the return in the next lines is
    // about.
    await post('/pur/receipt/create', { iid, total: 100, good: 90, why: '受潮', wh: 'WH-01', loc: '' })
    const [{ no }] = (await rows('purchaseReturns')) as [{ no: string }]
    await post('/pur/return/close', { no, way: '退款' })
    const arrival = await get(`/pur/po/arrival?no=${await hubOrder()}`)
    expect(arrival.lines).toMatchObject([{ name: '螺丝', toReceive: 10 }])
    // Who receives goods is told how many to expect, but not the price of 2 that the buyer
    // entered.
    expect(arrival.lines[0]).not.toHaveProperty('price')
    const signed = { name: '王强', img: PHOTO }
    // `counts` holds one entry for the one line of the arrival, and its 10 good pieces use up the
    // `toReceive` of 10.
    await post('/pur/po/receive', {
      po: arrival.no,
      date: today,
      whId: 'WH-01',
      bin: 'A-02',
      counts: [{ ok: 10, bad: 0 }],
      photos: { delivery: [PHOTO], receipt: [PHOTO] },
      signs: { delivery: signed, receiver: signed, reviewer: signed },
    })
    const move = { sku, wh: 'WH-01', ...blank('loc', 'rel', 'by') }
    await post('/wms/doc/book', { ...move, kind: '入库', qty: 20 })
    await post('/wms/doc/book', { ...move, kind: '出库', qty: 10 })
    // Neither the receipt nor the two bookings name a bin for the sheets, so the place they lie in
    // is read back before 30 of them move from it to A-09.
    const { loc } = (await get('/stock/list')).list.find((row: { sku: string }) => row.sku === sku)
    await post('/wms/doc/book', { ...move, kind: '调拨', from: loc, loc: 'A-09', qty: 30 })
    // The books stand at 90 received + 20 in − 10 out = 100, and the move within WH-01 changes
    // nothing in that sum. Counting 99 makes one sheet missing.
    await post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys: 100, real: 99 }] })
    await post('/mat/save', material({ name: '螺母', price: 0 }))
  },

  async 质检员({ post, get }) {
    await get('/qc/insp/stats')
    const batch = { batch: 'B1', product: '支架', checked: 100, defects: 1, defect_type: '其他', note: '' }
    await post('/aiqc/save', batch)
  },

  async 车间主任({ post, rows }) {
    const made = { outKind: 'finished', outName: '支架', outSku: '', outQty: 1, outUnit: '件', yield: 100 }
    const pace = {
      mode: '计件',
      rate: 0.5,
      stdH: 1,
      speed: 100,
      speedUnit: '件',
      workMode: '人工',
      maxWorkers: 3,
    }
    const ins = [{ sku, kind: '原料', name: '冷轧钢板', qty: 1, unit: '张', basis: 'batch' }]
    const step = { name: '冲压', ...made, ...pace, labor: { n: 1 }, ins }
    const { code: rt } = await post('/route/save', { prod: '支架', base: 1, unit: '件', steps: [step] })
    const line = {
      name: '冲压线',
      machines: ['冲床'],
      leader: member,
      cap: 100,
      type: '',
      team: '',
    }
    const { id: lineId } = await post('/line/new', line)
    const work = { lineId, rt, qty: 10, steps: [1], members: [member], shift: '白班', ...blank('by', 'note') }
    const { no } = await post('/line/dispatch', work)
    await post('/line/dispatch/report', { no, seq: 1, qty: 5, by: member })
    // `ownerId` and `users` name user 3, and the inspector's day relies on this point for a task
    // that is due today.
    const point = { point: '配电房', area: '', freq: '每日 1 次', typeId: 1, ownerId: staff, users: [staff] }
    await post('/patrol/point/save', point)
    expect(await rows('lineDispatches')).toHaveLength(1)
  },

  async 生产计划员({ post, rows }) {
    // The routing comes from the workshop supervisor's day, which has to run first. It gives both
    // the code and the id of the step.
    const [{ code: rt, steps }] = (await rows('routings')) as [{ code: string; steps: { id: number }[] }]
    const work = { rt, step: steps[0]!.id, qty: 10, hours: 1, plan: '', members: [member.id] }
    await post('/floor/dispatch/save', work)
    const items = [{ product_code: sku, qty: 10, due_date: null }]
    await post('/mrp/save', { title: '本周', items, include_safe: true })
  },

  async 设备管理员({ post }) {
    const { id } = await post('/bizdata/device/save', FAN)
    await post('/device/check', { id, by: '', results: ['合格', '合格', '合格', '合格', '合格'], note: '' })
    const { fid } = await post('/device/repair/report', { id, fault: '漏油', level: '中', by: '' })
    await post('/device/repair/assign', { id: fid, assignee: member.name, estH: 1, sku: '', qty: 0 })
    await post('/device/repair/done', { id: fid })
  },

  async 巡检员({ post, get }) {
    const [{ id }] = (await get('/patrol/today')).tasks
    // Item 0 is falsy, so the first answer is 异常 and the other three are 正常. The one fault is what
    // gives the inspector a rectification to move on below.
    for (const item of [0, 1, 2, 3])
      await post('/patrol/task/answer', { id, item, r: item ? '正常' : '异常' })
    await post('/patrol/task/photo', { id, data: PHOTO })
    await post('/patrol/task/submit', { id })
    const [found] = (await get('/patrol/rectifications')).rows
    await post('/patrol/rectify/next', { no: found.no, st: found.st })
  },

  async 财务总监({ post, get }) {
    await post('/expense/claim/decide', { no: await claim(), act: 'pass' })
    const more = { scope: '年度', month: 1, dept: '生产部', item: '办公费用', newV: 9900, memo: '订单增加' }
    await post('/expense/request', more)
    await get(`/fin/report?period=${month}`)
  },

  async 会计({ post, get }) {
    await post('/expense/claim/decide', { no: await claim(), act: 'pass' })
    const items = [
      { code: '1001', debit: 100, credit: 0 },
      { code: '1002', debit: 0, credit: 100 },
    ]
    await post('/fin/voucher', { period: month, vdate: today, attach: 0, summary: '提现', items })
    await get(`/fin/trial?period=${month}`)
  },

  async 出纳({ post, get }) {
    const paid = { party: customer, amount: 500, way: '银行转账', at: today, note: '订金', confirmed: true }
    await post('/sales/payment/save', paid)
    // One line on 1002 is the accountant's credit of 100 from the role before, the other the 500
    // just received by bank transfer. Without the accountant's day this count would be off.
    expect((await get(`/fin/ledger?period=${month}&code=1002`)).list).toHaveLength(2)
  },

  async 人事专员({ post, get }) {
    // Employees are looked up by their user's number, since the requests below want the employee
    // number `no`.
    const own = (await get('/hr/emps')).find(({ userId }: { userId: number }) => userId === staff)
    const colleague = (await get('/hr/emps')).find(({ userId }: { userId: number }) => userId === 2)
    await post('/hr/emp/save', { no: colleague.no, was: { emg: colleague.emg }, now: { emg: '家人' } })
    const hours = { in: '08:00', out: '17:00', rest: '', flex: 0, place: '', range: 100, coord: '120,36' }
    const rules = { late: 0, latePen: '', absent: 0, absentPen: '', users: [own.no] }
    await post('/att/group/save', { name: '白班', ...hours, ...rules })
    const notice = { title: '放假', type: '通知', body: '明天', scope: '全员', top: false, needRead: true }
    await post('/ann/save', notice)
  },

  async 会议室管理员({ post, get }) {
    const room = { name: '一号会议室', location: '', capacity: 10, open_h: 8, close_h: 18, note: '' }
    const ways = {
      device_ids: [],
      admin_ids: [],
      need_approve: 1,
      remind_min: 10,
      seat_layout: [],
      photos: [],
    }
    // `need_approve` is what leaves the owner's booking waiting for this role.
    await post('/meet/room/save', { ...room, ...ways })
    await post('/home/device/save', {
      name: '投影',
      type: 'projector',
      room: '',
      protocol: 'mqtt',
      dev_id: 'a',
    })
    const [{ id: room_id }] = (await get('/meet/rooms')).rooms
    // 9 to 10 o'clock lies within the room's hours of 8 to 18, and 3 people fit its capacity of
    // 10.
    const time = { date: dayText(1), start: '09:00', end: '10:00', attendees: 3, remind_min: 0 }
    const { id } = await asOwner('/meet/book', { room_id, title: '周会', ...time, ...blank('dept', 'note') })
    await post('/meet/approve', { id, action: 'ok' })
  },

  async 店长({ post }) {
    const { id: store_id } = await post('/store/save', {
      name: '一店',
      address: '中山路 1 号',
      manager: '李小满',
      phone: '13800000003',
    })
    const order = { store_id, customer: '张先生', phone: '', product: '名片', spec: '', qty: 1, price: 10 }
    await post('/store/orders/save', { ...order, need_date: null, remark: '' })
    await post('/store/stock/in', { name: '名片纸', unit: '张', qty: 10, price: 1, note: '' })
    await post('/shop/site/create', { name: '小店' })
    await post('/shop/product/save', { name: '名片', price: 10 })
  },
}

// The tests share one company and run in the order of the entries, so later days live on what
// earlier ones saved. A day picked out alone may lack its orders, tasks or vouchers.
test.each(Object.entries(DAYS))('%s', async (name, work) => {
  const { p: perms, leads, prices } = ROLE_TEMPLATES.find(({ n }) => n === name)!
  const [uid, person] = leads ? ([2, 'manager'] as const) : ([3, 'staff'] as const)
  await post('/perm/role/save', { id: 0, name, note: '', perms })
  // Saving a role returns no id, so it is looked up by its name.
  const roles = await get('/perm/roles')
  // The same two people play all the roles in turn. Each assignment replaces the person's former
  // role, so its rights don't carry over into this day.
  await post('/perm/assign', { uid, roleId: roles.find((role: { name: string }) => role.name === name).id })
  // Set to 0 as well as to 1, or a person who was shown prices in an earlier role would keep them.
  await post('/stock/perm/set', { user_id: uid, see_price: prices ? 1 : 0 })
  await work({
    post: (path, body) => post(path, body, person),
    get: (path) => get(path, person),
    rows: async (list) => (await get(`/lists/window?list=${list}`, person)).rows,
  })
})

test('no recommended role is left out', () => {
  // Sorted on both sides, as `DAYS` follows the work and not the templates. A day without a
  // template fails here too.
  expect(Object.keys(DAYS).toSorted()).toEqual(ROLE_TEMPLATES.map(({ n }) => n).toSorted())
})
