/** The shop floor's rules: step codes, places at a step, where material comes from, energy, and planned wages. */
import { round, sum } from '../../money'
import { bareName } from '../../names'
import { HOUR, instantOf } from '../../times'
import { ENERGY_PRICE } from '../../warehouse/material-rules'
import { LINE_STORE, RAW_STORE } from '../../warehouse/rules'
import type { StockRow } from '../../warehouse/stock'
import type { Operation } from '../orders/work-orders'
import { OPERATION_STATES } from '../states'
import { lineOfRt, stepMeant, stepUnit, workedWage } from '../structure/routing-rules'
import type { LineStep } from '../structure/lines'
import type { Equipment, Routing, RoutingStep, StepInput } from '../structure/routings'
import type { Duty, EnergyRow, ShiftEnergy } from './shifts'
import type { Worker } from './steps'
import type { StepDispatch } from './step-dispatches'

/** The text of a step's QR code. A printed code stays good when the step is moved or renamed. */
export const stepCode = (rtCode: string, { id }: Pick<RoutingStep, 'id'>) => `RTS-${rtCode}-${id}`

/** The routing's code and the step's id; nothing for a text that is no step code. */
export function parseStepCode(text: string) {
  const [, rt, id] = /^RTS-(.+)-(\d+)$/.exec(text) ?? []
  return rt ? { rt, id: Number(id) } : undefined
}

/** The step of a code, with the code as it is printed: "…-01" and "…-1" are one step. */
export function stepOfCode<Found extends Routing>(
  text: string,
  routingOf: (code: string) => Found | undefined,
) {
  const named = parseStepCode(text)
  const routing = named && routingOf(named.rt)
  const step = routing?.steps.find(({ id }) => id === named!.id)
  return routing && step && { routing, step, code: stepCode(routing.code, step) }
}

/** The codes of the routings' steps of that name. */
export const stepsNamed = (routings: readonly Routing[], name: string) =>
  routings.flatMap(({ code, steps }) =>
    steps.filter((step) => step.name === name).map((step) => stepCode(code, step)),
  )

/** The first of the routings' steps that a line's step carries out. It tells what the line's step takes in and puts out. */
export function doneBy<Found extends Routing>(
  { does }: Pick<LineStep, 'does'>,
  routingOf: (code: string) => Found | undefined,
) {
  for (const code of does) {
    const found = stepOfCode(code, routingOf)
    if (found) return found
  }
  return undefined
}

/** What a worker confirms before every check-in. */
export const START_CHECKS = [
  '设备状态正常，无异常报警',
  '安全防护到位（护罩/急停/光栅）',
  '作业区域整洁，通道畅通',
  '消防器材就位，无隐患',
  '工艺文件/作业指导书在手边',
]

/** The user id of a member; nothing for an employee without an account. */
export const userOf = ({ id }: Worker) => (/^u[1-9]\d{0,14}$/.test(id) ? Number(id.slice(1)) : undefined)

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

/** Goods as a record names them. Without a code, they were typed before the stock knew them. */
export interface NamedGoods {
  sku?: string
  name: string
}

/** The rows of some goods: by their code, or by a name that only one code has. */
export function rowsOf<Row extends StockRow>(stock: readonly Row[], { sku, name }: NamedGoods) {
  if (sku) return stock.filter((row) => row.sku === sku)
  const named = stock.filter((row) => row.name === name)
  return named.every((row) => row.sku === named[0]!.sku) ? named : []
}

/** The row that serves a material: the one in that warehouse, or else the first in any. */
export function servingRow<Row extends StockRow>(stock: readonly Row[], goods: NamedGoods, wh: string) {
  const rows = rowsOf(stock, goods)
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

/** The step of a dispatch, as the routing has it now. */
export function dispatchedStep(routing: Routing, { stepId: id, seq, stepName: name }: StepDispatch) {
  return stepMeant(routing, { id, seq, name })
}

/** Piece pay is shared by the workers; time pay is due to each of them. */
function plannedWage(step: RoutingStep, qty: number, hours: number, workers: number) {
  return workedWage(step, qty, hours * workers)
}

/** What a new dispatch takes from its step and its crew. */
export function dispatchOf(
  routing: Routing,
  step: RoutingStep,
  { qty, hours, members }: Pick<StepDispatch, 'qty' | 'hours' | 'members'>,
) {
  return {
    rt: routing.code,
    stepId: step.id,
    seq: step.seq,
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
  if (!OPERATION_STATES[st].open) return false
  return ownerId ? ownerId === user.id : bareName(owner) !== '' && bareName(owner) === bareName(user.name)
}
