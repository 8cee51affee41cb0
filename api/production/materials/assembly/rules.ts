/** What an assembly takes, what it costs in an hour, and what it leaves in the ledger. */
import { cellsOf, linesOf } from '../../../csv'
import type { Stamps } from '../../../lists'
import { round, sum, typedNumber } from '../../../money'
import { stepEnergy } from '../../energy'
import { type Weight, weightFor } from '../../../warehouse/weights'
import type { MaterialKind } from '../../../warehouse/material-kinds'
import { LINE_STORE } from '../../../warehouse/rules'
import type { StockRow } from '../../../warehouse/stock'
import { holds, inUnit } from '../../../warehouse/units'
import { kindOf, servingRow, storeOf } from '../../floor/needs'
import { ASSEMBLY_STATES } from '../../states'
import type { AssemblyRouting, FinishedGood, HourlyFigures, ReportFields, Part } from './routings'
import type { Assembly, Goods, LedgerRow, SemiOutput } from './line-side'

/** Yuan for an hour of one person's work, wherever labour is costed by a quota. */
export const LABOUR_RATE = 32

/** The kinds of energy that a step can use, with the unit of their hourly rate. */
export const ENERGY_UNITS = { 电: 'kWh/小时', 天然气: 'm³/小时', 蒸汽: 'kg/小时', 压缩空气: '单位/小时' }

export const isSemi = ({ kind }: { kind: MaterialKind }) => kind === '半成品'

export function semiOfLine<Row extends StockRow>(stock: readonly Row[]) {
  return stock.filter(({ wh, cat }) => wh === LINE_STORE && cat === '半成品')
}

export const isFinishedGood = ({ sku, cat }: StockRow) => cat === '成品' || sku.startsWith('F-')

export function routingOf<Routing extends AssemblyRouting>(routings: readonly Routing[], sku: string) {
  return routings.find(({ prod }) => prod === sku)
}

/** The parts of all steps, each once, in the order in which they are first needed. */
export function partsOfSteps({ steps }: Pick<AssemblyRouting, 'steps'>): Part[] {
  const parts: Part[] = []
  for (const part of steps.flatMap(({ mats }) => mats)) {
    const same = parts.find(
      ({ sku, name, unit }) =>
        unit === part.unit && (sku && part.sku ? sku === part.sku : name === part.name),
    )
    if (same) same.per = round(same.per + part.per, 9)
    else parts.push({ ...part })
  }
  return parts
}

export function partsOf(good: FinishedGood, routing: AssemblyRouting | undefined) {
  return routing ? partsOfSteps(routing) : good.items
}

export function hourlyFigures({ steps }: Pick<AssemblyRouting, 'steps'>): HourlyFigures {
  const energies = steps.flatMap((step) => stepEnergy(step) ?? [])
  return {
    kwh: sum(energies, ({ type, rate }) => (type === '电' ? rate : 0)),
    costH: sum(energies, ({ rate, price }) => rate * price),
    kw: sum(steps, ({ motor }) => (motor ? motor.kw * (motor.n || 1) : 0)),
    flow: sum(steps, ({ fan }) => fan?.flow ?? 0),
    labor: sum(steps, ({ labor }) => labor?.n ?? 0),
  }
}

/**
 * The editor's text: one part a line, as name, quantity and unit. A quantity that is missing or no number, or that its own
 * commas have cut to pieces, comes back as NaN.
 */
export function readParts(text: string): Part[] {
  return linesOf(text).map((line) => {
    const [name = '', per, unit, more] = cellsOf(line)
    return { sku: '', name, per: more || per === undefined ? NaN : typedNumber(per), unit: unit || '个' }
  })
}

export type PartNeed = ReturnType<typeof assemblyNeeds>[number]

/**
 * What so many pieces take of each part, against the stock. Semi-finished parts must lie in the line-side store, all others
 * in the raw store, or else in one that holds enough of them. Parts that draw on one row are enough only when it holds all
 * that they need together. A part is `unfit` where its need can't be converted to the unit of its row.
 */
export function assemblyNeeds(
  parts: readonly Part[],
  stock: readonly StockRow[],
  weights: readonly Weight[],
  qty: number,
) {
  const needs = parts.map((part) => {
    const kind = kindOf(part, stock)
    const wantWh = storeOf({ kind })
    const need = round(part.per * qty, 6)
    const row = servingRow(stock, part, wantWh, (each) =>
      holds(each, { qty: need, unit: part.unit }, weightFor(weights, each.sku).kg),
    )
    const { unit = part.unit, qty: held = 0 } = row ?? {}
    const { kg } = weightFor(weights, row?.sku ?? '')
    const inOwn = (stocked: number) => inUnit(stocked, unit, part.unit, kg) ?? 0
    const taken = inUnit(need, part.unit, unit, kg)
    const okWh = row !== undefined && (row.wh === LINE_STORE) === (wantWh === LINE_STORE)
    const unfit = taken === undefined ? unit : undefined
    return {
      ...part,
      kind,
      wantWh,
      row,
      okWh,
      unfit,
      stock: inOwn(held),
      need,
      taken: taken ?? 0,
      held,
      inOwn,
    }
  })
  return needs.map(({ taken, held, inOwn, ...each }) => {
    const sharing = each.okWh ? needs.filter(({ okWh, row }) => okWh && row === each.row) : [{ taken }]
    const short = inOwn(Math.max(round(sum(sharing, ({ taken }) => taken) - held, 6), 0))
    return { ...each, short, ok: each.okWh && !short && !each.unfit }
  })
}

/** The wage of a report, beside what the routing's crew and speed would lead one to expect. */
export function assemblyWage(
  routing: AssemblyRouting,
  { qty, hours, mode, rate }: Omit<ReportFields, 'art'>,
) {
  const crew = hourlyFigures(routing).labor || 1
  const stdHours = routing.speed ? qty / routing.speed : 0
  return {
    crew,
    wage: round(mode === '计件' ? qty * rate : hours * rate * crew),
    quota: round(hours * crew * LABOUR_RATE),
    stdHours,
    efficiency: hours ? (stdHours / hours) * 100 : 0,
  }
}

/** The semi-finished goods that left the line-side store with an assembly or an issue. */
export function outflowsOf({ st, semi, items }: Pick<Assembly, 'st' | 'semi' | 'items'>): Goods[] {
  // What a step is issued is semi-finished by its routing, whatever its name says.
  if (!ASSEMBLY_STATES[st].made || !items?.length) return [semi]
  return items.filter(({ from }) => from === LINE_STORE)
}

/** Both logs come newest first. Within a day, output stands above what went out. */
export function semiLedger(
  outputs: readonly (SemiOutput & Stamps)[],
  assemblies: readonly (Assembly & Stamps)[],
): LedgerRow[] {
  const inflows = outputs.map(({ date, no, sku, name, qty, unit, note, by, filedBy }): LedgerRow => {
    return { date, type: 'in', no, sku, name, qty, unit, note: `${note || '半成品产出'} · ${by}`, filedBy }
  })
  const outflows = assemblies.flatMap((assembly) =>
    outflowsOf(assembly).map(({ sku, name, qty, unit }): LedgerRow => {
      const { id, date, no, fg, st, filedBy } = assembly
      const note = `组装消耗 → ${fg.name}`
      const made = ASSEMBLY_STATES[st].made ? id : undefined
      return { date, type: 'out', no, sku, name, qty: -qty, unit, note, assembly: made, filedBy }
    }),
  )
  return [...inflows, ...outflows].toSorted((a, b) => b.date.localeCompare(a.date))
}
