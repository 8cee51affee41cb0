/** The fees of toll work that is done become receivables, once the accountant says so. */
import { BOOKKEEPING } from '../../api/finance/duties'
import { TOLL_STATES, type TollStatus } from '../../api/commerce/rules'
import { TollBilling, type TollWorkApi } from '../../api/commerce/toll-work'
import type { Finding } from '../../api/finance/ledger/health'
import { SALES } from '../../api/finance/ledger/subjects'
import { round, roundedYuan, sum, toCents } from '../../api/money'
import { daysOfTerm, USUAL_TERM } from '../../api/sales/customers/party-rules'
import { closingDay, dayText, thisMonth } from '../../api/times'
import { audit, type Endpoints, refuse } from '../base/endpoints'
import { states } from '../base/database'
import type { Acting, InCompany } from '../base/lists'
import type { Check } from '../base/subsystem'
import { type Entry, isSame } from '../base/same-event'
import { settleNoticesOf } from '../messaging/notices'
import { CUSTOMERS } from '../sales/customers/parties'
import { receivableRows } from '../sales/orders/receivables/bill-rows'
import { lowerBills, raiseReceivable } from '../sales/orders/receivables/bills'

interface Done {
  id: number
  order_no: string
  customer: string
  party: string
  fee: number
  /** What its customer was billed for already. */
  billed: number
  /** The day on which its work was done; empty for orders of older versions. */
  done_day: string
  status: TollStatus
}

type Own = 'GET /oem/unbilled' | 'POST /oem/bill'

export const tollBills: Endpoints<Pick<TollWorkApi, Own>> = {
  'GET /oem/unbilled': { right: { module: 'fin' }, run: unbilledToll },

  'POST /oem/bill': {
    right: BOOKKEEPING,
    body: TollBilling,
    stands: async (change) => ({ fee: (await unbilledToll(change)).fee }),
    async run(change) {
      const orders = await doneOrders(change)
      if (!orders.length) refuse('加工费都已登记应收')
      const settled = orders.filter(isMarkedSettled)
      const isBooked = settled.length > 0 && (await areBookedElsewhere(change, settled))
      for (const order of isBooked ? settled : []) await setBilled(change, order)
      for (const order of isBooked ? orders.filter((each) => !isMarkedSettled(each)) : orders) {
        const { order_no, party, fee, billed, done_day } = order
        const customer = await CUSTOMERS.get(change, party)
        const name = customer?.name ?? order.customer
        const amount = round(fee - billed)
        if (amount > 0) {
          const bill_date = closingDay(done_day.slice(0, 7) || thisMonth())
          const due_date = dayText(Math.min(daysOfTerm(customer?.term ?? USUAL_TERM), 3650))
          const sale = { party, customer: name, order_no, due_date, bill_date }
          await raiseReceivable(change, sale, amount)
        } else await lowerFee(change, order, -amount)
        await setBilled(change, order)
        await audit(change, '加工费登记应收', `${order_no} ${name} ${roundedYuan(fee)}`)
      }
      return { billed: orders.length }
    },
  },
}

async function setBilled(change: Acting, { id, order_no, fee }: Done) {
  await change.sql`update toll_orders set billed = ${fee}, status = ${'已结算' satisfies TollStatus}
    where company = ${change.session.company} and id = ${id}`
  await settleNoticesOf(change, '加工费', order_no)
}

/** Somebody has said so, though no bill tells of it. */
const isMarkedSettled = ({ status, billed }: Done) => status === '已结算' && !billed

/** Their fees may have been booked without a receivable, such as cash at the gate. Only the accountant knows. */
function areBookedElsewhere(change: Acting & { entry?: Entry }, settled: Done[]) {
  const numbers = settled.slice(0, 3).map(({ order_no }) => order_no)
  const named = `${numbers.join('、')}${settled.length > 3 ? ` 等 ${settled.length} 张` : ''}`
  const fee = roundedYuan(sum(settled, (order) => order.fee))
  return isSame(change, {
    id: `settled toll ${settled.at(-1)!.id}`,
    question: `加工单 ${named} 标为已结算，却没有登记过应收。加工费 ${fee} 已经另外入账了吗？`,
    same: '已入账',
    other: '没有，登记应收',
  })
}

/** Their work is done, and their fee isn't what their customers were billed for. */
const doneOrders = ({ sql, session }: InCompany) => sql<Done>`
  select id, order_no, customer, party, fee, billed, done_day, status from toll_orders
  where company = ${session.company} and fee <> billed and status in ${states(TOLL_STATES, 'done')}
    order by id`

async function unbilledToll(reading: InCompany) {
  const orders = []
  for (const { id, order_no, customer, party, fee, billed } of await doneOrders(reading)) {
    const name = (party && (await CUSTOMERS.get(reading, party))?.name) || customer
    orders.push({ id, order_no, customer: name, fee: round(fee - billed) })
  }
  return { fee: round(sum(orders, ({ fee }) => fee)), orders }
}

export const tollCheck: Check = async (reading) => {
  const { fee, orders } = await unbilledToll(reading)
  const unmarked = await madeButOpen(reading)
  const open = [
    ...(orders.length ? [`${orders.length} 张加工单已完成，加工费 ${fee.toFixed(2)} 还没有登记应收`] : []),
    ...(unmarked.length
      ? [`${unmarked.join('、')} 的来料已用完，状态还不是「已完成」，加工费不会计入本月`]
      : []),
  ]
  const found: Finding = ['part', open.join('；')]
  return { 来料加工费: open.length ? found : ['na', '没有待登记的加工费'] }
}

/** All their material has become goods, or is lost, and nobody has said that they are done. What was taken isn't always noted. */
async function madeButOpen({ sql, session }: InCompany) {
  const orders = await sql<Pick<Done, 'order_no' | 'customer'>>`select order_no, customer from toll_orders
    where company = ${session.company} and status not in ${states(TOLL_STATES, 'done')}
      and out_qty > 0 and (used_qty >= in_qty or unit = '件' and out_qty + loss_qty >= in_qty) order by id`
  return orders.map(({ order_no, customer }) => `${customer} ${order_no}`)
}

/**
 * What a month's deliveries have earned by such fees, in cents. The material was the customers' own: the books hold no
 * cost that goes with it.
 */
export async function tollSales({ sql, session: { company } }: InCompany, month: string) {
  const [sold] = await sql<{ cents: number | null }>`
    select sum(line.credit) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${company} and line.period = ${month} and line.code = ${SALES} and voucher.id in (
      select sale.id from toll_orders as toll
      join receivables as bill on bill.company = toll.company and bill.party = toll.party and bill.order_no = toll.order_no
      join fin_vouchers as sale on sale.company = toll.company
        and (sale.id = bill.voucher or sale.source_key = 'receivable ' || cast(bill.id as text))
      where toll.company = ${company})`
  return Number(sold?.cents ?? 0)
}

/** An order that was billed is deleted, or its fee is less than it was. */
export async function lowerFee(
  change: Acting,
  { party, order_no }: Pick<Done, 'party' | 'order_no'>,
  amount: number,
) {
  const bills = (await receivableRows(change, party)).filter((bill) => bill.order_no === order_no)
  await lowerBills(change, bills, toCents(amount))
}
