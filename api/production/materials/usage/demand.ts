/** From what the lines use in an hour: what their jobs still need, what to pick, and what a shift weighs and costs. */
import { round, sum } from '../../../money'
import { inUnit, isDivisible, piecesIn } from '../../../warehouse/units'
import { bottleneckOf } from '../../structure/line-rules'
import { isSemi } from '../assembly/rules'
import { DAY_HOURS, SHIFT_HOURS, stepLabel } from '../running/rules'
import type { FedLine, Use } from '../running/lines'
import type { UsageAudit } from './usage'

export interface StepUse extends Use {
  /** The names of the line and the step, and the step's position from 0 with its label. */
  line: string
  step: string
  at: number
  label: string
}

/** Every material of every step, in the order of the line. */
export function usesOf({ line, feeds }: FedLine): StepUse[] {
  return line.steps.flatMap((step, at) =>
    feeds[at]!.uses.map((use) => ({
      ...use,
      line: line.name,
      step: step.name,
      at,
      label: stepLabel(step, at),
    })),
  )
}

/** One decimal is enough for rolls and drums. 0.04 吨 and 0.04 万张 count too. */
const rounded = (qty: number, unit: string) => round(qty, isDivisible(unit) ? 4 : 1)

/** The hours that a stock lasts; 0 when nothing is used. */
export const cover = (stock: number, perH: number) => perH && round(stock / perH, 1)

/**
 * The uses of each material in the order in which they first occur, with `perH` in the first one's unit. What can't be converted
 * to that stands apart.
 */
function byMaterial<Row extends StepUse>(uses: readonly Row[]) {
  const materials: { first: Row; all: Row[] }[] = []
  for (const use of uses) {
    const same = materials.find(({ first }) => first.mat === use.mat && hourlyIn(first, use) !== undefined)
    if (same) same.all.push({ ...use, perH: hourlyIn(same.first, use)! })
    else materials.push({ first: use, all: [use] })
  }
  return materials.map((each) => ({ ...each, lines: [...new Set(each.all.map(({ line }) => line))] }))
}

const hourlyIn = (wanted: Use, { perH, unit, kg }: Use): number | undefined =>
  inUnit(perH, unit, wanted.unit) ?? (kg && wanted.kg ? round((perH * kg) / wanted.kg, 6) : undefined)

/** Each material once, with what all the steps use of it in an hour. */
export function hourlyTotals(uses: readonly StepUse[]) {
  return byMaterial(uses).map(({ all, first, lines }) => ({
    ...first,
    lines,
    perH: sum(all, ({ perH }) => perH),
  }))
}

/** What the rest of the running jobs needs: for each line, step and material, and merged for each material. */
export function materialDemand(lines: readonly FedLine[]) {
  const detail = lines.flatMap((fed) => {
    const { cur, steps } = fed.line
    const speed = bottleneckOf(steps)?.speed
    if (!cur || cur.done >= cur.qty || !speed) return []
    const hoursLeft = round((cur.qty - cur.done) / speed, 1)
    return usesOf(fed).map((use) => ({ ...use, hoursLeft, need: rounded(use.perH * hoursLeft, use.unit) }))
  })
  const merged = byMaterial(detail).map(({ all, first, lines }) => {
    const { mat, name, unit, stock, elsewhere, wh } = first
    const need = sum(all, ({ perH, hoursLeft }) => rounded(perH * hoursLeft, unit))
    const runOut = cover(
      stock,
      sum(all, ({ perH }) => perH),
    )
    // Auxiliary materials are bought like raw ones.
    const kind = isSemi(first) ? '半成品' : '原料'
    // What lies in another warehouse has only to be brought. It isn't bought again.
    const gap = Math.max(rounded(need - stock - elsewhere, unit), 0)
    return { mat, name, unit, kind, need, stock, elsewhere, wh, gap, runOut, lines }
  })
  return { detail, merged }
}

/** Semi-finished goods come from earlier steps, not from the raw store. */
const isBought = ({ kind }: Use) => kind !== '半成品'

export type PickRow = ReturnType<typeof pickRows>[number]

/** The consumables of the lines that have a job, with what the line-side store lacks for a shift. */
export function pickRows(lines: readonly FedLine[]) {
  const uses = lines.filter(({ line }) => line.cur).flatMap(usesOf)
  return hourlyTotals(uses.filter(isBought)).map(
    ({ mat, name, unit, kind, perH, lineStock: stock, lines }) => {
      // Whole kilograms also of what is counted in tons.
      const each = Math.max(piecesIn(unit), 1)
      const suggest = Math.max(Math.ceil(round((perH * SHIFT_HOURS - stock) * each, 6)) / each, 0)
      return { mat, name, unit, kind, perH, stock, hours: cover(stock, perH), suggest, lines }
    },
  )
}

export const runsShort = ({ hours }: PickRow) => hours < SHIFT_HOURS

/** What a shift of so many hours uses, and what that weighs. */
export function shiftUsage(fed: FedLine, hours: number) {
  const rows = usesOf(fed)
    .filter(isBought)
    .map((use) => {
      const useH = round(use.perH * hours, 6)
      const left = round(use.lineStock - useH, 6)
      return { ...use, useH, kgH: round(use.perH * use.kg), kgUse: round(useH * use.kg), left }
    })
  const kgH = sum(rows, (row) => row.kgH)
  return { rows, kgH, kgShift: sum(rows, (row) => row.kgUse), kgDay: kgH * DAY_HOURS }
}

/** What each use costs in an hour and for 10,000 pieces. */
export function usageCosts(fed: FedLine) {
  return usesOf(fed).map((use) => ({
    ...use,
    perShift: rounded(use.perH * SHIFT_HOURS, use.unit),
    perDay: rounded(use.perH * DAY_HOURS, use.unit),
    costH: round(use.perH * use.price),
    cost10k: round(use.per10k * use.price),
  }))
}

/** The percentage by which a weighing may differ from the standard, either way, without being flagged. */
export const TOLERANCE = 3

export function auditDifference({ stdQty, actQty }: Pick<UsageAudit, 'stdQty' | 'actQty'>, kgPerUnit = 0) {
  const diff = round(actQty - stdQty, 6)
  return { diff, rate: stdQty && round((diff / stdQty) * 100, 1), kg: round(diff * kgPerUnit) }
}
