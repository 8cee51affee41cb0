/**
 * A month in which figures are mistyped, and put right by others at once, days later or after its end, reads like one without any errors.
 * SEEDS=50 tries so many months.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText, instantOf } from '../api/times'
import { WORKORDERS } from './production/orders/records'
import { READINGS } from './equipment/boards/energy'
import { PAYMENTS, SHIPMENTS } from './sales/orders/records'
import { STOCK_COUNTS } from './warehouse/stock/counted'
import { valueOf } from './warehouse/costs/values'
import { shareTestApp } from './testing/app'
import { material, newSupplier } from './testing/materials'
import { openPlant, WORKER } from './testing/plant'

/**
 * Plays the same story in two companies, once with errors that are taken back and entered anew and
 * once without, and expects the same books from both. `KINDS` holds the entries that can go wrong,
 * and `play` draws from them by a seeded sequence and gathers stock, costs, wages and accounts at
 * the end. The other tests tell shorter stories, each in an `ends` that runs twice. They share the
 * app, the faked clock, the counted quantities in `found` and the company numbers in `counting`,
 * so the runs have to follow one another.
 */
const setClock = (day: number) =>
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf('2026-12-14 09:00') + day * 864e5 })
// Set before the app is opened, so that it starts on the faked day. Only `Date` is faked; real
// timers go on, so waiting for the app still works. Day 0 is 14 December 2026, day 14 the 28th,
// and day 20 is 3 January 2027, past the end of both month and year.
setClock(0)
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()

type Plant = Awaited<ReturnType<typeof opened>>
type Send = Plant['post']

/**
 * Gives each company the same start by the same steps in the same order. Comparisons rely on it:
 * `found` is looked up by material code, so both companies have to arrive at the same codes.
 * `vendor` and `supId` come from two registers, and the two ways of purchasing below each need
 * their own.
 */
async function opened(company: number) {
  const plant = await openPlant(app, company)
  const { post, inside } = plant
  const { id: vendor } = await post('/pur/vendor/save', newSupplier({ name: '立方元件' }))
  const archived = { kind: 'supplier', name: '宝山', contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', archived)
  const goods = { sku: 'X', name: '端子', unit: '件', price: 10 }
  const { sku } = await post('/mat/save', material(goods))
  const { sku: sheet } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 7 }))
  // `paper` comes first in the spread, so that the store given here replaces its WH-01.
  await post('/wms/doc/book', { ...paper, kind: '入库', sku: sheet, wh: 'WH-02', qty: 5000 })
  const wo = await plant.dispatch('货架', 5000, '裁切', '装配')
  // Divided by 100 because the equality tester below allows a difference of less than 0.03: here
  // that means under three cents, whereas left in cents a single one would already fail.
  const worth = async () => {
    const found = []
    for (const each of ['M-1', sku, sheet]) found.push(await inside((change) => valueOf(change, each)))
    return found.map(({ qty, cents }) => [qty, cents / 100])
  }
  return {
    ...plant,
    vendor: vendor as number,
    supId: supId as string,
    sku: sku as string,
    sheet: sheet as string,
    wo,
    worth,
  }
}

const image = 'data:image/png;base64,AAAA'
const signed = { name: '王', img: image }
const proof = {
  photos: { delivery: [image], receipt: [image] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
}
const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }

const UNTYPED = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }

/** Each begins something whose quantity is typed then. What has no paper of the store answers how it is taken back. */
const KINDS: Record<
  string,
  (plant: Plant, price: number) => Promise<(send: Send, qty: number, isWrong?: boolean) => Promise<unknown>>
