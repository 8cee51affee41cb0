/** The page of receivables, for the finance office. */
import { MOST_IN_WINDOW } from '../../../../api/lists'
import { BOOKKEEPING } from '../../../../api/finance/duties'
import { isEdit } from '../../../../api/edits'
import { RECEIVABLE } from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { foldedName } from '../../../../api/names'
import { percent, round, roundedYuan, sum, toCents, toYuan } from '../../../../api/money'
import { exceeds } from '../../../../api/purchasing/amounts'
import type { Customer } from '../../../../api/sales/customers/parties'
import { Receipt, ReceivableFields, type ReceivablesApi } from '../../../../api/sales/orders/receivables'
import { daysOverdue } from '../../../../api/sales/orders/rules'
import { ById, Id, Saving } from '../../../../api/schemas'
import { dayText, thisMonth } from '../../../../api/times'
import { checkedDay } from '../../../base/days'
import { edited } from '../../../base/edits'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import { limitOf } from '../../../base/input'
import type { Acting, InCompany } from '../../../base/lists'
import { dayInBooks } from '../../../finance/ledger/balances'
import { balancesByParty } from '../../../finance/ledger/parties'
import { voucherOf } from '../../../finance/ledger/vouchers'
import { settleNoticesOf } from '../../../messaging/notices'
import { checkedName } from '../../../org/people'
import { customerNamed, CUSTOMERS, customersOf, namesOfCustomers } from '../../customers/parties'
import { typedFigure } from '../../customers/typed'
import { enteredAsPayment, askWhetherBilled } from './bill-twins'
import { type Bill, billOf, openReceivables, receivablesOf, shownBill, billLabel } from './bill-rows'
import { changeBill, dayOfSale, postDifference, postOtherCustomer, postSaleChange, saleKey } from './bills'
import { correctPrice } from './mistyped'
import { bookPayment, receiptsOf } from './receipts'
import { invoicedByOrder } from './invoices'
import { openByDueDate, receivableSums } from './owed'
import { paid } from '../records'
import { dayBack } from '../returns'

/** The page's list shows the most urgent only. */
const SHOWN = 30

const READ = { module: 'fin' } as const
const EDIT = BOOKKEEPING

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
  const bills = await sql<Bill>`select * from receivables
    where company = ${company} and due_date <> '' and received < amount order by due_date, id desc limit ${most}`
  if (bills.length === most) return bills
  const others = await sql<Bill>`select * from receivables
    where company = ${company} and (due_date = '' or received = amount)
    order by case when received < amount then 0 else 1 end, id desc limit ${most - bills.length}`
  return [...bills, ...others]
}

const paidBack = ({ received }: Bill, customer?: Customer) => ({ back: customer?.back ?? toYuan(received) })

/** What the books know of a bill's customer, in cents; of a month alone where one is named. */
async function customerInBooks(reading: InCompany, { party, customer }: Bill, month?: string) {
  const debtors = await balancesByParty(reading, RECEIVABLE, month)
  const name = (party && (await CUSTOMERS.get(reading, party))?.name) || customer
  return debtors.get(foldedName(name))
}

async function otherOpenBills(reading: InCompany, { id, party }: Bill) {
  return party ? (await openReceivables(reading, party)).filter((each) => each.id !== id) : []
}

/** What a bill's customer owes for it in the books, in cents: there, debts are known by the customer alone. */
async function owedInBooks(reading: InCompany, bill: Bill) {
  const others = sum(await otherOpenBills(reading, bill), ({ amount, received }) => amount - received)
  return ((await customerInBooks(reading, bill))?.end ?? 0) - others
}

/** Nobody has paid the bill, and a voucher has taken it out of the books. */
const isWrittenOff = async (reading: InCompany, bill: Bill) =>
  !bill.received && (await owedInBooks(reading, bill)) <= 0

/**
 * Whether the books hold what a bill's customer still owes for it: its sale, or a typed bill that the accountant has added to its
 * month. The newest typed bills may still be missing there.
 */
