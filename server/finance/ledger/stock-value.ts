/**
 * Some movements of stock post no voucher: goods sold from stock, counts, scrapping, repairs and what is booked by hand.
 * After a month's end, one voucher for each month settles them all, whatever somebody has booked of it already.
 */
import { closableMonths, type Finding, judged } from '../../../api/finance/ledger/health'
import { Settlement, type StockGap, type StockValueApi } from '../../../api/finance/ledger/stock-value'
import {
  MATERIAL,
  PAYABLE,
  SALES,
  SOLD_COST,
  SUBJECTS,
  TAX_PAYABLE,
} from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { common, sum, toYuan } from '../../../api/money'
import { closingDay, thisMonth } from '../../../api/times'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { tollSales } from '../../commerce/toll-bills'
import { madeWithoutCost } from '../../production/orders/made-goods'
import { STOCK_COUNTS } from '../../warehouse/stock/counted'
import { awaitedCents } from '../../warehouse/costs/invoiced'
import {
  BEARERS,
  everHeld,
  settleUnbooked,
  stockCents,
  type Unbooked,
  unbookedSince,
} from '../../warehouse/costs/values'
import { balancesOf, movedIn, openedIn } from './balances'
import { EDIT, READ } from './requests'
import { postVoucher } from './vouchers'
import type { VoucherLine } from './voucher-draft'

/** Older books hold goods in this account. What leaves the stock is taken from here first, until 原材料 holds them all. */
const GOODS = '1405'

const KEY = 'stock value '

/** What the books lack of a month's movements, in cents. The stock's value changed by so much. */
interface Part {
  month: string
  cause: Unbooked
  cents: number
}

export const stockValue: Endpoints<StockValueApi> = {
  'GET /fin/stock/gap': { right: READ, run: (reading) => stockGap(reading) },

  'POST /fin/stock/settle': {
    right: EDIT,
    body: Settlement,
    stands: async (change) => ({ gap: (await stockGap(change)).gap }),
    async run(change, { rest }) {
      const { parts, worth, booked, early } = await partsOfGap(change)
      if (!parts.length) refuse('库存成本已与原材料科目一致，无需调整')
      if (early)
        refuse(
          `盘点单 ${early.no}（${early.at}）还没有审批，而盘盈盘亏已手工记账。请主管先审批或驳回，再补凭证`,
        )
      if (parts.some(isByHand) && !rest) refuse('请选择其余部分记入的科目')
      let goods = (await balancesOf(change, thisMonth())).get(GOODS)!.end
      const vnos = []
      const settled = []
      for (const [month, own] of groupBy(parts, (part) => part.month)) {
        const gained = sum(own, ({ cents }) => cents)
        const less = Math.min(Math.max(goods, 0), Math.max(-gained, 0))
        goods -= less
        const lines: VoucherLine[] = [
          ...[...groupBy(own, ({ cause }) => BEARERS[cause].code ?? rest!)].map(([code, borne]) => {
            const cents = sum(borne, (part) => part.cents)
            // A debt or profit that grows is credited. What lowers a cost is taken back where it was booked.
            return cents > 0 && SUBJECTS.get(code)?.side === 'credit'
              ? { code, credit: cents }
              : { code, debit: 0 - cents }
          }),
          { code: GOODS, credit: less },
          { code: MATERIAL, [gained > 0 ? 'debit' : 'credit']: Math.abs(gained + less) },
        ]
        // Goods that a customer gave back and that were taken in by hand cancel their sale: there is nothing to book.
        if (!lines.some(({ debit, credit }) => debit || credit)) continue
        const head = { source: 'sale_cost', key: KEY + newId(), date: closingDay(month) } as const
        const { id, vno } = await postVoucher(change, { ...head, summary: `${month} 库存成本调整`, lines })
        vnos.push(vno)
        settled.push(...own.map((part) => ({ ...part, settlement: id })))
      }
      await settleUnbooked(change, settled)
      const gap = `${toYuan(worth - booked).toFixed(2)} 元`
      await audit(change, '库存成本调整', `${vnos.join('、') || '无需凭证'} ${gap}`)
      return { vnos }
    },
  },
}

/** Sales without a cost, and a stock that isn't worth what the books hold of it. */
export const stockChecks: Check = async (reading) => {
  const { worth, booked, causes, rests } = await stockGap(reading)
  const waiting = new Set([...causes.map(({ what }) => what), ...rests.map(() => BEARERS.hand.what)])
  const isSettled = !waiting.size
  const isKept = (await everHeld(reading)).size > 0
  const free = await madeWithoutCost(reading)
  const sums = reading.session.seesPrices
    ? `库存的成本 ${worth.toFixed(2)}，原材料和库存商品科目 ${booked.toFixed(2)}`
    : '库存的成本与科目余额不一致'
  return {
    销售成本: await soldCost(reading, isSettled, isKept),
    库存成本: judged(
      // Nobody has anything to do there: their cost stands in the orders that had made them.
      free.length
        ? `${free.slice(0, 3).join('、')}${free.length > 3 ? `等 ${free.length} 种` : ''} 在库按 0 元计：是以前做的，成本当时已计入做它的订单。不用处理，只是卖出时毛利偏高`
        : '库存的成本等于原材料和库存商品科目余额',
      !worth && !booked && isSettled && !free.length && ['na', '没有库存成本'],
      !isKept &&
        booked > 0 && [
          'part',
          '账上有存货，仓库还没有录入：请仓库先录入期初库存，不要补凭证',
          { action: 'vWms', actionName: '去录入' },
        ],
      !isSettled && ['part', `${sums}；${[...waiting].join('、')}月末按月补记`],
    ),
  }
}