> = {
  // The outer function prepares, with right figures in either run. The inner one enters, and may
  // be called again for the same case with the right quantity. Names carry the day, and `play`
  // draws one kind a day, so a kind drawn again gets a new customer.
  async 应收({ post }) {
    const customer = `欠款${dayText()}`
    await post('/bizdata/customer/save', { ...UNTYPED, n: customer })
    // Fixed while preparing, so a bill that is entered anew weeks later still bears its first day,
    // by which `play` compares it.
    const day = dayText()
    const bill = { customer, received: 0, order_no: '', invoice_no: '', due_date: day, bill_date: day }
    return async (send, amount) => {
      const { id } = await send('/ar/save', { ...bill, amount })
      return () => post('/ar/del', { id })
    }
  },
  async 退款({ post, inside }) {
    const { id: party } = await post('/bizdata/customer/save', { ...UNTYPED, n: `退款${dayText()}` })
    // 500 covers any refund that `play` can type: at most 59, and 15 too much, makes 74.
    const payment = { party, amount: 500, way: '现金', at: '', note: '', confirmed: true }
    const { no } = await post('/sales/payment/save', payment)
    return async (send, amount) => {
      await send('/sales/payment/refund', { no, amount, way: '现金' })
      // The refund is a payment of its own, found by the number of the one that it refunds.
      const refund = (await inside((change) => PAYMENTS.all(change))).find(({ refunds }) => refunds === no)!
      return () => post('/sales/payment/undo', { no: refund.no })
    }
  },
  // Their forms propose the present day.
  async 回款({ post }) {
    const { id: party } = await post('/bizdata/customer/save', { ...UNTYPED, n: `回款${dayText()}` })
    return async (send, amount) => {
      const payment = { party, amount, way: '银行转账', at: dayText(), note: '', confirmed: true }
      const { no } = await send('/sales/payment/save', payment)
      return () => post('/sales/payment/undo', { no })
    }
  },
  async 应收收款({ post, get }) {
    const bill = { customer: `收款${dayText()}`, amount: 1e4, received: '', order_no: '', invoice_no: '' }
    const { id } = await post('/ar/save', { ...bill, bill_date: dayText(), due_date: '' })
    return async (send, amount) => {
      await send('/ar/receive', { id, amount: `${amount}`, way: '银行转账', at: dayText() })
      // The bill was made for this case alone, so after the first entry its receipt is the one
      // just entered.
      const [{ no }] = await get(`/ar/receipts?id=${id}`)
      return () => post('/sales/payment/undo', { no })
    }
  },
  async 已收({ post, get }) {
    const bill = { customer: `已收${dayText()}`, amount: 1e4, received: '', order_no: '', invoice_no: '' }
    const { id } = await post('/ar/save', { ...bill, bill_date: dayText(), due_date: '' })
    return async (send, received) => {
      // `was` says 0 both times: at first because the bill is new, and later because the receipt
      // has been undone before it is entered anew.
      await send('/ar/save', { id, was: { received: 0 }, now: { received } })
      const [{ no }] = await get(`/ar/receipts?id=${id}`)
      return () => post('/sales/payment/undo', { no })
    }
  },
  // Here the typed number is what the payment lacks, not what is paid. At the lowest price, 5, the
  // invoice comes to 500, so even 74 lacking leaves 426 to pay.
  async 付款(plant, price) {
    const { post, get } = plant
    await (
      await ordered(plant, price)
    )(post, 100)
    const [{ no: po }] = (await get('/pur/po/list')).rows
    const [date, amt] = [dayText(), 100 * price]
    // The number is the day without its dashes, 20261215 for instance, which differs for each day
    // of play. This `paper` hides the outer one within the function.
    const paper = { type: '增值税普通发票', code: '', no: date.replaceAll('-', ''), date, amt, img: [image] }
    const request = { po, planDate: '', budgetItem: '', memo: '', invoice: paper }
    const { no } = await post('/pur/pay/request', request)
    return async (send, lacking) => {
      const paid = { no, cash: amt - lacking, date: dayText(), way: '银行转账', serial: '1', proof: [image] }
      await send('/pur/pay/confirm', paid)
      return () => post('/pur/pay/confirm/undo', { no })
    }
  },
  // Counts goods of its own, so no other entry disturbs the 100 on record. The count is left
  // undecided, which is why it can still be rejected; `play` approves what is open at the end.
  async 盘点({ post }) {
    const { sku } = await post('/mat/save', material({ name: `盘点${dayText()}`, price: 7 }))
    await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 100 })
    return async (send, real) => {
      const count = { wh: 'WH-01', by: '', lines: [{ sku, sys: 100, real }] }
      const { no } = (await send('/wms/count/submit', count)).count
      return () => post('/wms/count/reject', { no, reason: '数错了' })
    }
  },
  抄表:
    async ({ post, inside }) =>
    async (send, kwh) => {
      await send('/energy/save', { area: '总表', kwh, cost: 0, note: '' })
      // The last reading is the one just saved, so this has to be asked before another is entered.
      const { id } = (await inside((change) => READINGS.all(change))).at(-1)!
      return () => post('/energy/undo', { id })
    },
  停机:
    async ({ post, get }) =>
    async (send, down_min) => {
      await send('/oee/save', { machine: '冲床', plan_min: 480, down_min, output: 9, good: 9, unit: '件' })
      const [{ id }] = (await get('/oee/board?days=60')).manual
      return () => post('/oee/undo', { id })
    },

  // Five more arrive than are good, so each receipt has a rejected part as well. What it answers
  // is no function, so `play` takes it back by its paper in the store.
  async 到货质检({ post, get, vendor, sku }, price) {
    const order = { supplier_id: vendor, expect_date: '', wh: 'WH-01', items: [{ sku, qty: 300, price }] }
    const { id } = await post('/pur/order/save', order)
    const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
    return (send, qty) =>
      send('/pur/receipt/create', { iid, total: qty + 5, good: qty, why: '其他', wh: 'WH-01', loc: '' })
  },
  验收: ordered,
  // The day is wrong along with the quantity. Lowering the quantity would leave the wrong day, so
  // the whole paper is undone. When it is entered anew `isWrong` is missing, and the day is that
  // of the first entry, not the present one.
  async 验收日期(plant, price) {
    const receive = await ordered(plant, price)
    const day = dayText()
    return async (send, qty, isWrong) => {
      await receive(send, qty, isWrong, isWrong ? '2026-12-02' : day)
      return undoNewest(plant)
    }
  },
  入库单:
    async ({ sku }) =>
    (send, qty) =>
      send('/wms/doc/book', { ...paper, kind: '入库', sku, qty }),
  出库单:
    async ({ sku }) =>
    (send, qty) =>
      send('/wms/doc/book', { ...paper, kind: '出库', sku, qty }),
  领料:
    async ({ wo: no, sku }) =>
    (send, qty) =>
      send('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' }),
  // A wrong entry takes another material from another store as well as a wrong quantity; entered
  // anew, without `isWrong`, it takes the right one.
  领错料:
    async ({ wo: no, sku, sheet }) =>
    (send, qty, isWrong) =>
      send('/prod/wo/pick', { no, sku: isWrong ? sheet : sku, wh: isWrong ? 'WH-02' : 'WH-01', qty, by: '' }),
  // Has an order of its own with 80 drawn, so that even the largest return, 74, has been drawn
  // before.
  async 退料({ dispatch, pick }, price) {
    const order = await dispatch(`支架${dayText()} ${price}`, 100)
    await pick(order, 80)
    return (send, qty) => send('/wms/doc/book', { ...paper, kind: '入库', sku: 'M-1', qty, order })
  },
  工序报工:
    async ({ rt, wo }) =>
    (send, qty) =>
      send('/proc/report', { rt, step: 2, qty, wo, by: WORKER }),
  // All 100 are reported before any are received, which leaves room for the 74 of `play` and for
  // the 50 and 30 of the last test.
  async 成品入库({ post, dispatch, pick }, price) {
    const no = await dispatch(`托盘${dayText()} ${price}`, 100)
    await pick(no)
    await post('/prod/wo/report', { no, qty: 100 })
    return (send, qty) => send('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
  },
  发货单: sold,
  async 发货开单(plant) {
    const send80 = await sold(plant)
    const { id: order_id } = (await plant.get('/so/list')).list[0]
    return async (send, qty) => {
      await send80(send, qty)
      // Looked up before the delivery is made out, so that nothing the delivery adds can be
      // mistaken for the shipment.
      const takeBack = await undoNewest(plant)
      await send('/so/deliver', { order_id })
      return takeBack
    }
  },
  async 补发(plant) {
    const { post, get, inside, sheet: sku } = plant
    await (
      await sold(plant)
    )(post, 80)
    const { id: order_id, order_no: order } = (await get('/so/list')).list[0]
    await post('/so/deliver', { order_id })
    // Shipments are looked up by the order's number, while delivery and replacement take its id;
    // the goods then come back under the shipment's number.
    const { no, party } = (await inside((change) => SHIPMENTS.all(change, { of: order })))[0]!
    await post('/wms/doc/book', { ...paper, kind: '入库', wh: 'WH-02', sku, qty: 60, order: no })
    await post('/so/replace', { order_id })
    // The replacement is charged at nothing, unlike the first shipment at 20 a sheet. The 60 that
    // came back cover each right quantity, which is at most 59.
    const goods = { party, order, sku, whId: 'WH-02', loc: '', amount: 0 }
    return (send, qtyN) =>
      send('/sales/shipment/save', {
        ...goods,
        qtyN,
        qty: `${qtyN} 张`,
        carrier: '',
        st: '已发货',
        confirmed: true,
      })
  },
  async 客户退货(plant) {
    await (
      await sold(plant)
    )(plant.post, 80)
    // The return has to name what was sent, so the number comes from the list of sent goods, from
    // the entry whose way is 退货.
    const { no: order } = (await plant.get(`/wms/sent?sku=${plant.sheet}`)).find(
      ({ way }: any) => way === '退货',
    )
    return (send, qty) =>
      send('/wms/doc/book', { ...paper, kind: '入库', wh: 'WH-02', sku: plant.sheet, qty, order })
  },
  async 完工({ post, chain }) {
    const { wo_id } = await chain()
    // A refusal to issue is swallowed, and the finish is entered all the same.
    await post('/wo/issue', { wo_id }).catch(() => undefined)
    return (send, good_qty) => send('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  },
}

/** What may also be entered anew by two papers. */
const IN_PARTS = ['出库单', '领料', '领错料', '发货单']

/**
 * Looks up the paper at once and answers a function that undoes it later. It takes the first
 * undoable one in the list, so it has to be called right after the entry and before anything else
 * is booked.
 */
async function undoNewest({ post, get }: Plant) {
  const { id } = (await get('/wms/docs')).list.find((each: any) => each.undoable)
  return () => post('/wms/doc/undo', { id })
}

/**
 * Orders 300 and answers how some of them arrive, each time with 2 bad ones besides. `_isWrong`
 * only keeps the parameters in line with `KINDS`, where this function stands as it is; the day
 * after it is given by those who care about it.
 */
async function ordered({ post, supId, sku }: Plant, price: number) {
  const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), supId, unit: '件' }
  const { no: po } = await post('/pur/po/save', { ...terms, name: '端子', sku, qty: 300, price })
  return (send: Send, ok: number, _isWrong?: boolean, date = '') =>
    send('/pur/po/receive', { po, date, whId: 'WH-01', bin: 'A', counts: [{ ok, bad: 2 }], ...proof })
}

