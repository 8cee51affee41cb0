/**
 * The shops' sales, and what they buy and spend, post no vouchers of their own. After a month's end, a tap books what the
 * month still lacks. Wages are left out: payslips book them.
 */
import type { Finding } from '../../../api/finance/ledger/health'
import {
  ShopSettlement,
  type ShopBooksApi,
  type ShopGap,
  type ShopMonth,
} from '../../../api/finance/ledger/shop-books'
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import {
  BOOKED_ELSEWHERE,
  SALES,
  SHOP_MONEY,
  SOLD_COST,
  type SubjectCode,
  TAX_PAYABLE,
} from '../../../api/finance/ledger/subjects'
import { round, sum, toCents, toYuan } from '../../../api/money'
import { COST_KINDS, type CostKind } from '../../../api/park/store/rules'
import { netOf } from '../../../api/sales/orders/rules'
import { closingDay, monthBefore, thisMonth } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { ELSEWHERE, takingsOf } from '../../park/store/costs'
import { openedIn } from './balances'
import { EDIT, READ } from './requests'
import { postVoucher } from './vouchers'
import type { Posting, VoucherLine } from './voucher-draft'

/** What was bought is sold or used up; everything else is what a shop costs by being open. */
const costSubject = (category: CostKind): SubjectCode => (category === 'purchase' ? SOLD_COST : '6601')

export const shopBooks: Endpoints<ShopBooksApi> = {
  'GET /fin/shops/gap': { right: READ, run: shopGap },

  'POST /fin/shops/settle': {
    right: EDIT,
    body: ShopSettlement,
    async stands(change) {
      const { takings, costs } = await shopGap(change)
      return { takings, costs }
    },
    async run(change, { way, taxRate, paid }) {
      const { sql, session } = change
      const { months } = await shopGap(change)
      if (!months.length) refuse('门店和网店都已记账')
      if (months.some(({ takings }) => takings) && (!way || taxRate === undefined))
        refuse('请选择收款方式和税率')
      if (months.some(({ costs }) => costs.length) && !paid) refuse('请选择采购和支出的付款方式')
      const vnos: string[] = []
      for (const gap of months) {
        if (gap.takings) vnos.push(await bookTakings(change, gap, way!, taxRate!))
        if (!gap.costs.length) continue
        const voucher = paid === BOOKED_ELSEWHERE ? { id: ELSEWHERE } : await bookCosts(change, gap, paid!)
        if ('vno' in voucher) vnos.push(voucher.vno)
        for (const { category, amount } of gap.costs)
          await sql`insert into store_costs_booked (company, voucher, ymonth, category, amount)
            values (${session.company}, ${voucher.id}, ${gap.month}, ${category}, ${amount})
            on conflict (company, voucher, ymonth, category) do update
              set amount = store_costs_booked.amount + excluded.amount`
      }
      await audit(change, '门店和网店记账', vnos.join('、') || '已另外记账')
      return { vnos }
    },
  },
}

async function bookTakings(
  change: Posting,
  { month, takings }: ShopMonth,
  way: SubjectCode,
  taxRate: number,
) {
  const [whole, net] = [toCents(takings), toCents(netOf(takings, taxRate))]
  const { id, vno } = await post(change, month, 'sale', '门店和网店收入', [
    { code: way, debit: whole },
    { code: SALES, credit: net },
    { code: TAX_PAYABLE, credit: whole - net, memo: '销项税额' },
  ])
  await change.sql`update store_takings set voucher = ${id}
    where company = ${change.session.company} and ymonth = ${month} and voucher = 0`
  return vno
}

function bookCosts(change: Posting, { month, costs }: ShopMonth, paid: SubjectCode) {
  const borne = costs.map(({ category, amount }) => {
    return { code: costSubject(category), debit: toCents(amount), memo: COST_KINDS[category] }
  })
  const spent = sum(borne, ({ debit }) => debit)
  return post(change, month, 'expense', '门店采购和支出', [...borne, { code: paid, credit: spent }])
}

const post = (change: Posting, month: string, source: VoucherSource, what: string, lines: VoucherLine[]) =>
  postVoucher(change, {
    source,
    key: `shops ${newId()}`,
    date: closingDay(month),
    summary: `${month} ${what}`,
    lines,
  })

/** That voucher was deleted, so the sales and costs that it held wait for another one. */
export const reopenTakings: Hears['voucherGone'] = async ({ sql, session: { company } }, voucher) => {
  await sql`update store_takings set voucher = 0 where company = ${company} and voucher = ${voucher}`
  await sql`delete from store_costs_booked where company = ${company} and voucher = ${voucher}`
}

export const shopsCheck: Check = async (reading) => ({ 门店和网店收入: await shopsFinding(reading) })