async function isInBooks(reading: InCompany, bill: Bill) {
  const { id, amount, received, receipted, bill_date } = bill
  let missing = amount - received - (await owedInBooks(reading, bill))
  if (await voucherOf(reading, saleKey(id))) return !missing
  const { debit = 0 } = (await customerInBooks(reading, bill, bill_date.slice(0, 7))) ?? {}
  if (debit < amount - received + receipted) return false
  const newest = (await otherOpenBills(reading, bill))
    .filter((each) => each.typed_by && each.bill_date >= bill_date)
    .toSorted((a, b) => b.bill_date.localeCompare(a.bill_date) || b.id - a.id)
  for (const each of newest) if (missing > 0) missing -= each.amount - each.received
  return !missing
}

/**
 * Goods that came back, or another price, change what was sold, and so does a typed bill's mistake. Somebody who writes off a debt
 * has booked that by hand before.
 */
async function bookNewAmount(change: Acting, before: Bill, amount: number, day?: string) {
  if (amount === before.amount || !(await isInBooks(change, before))) return undefined
  const isSale = await voucherOf(change, saleKey(before.id))
  return (isSale ? postSaleChange : postTyped)(change, before, amount - before.amount, day)
}

/** The accountant's own voucher may be as much, and is another event. */
function postTyped(change: Acting, bill: Bill, cents: number, day?: string) {
  const own = { ...change, entry: undefined }
  return postDifference(own, bill, cents, day)
}

/** A bill that was the wrong customer's goes over to the right one on the day of the sale, which is the answer. */
async function bookNewCustomer(change: Acting, before: Bill, after: Bill) {
  if (before.party === after.party || !(await isInBooks(change, { ...before, amount: after.amount })))
    return undefined
  const day = await dayOfSale(change, before)
  await postOtherCustomer(change, before, after, day)
  return day
}

/**
 * Where the day of a typed bill moves to another month, so does its sale in the books, and what was paid before is an advance until
 * then. Answers the former day.
 */
async function bookNewMonth(change: Acting, before: Bill, after: Bill) {
  const [from, to] = [before.bill_date, after.bill_date]
  if (!to || from.slice(0, 7) === to.slice(0, 7) || (await voucherOf(change, saleKey(before.id))))
    return undefined
  const { amount, party, customer } = after
  if (!(await isInBooks(change, { ...before, amount, party, customer }))) return undefined
  await postTyped(change, after, -amount, from)
  await postTyped(change, after, amount, await dayInBooks(change, to))
  after.received -= after.receipted
  after.receipted = 0
  return from
}

/**
 * A mistake in a bill of an earlier month is corrected on the day of its sale. Goods that came back lower it on the day of their
 * return, and what was agreed later lowers it today.
 */
async function dayOfDifference(reading: InCompany, bill: Bill, amount: number, isLater: boolean) {
  if (!isLater) {
    const day = await dayOfSale(reading, bill)
    return day.slice(0, 7) < thisMonth() ? day : undefined
  }
  const less = bill.amount - amount
  const returned = less > 0 && (await dayBack(reading, { ...bill, amount: less }))
  return returned ? dayInBooks(reading, returned) : undefined
}

/** Books what has changed in a bill. Answers the voucher of its new amount, and the day on which the changes count. */
async function bookChanges(change: Acting, before: Bill, after: Bill, isLater: boolean) {
  const day = await dayOfDifference(change, before, after.amount, isLater)
  const voucher = await bookNewAmount(change, before, after.amount, day)
  const moved = await bookNewCustomer(change, before, after)
  const former = await bookNewMonth(change, before, after)
  return { voucher, day: former ?? moved ?? (voucher && day) }
}

/**
 * Refuses what a bill can't have received. Answers how much of it was paid for goods that came back, which is left for the
 * customer's next bill.
 */