/** Sheets are sold as they are. Answers how so much of the order leaves. */
async function sold({ post, sheet: sku }: Plant) {
  const { id: party } = await post('/bizdata/customer/save', { ...UNTYPED, n: `客户${dayText()}` })
  const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty: 80, price: 20 }]
  // The order wants the bare number, which follows the first two characters of the party's id.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items })
  const shipment = {
    party,
    order,
    sku,
    whId: 'WH-02',
    loc: '',
    carrier: '',
    st: '已发货',
    confirmed: true,
  }
  // The amount follows the typed quantity at the order's price: 30 sheets come to 600.
  return (send: Send, qtyN: number) =>
    send('/sales/shipment/save', { ...shipment, qtyN, qty: `${qtyN} 张`, amount: 20 * qtyN })
}

/** What somebody has really found, with and without typing errors: 40 always lack, more than anybody mistypes. */
const found = new Map<string, number>()
/**
 * The run without errors has to come first, as it alone fills `found`. If it has 1900 on record,
 * 1860 are found. When the other run then still carries 12 too many, it counts the same 1860
 * against 1912: the shelf is the same, and only the records differ.
 */
async function count({ post, get, sku, sheet }: Plant, mistyped: boolean) {
  for (const [code, wh] of [
    [sku, 'WH-01'],
    [sheet, 'WH-02'],
  ] as const) {
    // A material may have several rows, so one that holds a quantity is taken.
    const { qty: sys } = (await get('/stock/list')).list.find((row: any) => row.sku === code && row.qty)
    if (!mistyped) found.set(code, sys - 40)
    const { no } = (
      await post('/wms/count/submit', { wh, by: '', lines: [{ sku: code, sys, real: found.get(code) }] })
    ).count
    await post('/wms/count/approve', { no })
  }
}

