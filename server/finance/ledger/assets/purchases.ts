/** How the price of a registered asset enters the books: by an invoice, a claim, a payment, or a voucher by hand. */
import type { Asset } from '../../../../api/finance/ledger/assets'
import { VOUCHER_SOURCES } from '../../../../api/finance/ledger/sources'
import { FIXED_ASSET, type SubjectCode } from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { toCents } from '../../../../api/money'
import { dayText, daysBetween, instantOf } from '../../../../api/times'
import { Names, states } from '../../../base/database'
import type { InCompany } from '../../../base/lists'
import { everyAsset, isHere } from './depreciation'

/** Days between an asset's purchase and the invoice or the payment for it. */
export const NEAR = 93

/** A payment or a claim is booked with its tax. Nearly all machines bear this rate. */
const USUAL_TAX = 0.13

export interface BookedCost {
  cents: number
  memo: string
  day: string
  summary: string
}

/** What the books hold of assets, and when it came there. */
export async function bookedCosts({ sql, session }: InCompany): Promise<BookedCost[]> {
  const lines = await sql<BookedCost>`
    select debit as cents, memo, vdate as day, summary from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${FIXED_ASSET} and debit > 0 and undone = 0
      and line.period in (select period from fin_totals where company = ${session.company} and code = ${FIXED_ASSET})`
  return lines.map((line) => ({ ...line, cents: Number(line.cents) }))
}

/** Those for which no invoice was posted: the line of an asset's invoice bears its code. */
export async function assetsToInvoice(reading: InCompany) {
  const invoiced = new Set((await bookedCosts(reading)).map(({ memo }) => memo))
  return (await everyAsset(reading)).filter((asset) => isHere(asset) && !invoiced.has(asset.code))
}

/**
 * Of these assets, those whose cost isn't on the account of fixed assets. Where several have cost the same, it is that of the one
 * that was bought nearest to the voucher's day.
 */
export function notInBooks(assets: readonly Asset[], booked: readonly BookedCost[]) {
  const missing = groupBy(assets, ({ origin_value }) => toCents(origin_value))
  for (const { cents, day } of booked) {
    const alike = missing.get(cents) ?? []
    const apart = alike.map(({ buy_date }) => Math.abs(daysBetween(buy_date, day)))
    alike.splice(apart.indexOf(Math.min(...apart)), 1)
  }
  return assets.filter((asset) => missing.get(toCents(asset.origin_value))!.includes(asset))
}

/** Accounts on which a price stands that was booked without knowing of the asset: an expense, material, or an advance. */
const BEARERS: SubjectCode[] = ['6602', '5101', '6601', '6604', '1403', '1123', '2202']

interface Bearer {
  code: SubjectCode
  vno: string
  vdate: string
  summary: string
  who: string
}

/** Where an asset's price stands, if somebody has booked it as something else. */
export async function bearerOf(reading: InCompany, { origin_value, buy_date }: Asset) {
  const { sql, session } = reading
  const cost = toCents(origin_value)
  const withTax = Math.round(cost * (1 + USUAL_TAX))
  const dayAt = (days: number) => dayText(days, instantOf(buy_date))
  const [first, last] = [dayAt(-NEAR), dayAt(NEAR)]
  // One voucher may book several invoices, so that its line holds more than this price.
  const lines = await sql<Bearer & { debit: number }>`
    select code, debit, vno, vdate, summary, who from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and line.period in (
        select period from fin_totals where company = ${session.company}
          and period >= ${first.slice(0, 7)} and period <= ${last.slice(0, 7)})
      and code in ${new Names(BEARERS)}
      and vdate >= ${first} and vdate <= ${last} and undone = 0
      and source in ${states(VOUCHER_SOURCES, 'hidesAsset')}
      and (debit in (${cost}, ${withTax}) or credit in (${cost}, ${withTax}) or debit > ${cost} and line.voucher in (
        select voucher from fin_invoices
        where company = ${session.company} and (total_cents = ${cost} or total_cents - tax_cents = ${cost})))
    order by vdate, line.voucher`
  for (const code of BEARERS) {
    const own = lines.filter((line) => line.code === code)
    const debits = own.filter(({ debit }) => debit > 0)
    // What was credited again has moved on: to another asset, or as a debt that was paid.
    if (debits.length * 2 > own.length) return debits.at(-1)
  }
  return undefined
}
