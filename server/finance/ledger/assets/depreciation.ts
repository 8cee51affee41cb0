/** What the fixed assets lose in value, and the voucher that charges it each month. */
import { ASSET_CATEGORIES } from '../../../../api/finance/ledger/asset-categories'
import type { Asset, AssetRecord } from '../../../../api/finance/ledger/assets'
import { monthOfTerm, straightLine } from '../../../../api/finance/ledger/depreciation'
import { groupBy } from '../../../../api/groups'
import { round, sum, toCents, toYuan } from '../../../../api/money'
import { lastDayOf, monthBefore, thisMonth } from '../../../../api/times'
import type { Hears } from '../../../base/hears'
import { type InCompany, list } from '../../../base/lists'
import { firstMonth } from '../balances'
import { READ } from '../requests'
import { linesOf, type Posted, postVoucher, removeVoucher, replaceVoucher } from '../vouchers'
import type { Posting } from '../voucher-draft'

export const depreciationTables = [
  `create table fin_depreciations (
    company bigint not null, asset bigint not null, period text not null, amount bigint not null,
    voucher bigint not null, primary key (company, asset, period));
  create index fin_depreciations_by_voucher on fin_depreciations (company, voucher)`,
]

export const ACCUMULATED_DEPRECIATION = '1602'

export const FIXED_ASSETS = list('fixedAssets', { read: READ })
export const isHere = ({ disposed }: AssetRecord) => !disposed

/** Books the month's depreciation of every asset that hasn't had it, in one voucher. */
export async function depreciate(change: InCompany, period: string) {
  const { due, done } = await dueDepreciation(change, period)
  if (!due.length) {
    const begin = await firstMonth(change)
    const msg = begin && period < begin ? `账簿从 ${begin} 开始，此前的折旧在期初累计折旧中` : '无可计提资产'
    return { count: 0, amount: 0, vno: '', msg: done ? `${period} 已计提过折旧` : msg }
  }
  const total = sum(due, ({ cents }) => cents)
  const charges = [...groupBy(due, ({ asset }) => asset.subject_code)].map(([code, own]) => ({
    code,
    debit: sum(own, ({ cents }) => cents),
  }))
  const { id, vno } = await postVoucher(change, {
    source: 'depreciation',
    date: lastDayOf(period),
    summary: `计提 ${period} 固定资产折旧`,
    lines: [...charges, { code: ACCUMULATED_DEPRECIATION, credit: total }],
  })
  for (const { asset, cents } of due)
    await change.sql`insert into fin_depreciations (company, asset, period, amount, voucher)
      values (${change.session.company}, ${asset.id}, ${period}, ${cents}, ${id})`
  return { count: due.length, amount: toYuan(total), vno, msg: '' }
}

/** What each asset still has to be charged for the month, and how many have been charged. */
export async function dueDepreciation(reading: InCompany, period: string) {
  const rows = await reading.sql<{ asset: number }>`
    select asset from fin_depreciations where company = ${reading.session.company} and period = ${period}`
  const done = new Set(rows.map(({ asset }) => asset))
  const begin = (await firstMonth(reading)) ?? period
  const due = (await assetsOf(reading, begin))
    .filter((asset) => !done.has(asset.id) && period >= begin && isInTerm(asset, period))
    .map((asset) => ({ asset, cents: nextCharge(asset) }))
  return { due: due.filter(({ cents }) => cents > 0), done: done.size }
}

/** What an asset is charged for a further month, in cents. */
function nextCharge(asset: Asset) {
  const [left, monthly] = [toCents(leftToDepreciate(asset)), toCents(asset.monthly)]
  // Rounding leaves up to half a cent a month. The last month takes that too.
  const isLast = left <= monthly + Math.min(monthly - 1, (asset.dep_years * 12) / 2)
  return isLast ? left : monthly
}

/** An asset's cost or its day was mistyped: the vouchers of its months charge what is right. Answers how many have changed. */
export async function correctCharges(change: Posting, asset: number) {
  const { sql, session } = change
  const charged = await sql<Posted & { period: string; amount: number; date: string; summary: string }>`
    select charge.period, amount, id, vno, vdate as date, summary from fin_depreciations as charge
    join fin_vouchers as booked on booked.company = charge.company and booked.id = charge.voucher
    where charge.company = ${session.company} and asset = ${asset} order by charge.period`
  await sql`delete from fin_depreciations where company = ${session.company} and asset = ${asset}`
  let corrected = 0
  for (const { period, amount, id, vno, date, summary } of charged) {
    const now = (await everyAsset(change)).find((each) => each.id === asset)!
    const cents = isInTerm(now, period) ? nextCharge(now) : 0
    if (cents)
      await sql`insert into fin_depreciations (company, asset, period, amount, voucher)
        values (${session.company}, ${asset}, ${period}, ${cents}, ${id})`
    const more = cents - Number(amount)
    if (!more) continue
    const lines = await linesOf(change, id)
    // The accountant may have moved the charge to another account.
    const bearers = lines.filter(({ debit }) => debit)
    const bearer = bearers.find(({ code }) => code === now.subject_code) ?? bearers[0]!
    bearer.debit += more
    lines.find(({ code }) => code === ACCUMULATED_DEPRECIATION)!.credit += more
    const left = lines.filter(({ debit, credit }) => debit || credit)
    if (left.length)
      await replaceVoucher(
        change,
        { id, vno, period },
        { source: 'depreciation', date, summary, lines: left },
      )
    else await removeVoucher(change, id)
    corrected++
  }
  return corrected
}

