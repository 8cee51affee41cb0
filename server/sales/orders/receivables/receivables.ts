/** The page of receivables, for the finance office. */
import { MOST_IN_WINDOW } from '../../../../api/lists'
import { isEdit, saysSame } from '../../../../api/edits'
import { groupBy } from '../../../../api/groups'
import { percent, round, roundedYuan, sum, toCents, toYuan } from '../../../../api/money'
import { exceeds } from '../../../../api/purchasing/amounts'
import type { Customer } from '../../../../api/sales/customers/parties'
import type { Payment } from '../../../../api/sales/orders/desk'
import { Receipt, ReceivableFields, type ReceivablesApi } from '../../../../api/sales/orders/receivables'
import { daysOverdue, WITH_BILL, WRITTEN_OFF } from '../../../../api/sales/orders/rules'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { ById, Id, Saving } from '../../../../api/schemas'
import { dayText } from '../../../../api/times'
import { checkedDay, chosenDay } from '../../../base/days'
import { edited } from '../../../base/edits'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { limitOf } from '../../../base/input'
import type { Acting, InCompany } from '../../../base/lists'
import { dayOf } from '../../../base/same-event'
import { dayInBooks } from '../../../finance/ledger/balances'
import { EDIT, READ } from '../../../finance/ledger/requests'
import { bookTypedBills } from '../../../finance/ledger/typed-bills'
import { checkedName } from '../../../org/people'
import { CUSTOMERS, customersOf, namesOfCustomers } from '../../customers/parties'
import { customerNamed } from '../../customers/typed-names'
import { typedFigure } from '../../customers/typed'
import { askWhetherBilled, askWhetherShared } from './bill-twins'
import { type Bill, billOf, newBill, receivablesOf, shownBill, soldCents, billLabel } from './bill-rows'
import {
  billWithRest,
  changeBill,
  dayOfSale,
  postDifference,
  postSaleChange,
  saleOf,
  takeUpStage,
} from './bills'
import { correctCustomer, correctPrice } from './mistyped'
import { bookPayment, receiptsOf } from './receipts'
import { billedOn } from './settling'
import { invoicedByOrder } from './invoices'
import { openByDueDate, receivableSums } from './owed'
import { billGoods, sentFor } from './unbilled'
import { chainOrderOf, paid, refundsDue } from '../records'
import { creditBack, isAllBack, toldBack } from '../returns'

/** The page's list shows the most urgent only. */
const SHOWN = 30

/** Each with the most days past due that it holds. */
const BUCKETS = [
  ['未到期', 0],
  ['逾期 1-30 天', 30],
  ['逾期 31-60 天', 60],
  ['逾期 61-90 天', 90],
  ['逾期 91-180 天', 180],
  ['逾期 180 天以上', Infinity],
] as const

/** Open bills by the day on which they are due, those without one, then what is settled. */
async function mostUrgent({ sql, session: { company } }: InCompany, most: number) {
  // An empty due date would sort before the real ones, so such bills are left to the second query.
  // Within one due day the newest bill comes first.
  const bills = await sql<Bill>`select * from receivables
    where company = ${company} and due_date <> '' and received < amount order by due_date, id desc limit ${most}`
  if (bills.length === most) return bills
  // Fills only what is left of the page: with 12 dated bills and a limit of 30, it asks for 18.
  // The case expression puts open bills without a due date before the settled ones.
  const others = await sql<Bill>`select * from receivables
    where company = ${company} and (due_date = '' or received = amount)
    order by case when received < amount then 0 else 1 end, id desc limit ${most - bills.length}`
  return [...bills, ...others]
}

/**
 * The customer's own figure wins even where it is 0. Only without a customer or such a figure does
 * what this bill has received stand in, turned from cents into yuan.
 */
const paidBack = ({ received }: Bill, customer?: Customer) => ({ back: customer?.back ?? toYuan(received) })