async function shopsFinding(reading: InCompany): Promise<Finding> {
  const [open] = (await shopGap(reading)).months
  if (open?.takings) {
    const { amount } = await takingsOf(reading, open.month)
    return [
      'part',
      `${open.month} 门店和网店已完成 ${amount.toFixed(2)}，还有 ${open.takings.toFixed(2)} 没有记账`,
    ]
  }
  if (open) {
    const spent = sum(open.costs, ({ amount }) => amount)
    return ['part', `${open.month} 门店采购和支出还有 ${spent.toFixed(2)} 没有记账`]
  }
  for (const month of [thisMonth(), monthBefore(thisMonth())])
    if ((await takingsOf(reading, month)).orders) return ['ok', '已完成的门店和网店订单都已记账']
  return ['na', '没有门店和网店订单']
}

/** What the books lack, month by month, the oldest first. What happened before the opening balances stands in them. */
async function shopGap(reading: InCompany): Promise<ShopGap> {
  const { sql, session } = reading
  const { company } = session
  const begin = await openedIn(reading)
  const sold = await sql<{ month: string; amount: number }>`
    select ymonth as month, sum(amount) as amount from store_takings
    where company = ${company} and voucher = 0 and ymonth >= ${begin} group by ymonth`
  const spent = await sql<{ month: string; category: CostKind; amount: number }>`
    select ymonth as month, category, sum(amount) as amount from (
      select ymonth, 'purchase' as category, amount from store_purchases where company = ${company}
      union all select ymonth, category, amount from store_expenses
        where company = ${company} and category <> ${'salary' satisfies CostKind}
      union all select ymonth, category, -amount from store_costs_booked where company = ${company}) as costs
    where ymonth >= ${begin} group by ymonth, category order by category`
  const months: ShopMonth[] = []
  for (const month of [...new Set([...sold, ...spent].map((each) => each.month))].toSorted()) {
    const all = sold.find((each) => each.month === month)?.amount ?? 0
    const byHand = all > 0 ? Math.min(all, await incomeByHand(reading, month)) : 0
    const costs = spent
      .filter((each) => each.month === month && round(each.amount))
      .map(({ category, amount }) => ({ category, amount: round(amount) }))
    const takings = round(all - byHand)
    if (takings || costs.length) months.push({ month, takings, byHand: round(byHand), costs })
  }
  return {
    takings: round(sum(months, (each) => each.takings)),
    costs: round(sum(months, ({ costs }) => sum(costs, ({ amount }) => amount))),
    months,
    ...(await lastAnswers(reading)),
  }
}

/**
 * What somebody has written as income by hand since the month was last settled, with the tax that stands beside it. What
 * a customer owes is no sale of a shop, and closing the month takes no sale back. Nor does a refund, unless it is the
 * whole of what a voucher has booked.
 */
async function incomeByHand({ sql, session: { company } }: InCompany, month: string) {
  const vouchers = await sql<{ cents: number }>`
    select sum(credit - debit) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${company} and line.period = ${month} and source = 'manual' and code in ('6001', '6051', ${TAX_PAYABLE})
      and closing = 0
      and voucher.id > (select coalesce(max(voucher), 0) from store_takings where company = ${company} and ymonth = ${month})
      and exists (select 1 from fin_lines as income
        where income.company = line.company and income.voucher = line.voucher and income.code in ('6001', '6051'))
      and not exists (select 1 from fin_lines as owed
        where owed.company = line.company and owed.voucher = line.voucher and owed.code = '1122')
    group by voucher.id`
  const amounts = vouchers.map(({ cents }) => Number(cents))
  const sales = amounts.filter((cents) => cents > 0)
  for (const cents of amounts) {
    const undone = sales.indexOf(-cents)
    if (undone >= 0) sales.splice(undone, 1)
  }
  return toYuan(sum(sales, (cents) => cents))
}

/** How the newest vouchers say that money came in and went out, and at which tax rate. */
async function lastAnswers({ sql, session: { company } }: InCompany) {
  const linesOf = (voucher: number) => sql<{ code: string; debit: number; credit: number }>`
    select code, debit, credit from fin_lines where company = ${company} and voucher = ${voucher}`
  const [last] = await sql<{ sale: number | null; cost: number | null }>`select
    (select max(voucher) from store_takings where company = ${company} and voucher > 0) as sale,
    (select max(voucher) from store_costs_booked where company = ${company}) as cost`
  const [sale, cost] = [await linesOf(last?.sale ?? 0), await linesOf(last?.cost ?? 0)]
  const moneyOf = (lines: typeof sale) => SHOP_MONEY.find((money) => lines.some(({ code }) => code === money))
  const on = (wanted: string) =>
    sum(sale, ({ code, debit, credit }) => (code === wanted ? credit - debit : 0))
  return {
    way: moneyOf(sale),
    taxRate: on(SALES) ? Math.round((on(TAX_PAYABLE) / on(SALES)) * 100) : undefined,
    paid: last?.cost === ELSEWHERE ? BOOKED_ELSEWHERE : moneyOf(cost),
  }
}
