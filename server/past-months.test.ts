/**
 * What is changed in June leaves April and May as they were, on all screens that show their figures. What is put right in
 * January belongs to December.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { editOf } from '../api/edits'
import type { Employee } from '../api/org/people'
import { dayText, daysOfMonth, instantOf, isWorkDay, lastDayOf } from '../api/times'
import { clockIn, clockOut } from './hr/attendance/days'
import { madeSince } from './production/work-done/daily-output'
import { ROUTINGS } from './production/structure/records'
import { bookWork } from './production/work-done/book-work'
import type { Purchase } from '../api/purchasing/orders/orders'
import type { StockDocument } from '../api/warehouse/stock'
import { demoQuotations } from './purchasing/demo'
import { PURCHASES } from './purchasing/orders/orders'
import { SUPPLIER_QUOTATIONS } from './purchasing/quotations'
import { CUSTOMERS } from './sales/customers/parties'
import { PAYMENTS } from './sales/orders/records'
import { shareTestApp } from './testing/app'
import { material, newSupplier } from './testing/materials'
import { openPlant, WORKER } from './testing/plant'
import { stockShelf } from './testing/shelf'
import { MATERIALS } from './warehouse/masters/materials'

/**
 * Only `Date` is faked, so timers, and whatever waits for them in the app or the database, go on
 * as usual. A later call moves the clock for all that follows in the file.
 */
const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
// The clock is set before the app is made, so that whatever the app dates while it starts falls on
// this day and not on the real one.
setClock('2027-05-28 08:00')
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()

// Fills April and May, moves the clock to June and keeps a picture of the past figures. Then one
// fact after the other happens, and the picture is taken anew after each and compared with the
// first.
test('no past month moves when something is changed today', async () => {
  const plant = await openPlant(app, 7901)
  const { inside, post, get, rt, dispatch, pick, ways, onDuty, station } = plant
  await post('/hr/emp/enrol')
  const person = async (no: string) => ((await get('/hr/emps')) as Employee[]).find((each) => each.no === no)!
  // The record is read anew for each change, because an earlier fact may have altered it. The edit
  // is made from that state and the wanted one, so what `now` does not name stays as it is.
  async function change(no: string, now: Partial<Employee>) {
    const before = await person(no)
    await post('/hr/emp/save', { no, ...editOf(before, { ...before, ...now }) })
  }
  for (const name of ['研发部', '销售部', '生产部']) await post('/dept/save', { name })
  // The ids are taken by position, so the list must begin with the three departments in the order
  // in which they were saved above.
  const [research, sales, workshop] = (await get('/dept/list')).map(({ id }: { id: number }) => id)
  await post('/dept/post', { dept: workshop, name: '职员' })
  await change('E001', { salary: 20_000, deptId: sales, pos: '总经理', join: '2020-01-01' })
  await change('E002', { salary: 12_000, deptId: research, pos: '工程师', join: '2020-01-01' })
  await change('E003', { deptId: workshop, pos: '车缝工', join: '2020-01-01' })
  for (const no of ['E004', 'E005'])
    await post('/hr/emp/save', {
      no,
      name: no,
      dept: '生产部',
      pos: '职员',
      salary: 6000,
      join: '2020-01-01',
    })

  await inside(async (within) => {
    // The days are passed in outright, so both months are filled to their end although the clock
    // still stands at the morning of 28 May.
    for (const month of ['2027-04', '2027-05'])
      for (const day of daysOfMonth(month).filter(isWorkDay)) {
        // E005 stayed away for two days.
        for (const no of ['E001', 'E002', 'E003', 'E004', 'E005']) {
          // The pattern matches the 12th and the 13th of either month, so E005 is absent twice in
          // April and twice in May. Without such gaps the attendance and the slips would have less
          // that a later change could disturb.
          if (no === 'E005' && /-1[23]$/.test(day)) continue
          await clockIn(within, no, day, '08:00', '正常')
          await clockOut(within, no, day, '17:30', '正常')
        }
      }
    // Each month gets piece work of its own, so that a new piece rate or a new name of the step
    // has earned wages in April and in May to leave alone.
    for (const day of ['2027-04-20', '2027-05-20'])
      await bookWork(within, { at: '装配', by: WORKER, qty: 2000, day })
  })
  // One work order goes the whole way from its material to its reported work, since the margins,
  // the order's cost and the cost of its steps are read from it in `past`.
  const no = await dispatch('货架', 100, '裁切', '装配')
  await pick(no, 100)
  await ways.工序报工(100, no)
  await onDuty(2)
  // Four hours pass between the start on duty and the report that ends the shift, so the shift has
  // a length from which the machine's figures can be reckoned.
  setClock('2027-05-28 12:00')
  const shift = { ...station(2), outQty: 100, bad: 0, inputs: [], energy: [] }
  await post('/floor/end-report', shift, 'staff')
  // The costs are reckoned before they are carried to the sheet, and both happen while it is still
  // May. `past` reads the results, and one of the facts below reckons them anew in June.
  await post('/cost/wo/calc')
  await post('/cost/wo/to-sheet')

  const asset = { name: '叉车', cat: 'vehicle', spec: '', origin_value: 96_000, buy_date: '2027-01-05' }
  const keeper = { location: '', use_dept: '', keeper: '', dep_years: '', salvage_rate: '' }
  const { id: truck } = await post('/fin/asset/save', { ...asset, ...keeper })
  // May's depreciation is booked while the truck is still there. One of the facts disposes of the
  // truck, and the booked line must outlast it.
  await post('/fin/asset/depreciate', { period: '2027-05' })
  // Both fields are filled, because the field `plan` is removed later and the old entry must still
  // show what was written in it.
  await post('/worklog/save', { values: { done: '装配', plan: '包装' } })
  const [log] = (await get('/worklog/list')).logs
  const time = { start_at: '2027-05-28 09:00', end_at: '2027-05-28 10:00', booking_id: 0 }
  const texts = { title: '周会', mtype: '例会', location: '', online_url: '', agenda: '', note: '' }
  const plan = { mform: 'offline', seat_mode: 'free', agenda_items: [], materials: [] }
  // Account 2 is among those invited and is deleted by the last fact. The meeting's list must read
  // the same without the account.
  const meeting = await post('/meet/session/save', { ...time, ...texts, ...plan, attendees: [2, 3] })

  setClock('2027-06-10 10:00')
  // Reads each figure through its endpoint again, as a screen would, and keeps nothing between two
  // calls. Something that is worked out from present master data therefore shows up as a
  // difference.
  const past = async () => {
    const months = []
    for (const month of ['2027-04', '2027-05'])
      months.push({
        slips: (await get(`/hr/pay/sheet?month=${month}`)).slips,
        basis: await get(`/hr/pay/basis?month=${month}`),
        attendance: (await get(`/att/month?month=${month}`)).people,
        trial: (await get(`/fin/trial?period=${month}`)).list,
        costs: (await get(`/cost/list?period=${month}`)).list,
      })
    // The `cfg` of the steps is blanked, and `toEqual` passes over undefined values. So the
    // settings of costing may change in the facts below, but not the figures reckoned with them.
    return {
      months,
      margins: (await get('/prod/wo/margins')).rows,
      order: await get(`/prod/wo/cost?no=${no}`),
      costs: (await get('/cost/wo/list')).list,
      depreciation: (await get('/fin/asset/dep?period=2027-05')).list,
      log: await get(`/worklog/detail?id=${log.id}`),
      meeting: (await get(`/meet/session/checkins?session_id=${meeting.id}`)).list,
      oee: await get('/oee/board?days=30'),
      steps: { ...(await get(`/prod/op/cost?wo_no=${no}`)), cfg: undefined },
    }
  }
  const before = await past()
  // Makes sure that there is something to compare: with no slips at all, the pictures before and
  // after would agree for the wrong reason.
  expect(before.months[0]!.slips).toHaveLength(5)

  // Under these hours the recorded punch at 17:30 comes before the end of the day at 18:00. If the
  // new group reached back, the days of E005 in April and May would read differently.
  const group = {
    name: '新考勤组',
    in: '09:00',
    out: '18:00',
    rest: '',
    flex: 0,
    place: '',
    range: 100,
    coord: '',
  }
  const limits = { late: 5, latePen: '', absent: 60, absentPen: '' }
  // The keys are run in the order in which they stand, and nothing is undone in between, so a fact
  // may build on those before it: E004 has to leave before coming back. Each key is also the
  // message of its comparison.
  const facts: Record<string, () => Promise<unknown>> = {
    'a rise': () => change('E002', { salary: 15_000 }),
    'another department': () => change('E002', { deptId: sales }),
    'a piece worker becomes 班长': () => change('E003', { pos: '班长', salary: 9000 }),
    'a new post': () => change('E004', { pos: '操作工' }),
    'a post is renamed': () => post('/dept/post', { dept: workshop, old: '职员', name: '包装工' }),
    'somebody leaves': () => post('/hr/emp/state', { no: 'E004', st: '离职', account: false }),
    'somebody comes back': () => post('/hr/emp/state', { no: 'E004', st: '在职', account: false }),
    'a newcomer': () =>
      post('/hr/emp/save', {
        no: 'E009',
        name: '新人',
        dept: '生产部',
        pos: '职员',
        salary: 1,
        join: '2027-06-01',
      }),
    'an attendance group is switched off': () => post('/att/group/switch', { id: 1, on: false }),
    'another attendance group': () => post('/att/group/save', { ...group, ...limits, users: ['E005'] }),
    'a material’s price': () =>
      inside(async (within) => {
        // The whole record is put back with nothing but its price changed. The material that was
        // drawn in May must keep the value it had then.
        await MATERIALS.put(within, { ...(await MATERIALS.get(within, 'M-1'))!, price: 99 })
      }),
    'a quotation': () =>
      inside((within) =>
        SUPPLIER_QUOTATIONS.put(within, {
          ...demoQuotations()[0]!,
          id: 'Q-1',
          sku: 'M-1',
          price: 3,
          valid: '2027-12-31',
        }),
      ),
    'a step’s price': () =>
      inside(async (within) => {
        const routing = (await ROUTINGS.get(within, rt))!
        // All steps get the new rate, among them the one at which work was booked in April and
        // May. Those wages must stay at the rate of their day.
        await ROUTINGS.put(within, { ...routing, steps: routing.steps.map((step) => ({ ...step, rate: 9 })) })
      }),
    'a step’s new name and speed': () =>
      inside(async (within) => {
        const routing = (await ROUTINGS.get(within, rt))!
        // All steps take the same new name, so the routing no longer has a step called 装配, under
        // which the earlier work was booked. The past must not depend on finding it there.
        const changed = { name: '总装', speed: 100, stdH: 9 }
        await ROUTINGS.put(within, {
          ...routing,
          steps: routing.steps.map((step) => ({ ...step, ...changed })),
        })
      }),
    'the price of electricity': () => post('/fac/energy', { price: 9 }),
    'other rates of costing': () =>
      post('/cost/config', { was: { cost_method: 'batch' }, now: { cost_method: 'variety' } }),
    'all costs reckoned anew': () => post('/cost/wo/calc'),
    'an asset is disposed of': () => post('/fin/asset/del', { id: truck }),
    'a field of the work logs is removed': () => post('/worklog/field/del', { id: 'plan' }),
    'an account is deleted': () => post('/account/delete', { id: 2, leaves: true, day: '2027-06-04' }),
  }
  for (const [fact, happens] of Object.entries(facts)) {
    await happens()
    // A soft check lets the remaining facts run after a difference. As the facts add up and the
    // first picture stays the measure, a figure that has moved once can fail under the later names
    // too: the first name reported is the one to look at.
    expect.soft(await past(), fact).toEqual(before)
  }
})

