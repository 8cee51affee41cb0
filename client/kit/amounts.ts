/** What several things are together, where pieces and kilograms can't be added up. */
import { fmt, kpi } from './records'
import { dotted } from './page'

interface Amount {
  qty: number
  unit: string
}

/** "900 件、30 kg" */
export const amountsText = (amounts: readonly Amount[]) =>
  amounts.map(({ qty, unit }) => `${fmt(qty)} ${unit}`).join('、') || '0'

/** The same in a place that names no unit: pieces go without saying. */
export function figuresText(amounts: readonly Amount[]) {
  const [only = { qty: 0, unit: '件' }, another] = amounts
  return only.unit === '件' && !another ? fmt(only.qty) : amountsText(amounts)
}

/** A figure of the first amount, which names the others below it. */
export function kpiOf(
  label: string,
  amounts: readonly Amount[],
  note = '',
  tone?: Parameters<typeof kpi>[4],
) {
  const [first = { qty: 0, unit: '件' }, ...others] = amounts
  return kpi(
    label,
    fmt(first.qty),
    first.unit,
    dotted(others.length && `另有 ${amountsText(others)}`, note),
    tone,
  )
}