/**
 * The seed decides kinds, prices, quantities and times, `mistyped` only whether the errors are
 * made. Both runs therefore have to draw equally often and in the same order, or their stories
 * part.
 */
async function play(company: number, seed: number, mistyped: boolean) {
  setClock(0)
  const plant = await opened(company)
  const { post, postAnew, get, sku, wo } = plant
  let last = seed * 7919 + 13
  // A multiplicative generator modulo 2^31 − 1, whose products stay small enough to be exact; the
  // answer runs from 0 to `most` − 1. Seed 1 starts at 7932, the first product is 382885572, and
  // modulo the 24 kinds that is 12: 入库单.
  const below = (most: number) => (last = (last * 48_271) % 2_147_483_647) % most
  // One errs, another one notices, and a third one enters it anew once somebody has entered something else.
  await plant.inside(({ sql }) => sql`update members set role = 'admin' where company = ${company}`)
  const typing: Send = (path, body) => post(path, body, 'manager')
  const anew: Send = (path, body) => postAnew(path, body, 'staff')
  const due: { day: number; takeBack: () => Promise<(() => Promise<unknown>) | undefined> }[] = []
  const takenBack: (() => Promise<unknown>)[] = []
  // `splice(0)` empties `due` and walks over a copy, so what is not due yet can be put back
  // without being met again. Where a correction left nothing to enter, a function that does
  // nothing takes its place.
  const takeBackUntil = async (day: number) => {
    for (const each of due.splice(0)) {
      if (each.day > day) due.push(each)
      else takenBack.push((await each.takeBack()) ?? (async () => undefined))
    }
  }
  const enterAnew = async () => {
    // What was taken back last is asked about first.
    for (const enter of takenBack.splice(0).toReversed()) await enter()
  }
  const names = Object.keys(KINDS)
  // Enough for what is issued and used up over the month.
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 2000 })
  for (let day = 1; day <= 14; day++) {
    setClock(day)
    // Errors of earlier days that are due now are taken back before today's entry.
    await takeBackUntil(day)
    const [name, price, qty, wrong, later, inParts] = [
      names[below(names.length)]!,
      5 + below(40),
      20 + below(40),
      1 + below(15),
      below(3),
      below(2),
    ]
    const enter = await KINDS[name]!(plant, price)
    // The draw stands before `mistyped`, so that it happens in both runs; the other way round the
    // run without errors would skip it, and all later draws would differ. With 30 and 12 the typed
    // quantity is 42.
    const typed = below(2) && mistyped ? qty + wrong : qty
    const undo = await enter(typing, typed, typed !== qty)
    // Looked up right after the entry, while its report or paper is the newest; the use of goods
    // further down books papers as well.
    const [[report], [{ id, undoable }]] = [
      name === '工序报工' ? (await get('/lists/window?list=procLogs')).rows : [],
      (await get('/wms/docs')).list.filter((each: any) => each.undoable),
    ]
    // There are four ways: the kind's own undoing, a step report or a paper that is corrected to
    // the right quantity, or a paper undone as a whole. After a correction nothing is left to
    // enter, so it answers undefined; otherwise it answers how to enter the case anew.
    const takeBack = async () => {
      if (typeof undo === 'function') await undo()
      else if (report) return void (await post('/proc/undo', { no: report.no, qty }))
      else if (undoable === 'quantity') return void (await post('/wms/doc/undo', { id, qty }))
      else await post('/wms/doc/undo', { id })
      // The right quantity is at least 20, so both parts are 10 or more: 35 becomes 10 and 25.
      const parts = inParts && IN_PARTS.includes(name) ? [10, qty - 10] : [qty]
      return async () => {
        for (const part of parts) await enter(anew, part)
      }
    }
    // Taken back on the same day, three days later or on day 20. What is made on day 13 and due on
    // day 16 falls after the last round and waits for day 20 too.
    if (typed !== qty) due.push({ day: [day, day + 3, 20][later]!, takeBack })
    await takeBackUntil(day)
    // Somebody uses what has come.
    const used = 1 + below(20)
    // Falls between taking back and entering anew, so goods are used while the arrival behind them
    // may be missing from the books. The run without errors uses the same quantity.
    await post('/prod/wo/pick', { no: wo, sku, wh: 'WH-01', qty: used, by: '' })
    await enterAnew()
    // On day 9 errors may still stand uncorrected, so the count meets wrong records.
    if (day === 9) await count(plant, mistyped)
  }
  setClock(20)
  await takeBackUntil(20)
  await post('/prod/wo/pick', { no: wo, sku, wh: 'WH-01', qty: 1, by: '' })
  await enterAnew()
  // Counts from 盘点 are still open. They are approved only now, when the errors are put right.
  for (const { no } of await plant.inside((reading) => STOCK_COUNTS.open(reading)))
    await post('/wms/count/approve', { no })
  const months = []
  for (const month of ['2026-12', '2027-01'])
    months.push({
      // A cost that goes up and down again leaves its trace in the turnover.
      trial: (await get(`/fin/trial?period=${month}`)).list.map(({ code, open, end }: any) => [
        code,
        open,
        end,
      ]),
      slips: (await get(`/hr/pay/sheet?month=${month}`)).slips,
    })
  const { causes } = await get('/fin/stock/gap')
  // Compared by month and not by day, so a reading entered anew on another day of the same month
  // counts as equal. Sorting takes out the order of entry, here and in the lists below.
  const readings = (await plant.inside((change) => READINGS.all(change)))
    .map(({ date, kwh }) => [date.slice(0, 7), kwh])
    .sort()
  const stops = (await get('/oee/board?days=60')).manual
    .map((day: any) => [day.date.slice(0, 7), day.down_min])
    .sort()
  const bills = (await get('/ar/list?most=500')).list
    .map(({ amount, bill_date }: any) => `${bill_date} ${amount}`)
    .sort()
  const stock = (await get('/stock/list')).list.map((row: any) => [row.name, row.wh, row.qty]).toSorted()
  const costs = []
  for (const { no } of await plant.inside((change) => WORKORDERS.all(change)))
    costs.push((await get(`/prod/wo/cost?no=${no}`)).cost)
  return {
    months,
    causes,
    readings,
    stops,
    bills,
    stock,
    worth: await plant.worth(),
    costs,
    wages: await plant.wages(),
  }
}

