/**
 * Random months of three suppliers at once: deposits, credit, deliveries in parts and at other prices, waivers, returns and red
 * invoices, payments by hand, by claim and by 采购付款, invoices before and after goods and money, goods that are used up or sold by
 * then, and vouchers that somebody deletes. They end like a plain ledger.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { InvoiceToBook, SellerToPay } from '../../../../api/finance/ledger/invoices'
import { SUBJECTS } from '../../../../api/finance/ledger/subjects'
import { round, sum, toCents } from '../../../../api/money'
import { dayText, instantOf, thisMonth } from '../../../../api/times'
import { PURCHASES } from '../../../purchasing/orders/orders'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material, newSupplier } from '../../../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const PICTURE = 'data:image/png;base64,AAAA'
const signed = { name: '王', img: PICTURE }
const PROOF = {
  photos: { delivery: [PICTURE], receipt: [PICTURE] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
}
const TRANSFER = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }

/** What people type beside an invoice for goods, and beside one for anything else. */
const GOODS = ['', '', '原材料', '材料款', '货款', '鞋底', '材料费', '采购', '包装费']
/**
 * enter() tells an expense from goods by this list, so it must share no word with the one above. A
 * word that stands twice is drawn twice as often.
 */
const EXPENSES = ['办公费', '办公费', '电话费', '物业费', '水电费', '房租', '宽带']

/** How a seller is paid: with the invoice, by hand before it, by hand at the end, or later than that. */
const TERMS = ['bank', 'bank', 'before', 'credit', 'never'] as const

/** What firms are called: by their record, or in short, and on their invoices. */
const NAMES = [
  ['金桥钢材', '上海金桥钢材有限公司', '永康市鸿达经营部'],
  ['南坡五金', '南坡五金（永康）制品厂', '义乌市佳和商行'],
  ['远山包装', '浙江远山包装有限公司', '金华市远达印刷厂'],
  ['电信'],
  ['清源物业'],
  ['北岸机械', '杭州北岸机械有限公司', '临安市顺达商行'],
] as const
/** By its record as a customer, one supplier is called otherwise. */
const BUYS_TOO = { 远山包装: '浙江远山包装有限公司' }

/** On which accounts firms owe, or are owed. */
const DEBTS = { suppliers: ['2202', '1123'], customers: ['1122', '2203'] }

