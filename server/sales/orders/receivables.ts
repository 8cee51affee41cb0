/** Receivables and their receipts. Every change here also moves the totals on the customer's record. */
import { isEdit } from '../../../api/edits'
import { groupBy } from '../../../api/groups'
import { percent, round, roundedYuan, sum, toCents, toYuan } from '../../../api/money'
import type { Payment } from '../../../api/sales/orders/desk'
import {
  Receipt,
  type Receivable,
  ReceivableFields,
  type ReceivablesApi,
  type ReceivableSums,
} from '../../../api/sales/orders/receivables'
import type { Bands } from '../../../api/sales/orders/rules'
import { ById, Id, Saving } from '../../../api/schemas'
import { DAY, dayText, instantOf } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import type { Acting, InCompany } from '../../base/lists'
import { postReceipt, postSale } from '../../finance/ledger/automatic'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { customerNamed, CUSTOMERS } from '../customers/parties'
import { typedFigure } from '../customers/typed'
import { addToTotals, PAYMENTS } from './records'

export const receivableTables = [
  `create table receivables (
    company bigint not null, id bigint not null, party text not null, customer text not null,
    amount bigint not null check (amount > 0), received bigint not null check (received >= 0 and received <= amount),
    receipted bigint not null, order_no text not null, invoice_no text not null, bill_date text not null,
    due_date text not null, primary key (company, id));
  create index receivables_by_due_date on receivables (company, due_date, amount, received);
  create index receivables_by_customer on receivables (company, party, id)`,
]

/** A row of the table. Amounts are cents. */
interface Bill extends Omit<Receivable, 'bal' | 'overdue' | 'overdue_days'> {
  /** The customer's id, or empty when the typed name belongs to no record. `customer` is the name of that day. */
  party: string
  /** The part of `received` that stands in `PAYMENTS`. The rest was typed into the editor. */
  receipted: number
}

const READ = { module: 'fin' } as const
const EDIT = { module: 'fin', edit: true } as const

/** Each with the most days past due that it holds. */
const BUCKETS = [
  ['未到期', 0],
  ['逾期 1-30 天', 30],
  ['逾期 31-60 天', 60],
  ['逾期 61-90 天', 90],
  ['逾期 91-180 天', 180],
  ['逾期 180 天以上', Infinity],
] as const

