/** Material that a worker has used for pieces that others have reported as well. */
import type { StepInput } from '../../../api/production/structure/routings'
import { round, sum } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import { stockNamed } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { workMovesOf } from './work-moves'

/**
 * What the earlier reports haven't taken of the material for `qty` of their pieces. A leader's report takes nothing where
 * nothing was picked and nothing lies at the line.
 */
export async function untaken(
  reading: InCompany,
  inputs: readonly StepInput[],
  reports: readonly { log: ProcessLog; qty: number }[],
) {
  const left = []
  for (const input of inputs) {
    const { sku, name, unit, qty: needed } = input
    const [row] = await stockNamed(reading, { sku, name: sku ? '' : name })
    const code = row?.sku ?? sku
    const inStock = (row && (await inStockUnitIfKnown(reading, input, row))) || needed
    let taken = 0
    for (const { log, qty } of reports) {
      const { used, line = [] } = (await workMovesOf(reading, log.no)) ?? {}
      const isSame = (other: StepInput) => (other.sku || other.name) === (sku || name) && other.unit === unit
      // What was picked for the work order stands in the log. At the line, some lay for everybody.
      const picked = log.used?.[code] ?? log.used?.[name] ?? 0
      const free = line.filter((each) => each.sku === code && !each.wo)
      const fromStock = picked + sum(free, (each) => each.qty)
      const all = used ? sum(used.filter(isSame), (each) => each.qty) : (fromStock * needed) / inStock
      taken += (all * qty) / log.qty
    }
    if (round(needed - taken, 4) > 0) left.push({ ...input, qty: round(needed - taken, 4) })
  }
  return left
}