type Plant = Awaited<ReturnType<typeof openPlant>>

/** Delivers 100 shelves for ¥2,000, which are paid at once, and answers the bill. */
async function deliver({ post, get, chain }: Plant) {
  // After `chain` there is a sales order with its work order. The first entry of each list is
  // taken below, so a caller delivers before it makes other orders or bills.
  const { wo_id } = await chain()
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  const [order] = (await get('/so/list')).list
  await post('/so/deliver', { order_id: order.id })
  const [bill] = (await get('/ar/list')).list
  await post('/ar/receive', { id: bill.id, amount: '2000' })
  return bill
}

/** So many of the shelves of `deliver` come back. */
async function giveBack({ post, get }: Plant, qty: number) {
  // The goods are looked up by name, since their number is given by the app. The paper then names
  // the order they were sent for, which ties the return to its delivery.
  const { sku } = (await get('/stock/list')).list.find(({ name }: any) => name === '货架')
  const [{ no: order }] = await get(`/wms/sent?sku=${sku}`)
  await post('/wms/doc/book', { kind: '入库', sku, qty, wh: 'WH-02', loc: '', rel: '', by: '', order })
}

/** Toll work for ¥500 that is done, for the customer of `deliver`. */
async function tollWork(plant: Plant) {
  const { post, get } = plant
  const party = await customerOf(plant)
  // The fee comes from these two figures: 100 pieces at ¥5 are ¥500.
  const toll = { customer: '远山', party, material: '毛坯', in_qty: 100, price: 5 }
  await post('/oem/orders', { ...toll, in_date: null, due_date: null })
  // The status is read back because the update has to state, under `was`, what it found before the
  // change.
  const [{ id, status }] = await get('/oem/orders')
  const done = { was: { out_qty: 0, status }, now: { out_qty: 100, status: '已完成' } }
  await post('/oem/orders/update', { id, ...done })
}
/**
 * For the cases that deliver nothing. It uses the name 远山, which the typed bills carry as well, so
 * that bill and payment meet at one customer.
 */
function typeCustomer(post: Plant['post']) {
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  return post('/bizdata/customer/save', { ...untyped, n: '远山' })
}
/** A receivable of ¥700 that no delivery has made. */
async function typeBill(post: Plant['post'], bill_date = dayText(), amount = 700) {
  // The empty `order_no` is what sets this bill apart from that of a delivery. Both days default
  // to the clock at the moment of the call, not to the day on which the test began.
  const bill = { customer: '远山', amount, received: 0, order_no: '', invoice_no: '' }
  return post('/ar/save', { ...bill, bill_date, due_date: dayText() })
}
/**
 * Takes the first customer on file, so it is of use only where 远山 is the first, as after `deliver`
 * or `typeCustomer` in a new company.
 */
const customerOf = ({ inside }: Plant) => inside(async (change) => (await CUSTOMERS.all(change))[0]!.id)
/**
 * The day is fixed, so a payment that is made with this belongs to the last day of December,
 * whatever the clock says.
 */
const paidByBank = { way: '银行转账', at: '2026-12-31', note: '', confirmed: true }

/** Orders so much steel at ¥8 from a supplier, by an order for each quantity. */
async function orderSteel({ post }: Plant, ...quantities: number[]) {
  const none = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '宝山', ...none })
  const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), unit: 'kg' }
  const steel = { supId, name: '钢材', sku: 'M-1', price: 8, ...terms }
  const orders: string[] = []
  // The orders are saved one after the other, so their numbers stand in the same places as the
  // quantities, and a caller can pick an order by its index.
  for (const qty of quantities) orders.push((await post('/pur/po/save', { ...steel, qty })).no)
  return { supId, orders }
}

/**
 * `send` is handed in, so that the same receipt can be entered in the usual way or anew after a
 * mistake. The default day is worked out at each call and follows the clock.
 */
