/** Unit costs, rolled up from materials, labour and energy. Nothing is rounded here. */
import { matKind } from '../../../warehouse/material-kinds'
import { inUnit } from '../../../warehouse/units'
import { STANDARD_UNITS } from '../../structure/routing-rules'
import type { Routing, RoutingStep, StepInput } from '../../structure/routings'
import type { AssemblyRouting, FinishedGood } from '../assembly/routings'
import { hourlyFigures, LABOUR_RATE, partsOf } from '../assembly/rules'
import type { CostCard, CostLine, RollUp, SemiGood } from './costs'

type Goods = Pick<StepInput, 'sku' | 'name'>

export interface CostBook {
  routings: readonly Routing[]
  register: readonly SemiGood[]
  /** Yuan for a material that is bought, in the input's unit. */
  price(input: Goods & { unit: string }): number
}

/** Goods further down than this count nothing, which also ends a cycle. */
const DEEPEST = 5
const NOTHING = { unit: 0, raw: 0, labor: 0, energy: 0, subSemi: 0 }

/**
 * The unit cost of a semi-finished good: all that its routing spends, from the first step up to the one that puts the
 * good out, divided by that step's output.
 */
export function semiCostOf(
  book: CostBook,
  good: Goods,
  depth = 0,
  unitCosts = new Map<string, number>(),
): RollUp {
  if (depth > DEEPEST) return NOTHING
  const entry = byCodeOrName(book.register, good)
  const makes = (step: RoutingStep) => putsOut(step, { ...good, sku: good.sku || (entry?.sku ?? '') })
  const routing = book.routings.find(({ steps }) => steps.some(makes))
  if (!routing) return { ...NOTHING, unit: entry?.cost ?? 0 }

  const unitOf = (input: Goods) => {
    const key = `${depth} ${input.sku} ${input.name}`
    if (!unitCosts.has(key)) unitCosts.set(key, semiCostOf(book, input, depth + 1, unitCosts).unit)
    return unitCosts.get(key)!
  }
  const steps = routing.steps.slice(0, routing.steps.findIndex(makes) + 1)
  let [raw, labor, energy, subSemi] = [0, 0, 0, 0]
  for (const [at, step] of steps.entries()) {
    const output = step.outQty > 0 ? step.outQty : routing.base || STANDARD_UNITS
    for (const input of step.ins) {
      const qty = input.basis === 'hour' && step.speed ? (input.qty * output) / step.speed : input.qty
      if (input.kind !== '半成品') raw += book.price(input) * qty
      // What an earlier step of this routing made is in the sum already.
      else if (!steps.slice(0, at).some((earlier) => putsOut(earlier, input))) subSemi += unitOf(input) * qty
    }
    labor += step.mode === '计件' ? step.rate * output : step.stdH * step.rate * (step.labor?.n || 1)
    energy += (step.energy?.rate ?? 0) * (step.energy?.price ?? 0) * (step.stdH || 1)
  }
  const { name, outQty: out } = steps.at(-1)!
  return {
    unit: (raw + labor + energy + subSemi) / out,
    raw: raw / out,
    labor: labor / out,
    energy: energy / out,
    subSemi: subSemi / out,
    source: { rt: routing.code, step: name, out },
  }
}

/** Goods that were typed into the routing editor have no code, and are known by their name. */
function putsOut({ outSku, outName, outQty }: RoutingStep, { sku, name }: Goods) {
  return outQty > 0 && (sku && outSku ? outSku === sku : outName === name)
}

function byCodeOrName<Entry extends Goods>(entries: readonly Entry[], { sku, name }: Goods) {
  return entries.find((entry) => entry.sku === sku) ?? entries.find((entry) => entry.name === name)
}

/** `price` is that of one `unit`, which weighs `kg`. */
type Priced = Goods & { price?: number; unit?: string; kg?: number }

/**
 * The price of a material in the unit in which it is used; 0 when the list lacks it, or its unit can't be converted.
 */
export function listedPrice(
  prices: readonly Priced[],
  { unit: used, ...material }: Goods & { unit: string },
) {
  const { price = 0, unit = used, kg } = byCodeOrName(prices, material) ?? {}
  const each = inUnit(1, unit, used, kg)
  return each ? price / each : 0
}

/** The demonstration's price of a routing's input: its cost price, else its purchase price, else a guess by its name. */
export function rawPrice(
  costPrices: ReadonlyMap<string, number>,
  prices: readonly Priced[],
  material: Goods,
) {
  const { sku, name } = material
  const guess = name.includes('袋') ? 0.08 : name.includes('油墨') ? 80 : name.includes('纸') ? 4 : 0
  return costPrices.get(sku) || (byCodeOrName(prices, material)?.price ?? guess)
}

/** The cost of one finished piece. Semi-finished parts count as the register has them, not by a fresh roll-up. */
export function goodsCost(
  good: FinishedGood,
  routing: AssemblyRouting | undefined,
  register: readonly SemiGood[],
  prices: readonly Priced[],
): CostCard {
  const [semi, aux]: [CostLine[], CostLine[]] = [[], []]
  for (const part of partsOf(good, routing)) {
    const made = byCodeOrName(register, part)
    const price = made?.cost || listedPrice(prices, part)
    // What the price list has is bought, and so isn't semi-finished, whatever it is called.
    const isSemi = made || (matKind(part.name) === '半成品' && !byCodeOrName(prices, part))
    const lines = isSemi ? semi : aux
    lines.push({ ...part, price, total: price * part.per })
  }
  const [semiCost = 0, auxCost = 0] = [semi, aux].map((some) =>
    some.reduce((all, { total }) => all + total, 0),
  )
  const { labor, costH } = hourlyFigures(routing ?? { steps: [] })
  const speed = routing?.speed ?? 1
  const [laborUnit, energyUnit] = [speed && (labor * LABOUR_RATE) / speed, speed && costH / speed]
  const total = semiCost + auxCost + laborUnit + energyUnit
  const figures = { semiCost, auxCost, laborUnit, energyUnit, total, speed, labor, costH }
  const { sku: fg, name, unit } = good
  return { fg, name, unit, art: routing?.code ?? '—', semi, aux, ...figures }
}
