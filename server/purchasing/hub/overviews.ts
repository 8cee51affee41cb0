/** Totals over all orders: the head of the hub, and the suppliers' statements. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { EXCEEDS_BY, rest } from '../../../api/purchasing/amounts'
import { cashOf } from '../../../api/purchasing/hub/faults'
import { balanceOf } from '../../../api/purchasing/hub/figures'
import type { Account, HubApi, HubTotals, StatementOrder } from '../../../api/purchasing/hub/hub'
import { dayText } from '../../../api/times'
import { inOwnUnits } from '../../../api/warehouse/units'
import type { Endpoints } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { SUPPLIERS } from '../suppliers'
import { hubLines, INBOUND_NOTES, PREPAYMENTS, SUPPLIER_PAYMENTS, unsettled } from './records'

type Own = 'GET /pur/hub' | 'GET /pur/accounts' | 'GET /pur/statement'
/**
 * The flat row that one query over the orders gives. The fields left out are worked out apart,
 * from order lines, inbound notes, prepayments and open payment orders.
 */
type Sums = Omit<HubTotals['transit'], 'qty' | 'unshipped'> &
  Omit<HubTotals, 'transit' | 'prepayments' | 'settled' | 'accepted'>

const accepted = INBOUND_NOTES.derived(({ lines }) => lines.map(({ qty, unit }) => ({ qty, unit })))

export const overviews: Endpoints<Pick<HubApi, Own>> = {
  'GET /pur/hub': {
    right: 'prices',
    async run(reading) {
      // An aggregate without grouping gives one row even for a company without orders, so `sums!`
      // below holds. Its sums are null then, which `coalesce` turns to 0. An order counts as
      // payable only when more than EXCEEDS_BY is open.
      const [sums] = await reading.sql<Sums>`
        select count(*) as orders, count(*) filter (where is_full = 0) as awaiting,
          count(*) filter (where payable - paid > ${EXCEEDS_BY}) as "payableOrders",
          coalesce(sum(paid), 0) as paid, coalesce(sum(transit_amt), 0) as amt,
          count(*) filter (where transit_qty > 0) as count,
          count(*) filter (where transit_qty > 0 and late_after < ${dayText()}) as overdue,
          coalesce(cast(sum(receipts) as bigint), 0) as receipts,
          coalesce(cast(sum(notes) as bigint), 0) as notes, coalesce(cast(sum(payments) as bigint), 0) as payments
        from hub_orders where company = ${reading.session.company}`
      // These three belong under `transit`; the rest is spread into the answer as it is.
      const { amt, count, overdue, ...orders } = tidied(sums!)
      const awaited = await hubLines(reading)
      // Both figures come from the same lines, read once. A line whose figure is zero is dropped
      // before the units are put together.
      const goods = (figure: 'inTransit' | 'unshipped') =>
        inOwnUnits(awaited.flatMap(({ unit, [figure]: qty }) => (qty ? { qty, unit } : [])))
      // An order's paid sum counts payment orders that are still waiting, so those are taken off:
      // 1000 with 200 and 50 waiting gives 750 settled.
      return {
        ...orders,
        settled: round(orders.paid - sum([...(await unsettled(reading)).values()])),
        prepayments: await PREPAYMENTS.count(reading),
        accepted: inOwnUnits((await accepted(reading)).flat()),
        transit: { qty: goods('inTransit'), amt, count, overdue, unshipped: goods('unshipped') },
      }
    },
  },

  'GET /pur/accounts': {
    right: 'prices',
    run: accounts,
  },

  'GET /pur/statement': {
    right: 'prices',
    async run(reading, { supId = '' }) {
      // Sorted by `place` itself, it would read every supplier's orders.
      const orders = await reading.sql<Omit<StatementOrder, 'settled'>>`
        select no, st, date, expect_date as "expectDate", amount, payable, paid from hub_orders
        where company = ${reading.session.company} and sup_id = ${supId} order by place + 0 desc`
      const waiting = await unsettled(reading)
      const prepayments = await PREPAYMENTS.all(reading, { of: supId })
      const payments = await SUPPLIER_PAYMENTS.all(reading, { of: supId })
      // The account is picked from those of all suppliers, so it agrees with the list of accounts.
      // A supplier with neither orders nor prepayments gets one of zeros.
      return {
        account: (await accounts(reading)).find((each) => each.supId === supId) ?? blank({ supId, sup: '' }),
        orders: orders.map((order) => ({
          ...order,
          settled: round(order.paid - (waiting.get(order.no) ?? 0)),
        })),
        prepayments: prepayments.toReversed().map(({ no, date, amt, used }) => ({ no, date, amt, used })),
        payments: payments
          .toReversed()
          .map(({ no, po, planDate, amt, st, offset }) => ({ no, po, planDate, amt, st, offset })),
      }
    },
  },
}

/**
 * The supplier of the newest order comes first. Paid is what has gone out, also as a prepayment that was offset since. A
 * payment order's amount holds its offset, so that counts once.
 */
async function accounts(reading: InCompany) {
  const sums = await reading.sql<Omit<Account, 'preBal' | 'payable'>>`
    select sup_id as "supId", max(sup) as sup, count(*) as n, sum(amount) as amt, sum(payable) as recv,
      sum(paid) as paid, sum(transit_amt) as transit
    from hub_orders where company = ${reading.session.company} group by sup_id order by max(place) desc`
  // A Map keeps the order in which its keys came, and setting a key again doesn't move it. So the
  // query's sorting lasts to the end, and suppliers with prepayments alone follow after.
  const bySupplier = new Map<string, Account>()
  const waiting = groupBy(await SUPPLIER_PAYMENTS.open(reading), ({ supId }) => supId)
  for (const row of sums.map(tidied)) {
    // Open payment orders are in the row's sum already, though their cash hasn't gone out: 1000
    // with 300 of such cash gives 700.
    const paid = round(row.paid - sum(waiting.get(row.supId) ?? [], cashOf))
    bySupplier.set(row.supId, { ...row, paid, preBal: 0, payable: round(rest(row.recv, paid)) })
  }
  // Reversed, so that a supplier without orders takes its place and its fallback name from its
  // newest prepayment. Later rounds find that account in the map and add to it.
  for (const prepayment of (await PREPAYMENTS.all(reading)).toReversed()) {
    const account = bySupplier.get(prepayment.supId) ?? blank(prepayment)
    bySupplier.set(account.supId, { ...account, preBal: round(account.preBal + balanceOf(prepayment)) })
  }
  // The supplier's record tells the present name; the one kept with orders or prepayments serves
  // only when there is no such record.
  const names = new Map((await SUPPLIERS.all(reading)).map(({ id, name }) => [id, name]))
  return [...bySupplier.values()].map((account) => {
    return { ...account, sup: names.get(account.supId) ?? account.sup }
  })
}

const blank = ({ supId, sup }: Pick<Account, 'supId' | 'sup'>): Account => {
  return { supId, sup, n: 0, amt: 0, recv: 0, paid: 0, transit: 0, preBal: 0, payable: 0 }
}

/** The database adds binary fractions; this drops their error from a row's sums. */
function tidied<Row extends object>(row: Row) {
  // A sum that arrives as 0.30000000000000004 leaves as 0.3. Text, such as the supplier's name,
  // passes unchanged.
  const entries = Object.entries(row).map(([name, value]) => [
    name,
    typeof value === 'number' ? round(value, 4) : value,
  ])
  return Object.fromEntries(entries) as Row
}