function receiveSteel(send: Plant['postAnew'], po: string, ok: number, date = dayText()) {
  const signed = { name: '王', img: IMAGE }
  return send('/pur/po/receive', {
    po,
    date,
    whId: 'WH-01',
    bin: 'A',
    counts: [{ ok, bad: 0 }],
    photos: { delivery: [IMAGE], receipt: [IMAGE] },
    signs: { delivery: signed, receiver: signed, reviewer: signed },
  })
}

/** Buys steel for ¥800, of which ¥500 were paid ahead, and answers what is still to be paid. */
async function buy(plant: Plant) {
  const { post } = plant
  const {
    supId,
    orders: [po],
  } = await orderSteel(plant, 100)
  // The day is taken once, when `buy` runs. A payment that is confirmed in January through the
  // `pay` below therefore still carries the day in December.
  const paid = { date: dayText(), way: '银行转账', serial: '1', proof: [IMAGE] }
  await post('/pur/prepay/save', { supId, po, amt: 500, budgetItem: '', memo: '', ...paid })
  await receiveSteel(post, po!, 100)
  const kind = { type: '增值税普通发票', code: '', no: '20000001', date: dayText() }
  const invoice = { ...kind, amt: 800, img: [IMAGE] }
  const { no } = await post('/pur/pay/request', {
    po,
    planDate: '',
    budgetItem: '',
    memo: '',
    amt: 800,
    invoice,
  })
  // 100 kg at ¥8 are ¥800, and ¥500 were paid ahead, which leaves the default of ¥300. As the
  // payment is marked as final, a smaller sum such as ¥280 closes the matter too.
  return { po: po!, pay: (cash = 300) => post('/pur/pay/confirm', { ...paid, no, cash, isFinal: true }) }
}
/**
 * One picture serves as photo, signature, invoice and proof. The functions above read it only when
 * they are called, by which time it is set.
 */
const IMAGE = 'data:image/png;base64,AAAA'

/**
 * Makes a correction in which 80 were reported in one place and 20 of them belong elsewhere.
 * `elsewhere` answers the fields that differ for those 20: the work order, the worker or the step.
 */
function lowered(elsewhere: (plant: Plant) => Promise<object>) {
  return async (plant: Plant) => {
    const { rt, post, postAnew, get, dispatch } = plant
    const report = { rt, step: 2, by: WORKER, wo: await dispatch('货架', 100, '裁切', '装配') }
    // `elsewhere` runs here and not in the correction, so a second work order is already there on
    // the last day of the year in both histories.
    const rest = { ...report, qty: 20, ...(await elsewhere(plant)) }
    await post('/proc/report', { ...report, qty: 80 })
    return async () => {
      const [{ no }] = (await get('/lists/window?list=procLogs')).rows
      // The quantity is what remains of the report, not what is taken off: 80 become 60, and the
      // other 20 are entered anew in the next step.
      await post('/proc/undo', { no, qty: 60 })
      await postAnew('/proc/report', rest)
    }
  }
}

/**
 * Makes a correction of a report that nobody has confirmed yet: `decide` gets rid of the 80 that
 * were filed, then 60 are filed in their place and passed.
 */
function waiting(decide: (plant: Plant, id: number) => Promise<unknown>) {
  return async (plant: Plant) => {
    const { post, postAnew, get, dispatch, operation } = plant
    const wo_no = await dispatch('货架', 100, '裁切', '装配')
    const { id: op_id, name: op_name } = await operation(wo_no, 1)
    const report = { wo_no, op_id, op_seq: 2, op_name, bad_qty: 0, remark: '' }
    // Takes the last report in the waiting list. It is asked for twice, because the report filed
    // anew has another id than the one that was decided on.
    const filed = async () => (await get('/prodreport/list?pending=1')).list.at(-1).id
    await post('/prodreport/save', { ...report, good_qty: 80 }, 'staff')
    return async () => {
      await decide(plant, await filed())
      await postAnew('/prodreport/save', { ...report, good_qty: 60 }, 'staff')
      await post('/prodreport/confirm', { id: await filed(), action: 'pass' })
    }
  }
}

