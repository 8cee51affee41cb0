/**
 * Some movements of stock post no voucher: goods sold from stock, counts, scrapping, repairs and what is booked by hand.
 * At a month's end, one voucher for the difference settles them all, whatever somebody has booked of it already.
 */
import { Settlement, type StockGap, type StockValueApi } from '../../../api/finance/ledger/stock-value'
import { OVERHEAD, SUBJECTS } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import { audit } from '../../base/audit'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import type { InCompany } from '../../base/lists'
import { settleUnbooked, stockCents, unbookedSince } from '../../warehouse/values'
import { type Balance, balancesOf, openedIn } from './balances'
import { EDIT, READ } from './requests'
import { postVoucher, type VoucherLine } from './vouchers'

const MATERIAL = '1403'
/** Goods stand there from before the books began. What leaves the stock is taken from it first, until all is under one. */
const GOODS = '1405'

/** Who bears the movements that the stock has noted. */
const BEARERS = {
  sale: ['库存直接销售', '6401'],
  count: ['盘点盈亏', '6602'],
  scrap: ['报废', '6602'],
  sentBack: ['退回供应商', '2202'],
  repair: ['设备维修领用', OVERHEAD],
  tax: ['已用货物的进项税额', '6401'],
} as const

const KEY = 'stock value '

export const stockValue: Endpoints<StockValueApi> = {
  'GET /fin/stock/gap': { right: READ, run: (reading) => stockGap(reading) },

  'POST /fin/stock/settle': {
    right: EDIT,
    body: Settlement,
    stands: async (change) => ({ gap: (await stockGap(change)).gap }),
    async run(change) {
      const { gap, causes, rest } = await stockGap(change)
      if (!gap && !causes.length) refuse('库存成本已与原材料科目一致，无需调整')
      const other = rest ? (change.body.rest ?? refuse('请选择其余部分记入的科目')) : ''
      const borne = [...causes, { code: other, amount: rest }]
      const lines = [...new Set(borne.map(({ code }) => code))].map((code) => {
        const own = borne.filter((each) => each.code === code)
        const cents = sum(own, ({ amount }) => toCents(amount))
        // A debt or profit that grows is credited. What lowers a cost is taken back where it was booked.
        return cents > 0 && SUBJECTS.get(code)?.side === 'credit'
          ? { code, credit: cents }
          : { code, debit: 0 - cents }
      })
      const summary = `${thisMonth()} 库存成本调整`
      const goods = (await balancesOf(change, thisMonth())).get(GOODS)!.end
      const less = Math.min(Math.max(goods, 0), Math.max(-toCents(gap), 0))
      const material = toCents(gap) + less
      const stock = [
        ...(less ? [{ code: GOODS, credit: less }] : []),
        ...(material ? [{ code: MATERIAL, [material > 0 ? 'debit' : 'credit']: Math.abs(material) }] : []),
      ]
      const all: VoucherLine[] = [...lines, ...stock]
      // Goods that a customer gave back and that were taken in by hand cancel their sale: there is nothing to book.
      const voucher = all.some(({ debit, credit }) => debit || credit)
        ? await postVoucher(change, { source: 'sale_cost', key: KEY + newId(), summary, lines: all })
        : undefined
      await settleUnbooked(change, voucher?.id ?? newId())
      await audit(change, '库存成本调整', `${voucher?.vno ?? '无需凭证'} ${gap.toFixed(2)} 元`)
      return { vno: voucher?.vno }
    },
  },
}

export async function stockGap(reading: InCompany, balances?: Map<string, Balance>): Promise<StockGap> {
  const now = balances ?? (await balancesOf(reading, thisMonth()))
  const booked = now.get(MATERIAL)!.end + now.get(GOODS)!.end
  const worth = await stockCents(reading)
  const noted = await unbookedSince(reading, await openedIn(reading))
  const byHand = await bookedByHand(reading, noted.map(({ month }) => month).toSorted()[0])
  const causes = []
  for (const { cause, cents } of noted) {
    const [what, code] = BEARERS[cause]
    const already = byHand.get(code) ?? 0
    const done = cents < 0 ? Math.max(cents, Math.min(already, 0)) : Math.min(cents, Math.max(already, 0))
    byHand.set(code, already - done)
    const subject = SUBJECTS.get(code)!.name
    if (cents !== done) causes.push({ what, code, subject, amount: toYuan(cents - done) })
  }
  const rest = worth - booked - sum(causes, ({ amount }) => toCents(amount))
  return {
    worth: toYuan(worth),
    booked: toYuan(booked),
    gap: toYuan(worth - booked),
    causes,
    rest: toYuan(rest),
  }
}

/**
 * What vouchers written by hand since the last settlement have changed in the material, by the account on their other
 * side. Of the debts to suppliers, only what was taken off counts: the rest is for goods that came in.
 */
async function bookedByHand({ sql, session: { company } }: InCompany, since = '9') {
  const rows = await sql<{ code: string; cents: number }>`
    select code, sum(credit - debit) as cents from fin_lines
    where company = ${company} and period >= ${since} and code not in (${MATERIAL}, ${GOODS})
      and (code <> ${BEARERS.sentBack[1]} or debit > credit) and voucher in (
      select voucher from fin_lines join fin_vouchers
        on fin_vouchers.company = fin_lines.company and fin_vouchers.id = fin_lines.voucher
      where fin_lines.company = ${company} and fin_lines.period >= ${since} and code in (${MATERIAL}, ${GOODS}) and source = 'manual' and fin_vouchers.id > (
        select coalesce(max(id), 0) from fin_vouchers
        where company = ${company} and source_key >= ${KEY} and source_key < ${'stock value!'})
      and fin_vouchers.id > (select coalesce(max(settlement), 0) from stock_settled where company = ${company}))
    group by code`
  return new Map(rows.map(({ code, cents }) => [code, Number(cents)]))
}
