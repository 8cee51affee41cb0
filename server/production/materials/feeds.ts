/**
 * Joins the lines with routings, stock, weights and prices. All of these are tied together by names, which a device
 * may show in other words, so the joining is done here.
 */
import { inputRates, namesake } from '../../../api/production/materials/line-rules'
import type { FedLine, StepFeed, Use } from '../../../api/production/materials/lines'
import type { LineStep } from '../../../api/production/structure/lines'
import { lineStepOutKind } from '../../../api/production/structure/routing-rules'
import type { StepInput } from '../../../api/production/structure/routings'
import { matPrice, matSpec } from '../../../api/warehouse/material-rules'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import type { Acting } from '../../base/lists'
import { MATERIALS } from '../../warehouse/materials'
import { MAT_SPEC } from '../../warehouse/weights'
import { stockRows } from '../../warehouse/stock'
import { WAREHOUSES } from '../../warehouse/warehouses'
import { LINES, ROUTINGS } from '../structure/records'

export async function fedLines(reading: Acting): Promise<FedLine[]> {
  const routings = await ROUTINGS.all(reading)
  const rowsNamed = byName(await stockRows(reading))
  const warehouses = await WAREHOUSES.all(reading)
  const weights = await MAT_SPEC.all(reading)
  const materials = reading.session.seesPrices ? await MATERIALS.all(reading) : []
  const prices = new Map<string, number>()

  /** Many steps use the same few materials, and finding one takes a search through all. */
  function priceOf(name: string) {
    if (!prices.has(name)) prices.set(name, matPrice(materials, name))
    return prices.get(name)!
  }

  function supplyOf({ name, unit, kind }: StepInput): Omit<Use, 'perH' | 'per10k'> {
    const atLine = rowsNamed(name, LINE_STORE)
    const row = atLine ?? rowsNamed(name, RAW_STORE) ?? rowsNamed(name)
    const wh = warehouses.find(({ id }) => id === row?.wh)?.name ?? '—'
    const { kg, desc: spec } = matSpec(weights, name)
    const held = { lineStock: atLine?.qty ?? 0, stock: row?.qty ?? 0, wh }
    return { mat: name, name, unit, kind, ...held, kg, spec, price: priceOf(name) }
  }

  function feedOf(step: LineStep): StepFeed {
    const found = namesake(routings, step.name)
    const outKind = lineStepOutKind(found ? [found.routing] : [], step)
    if (!found) return { outKind, outName: '', uses: [] }
    const { demo, base } = found.routing
    const uses = found.step.ins.map((input) => ({
      ...supplyOf(input),
      ...inputRates(input, base, step.speed),
      demo: (demo ?? rowsNamed(input.name)?.demo) && ['name'],
    }))
    return { outKind, outName: found.step.outName, uses, demo: demo && ['outName'] }
  }

  return (await LINES.all(reading)).map((line) => ({ line, feeds: line.steps.map(feedOf) }))
}

/** Finds the first row of a name, in one warehouse or in any. */
export function byName(stock: readonly StockRow[]) {
  const first = new Map<string, StockRow>()
  for (const row of stock.toReversed()) first.set(`${row.wh}\n${row.name}`, row).set(`\n${row.name}`, row)
  return (name: string, wh = '') => first.get(`${wh}\n${name}`)
}