async function paidTooMuch(
  change: Acting,
  before: Bill | undefined,
  { amount, received }: Pick<Bill, 'amount' | 'received'>,
) {
  let tooMuch = 0
  if (before) {
    if (received < before.receipted) {
      const last = (await receiptsOf(change, before)).at(-1)
      const message = `已收不能小于已登记的收款（${roundedYuan(toYuan(before.receipted))}）`
      refuse(last ? `${message}。登记有误时，请在「收款记录」里撤销 ${last.no}` : message)
    }
    const sale = await voucherOf(change, saleKey(before.id))
    const open = before.amount - before.received
    // Typed here, the money would be missing in the books, which hold the debt.
    if (received > before.received && (sale || (open && (await owedInBooks(change, before)) >= open)))
      refuse('这笔应收已在账上，收到的钱请点「收款」或「登记回款」登记，才会记入银行和账上')
    if (sale && received === before.received) tooMuch = Math.max(0, received - amount)
  }
  if (received - tooMuch > amount || tooMuch > (before?.receipted ?? 0))
    refuse(`已收（${roundedYuan(toYuan(received))}）不能大于应收金额`)
  return tooMuch
}

/** What the bill's order was invoiced for, where that is more than it was billed for. */
async function invoicedTooMuch(reading: InCompany, { party, order_no }: Bill) {
  const invoiced = (await invoicedByOrder(reading)).get(order_no) ?? 0
  const bills = (await receivablesOf(reading, party)).filter((each) => each.order_no === order_no)
  return exceeds(
    invoiced,
    sum(bills, ({ amount }) => amount),
  )
    ? invoiced
    : undefined
}