/** The same figures for the same seed. */
function dice(seed: number) {
  // A small generator with 32 bits of state. The shifts and Math.imul keep each step within 32
  // bits, and the division brings the result to at least 0 and less than 1.
  const next = () => {
    seed = (seed + 0x6d2b79f5) | 0
    let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  // A whole number from 0 to most − 1. The limit may be a fraction: below(2.4) gives 0, 1 or 2.
  const below = (most: number) => Math.floor(next() * most)
  const oneOf = <T>(all: readonly T[]) => all[below(all.length)]!
  return { below, oneOf, chance: (share: number) => next() < share }
}

/** What the accountant knows of an invoice. */
interface Meant {
  id: number
  who: string
  /** The papers of its goods; none for an expense. */
  docs?: number[]
  /**
   * Whether the goods have all come by now, so that the invoice can be booked. It is a function
   * because the answer changes as the days pass.
   */
  isHere(): boolean
  /** What nobody has paid of it yet, and whether the bank pays it when it is booked. */
  due(): number
  isNow?: boolean
  /**
   * Writes into the hand-kept book what booking this invoice should do. It is called only once the
   * invoice has left the list of the program.
   */
  booked(): void
}

const isWaiting = (key: string) => /^(awaited|later|ask)/.test(key)
const isForGoods = (key: string) => /^(goods|part|booked)/.test(key)

/**
 * First everything is planned as events with a day, then they run in the order of their days. The
 * planned functions share variables such as paid, docs and left, which hold their real values only
 * while the events run. Some draws are made in planning and some in running, so one more draw
 * anywhere changes the rest of that seed's months.
 */
async function play(company: number, seed: number) {
  // The seed before this one left the clock at its last day.
  vi.useRealTimers()
  const { below, chance, oneOf } = dice(seed)
  const books = await openBooks(app, company)
  const { post, get, months, voucher, inside } = books
  /** What each supplier and each customer owes, or is owed. */
  const debts = { suppliers: new Map<string, number>(), customers: new Map<string, number>() }
  // Keeps the lines in the month of the current day and, if a firm is given, its balance on both
  // sides. What it owes us is positive, what we owe it negative. As a customer, 远山包装 is kept under
  // its other name, as the ledger lists it there.
  function keep(lines: Record<string, number>, who?: string) {
    books.keep(dayText().slice(0, 7), lines)
    for (const side of ['suppliers', 'customers'] as const) {
      const name = (side === 'customers' && BUYS_TOO[who as keyof typeof BUYS_TOO]) || who
      const more = sum(DEBTS[side], (code) => lines[code] ?? 0)
      if (name) debts[side].set(name, round((debts[side].get(name) ?? 0) + more))
    }
  }
  const played: string[] = []
  // Events of the same day run in the order in which they were planned, as the sort below is
  // stable. Several steps rely on this, such as a delivery before its use.
  const events: { day: number; run: () => unknown }[] = []
  const at = (day: number, run: () => unknown) => void events.push({ day, run })
  // Invoices that are entered but not booked yet. bookAll() takes out what it has booked.
  const waiting: Meant[] = []
  /** What sellers owe for goods that went back after they were paid: the next payment is so much lower. */
  const credits = new Map<string, number>()
  /** What left the bank, by the line of the cash flow statement and the month. */
  const flows = new Map<string, number>()
  // Only money that really moves belongs here, from the bank or from cash. A negative figure
  // lowers what was spent, as when a seller's credit is set off.
  function spend(line: 'cf_goods' | 'cf_other_out', yuan: number) {
    const key = `${line} ${dayText().slice(0, 7)}`
    flows.set(key, round((flows.get(key) ?? 0) + yuan))
  }
  /** Debts that stand in the books, paid or not. */
  const entered: Pick<Meant, 'who' | 'due'>[] = []
  // How often an invoice's proposed purpose had to be changed. Choices about payments are not
  // counted.
  let changed = 0
  let invoices = 0
  /** What each firm is called: by its record, on its invoices, and by the bank. One of the suppliers has all of its names. */
  const { below: upTo, oneOf: oneName, chance: mayBe } = dice(seed + 1e6)
  const other: string = oneOf(['金桥钢材', '南坡五金', '远山包装'])
  const names = new Map<string, string[]>()
  for (const [who, ...others] of NAMES)
    names.set(who, [who, ...others.filter(() => who === other || mayBe(0.6))])
  /** Some leave out the city. */
  const called = (who: string) => oneName(names.get(who)!).replace(mayBe(0.3) ? /^..市/ : '', '')
  /** Nobody can know a name that no invoice bears. */
  const unheard = new Map([...names].map(([who, own]) => [who, own.at(-1)!]))
  // Proposals the program called sure although they were wrong. The test demands that there are
  // none.
  const wrong: string[] = []

  async function enter(who: string, total: number, category = oneOf(GOODS)) {
    // The first goods invoice of a firm bears the last of its names, which may have nothing in
    // common with its record. Later ones bear any of its names, so the program has to remember who
    // that was.
    const isNew = !EXPENSES.includes(category) && unheard.has(who)
    const seller = isNew ? unheard.get(who)! : called(who)
    if (isNew) unheard.delete(who)
    // That is asked about once.
    if (isNew && !seller.includes(who)) changed--
    // The tax is what remains of the total, so that both add up to the cent: 1000 gives 884.96 and
    // 115.04. The register refuses an invoice where they don't.
    const amount = round(total / 1.13)
    const tax = round(total - amount)
    const number = String(10_000_000 + ++invoices)
    const blank = { code: '', idate: dayText(), seller_taxno: '', check_code: '', applicant: '' }
    // The total is left blank, and the register takes amount plus tax for it.
    const paper = { ...blank, id: 0, itype: 'special', number, seller, amount, tax, total: '', category }
    return { id: (await post('/fin/invoice/save', paper)).id as number, number, tax }
  }
  async function payByHand(who: string, yuan: number, code = '2202') {
    // Callers pass what is left to pay, which may be nothing, as with an order without a deposit.
    if (yuan <= 0) return
    // The text names the firm in any of its ways, while the hand-kept book uses the name of its
    // record. The program has to find the seller from this text.
    await voucher(code, '1002', yuan, `付${called(who)}货款`)
    keep({ [code]: yuan, 1002: -yuan }, who)
    spend('cf_goods', yuan)
  }
  // Has to be called right after a posting to the stock, before another document takes the first
  // place in the list.
  const newestPaper = async () => (await get('/wms/docs')).list[0].id as number

  /** What has moved in the stock, in turn, and the net cost of what was bought, as its invoices tell. */
  const moves: { sku: string; qty: number; doc?: number }[] = []
  // The docs are the same array that the deliveries fill. A bill entered before its goods thus
  // knows them later, and worth() may be asked only when all have come.
  const bills: { docs: readonly number[]; net: number }[] = []
  async function moved(sku: string, qty: number) {
    const doc = await newestPaper()
    moves.push({ sku, qty, doc })
    return doc
  }
  // What the remaining goods cost, reckoned from the invoices without regard to the order's prices
  // or to when an invoice came. It needs a bill for each document that was moved.
  function worth() {
    const costs = new Map<number, number>()
    for (const { docs, net } of bills) {
      const own = moves.filter(({ doc = 0 }) => docs.includes(doc))
      // The net sum is shared out by quantity: 900 for 100 pieces received and 10 sent back makes
      // 1000 for the receipt and −100 for the return. A red invoice has a negative sum and a
      // negative quantity, which gives a negative cost.
      for (const { doc, qty } of own) costs.set(doc!, (net * qty) / sum(own, (each) => each.qty))
    }
    const held = new Map<string, { qty: number; cost: number }>()
    for (const { sku, qty, doc } of moves) {
      const row = held.get(sku) ?? { qty: 0, cost: 0 }
      // Goods without a document go out at the average of that moment: with 100 pieces held at
      // 800, using 20 takes away 160 and leaves 80 at 640.
      const cost = doc ? costs.get(doc)! : (row.cost / row.qty) * qty
      held.set(sku, { qty: row.qty + qty, cost: row.cost + cost })
    }
    return sum([...held.values()], ({ cost }) => cost)
  }
  /** Some of the goods are used up or sold, before or after their invoice. */
  function useUp(sku: string, most: number, day: number, wh: string) {
    for (let times = below(3); times; times--) {
      // At most two withdrawals, each of about a fifth of the first delivery, leave enough for the
      // returns. An average over no pieces could not be reckoned.
      const qty = 1 + below(most * 0.2)
      const isSold = wh === 'WH-02' && chance(0.5)
      // The limit keeps these events from running later than day 58, however late the goods came.
      at(Math.min(58, day + below(25)), async () => {
        moves.push({ sku, qty: -qty })
        if (!isSold) return post('/wms/doc/book', { kind: '出库', sku, qty, wh, loc: '', rel: '', by: '' })
        keep({ 1122: qty * 90, 6001: -qty * 90 }, '北岸机械')
        return books.sell(customer, sku, qty, 90)
      })
    }
  }

  /** Of one order: what it says, how the goods come, and what they cost in the end. */
  function goods() {
    const [price, qty] = [5 + below(40), 20 + below(200)]
    const most = Math.ceil(qty * 0.6)
    // In two of five orders the invoice tells another price, from 3% less to 8% more. The factor
    // may also be 1 by chance.
    const rise = chance(0.4) ? 1 + (below(12) - 3) / 100 : 1
    // For 50 pieces in two deliveries, the first brings 30 and the second 20. The worth is what
    // the order says, before returns and another price.
    return { price, qty, parts: chance(0.3) ? [most, qty - most] : [qty], rise, worth: qty * price }
  }

  // An order of the store, from its deposit to a late return. owes is what the invoice makes of it
  // and paid is what was settled so far, including a deposit and a waiver. Their difference is
  // what booking or a payment by hand still has to pay.
  function orderOfStore(who: string, vid: number, sku: string, day: number, usual: (typeof TERMS)[number]) {
    const { price, qty, parts, rise, worth } = goods()
    const back = chance(0.15) ? 1 + below(Math.floor(qty * 0.1)) : 0
    const waived = chance(0.15) ? 10 + below(40) : 0
    const deposit = chance(0.25) ? Math.round(worth * 0.3) : 0
    const account = oneOf(['1123', '2202'])
    // 100 pieces at 10 with 5 sent back and a rise of 4% are invoiced at 950 × 1.04 = 988.
    const total = round((worth - back * price) * rise)
    const terms = chance(0.85) ? usual : oneOf(TERMS)
    played.push(`${who} ${parts}×${price} −${back}, ${total}, ${deposit} on ${account}, −${waived}, ${terms}`)
    let owes = total
    const docs: number[] = []
    // The return is kept at the price of the order. If the invoice tells another one, booking it
    // corrects the difference.
    const sendBack = async (qty: number) => {
      const paper = { kind: '出库', sku, qty, wh: 'WH-02', loc: '', by: '' }
      await post('/wms/doc/book', { ...paper, rel: `${line.no} 退货`, order: line.no })
      keep({ 1403: -qty * price, 2202: qty * price }, who)
      return moved(sku, -qty)
    }
    // left counts the deliveries and the return that are still to come, and the invoice can be
    // booked when it reaches zero. The line of the order is known only after the order is saved,
    // so later events read it from here.
    let [line, paid, left, last] = [{ iid: 0, no: '' }, 0, parts.length + (back ? 1 : 0), day]
    at(day, async () => {
      const head = { supplier_id: vid, expect_date: dayText(), wh: 'WH-02', items: [{ sku, qty, price }] }
      const { id, waits } = await post('/pur/order/save', head)
      // An order that waits for approval is approved at once, as goods are to arrive for it.
      if (waits) await post('/pur/order/status', { id, status: 1 })
      line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
      await payByHand(who, deposit, account)
      paid += deposit
    })
    for (const part of parts)
      at((last += 1 + below(6)), async () => {
        const arrival = { iid: line.iid, total: part, good: part, why: '其他', wh: 'WH-02', loc: '' }
        await post('/pur/receipt/create', arrival)
        keep({ 1403: part * price, 2202: -part * price }, who)
        left--
        docs.push(await moved(sku, part))
      })
    // last is the day of the last delivery here, so nothing is used up before all of it has come.
    useUp(sku, parts[0]!, last, 'WH-02')
    if (back)
      at(last + 1, async () => {
        docs.push(await sendBack(back))
        left--
      })
    if (waived)
      at(last + 1, async () => {
        await voucher('2202', '1403', waived, `${called(who)} 折让`)
        keep({ 2202: waived, 1403: -waived }, who)
        // A waiver settles a part of the debt like money does. Without this, the next payment
        // would be too high by as much.
        paid += waived
      })
    // The invoice comes from three days before the last delivery to sixteen days after it, but not
    // on the day of the order. Early ones have to wait for their goods.
    const invoiced = Math.max(day + 1, last - 3 + below(20))
    const settle = async () => {
      await payByHand(who, round(owes - paid))
      paid = owes
    }
    // Paid at the earliest after the goods, the return and the waiver, so that the rest is known.
    // If the goods come late, that may be after the invoice.
    if (terms === 'before') at(Math.max(last + 2, invoiced - 1 - below(5)), settle)
    // One day after the last booking, so these invoices are booked as a debt first.
    if (terms === 'credit') at(58, settle)
    at(invoiced, async () => {
      const { id, tax } = await enter(who, total)
      const [due, isNow] = [() => round(owes - paid), terms === 'bank']
      const pays = () => (isNow ? due() : 0)
      // The stock already holds the goods at the order's price, so only the difference and the tax
      // are posted. With 1040 invoiced for 1000 and 119.65 of tax, 1403 gets 40 − 119.65 = −79.65,
      // 2202 gets −40 and 2221 gets 119.65.
      function booked() {
        const more = round(total - worth + back * price)
        keep({ 1403: round(more - tax), 2202: -more, 2221: tax }, who)
        keep({ 2202: pays(), 1002: -pays() }, who)
        spend('cf_goods', pays())
        // This comes last, because pays() gives zero as soon as the payment is counted.
        paid += pays()
      }
      waiting.push({ id, who, docs, isHere: () => !left, due, isNow, booked })
      bills.push({ docs, net: total - tax })
    })
    // Later, more of it goes back, with a red invoice, and what was paid for it comes back in the end.
    const red = chance(0.2) ? 1 + below(Math.floor(qty * 0.1)) : 0
    // The goods go back after both the invoice and the last movement. Otherwise the return would
    // belong to the first invoice.
    const sentAt = Math.max(invoiced, last + 1) + 1 + below(8)
    // A later return is dropped, as its red invoice may take four more days and has to be there
    // for the booking on day 57.
    if (!red || sentAt > 50) return
    const refund = round(red * price * rise)
    played.push(`−${red} of it later`)
    const docsBack: number[] = []
    at(sentAt, async () => {
      docsBack.push(await sendBack(red))
      // If all was paid, the seller owes the refund and the next payment is lowered by it. If not,
      // the debt itself gets smaller.
      if (paid === owes) credits.set(who, (credits.get(who) ?? 0) + refund)
      else owes = round(owes - refund)
    })
    at(sentAt + below(5), async () => {
      const { id, tax } = await enter(who, -refund)
      function booked() {
        // The return was kept at the order's price. Five pieces at 10 that are refunded with 52
        // give −2, which lowers the debt by 2 more.
        const more = round(red * price - refund)
        keep({ 1403: round(more - tax), 2202: -more, 2221: tax }, who)
      }
      waiting.push({ id, who, docs: docsBack, isHere: () => true, due: () => 0, booked })
      bills.push({ docs: docsBack, net: -refund - tax })
    })
  }

  /** Its deliveries have an invoice together, or one each, and each of these tells another price. */
  function orderOfHub(who: string, supId: string, sku: string, name: string, day: number) {
    const { price, qty, parts, rise, worth } = goods()
    const deposit = chance(0.25) ? Math.round(worth * 0.3) : 0
    const isApart = parts.length > 1 && chance(0.6)
    // Each invoice gets a factor between 0.96 and 1.07 if the deliveries are invoiced one by one.
    // Otherwise a single one covers them all.
    const rises = isApart ? parts.map(() => 1 + (below(12) - 4) / 100) : [rise]
    const isPaid = chance(0.7)
    played.push(`采购付款 ${who} ${parts}×${price}, ${rises}, ${deposit}, ${isPaid}`)
    let [po, last] = ['', day]
    at(day, async () => {
      const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), unit: '张' }
      po = (await post('/pur/po/save', { ...terms, supId, name, sku, qty, price })).no
      if (!deposit) return
      await post('/pur/prepay/save', { ...TRANSFER, supId, po, amt: deposit, budgetItem: '', memo: '' })
      keep({ 1123: deposit, 1002: -deposit }, who)
      spend('cf_goods', deposit)
    })
    // The days are fixed while planning, but the stock document and the receipt number are filled
    // in when the goods come. The payment request needs the receipt number to say what it pays
    // for.
    const arrivals = parts.map((part) => {
      const arrival = { day: (last += 1 + below(6)), doc: 0, grn: '' }
      at(arrival.day, async () => {
        const counts = [{ ok: part, bad: 0 }]
        arrival.grn = (
          await post('/pur/po/receive', { po, date: '', whId: 'WH-01', bin: 'A', counts, ...PROOF })
        ).no
        keep({ 1403: part * price, 2202: -part * price }, who)
        arrival.doc = await moved(sku, part)
      })
      return arrival
    })
    useUp(sku, parts[0]!, last, 'WH-01')
    for (const [turn, rise] of rises.entries()) {
      const own = isApart ? [arrivals[turn]!] : arrivals
      const ordered = (isApart ? parts[turn]! : qty) * price
      const total = round(ordered * rise)
      const came = own.at(-1)!.day
      let [number, more] = ['', round(total - ordered)]
      const docs: number[] = []
      /** The invoice or the payment tells the price, whichever comes first. */
      const tellPrice = () => {
        keep({ 1403: more, 2202: -more }, who)
        // Whichever comes second finds nothing left to correct. For 1040 instead of 1000, the 40
        // are kept once.
        more = 0
      }
      // Planned after the deliveries of the same day, so their documents are known by then.
      at(came, () => docs.push(...own.map(({ doc }) => doc)))
      const invoiced = Math.max(day + 1, came - 3 + below(20))
      at(invoiced, async () => {
        const { id, tax, ...paper } = await enter(who, total)
        number = paper.number
        function booked() {
          tellPrice()
          keep({ 1403: -tax, 2221: tax })
        }
        // Booking pays nothing for these, hence no due sum. Their money leaves through the deposit
        // and the payment order.
        waiting.push({ id, who, docs, isHere: () => docs.length > 0, due: () => 0, booked })
        bills.push({ docs, net: total - tax })
      })
      // A payment is requested at least a day after both the invoice and the goods, because it
      // names the invoice's number and the receipts.
      const asked = Math.max(invoiced, came) + 1 + below(10)
      let payment = { no: '', offset: 0 }
      if (!isPaid) continue
      at(asked, async () => {
        const paper = { type: '增值税专用发票', code: '', no: number, date: dayText(), img: [PICTURE] }
        const request = { po, planDate: '', budgetItem: '', memo: '', invoice: { ...paper, amt: total } }
        const [amt, grns] = [total < ordered ? total : undefined, own.map(({ grn }) => grn)]
        payment = await post('/pur/pay/request', { ...request, amt, grns })
        // What the request takes from the deposit moves from 1123 to 2202, and just the rest is
        // paid on confirming.
        keep({ 2202: payment.offset, 1123: -payment.offset }, who)
      })
      at(asked + below(8), async () => {
        const { no, offset } = payment
        const cash = round(total - offset)
        // A bill of exchange is no money yet. A customer's is handed on.
        const [usual, account] = oneOf([
          [TRANSFER.way, '1002'],
          [TRANSFER.way, '1002'],
          ['承兑汇票', '2201'],
          ['票据背书', '1121'],
        ])
        // This supplier also owes money as a customer. If that covers the whole payment, half of
        // such payments are set off against 1122, and the sum that can still be set off shrinks by
        // as much.
        const [way, from] = cash <= lent && mayBe(0.5) ? ['抵应收', '1122'] : [usual, account]
        if (from === '1122') lent -= cash
        await post('/pur/pay/confirm', { ...TRANSFER, way, no, cash, isFinal: true })
        tellPrice()
        keep({ 2202: cash, [from]: -cash }, who)
        // Bills and set-offs clear the debt without touching the bank, so they have no place in
        // the cash flow.
        if (from === '1002') spend('cf_goods', cash)
      })
    }
  }

  function expense(who: string, day: number, usual: (typeof TERMS)[number]) {
    const total = 100 + below(3000)
    const way = oneOf(['hand', 'claim', 'later', 'later'])
    const isPaid = way !== 'later'
    let left = isPaid ? 0 : total
    // An expense has no payment by hand at another time, so the terms "before" count like "bank":
    // it is paid with the booking.
    const [due, isNow] = [() => left, !['credit', 'never'].includes(usual)]
    const pays = () => (isNow ? due() : 0)
    played.push(`${who} ${total} ${way} ${pays()}`)
    at(day, async () => {
      if (!isPaid) return
      if (way === 'hand') await voucher('6602', '1002', total, `付${who}`)
      else {
        const { depts } = await get('/expense/choices')
        const { no } = await post('/expense/claim', { dept: depts[0], item: '办公费', amt: total, memo: '' })
        await post('/expense/claim/decide', { no, act: 'pass' }, 'manager')
      }
      keep({ 6602: total, [way === 'hand' ? '1002' : '1001']: -total })
      spend('cf_other_out', total)
    })
    at(day + 1 + below(15), async () => {
      const { id, tax } = await enter(who, total, oneOf(EXPENSES))
      function booked() {
        // An expense that was paid before stands on 6602 with its tax, so the tax alone moves. An
        // unpaid one is entered here in full: 1130 with 130 of tax leaves 1000 on 6602.
        keep({ 6602: -tax, 2221: tax })
        if (isPaid) return
        keep({ 6602: total, 2202: pays() - total, 1002: -pays() }, who)
        spend('cf_other_out', pays())
        // As with orders, the payment is deducted after its last use above.
        left -= pays()
      }
      waiting.push({ id, who, isHere: () => true, due, isNow, booked })
    })
  }

  /** Books all that is there, after what is proposed otherwise than the accountant knows it was changed. */
  async function bookAll(isLast: boolean) {
    const [uses, paid]: Record<string, string>[] = [{}, {}]
    const netted = new Map<string, { less: number; line: 'cf_goods' | 'cf_other_out' }>()
    const look = async () => {
      const [forWhat, how] = [uses, paid].map((choices) => encodeURIComponent(JSON.stringify(choices)))
      const { list, sellers } = await get(`/fin/invoice/to-book?uses=${forWhat}&paid=${how}`)
      return { list: list as InvoiceToBook[], sellers: sellers as SellerToPay[] }
    }
    let shown = await look()
    // Each choice is followed by a fresh look, since the program proposes the rest anew in its
    // light. The judgement of the next invoice must not rest on an old list.
    const choose = async (choices: Record<string, string> | undefined, of: number | string, key: string) => {
      choices![of] = key
      if (choices === uses) changed++
      shown = await look()
    }
    // What is chosen for one may change what is proposed for another.
    for (let before = '', turns = 0; before !== JSON.stringify([uses, paid]) && turns < 4; turns++) {
      // The rounds go on until one of them changes nothing, but there are four at most.
      before = JSON.stringify([uses, paid])
      for (const { id, docs = [], isHere } of waiting) {
        const own = shown.list.find((each) => each.id === id)!
        // The documents that the program offers and that belong to this invoice, in the order in
        // which it lists them. A key such as "goods 17 18" is compared with them in this order.
        const meant = own.deliveries.map(({ key }) => key).filter((key) => docs.includes(Number(key)))
        const isRight = (key: string) =>
          isHere()
            ? !isWaiting(key) &&
              // No other invoice follows for the same goods.
              !key.startsWith('part') &&
              isForGoods(key) === docs.length > 0 &&
              (!docs.length || key === 'booked' || key.split(' ').slice(1).join() === meant.join())
            : isWaiting(key)
        if (isRight(own.chosen)) continue
        // A wrong proposal may be corrected, but not if the program was sure of it.
        if (own.isSure) wrong.push(`${own.chosen} of ${own.total}`)
        const other = own.purposes.find(({ key }) => isRight(key))
        // If no purpose on offer fits, the documents are ticked by hand, which makes a key of the
        // same form.
        await choose(uses, id, other?.key ?? `goods ${meant.join(' ')}`)
      }
      for (const { seller, invoices, pays, payments } of shown.sellers) {
        const own = waiting.filter(({ id }) => invoices.includes(id))
        const here = own.filter(({ isHere }) => isHere())
        const due = sum(here, (each) => (each.isNow ? toCents(each.due()) : 0))
        const [{ who }] = own as [Meant]
        // A seller's credit lowers the payment, but not below zero: of 1130 due with a credit of
        // 52, the bank pays 1078. Here all is in cents, as the keys of the payments are.
        const less = Math.min(due, toCents(credits.get(who) ?? 0))
        const meant = due - less
        // Kept for after the booking. If the voucher is deleted and the round ends early, neither
        // the credit nor the invoices have changed, and the next round starts from the same state.
        netted.set(who, {
          less: less / 100,
          line: own.some(({ docs, isNow, due }) => docs && isNow && due() > 0) ? 'cf_goods' : 'cf_other_out',
        })
        if (!payments.length || pays === meant) continue
        const all = shown.list.filter(({ id }) => invoices.includes(id))
        const unpaid = [...here, ...entered.filter((each) => each.who === who)]
        const most = sum(unpaid, (each) => toCents(each.due()))
        // Too low a payment is merely corrected. Sure proposals are wrong only when they pay more
        // than everything this firm is still owed, older debts included.
        if (pays > most && all.every(({ isSure }) => isSure)) wrong.push(`${seller} ${pays} of ${most}`)
        await choose(paid, seller, meant ? `bank ${meant}` : payments.find(({ key }) => key !== 'bank')!.key)
      }
    }
    const chosen = { ids: shown.list.map(({ id }) => id), uses, paid }
    const { vno } = await post('/fin/invoice/to-voucher', chosen)
    // Somebody deletes the voucher, and books them again.
    const { list } = await get(`/fin/voucher/list?period=${dayText().slice(0, 7)}`)
    const posted = list.find((each: { vno: string }) => each.vno === vno)
    if (posted?.summary.startsWith('发票入账') && chance(0.3)) {
      await post('/fin/voucher/del', { id: posted.id })
      // Half of the deleted ones stay open until a later round. In the last round there is none,
      // so they are booked again at once with the same choices.
      if (!isLast && chance(0.5)) return
      await post('/fin/invoice/to-voucher', chosen)
    }
    // The program's own list decides what counts as booked, so an invoice that still waits for its
    // goods is tried again next time.
    const left = new Set((await look()).list.map(({ id }) => id))
    // splice(0) empties the array and hands over its old content, so the loop can push back what
    // remains.
    for (const each of waiting.splice(0))
      if (left.has(each.id)) waiting.push(each)
      else {
        each.booked()
        entered.push(each)
      }
    for (const [who, { less, line }] of netted) {
      credits.set(who, round((credits.get(who) ?? 0) - less))
      // booked() has kept the full payments, so what was set off is returned to the bank here.
      keep({ 1002: less, 2202: -less }, who)
      spend(line, -less)
    }
  }

  const customer = await books.customer('北岸机械')
  await books.customer(BUYS_TOO.远山包装)
  // The old books name some of them in one way or another.
  const [owed, owes, both] = [upTo(4000), upTo(9000), upTo(20_000)]
  let [older, lent] = [owed, both]
  // The debt from the old books counts among what this seller is owed until it is paid, so a
  // payment that covers it is no mistake.
  entered.push({ who: '金桥钢材', due: () => older })
  // Account, name, debit and credit. The equity of owes + both balances what the customers owe,
  // and the bank's debit balances the supplier's credit.
  const text = [
    ['2202', called('金桥钢材'), 0, owed],
    ['1122', called('北岸机械'), owes, 0],
    ['1122', BUYS_TOO.远山包装, both, 0],
    ['4001', '实收资本', 0, owes + both],
    ['1002', '银行存款', owed, 0],
  ]
  await post('/fin/opening/import', { text: text.map((row) => row.join('\t')).join('\n'), replace: true })
  keep({ 2202: -owed, 1002: owed }, '金桥钢材')
  keep({ 1122: owes, 4001: -owes }, '北岸机械')
  keep({ 1122: both, 4001: -both }, '远山包装')
  const title = names.get('北岸机械')!.at(-1)
  at(0, () => post('/sales/invoice/save', { party: customer, order: '', amt: 100, taxRate: 13, title }))
  at(1 + upTo(50), async () => {
    await payByHand('金桥钢材', owed)
    older = 0
  })
  at(1, () => post('/fin/opening/bill'))
  for (let times = upTo(4); times; times--)
    at(upTo(58), async () => {
      const amount = 100 + upTo(3000)
      const typed = { party: customer, amount, way: '银行转账', at: '', note: '', confirmed: true }
      if (mayBe(0.5)) await post('/sales/payment/save', typed)
      else await voucher('1002', '1122', amount, `收${called('北岸机械')}货款`)
      keep({ 1002: amount, 1122: -amount }, '北岸机械')
    })
  await voucher('1002', '4001', 900_000, '股东投入')
  keep({ 1002: 900_000, 4001: -900_000 })
  // Brings 100,000 in bills into 1121, from which payments to 远山包装 may be made by handing a bill
  // on.
  const bill = { party: customer, amount: 100_000, way: '承兑汇票', at: '', note: '', confirmed: true }
  await post('/sales/payment/save', bill)
  keep({ 1121: 100_000, 2203: -100_000 }, '北岸机械')
  await post('/dept/save', { id: 0, name: '行政部', parent: 0, parentId: 0, code: '', head: '', note: '' })
  await post('/expense/item/add', { name: '办公费', budget: 0 })
  const goodsNamed = async (name: string) =>
    (await post('/mat/save', material({ name, unit: '张', price: 10 }))).sku as string
  const sellers = new Map(['金桥钢材', '南坡五金', '电信', '清源物业'].map((who) => [who, oneOf(TERMS)]))
  for (const [who, name] of [
    ['金桥钢材', '钢板'],
    ['南坡五金', '螺栓'],
  ] as const) {
    // The supplier's record matches its usual terms: credit for those who are paid late or not at
    // all, cash for the others. About one order in seven draws its terms anew and may differ from
    // it.
    const term = ['credit', 'never'].includes(sellers.get(who)!) ? '月结 60 天' : '现款'
    const { id: vid } = await post('/pur/vendor/save', newSupplier({ name: who, term }))
    const sku = await goodsNamed(name)
    for (let orders = 1 + below(3); orders; orders--)
      orderOfStore(who, vid, sku, below(25), sellers.get(who)!)
  }
  const blank = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '远山包装', ...blank })
  const box = await goodsNamed('木箱')
  for (let orders = 1 + below(3); orders; orders--) orderOfHub('远山包装', supId, box, '木箱', below(25))
  for (let bills = below(4); bills; bills--) {
    // 金桥钢材 also sells goods, so one seller can have invoices for goods and for an expense in the
    // same payment.
    const who = oneOf(['电信', '清源物业', '金桥钢材'])
    expense(who, below(35), sellers.get(who)!)
  }
  // The round on day 57 is certain, for by then the invoices and their goods are there. Each of
  // the earlier ones takes place half of the time.
  for (const day of [12, 24, 36, 48, 57]) if (day === 57 || chance(0.5)) at(day, () => bookAll(day === 57))

  // A credit that no later payment has used up is paid back by the seller, so it is gone from the
  // debts at the end.
  at(58, async () => {
    for (const [who, yuan] of credits)
      if (yuan) {
        await voucher('1002', '2202', yuan, `${called(who)}退款`)
        keep({ 1002: yuan, 2202: -yuan }, who)
      }
  })

  for (const { day, run } of events.toSorted((one, other) => one.day - other.day)) {
    // The clock is set before each event, as days and months are read from it. Day 0 is the third
    // of the first month.
    on(dayText(day, instantOf(`${months[0]}-03`)))
    // One event after another: they share their variables, and each may need what the one before
    // has posted.
    await run()
  }
  return { ...books, played: played.join('\n'), waiting, flows, worth, wrong, changed, invoices, debts }
}