/** How much of a bill is for goods that are still to leave, where somebody types it for an order: deliveries book that. */
async function unsoldOf(reading: InCompany, bill: Bill, sent: readonly string[] = [], before?: Bill) {
  // Bills that nobody typed get 0. For the others the answer may also be null, which is not the
  // same as 0: bookChanges posts a bill with null by postDifference and one with a number by
  // postSaleChange.
  if (!bill.typed_by) return 0
  if (sent.length || (bill.unsold === null && bill.voucher)) return null
  // What was sold before a change stays sold, so only the remainder is still to leave. With 30000
  // cents sold, raising an open order's bill to 100000 leaves 70000 unsold. Lowering it to 20000
  // gives 0, not a negative figure.
  const sold = before && before.unsold !== null ? soldCents(before) : 0
  const order = await chainOrderOf(reading, { id: bill.order_no, party: bill.party })
  if (order && SO_STATES[order.status].open) return Math.max(0, bill.amount - sold)
  // Without an open order nothing more is to leave. A bill with a sold part keeps a number, and
  // one without is null.
  return sold ? 0 : null
}

/**
 * A mistake in a bill is corrected on the day of its sale. Goods that came back lower it on the day of their return, and what was agreed
 * later lowers it today.
 */
async function dayOfDifference(change: Acting, bill: Bill, amount: number, why: Why) {
  if (why === 'billed') return dayOfSale(change, bill)
  // Here `amount` is the sold part after the change, in cents. A fall from 100000 to 80000 asks
  // creditBack about 200 yuan. For other reasons `back` is false, and today is taken.
  const back = why === 'returned' && (await creditBack(change, bill, toYuan(soldCents(bill) - amount)))
  return dayInBooks(change, back || dayText())
}
type Why = ReceivableFields['difference']

/**
 * Books what has changed in a bill that the books hold: what was sold is worth more or less, was another customer's, or belongs to another
 * month. What was paid for it before that is an advance until then. Answers the voucher of its new amount, and the day of the change.
 */
async function bookChanges(change: Acting, before: Bill, after: Bill, why: Why) {
  // Without a sale in the books there is nothing to correct. The empty answer leaves voucher and
  // day undefined, and callers must cope with both.
  if (!(await saleOf(change, before))) return {}
  // The accountant's own voucher may be as much, and is another event.
  const unasked = { ...change, entry: undefined }
  const sold = soldCents(after)
  // Signed: a sold part that falls from 100000 to 70000 cents is posted as -30000. At 0 no voucher
  // is made, so the answer has none.
  const more = sold - soldCents(before)
  const day = await dayOfDifference(change, before, sold, why)
  // The state before the change decides, because that is how the existing sale was booked. The
  // bill after it may already have another `unsold`.
  const post = before.unsold === null ? postDifference : postSaleChange
  const voucher = more ? await post(before.unsold === null ? unasked : change, before, more, day) : undefined

  // The first seven characters are the year and month, so another day within the same month moves
  // nothing.
  const [from, to] = [before, after].map(({ bill_date }) => bill_date.slice(0, 7))
  // Holds for a move to an earlier month as well. A bill date that is cleared leaves the sale in
  // its month.
  const isLater = before.unsold === null && to && from !== to
  if (!isLater && before.party === after.party) return { voucher, day: voucher && day }
  const was = await dayOfSale(change, before)
  // The difference is posted by now, so the old side stands at the new amount, and just that is
  // taken off. A bill that falls from 1000 to 800 and changes its customer gets -200, then -800
  // for the old customer and 800 for the new one. Taking off the old amount would count the 200
  // twice.
  await postDifference(unasked, before, -sold, was)
  await postDifference(unasked, after, sold, isLater ? await dayInBooks(change, after.bill_date) : was)
  return { voucher, day: was }
}