/** Each is entered on the last day of the year. Answers how it is approved, corrected or taken back. */
const corrections: Record<string, (plant: Plant) => Promise<() => Promise<unknown>>> = {
  async 'a count is approved'({ post }) {
    // 100 kg are gone. The loss is found on the last day of the year, so it belongs to December
    // even if the approval comes in January.
    const lines = [{ sku: 'M-1', sys: 1000, real: 900 }]
    const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
    return () => post('/wms/count/approve', { no: count.no }, 'manager')
  },
  async 'a count is approved whose loss the accountant has booked'({ post }) {
    const lines = [{ sku: 'M-1', sys: 1000, real: 900 }]
    const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
    // The 100 kg that were not found, at ¥8, are the ¥800 that the accountant books by hand here,
    // before anybody has approved the count.
    const items = [
      { code: '6602', debit: 800, credit: 0 },
      { code: '1403', debit: 0, credit: 800 },
    ]
    const head = { id: 0, period: '2026-12', vdate: '2026-12-31', attach: 0, summary: '盘亏' }
    await post('/fin/voucher', { ...head, items })
    return async () => {
      // Settling the stock has to be refused as long as the count waits. The approval comes after
      // that, and December must end up the same as if it had come at once.
      await expect(post('/fin/stock/settle', { rest: '6602' })).rejects.toThrow('还没有审批')
      await post('/wms/count/approve', { no: count.no }, 'manager')
    }
  },
  async 'material for a work order is taken back'({ post, get, dispatch, pick }) {
    await pick(await dispatch('货架', 100, '裁切', '装配'), 100)
    // The newest paper stands first in the list, and here that is the one by which the material
    // was picked.
    const [{ id }] = (await get('/wms/docs')).list
    return () => post('/wms/doc/undo', { id })
  },
  async 'a report of work is confirmed'({ post, get, dispatch, operation }) {
    const no = await dispatch('货架', 100, '裁切', '装配')
    const { id: op_id, name: op_name } = await operation(no, 1)
    const report = { wo_no: no, op_id, op_seq: 2, op_name, good_qty: 100, bad_qty: 0, remark: '' }
    await post('/prodreport/save', report, 'staff')
    // The report of the staff waits until it is passed, and the last one waiting is the one just
    // filed. Its work was done in December, so that month has to show it, whenever it is
    // confirmed.
    const { id } = (await get('/prodreport/list?pending=1')).list.at(-1)
    return () => post('/prodreport/confirm', { id, action: 'pass' })
  },
  async 'a mistyped report of work is corrected'({ post, get, dispatch, pick, ways }) {
    const no = await dispatch('货架', 100, '裁切', '装配')
    await pick(no, 100)
    await ways.工序报工(100, no)
    const [{ no: report }] = (await get('/lists/window?list=procLogs')).rows
    // Of the 100 reported, 10 remain, so the wages, the output and the cost of the other 90 have
    // to leave December again.
    return () => post('/proc/undo', { no: report, qty: 10 }, 'manager')
  },
  'a part of a report was for another order': lowered(async ({ dispatch }) => {
    // The other order is smaller and consists of 装配 alone. The 20 pieces move to it, while the
    // worker stays the same.
    return { wo: await dispatch('货架', 90, '装配') }
  }),
  'a part of a report was a colleague’s': lowered(async () => ({ by: { id: 'u2', name: '陈国梁' } })),
  'a part of a report was for another step': lowered(async () => ({ step: 1 })),
  'a report that waits is withdrawn and filed anew': waiting(({ post }, id) =>
    post('/prodreport/withdraw', { id }, 'staff'),
  ),
  'a report that waits is turned down and filed anew': waiting(({ post }, id) =>
    post('/prodreport/confirm', { id, action: 'reject' }),
  ),
  async 'a customer’s payment is taken back'({ post }) {
    // There is no bill in this case, so the customer is typed in and the ¥300 are money paid
    // ahead. Once the payment is undone, December must read as if it had not come.
    const { id: party } = await typeCustomer(post)
    const { no } = await post('/sales/payment/save', { party, amount: 300, ...paidByBank })
    return () => post('/sales/payment/undo', { no })
  },
  async 'the amount of a paid delivery is corrected'(plant) {
    const bill = await deliver(plant)
    // The delivery was paid in full, so lowering its bill leaves 2000 − 1500 = ¥500 that the
    // customer has paid too much.
    return () => plant.post('/ar/save', { id: bill.id, was: { amount: 2000 }, now: { amount: 1500 } })
  },
  async 'what was paid too much of a corrected delivery pays another bill'(plant) {
    const bill = await deliver(plant)
    // The toll work is billed at ¥500, exactly what the corrected delivery sets free (2000 −
    // 1500). The one should cover the other in December already.
    await tollWork(plant)
    await plant.post('/oem/bill', {})
    return () => plant.post('/ar/save', { id: bill.id, was: { amount: 2000 }, now: { amount: 1500 } })
  },
  async 'a delivery is billed for more, which its customer has paid ahead'(plant) {
    const bill = await deliver(plant)
    // The bill rises by ¥200, for which the ¥300 paid ahead are more than enough, so ¥100 of them
    // stay with the customer.
    await plant.post('/sales/payment/save', { party: await customerOf(plant), amount: 300, ...paidByBank })
    return () => plant.post('/ar/save', { id: bill.id, was: { amount: 2000 }, now: { amount: 2200 } })
  },
  async 'toll work is billed whose customer has paid ahead'(plant) {
    await deliver(plant)
    // The work is finished in December and only its bill is written later. Of the ¥500, ¥300 have
    // been paid ahead, so ¥200 are still owed at the end of December.
    await tollWork(plant)
    await plant.post('/sales/payment/save', { party: await customerOf(plant), amount: 300, ...paidByBank })
    return () => plant.post('/oem/bill', {})
  },
  async 'a receivable that was typed by mistake, and paid in part, is deleted'({ post }) {
    await typeCustomer(post)
    // The bill is of ¥700, of which ¥300 are received below. Its deletion thus has to deal with a
    // payment as well as with the claim itself.
    const { id } = await typeBill(post)
    await post('/ar/receive', { id, amount: '300' })
    return () => post('/ar/del', { id })
  },
  async 'the cost of a machine is corrected whose depreciation is booked'({ post }) {
    const texts = { spec: '', location: '', use_dept: '', keeper: '', dep_years: '', salvage_rate: '' }
    // The machine is bought in November, so that December has a depreciation to book. The later
    // correction cuts the cost to a tenth, and what is already booked for December has to follow.
    const press = { name: '冲床', cat: 'machine', buy_date: '2026-11-05', ...texts }
    const { id } = await post('/fin/asset/save', { ...press, origin_value: 120_000 })
    await post('/fin/asset/depreciate', { period: '2026-12' })
    return () =>
      post('/fin/asset/save', { id, was: { origin_value: 120_000 }, now: { origin_value: 12_000 } })
  },
  async 'one of two payments is taken back'(plant) {
    await deliver(plant)
    await plant.post('/sales/payment/save', { party: await customerOf(plant), amount: 2000, ...paidByBank })
    // The first payment is the ¥2,000 by which the delivery was settled. When it is undone, the
    // second payment of the same amount is there for the bill.
    const [first] = await plant.inside((change) => PAYMENTS.all(change))
    return () => plant.post('/sales/payment/undo', { no: first!.no })
  },
  async 'the bill of goods that had all come back is deleted'(plant) {
    const bill = await deliver(plant)
    // All 100 shelves come back before the bill is deleted, so the deletion must not take the same
    // goods back a second time.
    await giveBack(plant, 100)
    return () => plant.post('/ar/del', { id: bill.id })
  },
  async 'the bill of the wrong customer goes over to the right one'(plant) {
    const { post } = plant
    const bill = await deliver(plant)
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    await post('/bizdata/customer/save', { ...untyped, n: '江南' })
    return async () => {
      const twins = { [`customer ${bill.order_no}`]: 'same' }
      await post('/ar/save', { id: bill.id, was: { customer: '远山' }, now: { customer: '江南' }, twins })
      // Whatever is corrected later is booked under its name.
      const { vno } = await post('/ar/save', { id: bill.id, was: { amount: 2000 }, now: { amount: 1500 } })
      // A voucher number must come back, which shows that the second correction was really booked
      // and not merely saved with the bill.
      expect(vno).toBeDefined()
    }
  },
  async 'a delivery of which a part had come back is billed for less'(plant) {
    const bill = await deliver(plant)
    await giveBack(plant, 30)
    // 30 of the 100 shelves are back, and the other 70 at ¥20 are ¥1,400. `returned` gives the
    // reason for the lower amount, where the test of a discount sends `today`.
    const now = { amount: 1400, difference: 'returned' }
    return () => plant.post('/ar/save', { id: bill.id, was: { amount: 2000 }, now })
  },
  async 'goods are billed that were sent by mistake'({ post, get, chain }) {
    const { wo_id } = await chain()
    await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
    const [{ id: order_id, order_no: order, party }] = (await get('/so/list')).list
    const { sku } = (await get('/stock/list')).list.find(({ name }: any) => name === '货架')
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 100, qty: '100 件', amount: 2000 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    // Read right after the shipment, so the first paper in the list is the one by which the goods
    // left. Its id is kept until the correction, which undoes it after the order is billed.
    const [{ id }] = (await get('/wms/docs')).list
    return async () => {
      await post('/so/deliver', { order_id })
      await post('/wms/doc/undo', { id })
    }
  },
  async 'the fee of toll work that is paid was counted too high'({ post, get }) {
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远帆' })
    const toll = { customer: '远帆', party, material: '毛坯', in_qty: 100, price: 5 }
    await post('/oem/orders', { ...toll, in_date: null, due_date: null })
    const [{ id, status }] = await get('/oem/orders')
    await post('/oem/orders/update', {
      id,
      was: { out_qty: 0, status },
      now: { out_qty: 100, status: '已完成' },
    })
    await post('/oem/bill', {})
    const [bill] = (await get('/ar/list')).list
    // ¥450 are paid of ¥500. With 80 pieces instead of 100 the fee is ¥400, so the correction
    // turns an open rest of ¥50 into ¥50 paid too much.
    await post('/ar/receive', { id: bill.id, amount: '450' })
    return async () => {
      await post('/oem/orders/update', { id, was: { out_qty: 100 }, now: { out_qty: 80 } })
      await post('/oem/bill', {})
    }
  },
  async 'bought goods that were paid ahead never came'(plant) {
    await buy(plant)
    // The receipt of the steel is the newest paper. Undoing it takes the goods away again, while
    // the ¥500 paid ahead and the invoice of ¥800 are already on record.
    const [{ id }] = (await plant.get('/wms/docs')).list
    return () => plant.post('/wms/doc/undo', { id })
  },
  async 'the last payment for goods, which is less than they were ordered for, is entered with its day'(
    plant,
  ) {
    const { pay } = await buy(plant)
    // ¥300 are open and ¥280 are paid as the final sum, so ¥20 fall away. December has to bear
    // that difference too, since the payment carries its day.
    return () => pay(280)
  },
  async 'the receipt of goods is entered with its day'(plant) {
    const { orders } = await orderSteel(plant, 100)
    // The day is given here because the default would follow the clock, and the receipt is entered
    // in January in one of the two histories.
    return () => receiveSteel(plant.post, orders[0]!, 100, '2026-12-31')
  },
  async 'paid goods have not gone back to their supplier after all'(plant) {
    const { post, get } = plant
    const { po, pay } = await buy(plant)
    // The rest is paid first, so the 10 kg that go back afterwards belong to goods that are fully
    // settled. Undoing that paper must bring the goods and the supplier's account back to this
    // state.
    await pay()
    await post('/wms/doc/book', {
      kind: '出库',
      sku: 'M-1',
      wh: 'WH-01',
      qty: 10,
      loc: '',
      rel: '',
      by: '',
      order: po,
    })
    const [{ id }] = (await get('/wms/docs')).list
    return () => post('/wms/doc/undo', { id })
  },
  async 'overtime is approved'({ post }) {
    // The hours are worked on the last day of the year. They belong to December's slip, even when
    // they are approved after New Year.
    const { no } = await post('/hr/ot/submit', { date: '2026-12-31', hours: 3, reason: '' }, 'manager')
    return () => post('/hr/ot/decide', { no, ok: true })
  },
  async 'leave without pay is approved'({ post }) {
    // The leave runs over the turn of the year, so its days have to be shared out between the two
    // months in the same way, whenever it is approved.
    const leave = { type: '事假', from: '2026-12-31', to: '2027-01-01', reason: '' }
    const { no } = await post('/hr/leave/submit', leave, 'manager')
    return () => post('/hr/leave/decide', { no, ok: true })
  },
}