const SEEDS = [1, 2, 21, 22, 38, 138, 5010, 6080, 7111, 9009, 700_058, 700_091, 750_123]

/**
 * Added up over all seeds for the last test, which therefore has to run after them.
 */
const all = { changed: 0, invoices: 0 }

test.each(SEEDS)('the random months %s end like a plain ledger', async (seed) => {
  // Each seed has a company of its own, so the books do not mix.
  const { get, post, months, keptOn, waiting, flows, worth, wrong, ...own } = await play(20_000 + seed, seed)
  const { played, changed, invoices, debts } = own
  // The list of what was played is given along, to show the course of events if a check fails.
  expect(wrong, played).toEqual([])
  all.changed += changed
  all.invoices += invoices
  expect(waiting, played).toEqual([])
  for (const [side, codes] of Object.entries(DEBTS)) {
    const inBooks = new Map<string, number>()
    for (const code of codes) {
      const { parts } = await get(`/fin/ledger?period=${thisMonth()}&code=${code}`)
      for (const { name, end } of parts as { name: string; end: number }[]) {
        // The ledger gives the end on the account's own side, so a credit account changes its
        // sign. A debt of 500 on 2202 and a deposit of 200 on 1123 make −300 for this firm, as the
        // hand-kept debts have it.
        const yuan = SUBJECTS.get(code)!.side === 'debit' ? end : -end
        inBooks.set(name, round((inBooks.get(name) ?? 0) + yuan))
      }
    }
    // Firms that are even stand in one of the maps and perhaps not in the other, so zeros are
    // dropped before comparing.
    const [booked, byHand] = [inBooks, debts[side as keyof typeof debts]].map((all) =>
      [...all].filter(([, yuan]) => yuan).toSorted(),
    )
    expect(booked, `${side}\n${played}`).toEqual(byHand)
  }
  // Also before anybody settles it, the stock is worth what its invoices tell.
  const { worth: held, gap } = await get('/fin/stock/gap')
  // Less than half a yuan of difference is allowed, as the cents are rounded at each posting but
  // not in worth().
  expect(held, played).toBeCloseTo(worth(), 0)
  // What is left between the stock and the books goes to 6401. The goods below are compared as a
  // sum that includes this account, so settling does not disturb them.
  if (gap) await post('/fin/stock/settle', { rest: '6401' })
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
  for (const month of months) {
    const { list } = await get(`/fin/trial?period=${month}`)
    const ends = new Map<string, number>()
    for (const { code, end } of list) ends.set(code, SUBJECTS.get(code)!.side === 'debit' ? end : -end)
    // A deposit may settle whatever else this seller is owed.
    const figures = (on: (code: string) => number) => ({
      debts: round(on('2202') + on('1123')),
      // What was used up or sold has taken its cost along.
      goods: round(on('1403') + on('6401') + on('4104')),
      ...Object.fromEntries(['1001', '1002', '1121', '2201', '2221', '6602'].map((code) => [code, on(code)])),
    })
    // The same groups are formed from the hand-kept book, where the signs are already those of
    // debit and credit.
    const kept = figures((code) => keptOn(month, code))
    expect(
      figures((code) => ends.get(code) ?? 0),
      `${month}\n${played}`,
    ).toEqual(kept)
    const { cf, balanced, cash_match } = await get(`/fin/report?period=${month}`)
    expect({ balanced, cash_match }).toEqual({ balanced: true, cash_match: true })
    // A seller of goods may be paid for an expense by the same transfer.
    const lines = ['cf_goods', 'cf_other_out']
    const paid: { value: number }[] = cf.filter(({ key }: { key: string }) => lines.includes(key))
    expect(round(sum(paid, ({ value }) => value)), `${month}\n${played}`).toBe(
      round(sum(lines, (line) => flows.get(`${line} ${month}`) ?? 0)),
    )
  }
})

test('of thirty invoices, an accountant chooses at most three otherwise', () => {
  // The share is taken over all seeds together, so a single hard month may need more. Run alone,
  // this test divides zero by zero and fails.
  expect(all.changed / all.invoices).toBeLessThanOrEqual(3 / 30)
})
