/** The shop floor's rules: step codes, places at a step, where material comes from, energy, and planned wages. */
import { round, sum } from '../../money'
import { bareName } from '../../names'
import { HOUR, instantOf } from '../../times'
import { ENERGY_PRICE } from '../../warehouse/material-rules'
import { LINE_STORE, RAW_STORE } from '../../warehouse/rules'
import type { StockRow } from '../../warehouse/stock'
import type { Operation } from '../orders/work-orders'
import { lineOfRt, stepUnit, workedWage } from '../structure/routing-rules'
import type { Equipment, Routing, RoutingStep, StepInput } from '../structure/routings'
import type { Duty, EnergyRow, ShiftEnergy } from './shifts'
import type { StepDispatch } from './step-dispatches'

/** The text of a step's QR code. `seq` counts from 1. */
export const stepCode = (rtCode: string, seq: number) => `RTS-${rtCode}-${seq}`

/** The routing's code and the step's index from 0; nothing for a text that is no step code. */
export function parseStepCode(text: string) {
  const [, rt, seq] = /^RTS-(.+)-(\d+)$/.exec(text) ?? []
  return rt ? { rt, index: Number(seq) - 1 } : undefined
}

/** What a worker confirms before every check-in. */
export const START_CHECKS = [
  '设备状态正常，无异常报警',
  '安全防护到位（护罩/急停/光栅）',
  '作业区域整洁，通道畅通',
  '消防器材就位，无隐患',
  '工艺文件/作业指导书在手边',
]

/** How many people may work full-time at the step. */
export function stepMaxW({ maxWorkers, labor }: Pick<RoutingStep, 'maxWorkers' | 'labor'>) {
  return [maxWorkers, labor?.n ?? 0].find((limit) => limit > 0) ?? 1
}

/** How the step's places are taken by those who are on duty there. */
export function crewOf(step: Pick<RoutingStep, 'maxWorkers' | 'labor'>, duties: readonly Duty[]) {
  const fullTime = duties.filter(({ mode }) => mode === '专职')
  const [taken, limit] = [fullTime.length, stepMaxW(step)]
  const names = fullTime.map(({ name }) => name).join('、')
  return { taken, limit, names, partTime: duties.length - taken, isFull: taken >= limit }
}

export const inCheckInOrder = <Each extends Duty>(duties: readonly Each[]) =>
  duties.toSorted((a, b) => a.ts - b.ts)

/** An input is semi-finished goods from the line-side store, or comes from the raw-material store. */
export const storeOf = ({ kind }: Pick<StepInput, 'kind'>) => (kind === '半成品' ? LINE_STORE : RAW_STORE)
export const storeName = (wh: string) => (wh === LINE_STORE ? '线边仓' : '原料仓')

/** The row that serves a material: the first of its code or name in that warehouse, or else in any. */
export function servingRow(
  stock: readonly StockRow[],
  { sku, name }: { sku?: string; name: string },
  wh: string,
) {
  const rows = stock.filter((row) => row.name === name || row.sku === sku)
  return rows.find((row) => row.wh === wh) ?? rows[0]
}

/** How much of an input the work takes; nothing while the figure that it goes by is unknown. */
export function neededOf(input: StepInput, base: number, work: { qty?: number; hours?: number }) {
  const batches = input.basis === 'hour' ? work.hours : (work.qty ?? 0) / base
  return batches && batches > 0 ? round(input.qty * batches) : undefined
}

/** The hours between two whole time texts. */
export function hoursBetween(from: string, to: string) {
  return round(Math.max(0, instantOf(to) - instantOf(from)) / HOUR)
}

/** The share of their rated power that motors draw. */
const LOAD = 0.85
const FUELS = ['天然气', '蒸汽', '压缩空气']

/**
 * The energy that a step's equipment uses in so many hours: electricity, fan air and fuel, as far as it has them.
 * `used` replaces the computed quantities, row by row.
 */
export function stEnergyAuto({ motor, fan, energy }: Equipment, hours: number, used: readonly number[] = []) {
  const rows: Omit<EnergyRow, 'cost'>[] = []
  const electricity = energy?.type === '电' ? energy : undefined
  const power = { item: '电', unit: 'kWh', price: electricity?.price || ENERGY_PRICE['电'] }
  if (motor?.kw) {
    const count = motor.n || 1
    const spec = `${motor.kw}kW×${count}台×${round(LOAD * 100)}%`
    rows.push({ ...power, spec, qty: round(motor.kw * count * LOAD * hours, 1) })
  } else if (electricity && electricity.rate > 0) {
    rows.push({
      ...power,
      spec: `${electricity.rate}kWh/h（配置值）`,
      qty: round(electricity.rate * hours, 1),
    })
  }
  if (fan?.flow)
    rows.push({ item: '风', spec: `${fan.flow} m³/h`, qty: round(fan.flow * hours, 0), unit: 'm³' })
  if (energy && FUELS.includes(energy.type) && energy.rate > 0) {
    const { type: item, rate, unit = '', price } = energy
    const qty = round(rate * hours, 1)
    rows.push({ item, spec: rate + unit, qty, unit: unit.replace('/小时', ''), price: price || undefined })
  }
  if (!rows.length) return undefined
  const priced = rows.map((row, at) => {
    const qty = used[at] ?? row.qty
    return { ...row, qty, cost: round(qty * (row.price ?? 0)) }
  })
  return { rows: priced, cost: round(sum(priced, ({ cost }) => cost)), hours } satisfies ShiftEnergy
}

/** The step of a dispatch. Its name finds it in a rearranged routing, its position after it was renamed. */
export function dispatchedStep(
  { steps }: Routing,
  { step, stepName }: StepDispatch,
): RoutingStep | undefined {
  return [steps[step], ...steps].find((each) => each?.name === stepName) ?? steps[step]
}

/** Piece pay is shared by the workers; time pay is due to each of them. */
function plannedWage(step: RoutingStep, qty: number, hours: number, workers: number) {
  return workedWage(step, qty, hours * workers)
}

/** What a new dispatch takes from its step and its crew. The step's position counts from 0. */
export function dispatchOf(
  routing: Routing,
  index: number,
  { qty, hours, members }: Pick<StepDispatch, 'qty' | 'hours' | 'members'>,
) {
  const step = routing.steps[index]!
  return {
    rt: routing.code,
    step: index,
    stepName: step.name,
    mode: step.mode,
    rate: step.rate,
    workMode: step.workMode,
    line: lineOfRt(routing),
    qty,
    unit: stepUnit(routing, step),
    reported: 0,
    members,
    hours,
    wage: plannedWage(step, qty, hours, members.length),
  }
}

/** Whether the operation is unfinished and this user is responsible for it. */
export function isOpenFor({ owner, ownerId, st }: Operation, user: { id?: number; name: string }) {
  if (st === '已完成') return false
  return ownerId ? ownerId === user.id : bareName(owner) !== '' && bareName(owner) === bareName(user.name)
}