/**
 * The names are keys of the object that `waysBy` answers, and each of them becomes one case in
 * `mistaken`. A new way of reporting has to be added here to be played.
 */
const WAYS = ['工序报工', '扫码报工', '生产报工', '整单报工', '产线派工', '工单工序', '派工完工'] as const

const reported =
  (way: (typeof WAYS)[number]) =>
  async ({ dispatch, pick, waysBy }: Plant) => {
    // The order and its material are there before anything is reported, so that the wrong and the
    // right quantity start from the same state.
    const no = await dispatch('货架', 100, '裁切', '装配')
    await pick(no, 100)
    return (send: Plant['postAnew'], isRight: boolean) => waysBy(send)[way](qtyIf(isRight), no, 1)
  }

/** Each is entered wrongly on the last day of the year: the quantity, unless it says what else. */
const mistaken: Record<
  string,
  (plant: Plant) => Promise<(post: Plant['postAnew'], isRight: boolean) => Promise<unknown>>
> = {
  async 'an arrival'({ post, inside }) {
    const { id: supplier_id } = await post('/pur/vendor/save', newSupplier({ name: '宝山' }))
    const items = [{ sku: 'M-1', qty: 100, price: 16 }]
    await post('/pur/order/save', { supplier_id, expect_date: '2026-12-31', wh: 'WH-01', items })
    // A company starts without purchases in this case, so the first one is the order just saved.
    // The arrival refers to it by its `iid`.
    const [order] = (await inside((change) => PURCHASES.all(change))) as Purchase[]
    const arrival = { iid: order!.iid, why: '其他', wh: 'WH-01', loc: '' }
    return (send, isRight) => {
      const qty = qtyIf(isRight)
      // The same figure goes in as total and as good, so nothing is rejected, and the mistake lies
      // in the quantity alone.
      return send('/pur/receipt/create', { ...arrival, total: qty, good: qty })
    }
  },
  async 'material for a work order'({ dispatch }) {
    const no = await dispatch('货架', 100, '裁切', '装配')
    return (send, isRight) =>
      send('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: qtyIf(isRight), by: '' })
  },
  async 'a paper by hand'() {
    const paper = { kind: '出库', sku: 'M-1', wh: 'WH-01', loc: '', rel: '', by: '' }
    return (send, isRight) => send('/wms/doc/book', { ...paper, qty: qtyIf(isRight) })
  },
  async 'a delivery'(plant) {
    const order_id = await finished(plant)
    // 100 shelves lie in the store, so both 60 and the mistaken 80 can leave, and the order stays
    // open with a rest.
    return (send, isRight) => send('/so/deliver', { order_id, goods: [qtyIf(isRight)] })
  },
  async 'a shipment that is billed by itself'(plant) {
    const order_id = await finished(plant)
    const { get } = plant
    const [{ order_no: order }] = (await get('/so/list')).list
    const [{ sku }] = (await get('/stock/list')).list.filter(({ name }: any) => name === '货架')
    const goods = {
      party: await customerOf(plant),
      order,
      sku,
      whId: 'WH-02',
      loc: '',
      carrier: '',
      st: '已发货',
    }
    return async (send, isRight) => {
      const qty = qtyIf(isRight)
      await send('/sales/shipment/save', {
        ...goods,
        qtyN: qty,
        qty: `${qty} 件`,
        amount: qty * 20,
        confirmed: true,
      })
      // The shipment has already taken the goods out, so the order is delivered with 0 more and
      // only what was shipped remains to be billed: 60 at ¥20 are ¥1,200, or ¥1,600 for the
      // mistaken 80.
      await send('/so/deliver', { order_id, goods: [0] })
    }
  },
  async 'the customer of a shipment, whose order is closed before the right one leaves'({ post }) {
    const items = [{ product_code: 'M-1', product_name: '钢材', unit: 'kg', qty: 60, price: 20 }]
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    const orders: { party: string; order: string; order_id: number }[] = []
    for (const n of ['远山', '江南']) {
      const { id: party } = await post('/bizdata/customer/save', { ...untyped, n })
      const head = {
        customer_id: Number(party.slice(2)),
        customer_name: '',
        order_date: '',
        deliver_date: '',
      }
      // `party` is two characters followed by the customer's number, and the order is saved with
      // that number alone. The orders are kept in sequence: the first is the wrong one.
      const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
      orders.push({ party, order, order_id })
    }
    const stored = { kind: '入库', sku: 'M-1', wh: 'WH-02', loc: '', rel: '', by: '', qty: 60 }
    // Just 60 kg are stored, enough for one shipment. The right customer can be served only after
    // the wrong shipment has been taken back.
    await post('/wms/doc/book', stored)
    const goods = { sku: 'M-1', whId: 'WH-02', loc: '', qtyN: 60, qty: '60 kg', amount: 1200, carrier: '' }
    return async (send, isRight) => {
      const [wrong, right] = orders
      const { order_id, ...sent } = isRight ? right! : wrong!
      // Closing the wrong order belongs to the right entry, so both histories end with that order
      // closed and nothing sent for it.
      if (isRight) await send('/so/deliver', { order_id: wrong!.order_id, close: true, confirmed: true })
      await send('/sales/shipment/save', { ...sent, ...goods, st: '已发货', confirmed: true })
      await send('/so/deliver', { order_id })
    }
  },
  async 'a receipt of the hub'(plant) {
    const { orders } = await orderSteel(plant, 100)
    // No day is passed, so the receipt that is entered anew carries a day in January. It replaces
    // one of December and must count there all the same.
    return (send, isRight) => receiveSteel(send, orders[0]!, qtyIf(isRight))
  },
  async 'the order of a receipt'(plant) {
    const { orders } = await orderSteel(plant, 100, 200)
    // `Number(isRight)` is 0 or 1 and picks the order of 100 or that of 200. The 60 kg are the
    // same both times, so only the order differs.
    return (send, isRight) => receiveSteel(send, orders[Number(isRight)]!, 60)
  },
  async 'the work order of some material'({ dispatch }) {
    // The two orders are for different goods, so material booked to the wrong one would distort
    // the cost of both.
    const [wrong, right] = [await dispatch('货架', 100, '裁切'), await dispatch('货柜', 100, '裁切')]
    const pick = { sku: 'M-1', wh: 'WH-01', qty: 60, by: '' }
    return (send, isRight) => send('/prod/wo/pick', { ...pick, no: isRight ? right : wrong })
  },
  async 'the material for a work order'({ inside, dispatch }) {
    await stockAluminium(inside)
    const pick = { no: await dispatch('货架', 100, '裁切'), wh: 'WH-01', by: '' }
    // Two things are wrong at once here, the material and the quantity: 80 kg of steel instead of
    // 60 kg of aluminium.
    return (send, isRight) =>
      send('/prod/wo/pick', { ...pick, sku: isRight ? 'M-2' : 'M-1', qty: qtyIf(isRight) })
  },
  async 'the output of a work order'({ chain }) {
    const { wo_id } = await chain()
    return (send, isRight) => send('/wo/finish', { wo_id, good_qty: qtyIf(isRight), bad_qty: 0 })
  },
  async 'the worker who is paid'({ rt, dispatch }) {
    const report = { rt, step: 2, qty: 60, wo: await dispatch('货架', 100, '裁切', '装配') }
    // Quantity, step and order are right, so the output agrees from the start. What has to move
    // from one person to the other is the pay.
    return (send, isRight) =>
      send('/proc/report', { ...report, by: isRight ? WORKER : { id: 'u2', name: '陈国梁' } })
  },
  async 'the work order of a report'({ rt, dispatch }) {
    // Both orders consist of 装配 alone and differ in size, so a report left with the wrong order
    // would show in its cost.
    const [wrong, right] = [await dispatch('货架', 100, '装配'), await dispatch('货架', 90, '装配')]
    const report = { rt, step: 2, qty: 60, by: WORKER }
    return (send, isRight) => send('/proc/report', { ...report, wo: isRight ? right : wrong })
  },
  ...Object.fromEntries(WAYS.map((way) => [`a report by ${way}`, reported(way)])),
  async 'the hours of a day'({ inside, post, get, rt, dispatch, operation }) {
    const { steps } = await inside(async (change) => (await ROUTINGS.get(change, rt))!)
    // The steps are paid by the hour at 30, so 6 hours earn 180 and the mistaken 8 earn 240.
    // `raisePrices` sets the rate to 3 before the correction, which must still pay the old one.
    const timed = steps.map((step) => ({ ...step, mode: '计时', rate: 30 }))
    await post('/route/save', { code: rt, was: { steps }, now: { steps: timed } })
    const wo_no = await dispatch('货架', 100, '裁切', '装配')
    const { id: op_id, name: op_name } = await operation(wo_no, 1)
    const report = { wo_no, op_id, op_seq: 2, op_name, good_qty: 0, bad_qty: 0, remark: '' }
    return async (send, isRight) => {
      await send('/prodreport/save', { ...report, hours: isRight ? 6 : 8 }, 'staff')
      const { id } = (await get('/prodreport/list?pending=1')).list.at(-1)
      // Both calls name their role. Otherwise the entry made anew would run as the manager, whom
      // the test below puts in by default.
      await send('/prodreport/confirm', { id, action: 'pass' }, 'admin')
    }
  },
  async 'a report that draws its material'({ dispatch, onDuty, station }) {
    const wo = await dispatch('货架', 100, '裁切')
    await onDuty(1)
    return (send, isRight) => {
      const qty = qtyIf(isRight)
      // The steel drawn equals the pieces reported, so undoing the report has to give back 80 kg
      // before 60 are drawn.
      const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty }]
      return send('/floor/quick-report', { ...station(1), qty, hours: 0, inputs, wo }, 'staff')
    }
  },
  async 'a report that uses what lies at the line'({ inside, dispatch, waysBy }) {
    // The steel is laid at WH-05 before the order is made, so the report has stock at the line and
    // needs no pick of its own.
    await inside((change) =>
      stockShelf(change, [{ sku: 'M-1', wh: 'WH-05', qty: 90, fresh: { name: '钢材', unit: 'kg' } }]),
    )
    const wo = await dispatch('货架', 100, '裁切')
    return (send, isRight) => waysBy(send).工序报工(qtyIf(isRight), wo, 1)
  },
  async 'work at a price of the library'({ post, dispatch, operation }) {
    // This price stands in the library and not in the routing of the shelves. 60 pieces earn ¥120
    // at it, also when they are entered anew after `raisePrices` has set it to 3.
    await post('/routing/save', { name: '包装', unit: '件', wage_type: 'piece', wage: 2 })
    const no = await dispatch('托盘', 100, '包装')
    const { id } = await operation(no, 0)
    await post('/prod/op/start', { no, id })
    return (send, isRight) => send('/prod/op/report', { no, id, qty: qtyIf(isRight) })
  },
  async 'the warehouse, the goods and the way of a paper by hand'({ inside }) {
    await stockAluminium(inside)
    const paper = { sku: 'M-1', wh: 'WH-01', loc: '', rel: '', by: '', qty: 60 }
    const right = { ...paper, kind: '入库', sku: 'M-2', wh: 'WH-02' }
    return async (send, isRight) => send('/wms/doc/book', isRight ? right : { ...right, sku: 'M-1' })
  },
}