/** Refuses what a bill can't have received. What was paid for goods that came back is left for the customer's next bill. */
async function checkReceived(
  change: Acting,
  before: Bill | undefined,
  { amount, received }: Pick<Bill, 'amount' | 'received'>,
) {
  // A payment that is registered can't be undone by typing a smaller figure. The message names the
  // first receipt that receiptsOf answers as the one to revoke.
  if (before && received < before.received) {
    const [last] = await receiptsOf(change, before)
    refuse(
      `已收不能小于已登记的收款（${roundedYuan(toYuan(before.received))}）。登记有误时，请在「收款记录」里撤销 ${last?.no}`,
    )
  }
  // An amount may fall below what was received if that figure is left as it was: 800 received on a
  // bill lowered to 700 passes when the bill has an unsold part or a sale in the books. Typing 900
  // as received on it is refused.
  const isFreed = received === before?.received && (before.unsold || (await saleOf(change, before)))
  if (received > amount && !isFreed) refuse(`已收（${roundedYuan(toYuan(received))}）不能大于应收金额`)
}

/** What somebody types on a bill as received is a payment for it, as far as no other one has settled that by now. */
async function receiveTyped(change: Acting, before: Bill | undefined, { id }: Bill, received: number) {
  if (received <= (before?.received ?? 0)) return
  // Read again after changeBill, since earlier payments may have settled part of the bill by then.
  // If 500 is typed and 200 is already settled, only 300 is booked as a new payment.
  const bill = await billOf(change, id)
  const amount = toYuan(received - bill.received)
  if (amount <= 0) return
  // A new bill's payment takes its bill date, or today if that date is later. An empty bill date
  // falls through to dayOf, which edited bills use directly.
  const at = (!before && billedOn(bill)) || dayOf(change)
  await receive(change, bill, { amount, at, way: WITH_BILL })
}

/**
 * The note carries the order number because settling matches payments to bills by the orders that
 * a note names. The trim removes the trailing space where the bill has no order.
 */
function receive(change: Acting, bill: Bill, paid: Pick<Payment, 'amount' | 'at' | 'way'>) {
  const { party, customer: cus, order_no } = bill
  return bookPayment(change, { party, cus, ...paid, note: `应收收款 ${order_no}`.trim() }, bill)
}

/** What the bill's order was invoiced for, where that is more than it was billed for. */
async function invoicedTooMuch(reading: InCompany, { party, order_no }: Bill) {
  const invoiced = (await invoicedByOrder(reading)).get(order_no) ?? 0
  // An order may have several bills, so they are added up before comparing. The answer is the
  // whole invoiced sum, not the excess.
  const bills = (await receivablesOf(reading, party)).filter((each) => each.order_no === order_no)
  const billed = sum(bills, ({ amount }) => amount)
  return exceeds(invoiced, billed) ? invoiced : undefined
}