export const receivables: Endpoints<ReceivablesApi> = {
  'GET /ar/list': {
    right: READ,
    async run(reading) {
      const bills = await mostUrgent(reading, limitOf(reading.query.most, MOST_IN_WINDOW, SHOWN))
      const debtors = await customersOf(reading, bills)
      const customers = new Map(debtors.map((customer) => [customer.id, customer]))
      const names = await namesOfCustomers(reading, debtors)
      const list = bills.map((bill) => {
        const customer = customers.get(bill.party)
        return {
          ...shownBill({ ...bill, customer: customer?.name ?? bill.customer }),
          ...paidBack(bill, customer),
          label: names.get(bill.party) ?? bill.customer,
          typed: bill.typed_by !== '',
        }
      })
      const advance = sum(await paid(reading), (payment) => payment.advance)
      return { list, sum: await receivableSums(reading), advance }
    },
  },

  'GET /ar/receipts': {
    right: READ,
    async run(reading) {
      const bill = await billOf(reading, Number(reading.query.id) || 0)
      return (await receiptsOf(reading, bill))
        .map(({ no, amount, advance, way, at, note }) => ({ no, amount, advance, way, at, note }))
        .toReversed()
    },
  },

  'GET /ar/aging': {
    right: READ,
    async run(reading) {
      const days = await openByDueDate(reading)
      const whole = sum(days, ({ bal }) => bal)
      const bucketOf = groupBy(days, ({ due_date }) =>
        BUCKETS.find(([, most]) => daysOverdue(due_date) <= most),
      )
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
    async run(change) {
      const { body } = change
      const before = isEdit(body) ? await billOf(change, body.id) : undefined
      const own = before && (await CUSTOMERS.get(change, before.party))
      const opened = before && shownBill({ ...before, customer: own?.name ?? before.customer })
      const typed: ReceivableFields = isEdit(body)
        ? edited<ReceivableFields>(ReceivableFields, opened!, body)
        : body
      const customer = checkedName(typed.customer.trim() || refuse('请填写客户'), '客户')
      const amount = toCents(typedFigure(typed.amount, '应收金额')) || refuse('应收金额要大于 0')
      const received = toCents(typedFigure(typed.received, '已收'))
      // An unchanged name means the bill's own customer, also beside a namesake.
      const party = (opened?.customer === customer && own) || (await customerNamed(change, customer))
      const tooMuch = await paidTooMuch(change, before, { amount, received })
      const { user, name } = change.session
      const bill = {
        ...(before ?? { typed_by: name, typed_by_id: user, paid_by: '', paid_at: '', paid_cents: 0 }),
        id: before?.id ?? newId(),
        party: party?.id ?? '',
        customer: party?.name ?? customer,
        amount,
        received: received - tooMuch,
        receipted: (before?.receipted ?? 0) - tooMuch,
        order_no: typed.order_no.trim(),
        invoice_no: typed.invoice_no.trim(),
        bill_date: checkedDay(typed.bill_date, '开单日'),
        due_date: checkedDay(typed.due_date, '到期日'),
      }
      if (!before) await askWhetherBilled(change, bill)
      const paid_cents = received - (before?.received ?? 0)
      bill.received -= await enteredAsPayment(change, bill, paid_cents)
      if (bill.received + tooMuch !== before?.received)
        Object.assign(bill, { paid_cents, paid_by: name, paid_at: dayText() })
      const { voucher, day } = before
        ? await bookChanges(change, before, bill, typed.difference === 'today')
        : {}
      if (before && voucher && typed.difference !== 'today') await correctPrice(change, before, bill)
      await changeBill(change, before, bill, day)
      // Somebody may have been asked to bill what the customer has got.
      if (!before && bill.party) await settleNoticesOf(change, '应收', bill.party)
      await audit(
        change,
        before ? '编辑应收' : '新增应收',
        `${billLabel(bill)} 已收 ${roundedYuan(toYuan(bill.received))}`,
      )
      return { id: bill.id, vno: voucher?.vno, invoiced: voucher && (await invoicedTooMuch(change, bill)) }
    },
  },

  'POST /ar/del': {
    right: EDIT,
    body: ById,
    async run(change) {
      const bill = await billOf(change, change.body.id)
      const sale = await voucherOf(change, saleKey(bill.id))
      const returned = bill.received === bill.receipted ? await dayBack(change, bill) : undefined
      const day = sale ? returned && (await dayInBooks(change, returned)) : await dayOfSale(change, bill)
      const isBooked = day && (await bookNewAmount(change, bill, 0, day))
      if (sale && !isBooked && !(await isWrittenOff(change, bill))) {
        const then = bill.received ? `把「应收金额」改为已收的 ${roundedYuan(toYuan(bill.received))}` : '删除'
        refuse(
          `这笔应收已随发货入账（${sale.vno}）。收不回的坏账，请先录凭证「借 资产减值损失，贷 应收账款」，摘要写明客户，再${then}；全部退货的，请先由仓库登记退货入库，再删除；发货登记有误的，请在「出入库管理」撤回那次发货`,
        )
      }
      // What was typed by mistake has never been owed, so its payments had come in advance.
      await changeBill(change, bill, undefined, sale && !isBooked ? undefined : day)
      await audit(change, '删除应收', billLabel(bill))
    },
  },

  'POST /ar/receive': {
    right: EDIT,
    body: Receipt,
    async stands(change) {
      const bill = await billOf(change, change.body.id)
      return paidBack(bill, await CUSTOMERS.get(change, bill.party))
    },
    async run(change) {
      const bill = await billOf(change, change.body.id)
      const { bal } = shownBill(bill)
      if (!bal) refuse('这笔应收已结清')
      const amount = round(typedFigure(change.body.amount, '收款金额')) || refuse('收款金额要大于 0')
      if (amount > bal) refuse(`收款金额不能大于应收余额 ${roundedYuan(bal)}`)
      const { way = '银行转账' } = change.body
      const at = checkedDay(change.body.at ?? '', '收款日期') || dayText()
      if (at > dayText()) refuse('收款日期不能晚于今天')
      const note = `应收收款 ${bill.order_no}`.trim()
      const { id, party, customer: cus } = bill
      await bookPayment(change, { party, cus, amount, at, way, note, bill: id }, [bill])
      return { status: amount === bal ? 2 : 1 }
    },
  },
}
