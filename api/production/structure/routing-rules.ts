/** What follows from a routing's steps: wages, good output, and what a step produces. */
import { round } from '../../money'
import { narrow } from '../../narrow'
import { asTyped, type Converted, inUnit, isSameUnit, measureOf, piecesIn } from '../../warehouse/units'
import type { Operation, WorkOrder } from '../orders/work-orders'
import type { LineStep } from './lines'
import type { OutKind, Routing, RoutingStep } from './routings'

/** Standard hours, and every figure labelled 万件, are stated for so many units. */
export const STANDARD_UNITS = 10_000
/** Yuan for an hour worked at a time-paid step that has no rate. */
const DEFAULT_HOURLY_RATE = 32

type Pay = Pick<RoutingStep, 'mode' | 'rate' | 'unpaid' | 'stdH'>

export function standardHours({ stdH }: Pick<Pay, 'stdH'>, qty: number) {
  return round((stdH * qty) / STANDARD_UNITS)
}

/** Whoever reports there has to say how long it took: nobody has said how long it should take. */
export const asksForHours = ({ mode, stdH, unpaid }: Pay) => mode !== '计件' && !stdH && !unpaid

/** What a speed counts: 张 of "张/小时". */
const paced = (speedUnit: string) => speedUnit.split('/')[0]!

/** Speeds don't tell sheets from sets, but thousands from single ones, and pieces from kilograms. */
const atSpeed = (qty: number, from: string, to: string) =>
  measureOf(from) === measureOf(to) ? (qty * piecesIn(from)) / piecesIn(to) : undefined

/** How long a step should take for so much; 0 where nobody has said. */
export function idealHours({ speed, speedUnit, stdH }: RoutingStep, qty: number, unit: string) {
  const counted = speed ? atSpeed(qty, unit, paced(speedUnit)) : undefined
  return counted === undefined ? (stdH * qty) / STANDARD_UNITS : counted / speed
}

/** How many of the product leave a step in an hour at that speed; 0 where its unit doesn't tell. */
export const productsAnHour = (at: Place, { speed, unit }: Pick<LineStep, 'speed' | 'unit'>) =>
  ((atSpeed(speed, paced(unit), stepUnit(at.routing, at.step)) ?? 0) * at.routing.base) / batchAt(at)

/** The wage for a quantity. Time pay goes by the standard hours, which are rounded first. */
export function wageOf(step: Pay, qty: number) {
  return round((step.mode === '计件' ? qty : standardHours(step, qty)) * step.rate)
}

/** The wage when the hours that were really worked are known. */
export function workedWage({ mode, rate, unpaid }: Pay, qty: number, hours: number) {
  if (unpaid) return 0
  return round(mode === '计件' ? qty * rate : hours * (rate || DEFAULT_HOURLY_RATE))
}

export function goodOutput(step: Pick<RoutingStep, 'yield'>, qty: number) {
  return round((qty * step.yield) / 100, 1)
}

/**
 * The routings by which a product is made, by the first words of its name: "T恤 长袖 L" goes by "T恤 长袖", and without
 * that by "T恤". Where there are only kinds of T恤, it goes by any of them.
 */
export function routingsOf<Each extends Pick<Routing, 'prod'>>(routings: readonly Each[], prod: string) {
  const fits = routings.map((routing) => firstWordsShared(routing.prod, prod))
  const best = Math.max(1, ...fits)
  return routings.filter((_, at) => fits[at] === best)
}

type Made = Pick<WorkOrder, 'prod' | 'rt'>

/** The routings by which a work order is made: the one that was chosen for it, or else those of its product. */
export function routingsOfOrder(routings: readonly Routing[], { rt, prod }: Made) {
  const chosen = routings.find(({ code }) => code === rt)
  return chosen ? [chosen] : routingsOf(routings, prod)
}

/**
 * The routing's step at which a work order's operation is done: the one for which it was set up, whatever that is called by
 * now, or else the one of its name where the order has a routing. A step that was removed since stands in where there is none.
 */
export function stepOfOperation(
  routings: readonly Routing[],
  order: Made,
  { name, step: own }: Pick<Operation, 'name' | 'step'>,
) {
  const routing = routings.find(({ code }) => code === own?.rt)
  const step = routing?.steps.find(({ id }) => id === own?.id)
  if (routing && step) return { routing, step }
  for (const routing of routingsOfOrder(routings, order)) {
    const step = routing.steps.find((each) => each.name === name)
    if (step) return { routing, step }
  }
  const removed = routing?.removed?.find(({ id }) => id === own?.id)
  return routing && removed && { routing, step: removed }
}

/** The operations of a work order that are done at this step: those set up for it, or else those of its name. */
export function operationsAt(
  ops: readonly Operation[],
  { code, steps }: Pick<Routing, 'code' | 'steps'>,
  step: RoutingStep,
) {
  const meant = (op: Operation) =>
    op.step?.rt === code ? steps.find(({ id }) => id === op.step!.id) : undefined
  const own = ops.filter((op) => meant(op)?.id === step.id)
  return own.length ? own : ops.filter((op) => !meant(op) && op.name === step.name)
}