export const receivables: Endpoints<ReceivablesApi> = {
  'GET /ar/list': {
    right: READ,
    async run(reading, { most }) {
      const bills = await mostUrgent(reading, limitOf(most, MOST_IN_WINDOW, SHOWN))
      const debtors = await customersOf(reading, bills)
      const customers = new Map(debtors.map((customer) => [customer.id, customer]))
      const names = await namesOfCustomers(reading, debtors)
      const list = []
      for (const bill of bills) {
        const customer = customers.get(bill.party)
        // `typed` is true where `unsold` is null or equals the whole amount, and false once part
        // of a bill with a number there is sold.
        list.push({
          ...shownBill({ ...bill, customer: customer?.name ?? bill.customer }),
          ...paidBack(bill, customer),
          label: names.get(bill.party) ?? bill.customer,
          typed: (bill.unsold ?? bill.amount) === bill.amount,
          sent: await sentFor(reading, bill),
          returned: await toldBack(reading, bill),
        })
      }
      // These figures don't depend on `most`: the advance is summed over what `paid` answers, not
      // over the payments of the listed bills.
      const advance = sum(await paid(reading), (payment) => payment.advance)
      return { list, sum: await receivableSums(reading), advance, refunds: [...(await refundsDue(reading))] }
    },
  },

  'GET /ar/receipts': {
    right: READ,
    run: async (reading) => receiptsOf(reading, await billOf(reading, Number(reading.query.id) || 0)),
  },

  'GET /ar/aging': {
    right: READ,
    async run(reading) {
      const days = await openByDueDate(reading)
      const whole = sum(days, ({ bal }) => bal)
      // The first bucket that fits wins, so BUCKETS must stay in ascending order. 45 days pass
      // over 0 and 30 and stop at 60. The key is the bucket tuple itself, which is why the lookup
      // below finds it by reference.
      const bucketOf = groupBy(days, ({ due_date }) =>
        BUCKETS.find(([, most]) => daysOverdue(due_date) <= most),
      )
      // Goes over BUCKETS and not over the groups, so an empty bucket still appears, with 0, and
      // the order is fixed.
      const buckets = BUCKETS.map((bucket) => {
        const own = bucketOf.get(bucket) ?? []
        const cents = sum(own, ({ bal }) => bal)
        return {
          name: bucket[0],
          cnt: sum(own, ({ count }) => count),
          amt: toYuan(cents),
          pct: percent(cents, whole),
        }
      })
      return { buckets }
    },
  },

  'POST /ar/save': {
    right: EDIT,
    body: Saving({ id: Id }, ReceivableFields),
    async run(change, body) {
      const before = isEdit(body) ? await billOf(change, body.id) : undefined
      const own = before && (await CUSTOMERS.get(change, before.party))
      // The bill as the form shows it, with its shipments, since an edit is merged into these
      // fields and compared with them below.
      const opened = before && {
        ...shownBill({ ...before, customer: own?.name ?? before.customer }),
        sent: await sentFor(change, before),
      }
      const typed: ReceivableFields = isEdit(body)
        ? edited<ReceivableFields>(ReceivableFields, opened!, body)
        : body
      const customer = checkedName(typed.customer.trim() || refuse('请填写客户'), '客户')
      const amount = toCents(typedFigure(typed.amount, '应收金额')) || refuse('应收金额要大于 0')
      const received = toCents(typedFigure(typed.received, '已收'))
      // An unchanged name means the bill's own customer, also beside a namesake.
      const party = (opened?.customer === customer && own) || (await customerNamed(change, customer))
      // Has to come before the steps that change bills and books, so that a refused figure stops
      // the save ahead of them.
      await checkReceived(change, before, { amount, received })
      const { user, name } = change.session
      // Starts from the stored bill, so fields that the form lacks survive. The typed `received`
      // is left out on purpose: receiveTyped turns it into a payment at the end.
      const bill = {
        ...(before ?? newBill({ typed_by: name, typed_by_id: user })),
        party: party?.id ?? '',
        customer: party?.name ?? customer,
        amount,
        order_no: typed.order_no.trim(),
        invoice_no: typed.invoice_no.trim(),
        bill_date: checkedDay(typed.bill_date, '开单日'),
        due_date: checkedDay(typed.due_date, '到期日'),
      }
      const others = before ? await correctCustomer(change, before, bill) : []
      bill.unsold = await unsoldOf(change, bill, typed.sent, before)
      const sent = before ? undefined : await askWhetherBilled(change, bill)
      // A match found for a new bill gives it its order and makes its whole amount unsold, in
      // place of what unsoldOf worked out.
      if (sent) Object.assign(bill, { order_no: sent.order_no, unsold: amount })
      const isBack = before && (await toldBack(change, before))
      // A reason given in the form wins. Without one, a bill with returned goods counts as lowered
      // by the return, and another as mistyped.
      const { difference: why = isBack ? 'returned' : 'billed' } = typed
      // Three outcomes: 0 is an ordinary correction that bookChanges posts, a positive figure is
      // billed separately by billWithRest, and a negative one becomes the unsold part, -20000
      // giving 20000. Neither of the last two posts a difference here.
      const less = before && why === 'billed' ? await askWhetherShared(change, before, bill) : 0
      if (less < 0) bill.unsold = -less
      const { voucher, day } = before && !less ? await bookChanges(change, before, bill, why) : {}
      if (before && voucher && why === 'billed') await correctPrice(change, before, bill, day)
      // Must precede receiveTyped, which reads the bill back by its id.
      await changeBill(change, before, bill, day)
      for (const other of others) {
        const theirs = { ...other, party: bill.party, customer: bill.customer }
        // Only the customer differs, so bookChanges finds no difference in amount and just moves
        // the sale. It runs first, being part of the argument, and supplies the day.
        await changeBill(change, other, theirs, (await bookChanges(change, other, theirs, 'billed')).day)
      }
      if (less > 0) await billWithRest(change, bill, less)
      if (sent || less < 0) await takeUpStage(change, sent ?? bill)
      // Editing a note-like field, such as the invoice number, must leave the goods that the bill
      // covers alone. A new bill passes because it has no earlier amount.
      const isForOthers = before?.amount !== amount || !saysSame(typed.sent, opened?.sent)
      if (bill.typed_by && isForOthers) await billGoods(change, bill, typed.sent)
      await receiveTyped(change, before, bill, received)
      const told = `${billLabel(bill)} 已收 ${roundedYuan(toYuan(Math.min(received, amount)))}`
      await audit(change, before ? '编辑应收' : '新增应收', told)
      return { id: bill.id, vno: voucher?.vno, invoiced: voucher && (await invoicedTooMuch(change, bill)) }
    },
  },

  'POST /ar/book': { right: EDIT, run: bookTypedBills },

  'POST /ar/del': {
    right: EDIT,
    body: ById,
    async run(change, { id }) {
      const bill = await billOf(change, id)
      // Bills whose `unsold` is null skip this lookup, so they are neither refused below nor
      // treated as a stage. Their sale is taken back by bookChanges.
      const sale = soldCents(bill) && bill.unsold !== null ? await saleOf(change, bill) : undefined
      const isBack = sale && (await isAllBack(change, bill))
      if (sale && !isBack && !bill.typed_by)
        refuse(
          `这笔应收已随发货入账（${sale.vno}）。收不回的坏账，请点「收款」，收款账户选「${WRITTEN_OFF}」；全部退货的，请先由仓库登记退货入库，再删除；发货登记有误的，请在「出入库管理」撤回那次发货`,
        )
      // What was typed by mistake has never been owed, so its payments had come in advance.
      const isStage = sale && !isBack
      // `unsold` stays null if it was null, and a number becomes 0, so the kind of bill is kept
      // while its worth goes.
      const gone = { ...bill, amount: 0, unsold: bill.unsold && 0 }
      // A typed bill with a sale that didn't all come back posts nothing here. Its sold part is
      // handed to billWithRest once the bill is gone.
      const booked = isStage ? {} : await bookChanges(change, bill, gone, isBack ? 'returned' : 'billed')
      const { day = await dayOfSale(change, bill) } = booked
      await changeBill(change, bill, undefined, day)
      if (isStage) await billWithRest(change, bill, soldCents(bill))
      if (bill.typed_by) await billGoods(change, bill)
      await audit(change, '删除应收', billLabel(bill))
    },
  },

  'POST /ar/receive': {
    right: EDIT,
    body: Receipt,
    async stands(change, { id }) {
      const bill = await billOf(change, id)
      return paidBack(bill, await CUSTOMERS.get(change, bill.party))
    },
    async run(change, body) {
      const bill = await billOf(change, body.id)
      const { bal } = shownBill(bill)
      if (!bal) refuse('这笔应收已结清')
      // A figure that rounds to 0 is refused like an empty one.
      const amount = round(typedFigure(body.amount, '收款金额')) || refuse('收款金额要大于 0')
      if (amount > bal) refuse(`收款金额不能大于应收余额 ${roundedYuan(bal)}`)
      const { way = '银行转账' } = body
      const at = chosenDay(change, body.at ?? '', '收款日期')
      if (at > dayText()) refuse('收款日期不能晚于今天')
      await receive(change, bill, { amount, at, way })
      // 2 when the payment covers the whole balance, 1 when part stays open: of 300 open, 300
      // gives 2 and 200 gives 1. Both sides are in yuan.
      return { status: amount === bal ? 2 : 1 }
    },
  },
}
