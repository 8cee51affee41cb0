/** The demonstration plant's routings. They consume and produce what lies in its warehouses. */
import type { Equipment, Routing, RoutingStep, StepInput } from '../../../api/production/structure/routings'
import { stepOutKind } from '../../../api/production/structure/routing-rules'
import { matKind } from '../../../api/warehouse/material-kinds'
import { demoStock } from '../../warehouse/demo'

/**
 * The crew counts twice: as the equipment's labor, and as the `maxWorkers` of a routing step with
 * that name.
 */
const machine = (kw: number, n: number, flow: number, crew: number): Equipment => ({
  motor: { kw, n },
  fan: { flow },
  labor: { n: crew },
})

/** What a step of that name runs on. */
export const STEP_EQUIP: Record<string, Equipment> = {
  印刷: machine(22, 2, 2400, 2),
  印刷红: machine(22, 1, 1200, 1),
  印刷黄: machine(22, 1, 1200, 1),
  印刷黑: machine(22, 1, 1200, 1),
  烘干: machine(15, 1, 3600, 1),
  裁切: machine(7.5, 1, 800, 1),
  烫金: machine(18, 1, 1500, 2),
  模切: machine(11, 1, 900, 1),
  包装: machine(3, 1, 0, 3),
  质检: { labor: { n: 1 } },
}

/**
 * Lines and routings both take their energy from here, so drying at 45 has the same price in
 * either.
 */
export const electricity = (rate: number) => ({ type: '电', rate, unit: 'kWh/小时', price: 0.82 })

/** Goods that the routings name and the warehouses don't hold. */
const UNSTOCKED = [
  { sku: 'S-004', name: '半成品·春联坯（已裁）', unit: '副' },
  { sku: 'S-008', name: '半成品·福字坯（已印）', unit: '张' },
  { sku: 'F-005', name: '三色春联 28cm（成品）', unit: '副' },
  { sku: 'P-010', name: '金色油墨', unit: '桶' },
  { sku: 'P-011', name: '黑色油墨', unit: '桶' },
]

function goods(sku: string) {
  // Stock comes first, so a code that stands in both lists has the warehouse's name and unit. A
  // code in neither throws. Only three fields are passed on, which keeps the rest of a stock row
  // out of the routings.
  const { name, unit } = [...demoStock(), ...UNSTOCKED].find((row) => row.sku === sku)!
  return { sku, name, unit }
}

/** Packed goods that wait for their check come from the step before, like any semi-finished material. */
const kindOf = (sku: string) => (sku.startsWith('F-') ? '半成品' : matKind(goods(sku).name))

type Material = Record<string, number>

/** One step: its rate, what it takes and what it makes, each by the code of the goods, and what else it has. */
function step(
  name: string,
  rate: number,
  taken: Material,
  made?: [sku: string, qty: number, yieldRate: number],
  others: Partial<RoutingStep> = {},
): Omit<RoutingStep, 'id' | 'seq'> {
  // Quantities are for a whole batch, which demoRoutings sets at 10,000 pieces: `'P-003': 12`
  // means 12 for all of them, not for each.
  const ins = Object.entries(taken).map(([sku, qty]): StepInput => {
    return { ...goods(sku), kind: kindOf(sku), qty, basis: 'batch' }
  })
  // A step that names no product, such as 印刷红, makes 0 of nothing at a yield of 100. The empty
  // code must not reach `goods`, which would find no row and throw.
  const [outSku, outQty, yieldRate] = made ?? ['', 0, 100]
  const { name: outName, unit: outUnit } = outSku ? goods(outSku) : { name: '', unit: '' }
  // Later spreads win: 质检 starts as 计件 with 0 hours, and `others` turns that into 计时 with 2. 模切包装
  // has no equipment, so it allows one worker. The motor, fan and labor objects are shared with
  // STEP_EQUIP, so changing one in a routing changes it for every step of that name.
  return {
    name,
    outKind: stepOutKind({ outName }),
    outName,
    outSku,
    outQty,
    outUnit,
    yield: yieldRate,
    mode: '计件',
    rate,
    stdH: 0,
    speed: 0,
    speedUnit: '张/小时',
    workMode: '人工+自动',
    maxWorkers: STEP_EQUIP[name]?.labor?.n ?? 1,
    ins,
    ...STEP_EQUIP[name],
    ...others,
  }
}

/**
 * The demonstration's first reports are booked on the first three steps of the first routing, with
 * what each takes in: 10,000, 9800 and 9702. Keep them in step with the figures here.
 */
export function demoRoutings(): Routing[] {
  // Where a step takes what the one before made, the quantities follow from the yields, rounded to
  // whole pieces. For RT-CL28, 10,000 at 98% leave 9800, at 99% 9702, and at 97% 9411. A changed
  // yield therefore changes all the figures after it.
  const routings = [
    {
      code: 'RT-CL28',
      prod: '大红春联 28cm',
      unit: '副',
      lineId: 'L-01',
      steps: [
        step('印刷', 0.02, { 'P-003': 12, 'P-009': 2 }, ['S-001', 9800, 98]),
        step('裁切', 0.012, { 'S-001': 9800 }, ['S-004', 9702, 99]),
        step('烫金', 0.03, { 'S-004': 9702, 'P-012': 3 }, ['S-005', 9411, 97]),
        step('包装', 0.015, { 'S-005': 9411, 'P-020': 9411 }, ['F-001', 9364, 99.5]),
        step('质检', 30, { 'F-001': 9364 }, ['F-001', 9317, 99.5], { mode: '计时', stdH: 2 }),
      ],
    },
    {
      code: 'RT-FZ35',
      prod: '烫金福字 35cm',
      unit: '张',
      lineId: 'L-02',
      steps: [
        step('印刷', 0.018, { 'P-002': 8, 'P-009': 1.5 }, ['S-008', 9800, 98]),
        step('烫金', 0.035, { 'S-008': 9800, 'P-012': 4 }, ['S-002', 9506, 97]),
        step('模切包装', 0.02, { 'S-002': 9506, 'P-020': 950 }, ['F-002', 9411, 99]),
      ],
    },
    {
      code: 'RT-3C28',
      prod: '三色春联 28cm',
      unit: '副',
      lineId: 'L-01',
      steps: [
        step('印刷红', 0.008, { 'P-003': 12, 'P-009': 2 }),
        step('印刷黄', 0.008, { 'P-010': 1.2 }),
        step('印刷黑', 0.008, { 'P-011': 0.8 }),
        step('烘干', 32, {}, undefined, { mode: '计时', stdH: 1.5, energy: electricity(45) }),
        step('裁切', 0.012, { 'S-007': 10_000 }, ['S-006', 9900, 99]),
        step('包装', 0.015, { 'S-006': 9900, 'P-020': 990 }, ['F-005', 9850, 99.5]),
      ],
    },
  ]
  return routings.map(({ steps, ...routing }) => {
    // Ids count from 1 in each routing, so `lastStep` is both the number of steps and the highest
    // id. Inserting a step shifts the ids behind it, which the demonstration's dispatches refer
    // to.
    const numbered = steps.map((each, at) => ({ id: at + 1, seq: at + 1, ...each }))
    return { ...routing, base: 10_000, steps: numbered, lastStep: steps.length }
  })
}