// What leaves takes a rounded share of the stock's value, so its order may move a cent.
expect.addEqualityTesters([
  (one, other) =>
    typeof one === 'number' && typeof other === 'number' ? Math.abs(one - other) < 0.03 : undefined,
])

/**
 * Six months unless SEEDS says otherwise, numbered from 1 because the seed also goes into the
 * company's number.
 */
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 6) }, (_, at) => at + 1)
test.each(SEEDS)('at random: %i', async (seed) => {
  // Has to be played first, since it leaves in `found` what the run with errors counts. The
  // company numbers stay apart from each other and from those of the tests below up to 285 seeds.
  const right = await play(9700 + seed, seed, false)
  expect(await play(9400 + seed, seed, true)).toEqual(right)
})

test('a wrong day that a third person puts right leaves the cost of an order as it should be', async () => {
  async function ends(company: number, isWrong: boolean) {
    setClock(0)
    const plant = await opened(company)
    const { post, postAnew, get, inside, sku, wo } = plant
    await inside(
      ({ sql }) => sql`update members set role = 'manager' where company = ${company} and user_id = 3`,
    )
    await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 200 })
    const receive = await ordered(plant, 30)
    const day = dayText()
    // The wrong day lies before the order itself and before the 200 pieces already in stock.
    await receive(post, 100, false, isWrong ? '2026-12-02' : day)
    // The receipt's id is taken before the pick books a paper of its own.
    const [{ id }] = (await get('/wms/docs')).list
    await post('/prod/wo/pick', { no: wo, sku, wh: 'WH-01', qty: 30, by: '' })
    setClock(2)
    if (isWrong) {
      // By now 30 have been used, so the receipt is undone after part of the stock has been costed
      // and issued; worth and cost must still end the same.
      await post('/wms/doc/undo', { id }, 'manager')
      await receive((path, body) => postAnew(path, body, 'staff'), 100, false, day)
    }
    return [await plant.worth(), (await get(`/prod/wo/cost?no=${wo}`)).cost]
  }
  expect(await ends(9986, true)).toEqual(await ends(9987, false))
})