/** The first month until `last` whose depreciation nobody has booked, and how many assets still want it. */
export async function missedDepreciation(reading: InCompany, last: string) {
  const begin = await firstMonth(reading)
  if (!begin || begin > last) return undefined
  const rows = await reading.sql<{ asset: number; months: number }>`
    select asset, count(*) as months from fin_depreciations
    where company = ${reading.session.company} and period <= ${last} group by asset`
  const booked = new Map(rows.map(({ asset, months }) => [asset, Number(months)]))
  const lacksSome = (await assetsOf(reading, begin)).some(
    (asset) => leftToDepreciate(asset) > 0 && (booked.get(asset.id) ?? 0) < monthsInTerm(asset, begin, last),
  )
  for (let month = lacksSome ? begin : last; month <= last; month = monthBefore(month, -1)) {
    const { due } = await dueDepreciation(reading, month)
    if (due.length) return { month, count: due.length }
  }
  return undefined
}

/** After its voucher is deleted, a month's depreciation can be run again. */
export const forgetDepreciation: Hears['voucherGone'] = ({ sql, session }, voucher) =>
  sql`delete from fin_depreciations where company = ${session.company} and voucher = ${voucher}`

/** An asset is charged from the month after its purchase until the end of its term. */
function isInTerm({ buy_date, dep_years }: AssetRecord, period: string) {
  if (!buy_date) return true
  const month = monthOfTerm(buy_date, period)
  return month >= 1 && month < dep_years * 12 + 1
}

/** In how many of these months an asset is charged; none where nobody knows since when it is there. */
function monthsInTerm({ buy_date, dep_years }: AssetRecord, from: string, to: string) {
  if (!buy_date) return 0
  const [first, last] = [monthOfTerm(buy_date, from), monthOfTerm(buy_date, to)]
  return Math.min(last, Math.ceil(dep_years * 12)) - Math.max(first, 1) + 1
}

/** The register as it is today. */
export const assetsOf = async (reading: InCompany, begin?: string) =>
  (await everyAsset(reading, begin)).filter(isHere)

/**
 * The fixed assets, oldest first, with those that have left the register. What a machine lost in value before the books `begin`
 * counts, but is never booked.
 */
export async function everyAsset(reading: InCompany, begin?: string): Promise<Asset[]> {
  const first = begin ?? (await firstMonth(reading)) ?? thisMonth()
  const booked = await bookedByAsset(reading)
  return (await FIXED_ASSETS.all(reading)).map((record) => {
    const { name, subject } = ASSET_CATEGORIES.get(record.cat)!
    const { base, monthly, months } = straightLine(record.origin_value, record.dep_years, record.salvage_rate)
    const charged = toYuan(booked.get(record.id) ?? 0)
    const before = record.buy_date ? Math.max(0, monthOfTerm(record.buy_date, first) - 1) : 0
    const lost = before < months ? round(monthly * before) : base
    const opening_dep = Math.max(0, Math.min(lost, round(base - charged)))
    const acc_dep = round(opening_dep + charged)
    return {
      ...record,
      cat_name: name,
      subject_code: subject,
      acc_dep,
      opening_dep,
      net_value: round(record.origin_value - acc_dep),
      monthly,
      dep_pct: base ? round((acc_dep / base) * 100, 1) : 0,
    }
  })
}

export async function bookedByAsset({ sql, session }: InCompany) {
  const rows = await sql<{ asset: number; amount: number }>`
    select asset, sum(amount) as amount from fin_depreciations where company = ${session.company} group by asset`
  return new Map(rows.map(({ asset, amount }) => [asset, amount]))
}

export function leftToDepreciate(
  asset: Pick<Asset, 'origin_value' | 'dep_years' | 'salvage_rate' | 'acc_dep'>,
) {
  return round(straightLine(asset.origin_value, asset.dep_years, asset.salvage_rate).base - asset.acc_dep)
}