/**
 * The right quantity is the smaller one, so a mistake that is not wholly taken back leaves too
 * much behind: 80 + 60 instead of 60.
 */
const qtyIf = (isRight: boolean) => (isRight ? 60 : 80)

const stockAluminium = (inside: Plant['inside']) =>
  inside(async (change) => {
    // The material has to be on file before stock of it is laid on the shelf.
    await MATERIALS.put(change, material({ sku: 'M-2', name: '铝材', unit: 'kg', price: 20 }))
    await stockShelf(change, [{ sku: 'M-2', wh: 'WH-01', qty: 500, fresh: { name: '铝材', unit: 'kg' } }])
  })

/** An order of 100 shelves, which lie in the store. */
async function finished({ post, get, chain }: Plant) {
  const { wo_id } = await chain()
  // A refusal to issue the work order is passed over, since all that counts here is that the 100
  // shelves are finished.
  await post('/wo/issue', { wo_id }).catch(() => undefined)
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  const [{ id }] = (await get('/so/list')).list
  return id as number
}

/**
 * Sets the rate to 3 in both places from which work can be priced, the steps of the routing and
 * the library. A correction that looked up today's price would then pay another wage than the
 * first entry did.
 */
async function raisePrices({ inside, post, get, rt }: Plant) {
  const { steps } = await inside(async (change) => (await ROUTINGS.get(change, rt))!)
  const raised = steps.map((step) => ({ ...step, rate: 3 }))
  await post('/route/save', { code: rt, was: { steps }, now: { steps: raised } })
  const { list } = await get('/routing/list')
  const items = list.map(({ id, wage }: { id: number; wage?: number }) => ({
    id,
    was: { wage },
    now: { wage: 3 },
  }))
  // The library may be empty in a company that has only the routing, and then there is nothing to
  // send.
  if (items.length) await post('/routing/wage/batch', { items })
}

/**
 * Plays one company from New Year's Eve to 5 January. `happens` makes the entries of the last day
 * and answers the correction, which runs at the time `corrected`. What comes back is the figures
 * of December and of January, so two histories can be compared as a whole.
 */
