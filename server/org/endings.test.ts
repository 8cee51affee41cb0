/*
 * Checks, through the app's endpoints, what is let go when a sales order, a device, a production
 * line or an employment ends. The first two tests pile up open work, read to-dos and unread
 * notices with `openFor`, end the record and read them again; the third follows visitor passes
 * instead. `openPlant` and `sell` prepare the order test: the plant's routing number and the
 * order's id run through its later calls.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { DEVICES } from '../equipment/devices/records'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { FAN } from '../testing/devices'
import { material } from '../testing/materials'
import { stockShelf } from '../testing/shelf'
import { PRODUCT_BILLS } from '../sales/orders/materials/product-bills'
import { MATERIALS } from '../warehouse/masters/materials'

/**
 * One app serves the tests below, so each opens a company under a number of its own and doesn't
 * meet the others' records.
 */
const app = await shareTestApp()

type House = Awaited<ReturnType<typeof openCompany>>

/** What somebody has to do, by the kinds of the to-do board, and what they were told and haven't read. */
const openFor = async ({ get }: House, role: 'admin' | 'manager' | 'staff') => ({
  todos: (await get('/todo/board', role)).groups.map(({ type }: any) => type),
  notices: (await get('/notice/list', role)).list
    .filter((each: any) => !each.is_read)
    .map(({ title, content }: any) => `${title} ${content}`),
})

/**
 * A box of G-1 takes one roll of M-2 without loss, and no M-2 is put on the shelf, so an order for
 * 100 boxes leaves 100 rolls to buy. Of M-1 there are 900 sheets, more than the picks below take.
 * The routing's number comes back as `rt`, next to the house's own functions.
 */
async function openPlant(company: number) {
  const house = await openCompany(app, company)
  const { inside, post } = house
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-1', name: '白卡纸', unit: '张', price: 2 }))
    await MATERIALS.put(change, material({ sku: 'M-2', name: '金箔', unit: '卷', price: 700 }))
    const foil = { sku: 'M-2', mat_name: '金箔', qty: 1, loss_pct: 0 }
    await PRODUCT_BILLS.put(change, { id: 1, product_code: 'G-1', product_name: '名片', ...foil })
    await stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 900, fresh: { name: '白卡纸', unit: '张' } }])
  })
  const output = { outKind: 'none', outName: '', outSku: '', outQty: 0, outUnit: '', yield: 100 }
  const work = { mode: '计件', rate: 1, stdH: 0, speed: 0, speedUnit: '件/小时', workMode: '人工' }
  const ins = [{ sku: 'M-1', kind: '原料', name: '白卡纸', qty: 1, unit: '张', basis: 'batch' }]
  const steps = [{ name: '裁切', ins, maxWorkers: 3, ...output, ...work }]
  const { code: rt } = await post('/route/save', { prod: '名片', base: 1, unit: '盒', steps })
  return { ...house, rt }
}

/** An order for 100 boxes of cards. */
async function sell({ post }: House) {
  const line = { product_code: 'G-1', product_name: '名片', unit: '盒', qty: 100, price: 9 }
  const order = { customer_id: 0, customer_name: '书店', order_date: '', deliver_date: '', items: [line] }
  return post('/so/save', order)
}

test('an order that is closed takes along what the workshop does for it, and nobody is paid for that', async () => {
  const plant = await openPlant(4701)
  const { post, get, rt } = plant
  // Both rounds run in the same company. What the first left open would turn up in the second,
  // where the to-do lists have to be empty again.
  for (const way of ['production', 'chain'] as const) {
    const { id: order_id, order_no } = await sell(plant)
    let no = ''
    if (way === 'production') {
      const work = { order: order_no, rt, qty: 100, unit: '盒', machine: '', team: '', plan: '', due: '' }
      no = (await post('/prod/wo/save', work)).no
      await post('/prod/op/add', { no, name: '装盒', machine: '', owner: '陈国梁', ownerId: 2, qty: 100 })
      await post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 100, by: '' })
    } else await post('/so/to-wo', { order_id })
    // `u3` is user 3, whose to-dos are read as `staff` below. The pick request further down names
    // the same worker and the same step of the routing.
    const given = { rt, step: 1, qty: 100, hours: 0, plan: '', members: ['u3'] }
    const { no: dispatch } = await post('/floor/dispatch/save', given, 'manager')
    const asked = {
      code: `RTS-${rt}-1`,
      worker: 'u3',
      inputs: [{ sku: 'M-1', name: '白卡纸', unit: '张', qty: 50 }],
    }
    const { no: request } = await post('/floor/pick/request', asked, 'staff')
    expect((await openFor(plant, 'staff')).todos).toContain('task')
    expect((await openFor(plant, 'admin')).todos).toContain('pick')

    // Both rounds expect exactly 100 rolls, so the closed order of the first round and its
    // purchase must not count in the second.
    const { plan_id } = await post('/mrp/from-so')
    const { po_no } = await post('/mrp/to-po', { plan_id }, 'manager')
    expect((await openFor(plant, 'admin')).todos).toContain('purchase')

    // Without `confirmed` the call only answers with a question that lists what hangs on the
    // order. The task checked a few lines below is still there.
    const { question } = await post('/so/deliver', { order_id, close: true })
    expect(question).toContain(`派工单 ${dispatch} 裁切（李小满）`)
    expect(question).toContain(request)
    expect(question).toContain(`${po_no}（待审批）金箔 100卷`)
    // Only the production round has taken 100 sheets from the shelf. In the other the 50 sheets
    // are merely requested, so nothing is named as picked.
    expect(question.includes('已领 白卡纸 100张')).toBe(way === 'production')
    expect((await openFor(plant, 'staff')).todos).toContain('task')

    await post('/so/deliver', { order_id, close: true, confirmed: true })
    expect((await openFor(plant, 'staff')).todos).toEqual([])
    expect((await openFor(plant, 'admin')).todos).toEqual([])
    const notices = (await openFor(plant, 'manager')).notices.join()
    expect(notices).toContain(po_no)
    expect(notices).toContain(`工单停止生产 ${no}`)
    // Notices of the first round are still unread in the second, so the first entry has to be the
    // latest one.
    expect((await openFor(plant, 'staff')).notices[0]).toContain(dispatch)
    // An ended dispatch can't be reported as done afterwards, which would earn its worker a wage.
    // The sum of zero after the loop covers both rounds.
    await expect(post('/floor/dispatch/done', { no: dispatch }, 'manager')).rejects.toThrow('派工单')
  }
  expect((await get('/proc/summary')).all.wage).toBe(0)
})

