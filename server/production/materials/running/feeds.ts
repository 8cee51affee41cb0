/** Joins the lines with the routings' steps that they carry out, and those with stock, weights and prices. */
import { doneBy } from '../../../../api/production/floor/step-codes'
import { inputRates } from '../../../../api/production/materials/running/rules'
import type { FedLine, StepFeed, Use } from '../../../../api/production/materials/running/lines'
import type { LineStep } from '../../../../api/production/structure/lines'
import { lineStepOutKind, productsAnHour } from '../../../../api/production/structure/routing-rules'
import type { StepInput } from '../../../../api/production/structure/routings'
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { weightFor } from '../../../../api/warehouse/weights'
import { LINE_STORE, RAW_STORE } from '../../../../api/warehouse/rules'
import type { StockRow } from '../../../../api/warehouse/stock'
import { inUnit } from '../../../../api/warehouse/units'
import { type Acting, isDemoCompany } from '../../../base/lists'
import { materialsByCode } from '../../../warehouse/masters/materials'
import { WEIGHTS } from '../../../warehouse/stock/weights'
import { usableStock } from '../../../warehouse/stock/usable'
import { WAREHOUSES } from '../../../warehouse/masters/warehouses'
import { LINE_DISPATCHES, LINES, ROUTINGS } from '../../structure/records'

export async function fedLines(reading: Acting): Promise<FedLine[]> {
  const routings = new Map((await ROUTINGS.all(reading)).map((routing) => [routing.code, routing]))
  const stock = await usableStock(reading)
  const rowOf = byGoods(stock)
  const byCode = groupBy(stock, ({ sku }) => sku)
  const warehouses = await WAREHOUSES.all(reading)
  const weights = await WEIGHTS.all(reading)
  const materials = reading.session.seesPrices ? await materialsByCode(reading) : undefined

  function supplyOf(input: StepInput): Omit<Use, 'perH' | 'per10k'> {
    const { unit, kind } = input
    const atLine = rowOf(input, LINE_STORE)
    const row = atLine ?? rowOf(input, RAW_STORE) ?? rowOf(input)
    const others = (byCode.get(row?.sku ?? '') ?? []).filter(({ wh }) => wh !== row!.wh)
    const { name, sku: mat } = row ?? { name: input.name, sku: input.sku || input.name }
    const wh = warehouses.find(({ id }) => id === row?.wh)?.name ?? '—'
    const { kg, desc: spec } = weightFor(weights, mat)
    // A stock that can't be converted to the routing's unit covers nothing, until one of the two units is put right.
    const held = (of?: StockRow) => (of && inUnit(of.qty, of.unit, unit, kg)) ?? 0
    const master = materials?.get(mat)
    const price = round((master?.price ?? 0) * (inUnit(1, unit, master?.unit ?? unit, kg) ?? 0), 4)
    return {
      mat,
      name,
      unit,
      kind,
      lineStock: held(atLine),
      stock: held(row),
      elsewhere: sum(others, held),
      wh,
      kg: inUnit(1, unit, 'kg', kg) ?? 0,
      spec,
      price,
    }
  }

  /** Products share the names of their steps. The one that the line is making takes its own materials there. */
  const routedAt = (step: LineStep, making?: string) =>
    doneBy(step, (code) => (code === making ? routings.get(code) : undefined)) ??
    doneBy(step, (code) => routings.get(code))

  function feedOf(step: LineStep, found: ReturnType<typeof routedAt>): StepFeed {
    const outKind = lineStepOutKind(step, found?.step)
    if (!found) return { outKind, outName: '', uses: [] }
    const speed = productsAnHour(found, step)
    const uses = found.step.ins.map((input) => ({
      ...supplyOf(input),
      ...inputRates(input, found.routing.base, speed),
    }))
    return { outKind, outName: found.step.outName, uses }
  }

  // The demonstration's lines take what the first product with such a step takes.
  const asFirst = isDemoCompany(reading)
  const fed: FedLine[] = []
  for (const line of await LINES.all(reading)) {
    const making = asFirst || !line.cur ? undefined : (await LINE_DISPATCHES.get(reading, line.cur.dp))?.rt
    const routed = line.steps.map((step) => routedAt(step, making))
    const steps = line.steps.map((step, at) => {
      // What a step's machines draw, and its crew, are entered in the routing. Only the demonstration's lines have their own.
      const { energy, motor, fan, labor } = routed[at]?.step ?? {}
      return asFirst ? step : { energy, motor, fan, labor, ...step }
    })
    fed.push({ line: { ...line, steps }, feeds: steps.map((step, at) => feedOf(step, routed[at])) })
  }
  return fed
}

/** Finds what `rowsOf` would find first, in one warehouse or in any: many steps use the same few goods. */
function byGoods(stock: readonly StockRow[]) {
  const first = new Map<string, StockRow>()
  const codes = new Map<string, string>()
  for (const row of stock.toReversed()) {
    first.set(`${row.wh}\n${row.sku}`, row).set(`\n${row.sku}`, row)
    codes.set(row.name, (codes.get(row.name) ?? row.sku) === row.sku ? row.sku : '')
  }
  return ({ sku, name }: Pick<StepInput, 'sku' | 'name'>, wh = '') =>
    first.get(`${wh}\n${sku || codes.get(name)}`)
}