async function soldCost(reading: InCompany, isSettled: boolean, isKept: boolean): Promise<Finding> {
  const period = thisMonth()
  // Where the stock is kept and settled, sales without a cost were no goods but services.
  for (const month of isSettled && isKept ? [] : [...closableMonths(), period]) {
    const [sales, cost] = [await movedIn(reading, month, SALES), await movedIn(reading, month, SOLD_COST)]
    // Tax that was taken off an invoice by hand may have left the cost below 0.
    if (sales.credit <= 0 || cost.debit > 0 || sales.credit <= (await tollSales(reading, month))) continue
    const cure = isSettled ? { period: month } : ({ action: 'stockGap', actionName: '补凭证' } as const)
    return ['missing', `${month} 有收入而没有结转成本，利润偏高`, cure]
  }
  const { credit } = await movedIn(reading, period, SALES)
  return credit ? ['ok', `${period} 已结转销售成本`] : ['na', `${period} 还没有销售收入`]
}

async function stockGap(reading: InCompany): Promise<StockGap> {
  const { parts, worth, booked } = await partsOfGap(reading)
  const rests = parts.filter(isByHand).map(({ month, cents }) => ({ month, amount: toYuan(cents) }))
  const causes = parts.flatMap(({ month, cause, cents }) => {
    const { what, code } = BEARERS[cause]
    return code ? { month, what, code, subject: SUBJECTS.get(code)!.name, amount: toYuan(cents) } : []
  })
  return { worth: toYuan(worth), booked: toYuan(booked), gap: toYuan(worth - booked), causes, rests }
}

/** What the stock is worth and what the books hold of it. The parts of the difference begin with the oldest month. */
async function partsOfGap(reading: InCompany) {
  const now = await balancesOf(reading, thisMonth())
  const booked = now.get(MATERIAL)!.end + now.get(GOODS)!.end
  const worth = (await stockCents(reading)) + (await awaitedCents(reading))
  const parts: Part[] = await unbookedSince(reading, await openedIn(reading))
  const counts = await STOCK_COUNTS.open(reading)
  const [since] = [...parts.map(({ month }) => month), ...counts.map(({ at }) => at.slice(0, 7))].toSorted()
  const byHand = await bookedByHand(reading, since)
  takeOffBooked(parts, byHand)
  // The approval of such a count would book once more what the accountant has written down already.
  const counted = byHand.filter(({ code }) => code === BEARERS.count.code)
  const early = counts.find(({ diffs }) =>
    diffs.some(({ diff }) => counted.some(({ cents }) => cents * diff > 0)),
  )
  const movedByHand = worth - booked - sum(parts, (part) => (isByHand(part) ? 0 : part.cents))
  const open = withMovedByHand(parts, movedByHand).filter(({ cents }) => cents)
  return { worth, booked, early, parts: open.toSorted((one, other) => one.month.localeCompare(other.month)) }
}

/** What somebody has booked in the month itself counts there, the rest wherever it is missing. */
function takeOffBooked(parts: Part[], byHand: Awaited<ReturnType<typeof bookedByHand>>) {
  for (const anyMonth of [false, true])
    for (const part of parts)
      for (const own of byHand) {
        const isOfKind = isByHand(part) || (own.code === BEARERS[part.cause].code && !own.received)
        if (!isOfKind || !(anyMonth || own.month === part.month)) continue
        const done = common(part.cents, own.cents)
        part.cents -= done
        own.cents -= done
      }
}

/**
 * So many cents in all were moved by hand: each part in its month, and this month whatever is left. Where the parts come to more,
 * the oldest are in the books already, as opening balances are.
 */
function withMovedByHand(parts: Part[], all: number): Part[] {
  let already = sum(parts.filter(isByHand), ({ cents }) => cents) - all
  let rest = all
  const open = parts.map((part) => {
    if (!isByHand(part)) return part
    const done = part.month < thisMonth() ? common(part.cents, already) : part.cents
    already -= done
    const cents = part.cents - done
    rest -= cents
    return { ...part, cents }
  })
  return [...open, { month: thisMonth(), cause: 'hand', cents: rest }]
}

const isByHand = ({ cause }: Part) => !BEARERS[cause].code

/**
 * What vouchers written by hand since the last settlement have changed in the material, by month and the account on their
 * other side. A debt to a supplier that grew is for goods that came in.
 */
async function bookedByHand({ sql, session: { company } }: InCompany, since = '9') {
  const rows = await sql<{ month: string; code: string; received: number; cents: number }>`
    select period as month, code, case when code = ${PAYABLE} and credit >= debit then 1 else 0 end as received,
      sum(credit - debit) as cents
    from fin_lines as line
    where company = ${company} and period >= ${since} and code not in (${MATERIAL}, ${GOODS}, ${TAX_PAYABLE})
      and voucher in (
        select id from fin_vouchers where company = ${company} and period >= ${since} and source = 'manual' and id > (
          select coalesce(max(id), 0) from (
            select settlement as id from stock_settled where company = ${company}
            union all select id from fin_vouchers
              where company = ${company} and source_key >= ${KEY} and source_key < ${'stock value!'}) as settled))
      and exists (select 1 from fin_lines as goods where goods.company = line.company
        and goods.voucher = line.voucher and goods.code in (${MATERIAL}, ${GOODS}))
    group by 1, 2, 3 order by 1, 3`
  return rows.map((row) => ({ ...row, cents: Number(row.cents) }))
}