/**
 * Each case takes two numbers, the first case 9990 and 9991. The last test counts on from here, so
 * no company is played in twice.
 */
let counting = 9988
// 200 pieces are booked and 50 arrive, in one or two parts. 247 found means that 3 really lack,
// 250 that none do. `isDecided` tells whether the count is approved before the late arrival is
// entered or after it, and `tooMany` is a typing error on top, corrected at the end.
test.each([
  { kind: '验收', arrived: [30, 20], real: 247, isDecided: true },
  { kind: '验收', arrived: [50], real: 247, isDecided: true, tooMany: 9 },
  { kind: '验收', arrived: [30, 20], real: 247, isDecided: false },
  { kind: '到货质检', arrived: [50], real: 250, isDecided: true },
  { kind: '到货质检', arrived: [50], real: 247, isDecided: false },
  { kind: '入库单', arrived: [30, 20], real: 247, isDecided: true },
])(
  'goods are there once, though a count has found them before their arrival is entered: %o',
  async (story) => {
    const { kind, arrived, real, isDecided, tooMany = 0 } = story
    async function ends(company: number, isLate: boolean) {
      setClock(0)
      const plant = await opened(company)
      const { post, get, sku, wo } = plant
      await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 200 })
      const enter = await KINDS[kind]!(plant, 9)
      if (!isLate) for (const qty of arrived) await enter(post, qty)
      setClock(2)
      // A late arrival is unknown to the records when the count is made, so 247 found reads as 47
      // too many; on time it reads as 3 lacking.
      const sys = isLate ? 200 : 250
      const lines = [{ sku, sys, real }]
      // Nothing is submitted when record and shelf agree, as with 250 on time. `no` is then false,
      // and `approve` does nothing.
      const no = sys !== real && (await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })).count.no
      const approve = () => no && post('/wms/count/approve', { no })
      if (isDecided) await approve()
      setClock(3)
      // Wraps `post` so that an entry from `KINDS` also carries the answer about the count,
      // without knowing of it.
      const sendAs =
        (twins: object, more = {}) =>
        (path: string, body = {}) =>
          post(path, { ...body, ...more, twins })
      if (isLate) {
        // Without an answer the arrival has to be refused, because the surplus may be these very
        // goods. Since nothing is booked by it, the entries below start from the same state.
        await expect(enter(sendAs({}), arrived[0]!)).rejects.toThrow(`多盘出「端子」${real - 200} 件`)
        // Names the count and the material, and says that the goods arriving are the same ones
        // that were counted.
        const twins = { [`counted ${no} ${sku}`]: 'same' }
        for (const qty of arrived) await enter(sendAs(twins), qty + tooMany)
        // A colleague's form may still be open.
        const seen = { 验收: { receipts: 0 }, 到货质检: { got: 0 } }[kind]
        // A form opened before the arrival still says that nothing has come. It has to be refused
        // even with the answer about the count, or the goods would be entered twice. 入库单 has no
        // such form and skips this.
        if (seen)
          await expect(enter(sendAs(twins, { seen }), arrived[0]!)).rejects.toThrow(
            /刚(登记过到货|录入过验收单)/,
          )
        const newest = (await get('/wms/docs')).list.find((each: any) => each.rel.endsWith('入库'))
        // Brings 59 back to 50. It corrects one paper only, which is enough because the case with
        // `tooMany` has a single arrival.
        if (tooMany) await post('/wms/doc/undo', { id: newest.id, qty: arrived[0] })
      }
      if (!isDecided) await approve()
      await post('/prod/wo/pick', { no: wo, sku, wh: 'WH-01', qty: 20, by: '' })
      const { list } = await get('/stock/list')
      const { causes } = await get('/fin/stock/gap')
      const { cost } = await get(`/prod/wo/cost?no=${wo}`)
      return [list.map((row: any) => [row.name, row.wh, row.qty]), await plant.worth(), causes, cost]
    }
    // `counting` is raised by the first call, and the second adds 1 to the raised value, so the
    // two runs never share a company.
    expect(await ends((counting += 2), true)).toEqual(await ends(counting + 1, false))
  },
)