async function playTurnOfYear(company: number, happens: (typeof corrections)[string], corrected: string) {
  setClock('2026-12-31 10:00')
  const plant = await openPlant(app, company)
  const { post, get, inside } = plant
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 2`)
  await post('/hr/emp/enrol')
  const people: Employee[] = await get('/hr/emps')
  for (const before of people) {
    // Only E002 has a salary, and all joined long ago, so nobody's slip is cut for a month begun
    // late and the others earn by their work alone.
    const now = { ...before, salary: before.no === 'E002' ? 8700 : 0, join: '2020-01-01' }
    await post('/hr/emp/save', { no: before.no, ...editOf(before, now) })
  }
  const correct = await happens(plant)
  // Work earns what it did on its day, also when it is corrected later.
  const events = [[corrected, correct] as const, ['2027-01-02 10:00', () => raisePrices(plant)] as const]
  // Sorting compares each pair as text, which begins with its time, so the events run in the order
  // of the clock: a correction on 31 December comes before the new prices, one on 3 January after
  // them.
  for (const [time, happens] of events.toSorted()) {
    setClock(time)
    await happens()
  }
  setClock('2027-01-05 10:00')
  // The closing work is the same in all histories. A refusal is passed over here, as some cases
  // leave nothing to settle.
  await post('/fin/stock/settle', { rest: '6602' }).catch(() => undefined)
  await post('/cost/wo/calc')
  await post('/cost/wo/to-sheet').catch(() => undefined)
  const months = []
  const made = await plant.inside((change) => madeSince(change, '2026-12-01'))
  const papers: StockDocument[] = (await get('/wms/docs')).list
  // Papers are compared by kind, goods and quantity, not by number or hour, in which the two
  // histories differ. Whatever was taken back altogether has a quantity of 0 and is left out, so
  // it reads like something that was not entered.
  for (const month of ['2026-12', '2027-01'])
    months.push({
      moved: papers.flatMap(({ at, kind, sku, qty }) =>
        qty && at.startsWith(month) ? `${kind} ${sku} ${qty}` : [],
      ),
      made: made.flatMap(({ day, op, worker, good, finished }) =>
        (good || finished) && day.startsWith(month) ? { day, op, worker, good, finished } : [],
      ),
      slips: (await get(`/hr/pay/sheet?month=${month}`)).slips,
      attendance: (await get(`/att/month?month=${month}`)).people,
      trial: (await get(`/fin/trial?period=${month}`)).list,
      costs: (await get(`/cost/list?period=${month}`)).list,
    })
  return months
}

test.each(Object.entries(corrections))('December reads as if %s at once', async (name, happens) => {
  // Each case gets two new companies: the first 7910 and 7911, the second 7912 and 7913. The list
  // has room for 35 cases before it reaches 7980, which the night shift uses.
  const company = 7910 + 2 * Object.keys(corrections).indexOf(name)
  const late = await playTurnOfYear(company, happens, '2027-01-03 10:00')
  // Both months are compared, so the correction must not leave a trace in January either.
  expect(late).toEqual(await playTurnOfYear(company + 1, happens, '2026-12-31 16:00'))
})

test.each(Object.entries(mistaken))(
  'December reads as if %s had been right at once, where a colleague enters that anew, after something else',
  async (name, begin) => {
    // A paper that has nothing to do with the mistake. It is booked in January in both histories,
    // between the undoing and the new entry in one of them, so the new entry does not follow
    // directly on what it replaces.
    const somethingElse = ({ post }: Plant) => {
      const paper = { kind: '出库', sku: 'M-1', wh: 'WH-01', loc: '', rel: '', by: '', qty: 1 }
      return post('/wms/doc/book', paper, 'manager')
    }
    // The measure: the right figures go in on the last day of the year, and January brings only
    // the unrelated paper.
    const right = async (plant: Plant) => {
      await (
        await begin(plant)
      )(plant.post, true)
      return () => somethingElse(plant)
    }
    // The wrong figures go in first. In January the newest report or paper is undone, the
    // unrelated paper is booked, and the right figures are entered by somebody else.
    const wrong = async (plant: Plant) => {
      const enter = await begin(plant)
      await enter(plant.post, false)
      return async () => {
        const [[report], [paper]] = [
          (await plant.get('/lists/window?list=procLogs')).rows,
          (await plant.get('/wms/docs')).list,
        ]
        // A report of work is undone first. Where there is none, its number is empty and the call
        // is refused, and the newest paper is undone instead. Both were read beforehand, so the
        // unrelated paper cannot be taken for it.
        await plant
          .post('/proc/undo', { no: report?.no ?? '', qty: 0 })
          .catch(() => plant.post('/wms/doc/undo', { id: paper.id }))
        await somethingElse(plant)
        // Sends through `postAnew` and as the manager, unless the entry names a role of its own.
        await enter((path, body, role = 'manager') => plant.postAnew(path, body, role), true)
      }
    }
    // These pairs begin at 8400, and 30 cases fit before 8460, where the test of the typed
    // receivables begins.
    const company = 8400 + 2 * Object.keys(mistaken).indexOf(name)
    const corrected = await playTurnOfYear(company, wrong, '2027-01-03 10:00')
    // Both play their January part at the same hour, since the unrelated paper belongs to January
    // in either history.
    expect(corrected).toEqual(await playTurnOfYear(company + 1, right, '2027-01-03 10:00'))
  },
)

test('a mistyped refund that is entered anew counts in December', async () => {
  const refund = (first: number) => async (plant: Plant) => {
    const { post, postAnew, inside } = plant
    const bill = await deliver(plant)
    // The delivery was paid with ¥2,000, so lowering the bill to ¥1,500 sets ¥500 free, out of
    // which the refund is paid.
    await post('/ar/save', { id: bill.id, was: { amount: 2000 }, now: { amount: 1500 } })
    const [payment] = await inside((change) => PAYMENTS.all(change))
    const body = { no: payment!.no, way: '银行转账' }
    await post('/sales/payment/refund', { ...body, amount: first })
    return async () => {
      // With 60 the first entry was right already, and this history has nothing to correct.
      if (first === 60) return
      // A refund is kept among the payments and is known by its `refunds`, which tells it from the
      // customer's own payment.
      const wrong = (await inside((change) => PAYMENTS.all(change))).find(({ refunds }) => refunds)
      await post('/sales/payment/undo', { no: wrong!.no })
      await postAnew('/sales/payment/refund', { ...body, amount: 60 })
    }
  }
  const corrected = await playTurnOfYear(7984, refund(80), '2027-01-03 10:00')
  expect(corrected).toEqual(await playTurnOfYear(7985, refund(60), '2027-01-03 10:00'))
})

test('a discount that is agreed in January leaves December alone', async () => {
  // `today` is what makes this a new agreement of January and not a correction of the delivery,
  // unlike the cases above that lower the same bill.
  const agree = (amount: number) => async (plant: Plant) => {
    const { id } = await deliver(plant)
    const edit = { was: { amount: 2000 }, now: { amount, difference: 'today' } }
    return () => plant.post('/ar/save', { id, ...edit })
  }
  const [december, january] = await playTurnOfYear(7982, agree(1500), '2027-01-03 10:00')
  // The same edit with the old amount changes nothing and so gives the figures without a discount.
  // January has to differ from them, or an ignored discount would pass as well.
  const [before, after] = await playTurnOfYear(7983, agree(2000), '2027-01-03 10:00')
  expect(december).toEqual(before)
  expect(january).not.toEqual(after)
})

test('what a night shift reports after midnight is paid with the month in which its worker has punched', async () => {
  const night = async ({ inside, ways }: Plant) => {
    // The punch at 19:55 ties the night to 31 December. The 100 pieces are reported at 03:00 in
    // one history and at 23:00 in the other, and both must be paid in December.
    await inside((change) => clockIn(change, 'E003', '2026-12-31', '19:55', '正常'))
    return () => ways.工序报工(100)
  }
  const late = await playTurnOfYear(7980, night, '2027-01-01 03:00')
  expect(late).toEqual(await playTurnOfYear(7981, night, '2026-12-31 23:00'))
})

/**
 * The period is cut from the voucher's day, so the two cannot disagree. The id 0 makes a new
 * voucher.
 */
const saveVoucher = (post: Plant['post'], vdate: string, summary: string, items: object[]) =>
  post('/fin/voucher', { id: 0, period: vdate.slice(0, 7), vdate, attach: 0, summary, items })

/**
 * Dated by the clock, so the month it falls into depends on when a test calls it. Debit and credit
 * are the same amount, which keeps the voucher balanced.
 */
const payOverhead = (post: Plant['post'], amount: number) =>
  saveVoucher(post, dayText(), '车间水电', [
    { code: '5101', debit: amount, credit: 0 },
    { code: '1002', debit: 0, credit: amount },
  ])

/** As somebody does who follows the list of what is to be closed from its top. */
async function closeMonths({ post, get }: Pick<Plant, 'post' | 'get'>) {
  // Refused where nothing has moved.
  await post('/fin/stock/settle', { rest: '6602' }).catch(() => undefined)
  // The list is asked for anew after each step, because closing one item may change what else is
  // open. The loop ends when nothing is left that it can handle, so each step has to remove the
  // item it was taken for.
  for (;;) {
    const { items } = await get('/fin/health')
    // Takes the first item with a voucher ready to post, typed bills to book, or wages or
    // depreciation that are still missing. Other items on the list are passed over.
    const next = items.find(
      ({ voucher, state, name, action }: any) =>
        voucher ||
        action === 'typedBills' ||
        (state === 'missing' && (name === '工资' || action === 'depreciation')),
    )
    if (!next) break
    // A voucher that the list proposes is posted just as it stands. Missing wages are a fixed
    // ¥18,000, booked on the last day of the month with which the hint begins.
    if (next.voucher) await saveVoucher(post, next.voucher.vdate, next.voucher.summary, next.voucher.items)
    else if (next.action === 'typedBills') await post('/ar/book')
    else if (next.action === 'depreciation') await post('/fin/asset/depreciate', { period: next.period })
    else
      await saveVoucher(post, lastDayOf(next.hint.slice(0, 7)), '计提工资', [
        { code: '6602', debit: 18_000, credit: 0 },
        { code: '2211', debit: 0, credit: 18_000 },
      ])
  }
}

test('what turns out to be a mistake after its month was closed is taken off that month', async () => {
  setClock('2026-12-31 10:00')
  const { post, get } = await openPlant(app, 7992)
  // December is closed once before anything goes wrong, so that `before` holds its plain state, to
  // which the corrections should lead back.
  await closeMonths({ post, get })
  const trial = async () => (await get('/fin/trial?period=2026-12')).list
  const before = await trial()
  const { id: overhead } = await payOverhead(post, 500)
  await typeCustomer(post)
  const { id: bill } = await typeBill(post)
  const kept = { location: '', use_dept: '', keeper: '', dep_years: '', salvage_rate: '' }
  const press = { name: '冲床', cat: 'machine', spec: '', buy_date: '2026-12-05', ...kept }
  const { id: asset } = await post('/fin/asset/save', { ...press, origin_value: 12_000 })
  setClock('2027-01-02 10:00')
  await closeMonths({ post, get })
  // Shows that the three entries did reach the closed month. Without this, the last comparison
  // could pass because nothing had ever been booked.
  expect(await trial()).not.toEqual(before)
  setClock('2027-01-03 10:00')
  await post('/fin/voucher/del', { id: overhead })
  await post('/ar/del', { id: bill })
  await post('/fin/asset/save', { id: asset, was: { origin_value: 12_000 }, now: { origin_value: 6000 } })
  // This expense belongs to January by its day and must not show in December, where the deleted
  // one of ¥500 was.
  await payOverhead(post, 700)
  await closeMonths({ post, get })
  const ends = (list: any[]) => list.flatMap(({ code, end }) => (end ? [[code, end]] : []))
  // The overhead and the bill are gone, and of the machine half of its 12,000 remains. The two
  // rows are added to those of `before`, so this holds only while neither account had a balance
  // there.
  const bought = [...ends(before), ['1601', 6000], ['1002', -6000]]
  expect(ends(await trial()).sort()).toEqual(bought.sort())
})

test('a typed receivable that is corrected after its month was closed takes its sale along, and what was paid for it', async () => {
  type Typed = readonly [bill_date: string, amount: number]
  // Without `typed` the bill is entered correctly on 3 January, under its own day. With it, the
  // mistaken bill stands on 31 December, is closed with that month and is corrected on 3 January.
  const play = async (company: number, right: Typed, typed?: Typed) => {
    setClock('2026-12-31 10:00')
    const plant = await openPlant(app, company)
    const { post, get } = plant
    await typeCustomer(post)
    const mistake = typed && (await typeBill(post, ...typed))
    // The ¥300 are paid before the month is closed, so the closing can already set them against
    // the mistaken bill. The correction has to move that part along.
    await post('/sales/payment/save', { party: await customerOf(plant), amount: 300, ...paidByBank })
    await closeMonths(plant)
    setClock('2027-01-03 10:00')
    if (!typed) await typeBill(post, ...right)
    // A newer bill keeps its own month.
    await typeBill(post, '2027-01-02', 900)
    if (typed) {
      // The edit carries both the day and the amount, though each case changes just one of them.
      const [was, now] = [typed, right].map(([bill_date, amount]) => ({ bill_date, amount }))
      await post('/ar/save', { id: mistake.id, was, now })
    }
    await closeMonths(plant)
    const months = []
    for (const month of ['2026-12', '2027-01']) {
      const { list } = await get(`/fin/trial?period=${month}`)
      months.push(list.flatMap(({ code, end }: any) => (end ? [[code, end]] : [])))
    }
    return months
  }
  // The bill moves into January, moves back into December, shrinks from 7000 to 700, and grows
  // from 400 to 700.
  const cases: [right: Typed, typed: Typed][] = [
    [
      ['2027-01-02', 700],
      ['2026-12-31', 700],
    ],
    [
      ['2026-12-30', 700],
      ['2027-01-02', 700],
    ],
    [
      ['2026-12-31', 700],
      ['2026-12-31', 7000],
    ],
    [
      ['2026-12-31', 700],
      ['2026-12-31', 400],
    ],
  ]
  // Each case takes two companies, 8460 and 8461 for the first. The mistaken bill is the message,
  // so a failure tells which case it was.
  for (const [at, [right, typed]] of cases.entries())
    expect(await play(8460 + 2 * at, right, typed), `${typed}`).toEqual(await play(8461 + 2 * at, right))
})

// Two companies live through the same three months of entries. One closes each month shortly after
// its end, the other lets December and January lie until 3 March, and the trial balances of all
// four months must agree.
test('closing two months late gives the same books as closing each in time', async () => {
  const figures = []
  for (const [company, isLate] of [
    [7990, false],
    [7991, true],
  ] as const) {
    setClock('2026-12-02 10:00')
    const { post, get } = await openPlant(app, company)
    await post('/hr/emp/enrol')
    for (const before of (await get('/hr/emps')) as Employee[])
      await post('/hr/emp/save', {
        no: before.no,
        ...editOf(before, { ...before, salary: 6000, join: '2026-12-01' }),
      })
    // Moves each kind of figure that closing has to deal with: an expense, the stock, a typed
    // receivable and a machine. They carry the day of the clock, so each call fills the month in
    // which it runs.
    async function spend(amount: number, kind: string, qty: number) {
      const day = dayText()
      await payOverhead(post, amount)
      await post('/wms/doc/book', { kind, sku: 'M-1', qty, wh: 'WH-01', loc: '', rel: '', by: '' })
      // What is typed as a receivable posts no voucher.
      await post('/ar/save', { ...bill, bill_date: day, due_date: day })
      await post('/fin/asset/save', { ...machine, name: `冲床 ${day}`, buy_date: day })
    }
    const kept = { location: '', use_dept: '', keeper: '', dep_years: '', salvage_rate: '' }
    const machine = { cat: 'machine', spec: '', origin_value: 15_000, ...kept }
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    await post('/bizdata/customer/save', { ...untyped, n: '远山' })
    const bill = { customer: '远山', amount: 700, received: 0, order_no: '', invoice_no: '' }
    const close = () => closeMonths({ post, get })
    // Both companies close here, so that they start from the same books. They part only at the
    // next two closings.
    await close()
    await spend(10_000, '入库', 125)
    setClock('2027-01-03 10:00')
    if (!isLate) await close()
    await spend(5000, '出库', 75)
    setClock('2027-02-03 10:00')
    if (!isLate) await close()
    await spend(7000, '出库', 10)
    setClock('2027-03-03 10:00')
    // The late company has three months to close here and the other just February. From this point
    // nothing differs but the way they came.
    await close()
    const trials = []
    for (const month of ['2026-12', '2027-01', '2027-02', '2027-03'])
      trials.push((await get(`/fin/trial?period=${month}`)).list)
    figures.push(trials)
  }
  expect(figures[1]).toEqual(figures[0])
})
