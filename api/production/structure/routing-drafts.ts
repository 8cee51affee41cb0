/** From what a planner enters to a routing's steps, and what is wrong with them. */
import { cellsOf, linesOf } from '../../csv'
import { round, typedNumber } from '../../money'
import { type MaterialKind, matKind } from '../../warehouse/material-kinds'
import { ENERGY_PRICE } from '../energy'
import type { OutKind, PayMode, RoutingForm, RoutingStep, StepInput, WorkMode } from './routings'

type Entered =
  | 'yield'
  | 'outQty'
  | 'energyRate'
  | 'energyPrice'
  | 'speed'
  | 'kw'
  | 'motors'
  | 'flow'
  | 'crew'
  | 'maxWorkers'
  | 'rate'
  | 'stdH'

/** One card of the editor. A number that was left empty is missing. */
export interface StepDraft extends Partial<Record<Entered, number>> {
  name: string
  outKind: OutKind
  outName: string
  outUnit: string
  /** One input on each line. */
  ins: string
  energyType: string
  workMode: WorkMode
  speedUnit: string
  mode: PayMode
}

const KINDS: string[] = ['原料', '半成品', '辅料'] satisfies MaterialKind[]
const ENERGY_UNITS: Record<string, string> = { 电: 'kWh/小时', 天然气: 'm³/小时', 蒸汽: 'kg/小时' }

/** The step of a card. What keeps its name from the step that the card was opened with keeps its code too. */
export function stepOfDraft(
  draft: StepDraft,
  unit: string,
  before?: RoutingStep,
  kindOf: (name: string) => MaterialKind = matKind,
): RoutingForm['steps'][number] {
  const { name, outKind, outName, mode, speedUnit, workMode, energyType: type } = draft
  const { energyRate = 0, kw = 0, flow = 0, crew = 0 } = draft
  const price = draft.energyPrice || ENERGY_PRICE[type] || 0
  const output =
    outKind === 'none'
      ? { outName: '', outSku: '', outQty: 0, outUnit: '' }
      : {
          outName,
          outSku: before?.outName === outName ? before.outSku : '',
          outQty: draft.outQty ?? 0,
          outUnit: draft.outUnit || unit,
        }
  const inputs = [...(before?.ins ?? [])]
  /** Two inputs may share a name, so each code is given once. */
  function codeOf(name: string) {
    const at = inputs.findIndex((input) => input.name === name)
    return at < 0 ? '' : inputs.splice(at, 1)[0]!.sku
  }
  return {
    id: before?.id,
    name,
    outKind,
    ...output,
    yield: draft.yield ?? 100,
    mode,
    rate: draft.rate ?? 0,
    unpaid: draft.rate === 0 || undefined,
    stdH: draft.stdH ?? 0,
    speed: draft.speed ?? 0,
    speedUnit,
    workMode,
    energy:
      type && energyRate > 0
        ? { type, rate: energyRate, price, unit: ENERGY_UNITS[type] ?? '单位/小时' }
        : undefined,
    motor: kw > 0 ? { kw, n: draft.motors || 1 } : undefined,
    fan: flow > 0 ? { flow } : undefined,
    labor: crew > 0 ? { n: crew } : undefined,
    maxWorkers: draft.maxWorkers || Math.ceil(crew) || 1,
    ins: inputsOf(draft.ins, kindOf).map((input) => ({ ...input, sku: codeOf(input.name) })),
  }
}

/** Reads lines of "kind, name, quantity, unit, basis", or of "name, quantity, unit", whose kind `kindOf` tells. */
export function inputsOf(text: string, kindOf: (name: string) => MaterialKind = matKind): StepInput[] {
  return linesOf(text).map((line) => {
    const fields = cellsOf(line)
    const [kind = '', name = '', qty = '', unit, basis = ''] = fields.length < 4 ? ['', ...fields] : fields
    // A quantity such as 0,5 has been cut to pieces, and its first one stands for the name. In "钢板 2 张" nothing is cut.
    const isUnread = fields.length < 2 || /^\d+$/.test(name)
    return {
      sku: '',
      kind: KINDS.includes(kind) ? (kind as MaterialKind) : kindOf(name),
      name,
      qty: isUnread ? NaN : typedNumber(qty),
      unit: unit || '件',
      basis: /小时|h/i.test(basis) ? 'hour' : 'batch',
    }
  })
}

export function inputLines(ins: readonly StepInput[]) {
  return ins
    .map(
      ({ kind, name, qty, unit, basis }) =>
        `${kind},${name},${qty},${unit}${basis === 'hour' ? ',每小时' : ''}`,
    )
    .join('\n')
}

/** The first thing that keeps a routing from being saved, as a text for the user. */
export function routingFault({ prod, steps }: Pick<RoutingForm, 'prod' | 'steps'>) {
  if (!prod.trim()) return '请填写产品名称'
  if (!steps.length) return '请至少添加一道工序'
  for (const [at, step] of steps.entries()) {
    const fault = stepFault(step)
    if (fault) return `第 ${at + 1} 道工序${fault}`
  }
  return undefined
}

function stepFault({ name, outKind, outName, outQty, ins, energy }: RoutingForm['steps'][number]) {
  if (!name.trim()) return '缺名称'
  if (outKind !== 'none' && !outName.trim()) return '产出半成品/成品，请填写产出名称'
  if (outKind !== 'none' && outQty <= 0) return '请填写产出数量'
  if (ins.some((input) => !input.name)) return '的耗材缺物料名'
  const unreadable = ins.find(({ qty }) => !(Number.isFinite(qty) && qty >= 0))
  if (unreadable) return `的耗材「${unreadable.name}」数量请填不小于 0 的数字`
  return ins.length || energy ? undefined : '请填写耗材清单或能耗（至少一项）'
}

/** The kWh that motors draw in an hour at their usual load of 85 %. */
export function estimatedKwh(kw: number, motors: number) {
  return round(kw * motors * 0.85)
}