/** Words end where a size begins: those of "钢化玻璃600×500", or 钢化玻璃（600mm×500mm）, begin with 钢化玻璃. */
const wordsOf = (text: string) =>
  text
    .replace(/[-(（]?(?<![\d.])(\d+(?:\.\d+)?\s?(?:[cm]?m)?\s?[×x*]\s?\d)/i, ' $1')
    .trim()
    .split(/\s+/)

/** How many first words of the name the product has too. A name that says no more fits better than one that does. */
function firstWordsShared(name: string, prod: string) {
  const [words, others] = [wordsOf(name), wordsOf(prod)]
  const end = words.findIndex((word, at) => word !== others[at])
  return end < 0 ? words.length + 0.5 : end
}

/** What a record says of the step that it is about. One from before steps had ids has only the number and the name. */
export interface StepMark {
  id?: number
  seq: number
  name: string
}

/** The step that a record means, as the routing has it now; nothing once it was removed. */
export function stepMeant<Step extends StepMark>(
  { steps }: { steps: readonly Step[] },
  { id, seq, name }: StepMark,
) {
  if (id) return steps.find((step) => step.id === id)
  // The name finds the step in a rearranged routing, the number after it was renamed.
  return [steps[seq - 1], ...steps].find((step) => step?.name === name) ?? steps[seq - 1]
}

/** Whether a piece is finished once it has passed this step. */
export const isLastStep = ({ steps }: Pick<Routing, 'steps'>, { id }: Pick<RoutingStep, 'id'>) =>
  steps.at(-1)?.id === id

export function stepUnit(routing: Pick<Routing, 'unit'>, step: Pick<RoutingStep, 'outUnit'>) {
  return step.outUnit || routing.unit || '件'
}

interface Place {
  routing: Pick<Routing, 'unit' | 'base'>
  step: Pick<RoutingStep, 'outUnit' | 'outQty'>
}

/**
 * How many of its own units a step makes for one of the product; nothing where the routing doesn't say. "160 张" for a
 * batch of "10 件" makes 16, though a sheet may be called 件 as well. A batch that is only a little smaller has lost some
 * pieces on the way, and is still the batch. So is "1 瓶" of "1 箱(24瓶)": the number was left as it stood. And "417 箱(24瓶)" of
 * "10000 瓶" was rounded.
 */
function madeForOne({ routing, step }: Place) {
  const [product, own] = [routing.unit || '件', stepUnit(routing, step)]
  // Not as rounded as a quantity: ten boxes would be 239.998 bottles.
  const alike = inUnit(1, product, own) && piecesIn(product) / piecesIn(own)
  const made = step.outQty / routing.base
  const isBatch = !made || (alike && (made === 1 || (made < alike * 1.01 && made > alike / 2)))
  return isBatch ? alike : made
}

/**
 * The routing's batch as the step counts it, for which its inputs are stated: 160 张 for "10 本". Where nobody has told how
 * many the step makes of it, it counts as it stands.
 */
export const batchAt = (at: Place) => round((madeForOne(at) ?? 1) * at.routing.base, 6)

/**
 * Whether a step seems to lose most of its batch, as "1 件" of "1000 件" does. Whoever plans it may have thought of a single
 * piece, and then each would earn a thousandth.
 */
export const makesFew = (at: Place) =>
  at.step.outQty > 0 &&
  (inUnit(at.step.outQty, stepUnit(at.routing, at.step), at.routing.unit) ?? Infinity) < at.routing.base / 2

/** Where one of these units is 箱(24瓶), a plain 箱 among them is the same box. */
function inFullWords({ routing, step }: Place, given: string, wanted = given) {
  const units = [routing.unit || '件', stepUnit(routing, step), given, wanted].map(narrow)
  const inFull = units.map((unit) => units.find((other) => other.startsWith(`${unit}(`)) ?? unit)
  const [unit, outUnit, from, to] = inFull as [string, string, string, string]
  return { at: { routing: { ...routing, unit }, step: { ...step, outUnit } }, from, to }
}

/** Whether that unit counts the product rather than a step's own pieces. Both may be called 件. */
const isOfProduct = ({ routing, step }: Place, unit: string) =>
  isSameUnit(unit, routing.unit || '件') || !isSameUnit(unit, stepUnit(routing, step))

/** A quantity of the product as a step counts it: 500 本 are 8,000 张 where the routing says that a batch of 10 takes 160. */
export function inStepUnit(place: Place, qty: number, given: string): Converted | undefined {
  const { at, from: unit } = inFullWords(place, given)
  const { routing, step } = at
  const own = stepUnit(routing, step)
  const product = isOfProduct(at, unit) ? inUnit(qty, unit, routing.unit || '件') : undefined
  const each = product !== undefined && madeForOne(at)
  return each ? asTyped(round(product * each, 6)) : inUnit(qty, unit, own)
}

/** What was done at a step, in the unit in which its product is ordered: the opposite of `inStepUnit`. */
export function inOrderUnit(place: Place, qty: number, given: string, ordered: string) {
  const { at, from: unit, to: wanted } = inFullWords(place, given, ordered)
  const { routing, step } = at
  const done = isOfProduct(at, wanted) ? inUnit(qty, unit, stepUnit(routing, step)) : undefined
  const each = done !== undefined && madeForOne(at)
  return each ? inUnit(done / each, routing.unit || '件', wanted) : inUnit(qty, unit, wanted)
}

export function stepOutKind({ outKind, outName }: { outKind?: OutKind; outName?: string }): OutKind {
  if (outKind) return outKind
  if (!outName) return 'none'
  return outName.includes('成品') && !outName.includes('半成品') ? 'finished' : 'semi'
}

/** A line's step produces what it says itself, or else what the first of the routings' steps does that it carries out. */
export function lineStepOutKind(step: Pick<LineStep, 'outKind'>, done?: Pick<RoutingStep, 'outKind'>) {
  return step.outKind ?? done?.outKind ?? 'none'
}

export function workModeTip(mode: string) {
  if (mode === '自动') return '全自动：只需设备，不占人工（定员可填 0）'
  if (mode === '人工') return '纯人工：不耗设备电，全靠人做（装机可填 0）'
  return '人机配合：设备 + 人同时投入，定员与装机都计成本'
}