test('a device that is scrapped asks nobody for its repair, and a line that is deleted keeps no machines', async () => {
  const house = await openCompany(app, 4702)
  const { post, get } = house
  const { id: line } = await post('/line/save', {
    name: '甲线',
    wsId: '',
    type: '',
    leader: { id: 'u1', name: '' },
    members: [],
  })
  const { id } = await post('/bizdata/device/save', { ...FAN, line })
  await post('/device/repair/report', { id, fault: '异响', level: '高', by: '' })
  // Reporting the fault gives no number here, so the repair's number is taken from the board that
  // asks for it.
  const { no } = (await get('/todo/board')).groups.find(({ type }: any) => type === 'repair').items[0]
  await post('/device/repair/assign', { id: no, assignee: '李小满', assigneeId: 3, estH: 1, sku: '', qty: 0 })
  expect((await openFor(house, 'staff')).todos).toEqual(['mend'])
  await post('/device/shelve', { id, as: '报废', reason: '到期' })
  const { todos, notices } = await openFor(house, 'staff')
  // One unread notice remains, that of the end: `ended` puts its own text first and adds the label
  // of the repair order on a new line.
  expect([todos, notices.length]).toEqual([[], 1])
  expect(notices[0]).toContain(`已报废\n维修单 ${no}：异响`)
  await post('/line/del', { id: line })
  // The scrapped device keeps its record, so it can still be read here, with an empty `line` in
  // place of the deleted one's id.
  expect((await house.inside((change) => DEVICES.get(change, id)))!.line).toBe('')
})

test('a pass ends with its day, and who has left receives nobody', async () => {
  const { post, get, inside } = await openCompany(app, 4703)
  await post('/hr/emp/enrol')
  const blank = { phone: '', org: '', reason: '', plate_no: '', idcard: '' }
  // User 3 is the host and approves as `staff`. A visiting day is written straight into the table
  // after the approval, so a pass can be agreed on and already be over.
  const agreed = async (name: string, visit_at = '') => {
    const { id, qr } = await post('/park/access/visitor/save', { ...blank, name, host_id: 3 })
    await post('/park/access/visitor/approve', { id, pass: 1 }, 'staff')
    if (visit_at)
      await inside(
        ({ sql }) => sql`update visitors set visit_at = ${visit_at} where company = 4703 and id = ${id}`,
      )
    return { id, qr }
  }
  const late = await agreed('旧客', `${dayText(-2)} 10:00`)
  await expect(post('/park/access/visitor/verify', { qr: late.qr })).rejects.toThrow('已过期')

  const [first, second] = [await agreed('王强'), await agreed('李强')]
  const leaver = (await get('/hr/emps')).find(({ userId }: any) => userId === 3)
  const { duties } = await get(`/hr/emp/duties?no=${leaver.no}`)
  // The visitor of two days ago is missing from the names: a pass whose day is over is no longer a
  // duty of its host.
  expect(duties).toMatchObject([{ what: '待接待访客', names: ['王强', '李强'] }])
  await post('/park/access/visitor/del', { id: second.id })
  // No `to` is given, so nobody takes over the visitor who is left, and the pass is turned down
  // because its host has gone.
  await post('/hr/emp/state', { no: leaver.no, st: '离职', account: true })
  await expect(post('/park/access/visitor/verify', { qr: first.qr })).rejects.toThrow('已离职')
})