export const receivables: Endpoints<ReceivablesApi> = {
  'GET /ar/list': {
    right: READ,
    async run(at) {
      const bills = await at.sql<Bill>`select * from receivables where company = ${at.session.company}
        order by case when received = amount then 2 when due_date = '' then 1 else 0 end,
          case when received < amount then due_date else '' end, id desc limit 30`
      const customers = new Map((await CUSTOMERS.all(at)).map(({ id, n }) => [id, n]))
      const list = bills.map((bill) =>
        shown({ ...bill, customer: customers.get(bill.party) ?? bill.customer }),
      )
      return { list, sum: await receivableSums(at) }
    },
  },

  'GET /ar/aging': {
    right: READ,
    async run({ sql, session }) {
      const days = await sql<{ due_date: string; cnt: number; bal: number }>`
        select due_date, count(*) as cnt, sum(amount - received) as bal from receivables
        where company = ${session.company} and received < amount group by due_date`
      const whole = sum(days, ({ bal }) => bal)
      const bucketOf = groupBy(days, ({ due_date }) => BUCKETS.find(([, most]) => daysPast(due_date) <= most))
      const buckets = BUCKETS.map((bucket) => {
        const own = bucketOf.get(bucket) ?? []
        const cents = sum(own, ({ bal }) => bal)
        return {
          name: bucket[0],
          cnt: sum(own, ({ cnt }) => cnt),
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
      const opened = before && shown({ ...before, customer: own?.n ?? before.customer })
      const typed: ReceivableFields = isEdit(body)
        ? edited<ReceivableFields>(ReceivableFields, opened!, body)
        : body
      const customer = checkedName(typed.customer.trim() || refuse('请填写客户'), '客户')
      const amount = toCents(typedFigure(typed.amount, '应收金额')) || refuse('应收金额要大于 0')
      const received = toCents(typedFigure(typed.received, '已收'))
      // An unchanged name means the bill's own customer, also beside a namesake.
      const party = (opened?.customer === customer && own) || (await customerNamed(change, customer))
      if (received > amount) refuse(`已收（${roundedYuan(toYuan(received))}）不能大于应收金额`)
      const bill = {
        id: before?.id ?? newId(),
        party: party?.id ?? '',
        customer: party?.n ?? customer,
        amount,
        received,
        receipted: before?.receipted ?? 0,
        order_no: typed.order_no.trim(),
        invoice_no: typed.invoice_no.trim(),
        bill_date: checkedDay(typed.bill_date, '开单日'),
        due_date: checkedDay(typed.due_date, '到期日'),
      }
      await replaceBill(change, before, bill)
      await audit(
        change,
        before ? '编辑应收' : '新增应收',
        `${told(bill)} 已收 ${roundedYuan(toYuan(received))}`,
      )
      return { id: bill.id }
    },
  },

  'POST /ar/del': {
    right: EDIT,
    body: ById,
    async run(change) {
      const bill = await billOf(change, change.body.id)
      await replaceBill(change, bill, undefined)
      await audit(change, '删除应收', told(bill))
      return null
    },
  },

  'POST /ar/receive': {
    right: EDIT,
    body: Receipt,
    async run(change) {
      const bill = await billOf(change, change.body.id)
      const { bal } = shown(bill)
      if (!bal) refuse('这笔应收已结清')
      const amount = round(typedFigure(change.body.amount, '收款金额')) || refuse('收款金额要大于 0')
      if (amount > bal) refuse(`收款金额不能大于应收余额 ${roundedYuan(bal)}`)
      const note = `应收收款 ${bill.order_no}`.trim()
      await bookPayment(
        change,
        { party: bill.party, cus: bill.customer, amount, at: dayText(), way: '—', note },
        [bill],
      )
      return { status: amount === bal ? 2 : 1 }
    },
  },
}

/** Records a payment, and settles the bills with it in their order. What is left over stays as an advance. */
export async function bookPayment(
  change: Acting,
  payment: Omit<Payment, 'no' | 'by' | 'advance'>,
  bills: Bill[],
) {
  let left = toCents(payment.amount)
  for (const bill of bills) {
    const part = Math.min(left, bill.amount - bill.received)
    if (!part) break
    left -= part
    await replaceBill(change, bill, {
      ...bill,
      received: bill.received + part,
      receipted: bill.receipted + part,
    })
  }
  await addToTotals(change, payment.party, { back: payment.amount })
  await audit(change, '登记回款', `${payment.cus} ${roundedYuan(payment.amount)}`)
  const no = await PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)
  const { amount, way, at: date, cus } = payment
  await postReceipt(change, { amount, way, date, summary: `收款 ${no} ${cus}` })
  return PAYMENTS.put(change, { ...payment, no, by: change.session.name, advance: toYuan(left) })
}

/** Bills a delivery today. What the customer has paid in advance counts as received. */
export async function raiseReceivable(
  change: InCompany,
  sale: Pick<Bill, 'party' | 'customer' | 'order_no' | 'due_date'>,
  yuanAmount: number,
) {
  const amount = toCents(yuanAmount)
  let received = 0
  for (const payment of sale.party ? await PAYMENTS.all(change, { of: sale.party }) : []) {
    const part = Math.min(toCents(payment.advance), amount - received)
    if (part) await PAYMENTS.put(change, { ...payment, advance: round(payment.advance - toYuan(part)) })
    received += part
  }
  const bill = {
    ...sale,
    id: newId(),
    amount,
    received,
    receipted: received,
    invoice_no: '',
    bill_date: dayText(),
  }
  await replaceBill(change, undefined, bill)
  const { order_no: order, customer } = sale
  await postSale(change, { amount: yuanAmount, order, summary: `销售发货 ${order} ${customer}` })
}

/** The one way in which a bill is added, changed or deleted. */
async function replaceBill(change: InCompany, before: Bill | undefined, after: Bill | undefined) {
  const { sql, session } = change
  if (before) await sql`delete from receivables where company = ${session.company} and id = ${before.id}`
  if (after)
    await sql`insert into receivables
      (company, id, party, customer, amount, received, receipted, order_no, invoice_no, bill_date, due_date)
      values (${session.company}, ${after.id}, ${after.party}, ${after.customer}, ${after.amount}, ${after.received},
        ${after.receipted}, ${after.order_no}, ${after.invoice_no}, ${after.bill_date}, ${after.due_date})`
  for (const party of new Set([before?.party, after?.party])) {
    if (!party) continue
    const grown = (of: (bill: Bill) => number) =>
      toYuan((after?.party === party ? of(after) : 0) - (before?.party === party ? of(before) : 0))
    await addToTotals(change, party, {
      due: grown(({ amount, received }) => amount - received),
      back: grown(({ received, receipted }) => received - receipted),
    })
  }
}

async function billOf({ sql, session }: InCompany, id: number) {
  const [bill] = await sql<Bill>`select * from receivables where company = ${session.company} and id = ${id}`
  return bill ?? refuse('这笔应收不存在，可能已被删除')
}

/** Oldest first. */
export function openReceivables({ sql, session }: InCompany, party: string) {
  return sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and received < amount order by bill_date, id`
}

/** Newest first. */
export async function receivablesOf({ sql, session }: InCompany, party: string) {
  const bills =
    await sql<Bill>`select * from receivables where company = ${session.company} and party = ${party} order by id desc`
  return bills.map(shown)
}

export async function receivableSums({ sql, session }: InCompany): Promise<ReceivableSums> {
  const today = dayText()
  const [sums] = await sql<Omit<ReceivableSums, 'bal'>>`
    select count(*) as count, coalesce(sum(amount), 0) as total, coalesce(sum(received), 0) as received,
      coalesce(sum(amount - received) filter (where due_date <> '' and due_date < ${today}), 0) as overdue,
      count(*) filter (where received < amount and due_date <> '' and due_date < ${today}) as overdue_cnt
    from receivables where company = ${session.company}`
  const { total, received, overdue } = sums!
  return {
    ...sums!,
    total: toYuan(total),
    received: toYuan(received),
    bal: toYuan(total - received),
    overdue: toYuan(overdue),
  }
}

/** For each customer: its open balances by the days since their billing, and its longest delay. */
export async function agesByCustomer({ sql, session }: InCompany) {
  const rows = await sql<{ party: string; band: number; bal: number; first_due: string | null }>`
    select party, band, sum(bal) as bal, min(nullif(due_date, '')) as first_due from (
      select party, due_date, amount - received as bal,
        case when bill_date = '' or bill_date >= ${dayText(-30)} then 0 when bill_date >= ${dayText(-60)} then 1
          when bill_date >= ${dayText(-90)} then 2 else 3 end as band
      from receivables where company = ${session.company} and received < amount) as bills
    group by party, band`
  const ages = new Map<string, { bands: Bands; lateDays: number }>()
  for (const { party, band, bal, first_due } of rows) {
    const age = ages.get(party) ?? { bands: [0, 0, 0, 0], lateDays: 0 }
    age.bands[band] = toYuan(bal)
    ages.set(party, { ...age, lateDays: Math.max(age.lateDays, daysPast(first_due ?? '')) })
  }
  return ages
}

/** 0 for a day that hasn't passed, and for none. */
const daysPast = (day: string) => (day ? Math.max(0, Math.floor((Date.now() - instantOf(day)) / DAY)) : 0)

const told = ({ customer, order_no, amount }: Bill) =>
  `${customer} ${order_no} ${roundedYuan(toYuan(amount))}`

function shown({
  id,
  customer,
  amount,
  received,
  order_no,
  invoice_no,
  bill_date,
  due_date,
}: Bill): Receivable {
  const overdue_days = received < amount ? daysPast(due_date) : 0
  const amounts = { amount: toYuan(amount), received: toYuan(received), bal: toYuan(amount - received) }
  return {
    id,
    customer,
    ...amounts,
    order_no,
    invoice_no,
    bill_date,
    due_date,
    overdue: overdue_days > 0,
    overdue_days,
  }
}
