/** Whether the register of fixed assets is whole, and the books hold what it says. What they lack is proposed as a voucher. */
import type { Asset } from '../../../../api/finance/ledger/assets'
import { deductible } from '../../../../api/finance/ledger/invoices'
import { type Finding, judged, movedTo, type ProposedVoucher } from '../../../../api/finance/ledger/health'
import { BANK, FIXED_ASSET } from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { round, sum, toCents, toYuan, yuan } from '../../../../api/money'
import { daysBetween, monthBefore, thisMonth } from '../../../../api/times'
import type { InCompany } from '../../../base/lists'
import type { Check } from '../../../base/subsystem'
import { bearerOf, type BookedCost, bookedCosts, NEAR, notInBooks } from './purchases'
import {
  ACCUMULATED_DEPRECIATION,
  dueDepreciation,
  everyAsset,
  isHere,
  missedDepreciation,
} from './depreciation'
import { balancesOf, firstMonth } from '../balances'

export const assetChecks: Check = async (reading) => {
  const period = thisMonth()
  const balances = await balancesOf(reading, period)
  const all = await everyAsset(reading)
  const assets = all.filter(isHere)
  const { due } = await dueDepreciation(reading, period)
  const missed = await missedDepreciation(reading, monthBefore(period))
  const incomplete = assets.filter(({ origin_value, buy_date }) => !origin_value || !buy_date).length
  const registered = sum(assets, ({ origin_value }) => origin_value)
  const depreciated = sum(assets, ({ acc_dep }) => acc_dep)
  const booked = toYuan(balances.get(FIXED_ASSET)!.end)
  const written = -toYuan(balances.get(ACCUMULATED_DEPRECIATION)!.end)
  const missing = round(registered - booked)
  const taxed = missing > 0 && (await taxInCost(reading, assets, missing))
  const voucher = missing && !taxed ? await unbookedAsset(reading, all, missing) : undefined
  const advice = taxed || (missing > 0 && !voucher ? '；账上已清理的资产，请在台账中删除' : '')
  const lacking = (count: number, month: string): Finding => [
    'missing',
    `${count} 项资产还没有计提 ${month} 的折旧`,
    { action: 'depreciation', actionName: '计提', period: month },
  ]
  return {
    资产台账: judged(
      `共 ${assets.length} 项`,
      !assets.length && !booked && ['na', '还没有固定资产'],
      !assets.length && ['missing', '还没有登记固定资产'],
      incomplete && ['part', `${incomplete} 项缺少原值或购置日期`],
    ),
    台账与总账一致: judged(
      '台账的原值和累计折旧等于科目余额',
      missing && [
        'part',
        `台账原值 ${registered.toFixed(2)}，固定资产科目 ${booked.toFixed(2)}；资产的购入和清理不会自动记账${advice}`,
        { voucher },
      ],
      depreciated !== written && [
        'part',
        `台账累计折旧 ${depreciated.toFixed(2)}，累计折旧科目 ${written.toFixed(2)}；建账前购入的资产，此前的折旧应在期初余额中`,
      ],
      !registered && ['na', '还没有资产原值'],
    ),
    本期折旧: judged(
      `${period} 没有漏提的折旧`,
      !registered && ['na', '没有需要折旧的资产'],
      !!missed && lacking(missed.count, missed.month),
      due.length && lacking(due.length, period),
    ),
  }
}

/**
 * What to do about an asset that was registered with the tax of its invoice, which was deducted and isn't in the books' cost. Its
 * invoice is one of that total from about that time.
 */
async function taxInCost({ sql, session }: InCompany, assets: readonly Asset[], missing: number) {
  const invoices = await sql<{ id: number; total: number }>`select id, total_cents as total from fin_invoices
    where company = ${session.company} and voucher > 0 and tax_cents > 0 and tax_cents <= ${toCents(missing)}`
  const ofTotal = groupBy(invoices, ({ total }) => Number(total))
  for (const { name, origin_value, buy_date } of assets)
    for (const { id } of ofTotal.get(toCents(origin_value)) ?? []) {
      const [invoice] = await sql<{ data: string; day: string }>`
        select invoice.data, vdate as day from fin_invoices as invoice
        join fin_vouchers as voucher on voucher.company = invoice.company and voucher.id = invoice.voucher
        where invoice.company = ${session.company} and invoice.id = ${id}`
      const isNear = invoice && Math.abs(daysBetween(buy_date, invoice.day)) <= NEAR
      const tax = isNear ? deductible(JSON.parse(invoice.data)) : 0
      const cost = yuan(round(origin_value - toYuan(tax)))
      if (tax) return `；${name} 的原值含有已抵扣的税额，请在台账中改为 ${cost}`
    }
  return ''
}

/**
 * An asset that was bought or given up, where the books don't say so yet. They lack `missing` yuan of the register's cost, or
 * hold so much too much of it below 0.
 */
async function unbookedAsset(
  reading: InCompany,
  assets: readonly Asset[],
  missing: number,
): Promise<ProposedVoucher | undefined> {
  const booked = await bookedCosts(reading)
  const corrected = otherCost(assets, booked, missing)
  if (corrected) return corrected
  if (missing < 0) {
    const gone = assets.findLast(
      (each) => each.disposed && each.origin_value && each.origin_value <= -missing,
    )
    return gone && givenUp(gone)
  }
  const begin = (await firstMonth(reading)) ?? thisMonth()
  const since = assets.filter(({ buy_date }) => buy_date.slice(0, 7) >= begin)
  const bought = notInBooks(since, booked).findLast((each) => isHere(each) && each.origin_value <= missing)
  if (!bought) return undefined
  const { name, buy_date, origin_value } = bought
  const bearer = await bearerOf(reading, bought)
  if (!bearer)
    return { vdate: buy_date, summary: `${BOUGHT} ${name}`, items: movedTo(FIXED_ASSET, BANK, origin_value) }
  const from = [bearer.vno, bearer.summary, bearer.who].filter(Boolean).join(' ')
  const summary = `${BOUGHT} ${name}（转自 ${from}）`.slice(0, 200)
  return { vdate: bearer.vdate, summary, items: movedTo(FIXED_ASSET, bearer.code, origin_value) }
}

const BOUGHT = '购入'

function givenUp({ name, disposed, acc_dep, net_value, origin_value }: Asset): ProposedVoucher {
  const items: ProposedVoucher['items'] = [
    { code: ACCUMULATED_DEPRECIATION, debit: acc_dep, credit: 0 },
    { code: '6711', debit: net_value, credit: 0 },
    { code: FIXED_ASSET, debit: 0, credit: origin_value },
  ]
  return {
    vdate: disposed!,
    summary: `清理 ${name}`,
    items: items.filter(({ debit, credit }) => debit || credit),
  }
}

/** An asset's cost was mistyped, and corrected after such a voucher had booked it. */
function otherCost(assets: readonly Asset[], booked: readonly BookedCost[], missing: number) {
  for (const { name, origin_value } of assets.filter(isHere)) {
    const was = toCents(origin_value) - toCents(missing)
    const own = booked.find(({ summary, cents }) => summary === `${BOUGHT} ${name}` && cents === was)
    if (!own) continue
    const items = missing > 0 ? movedTo(FIXED_ASSET, BANK, missing) : movedTo(BANK, FIXED_ASSET, -missing)
    return { vdate: own.day, summary: `更正 ${name} 的原值`, items }
  }
  return undefined
}