test.each(['成品入库', '完工'])('finished goods that a count has found are there once: %s', async (kind) => {
  async function ends(company: number, isLate: boolean) {
    setClock(0)
    const plant = await opened(company)
    const { post, get } = plant
    const before = (await get('/stock/list')).list.map((row: any) => row.sku)
    const enter = await KINDS[kind]!(plant, 9)
    await enter(post, 50)
    // The product's code isn't known beforehand: it is the one that wasn't in stock before and of
    // which there are now 50.
    const goods = (await get('/stock/list')).list.find(
      (row: any) => !before.includes(row.sku) && row.qty === 50,
    )
    if (isLate) {
      setClock(2)
      // 50 are on record and 80 on the shelf; the 30 too many are those entered on day 3 with the
      // answer that they are the same.
      const lines = [{ sku: goods.sku, sys: 50, real: 80 }]
      const { no } = (await post('/wms/count/submit', { wh: 'WH-02', by: '', lines })).count
      await post('/wms/count/approve', { no })
      setClock(3)
      const twins = { [`counted ${no} ${goods.sku}`]: 'same' }
      await enter((path, body) => post(path, { ...body, twins }), 30)
    } else await enter(post, 30)
    // The run without a count is still on day 0, so both are brought to the same day before their
    // books are read.
    setClock(3)
    const { list } = await get('/stock/list')
    const { causes } = await get('/fin/stock/gap')
    return [list.map((row: any) => [row.wh, row.qty]), await plant.worth(), causes]
  }
  expect(await ends((counting += 2), true)).toEqual(await ends(counting + 1, false))
})
