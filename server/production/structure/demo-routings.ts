/** The demonstration plant's routings. They consume and produce what lies in its warehouses. */
import type { Equipment, Routing, RoutingStep, StepInput } from '../../../api/production/structure/routings'
import { stepOutKind } from '../../../api/production/structure/routing-rules'
import { matKind } from '../../../api/warehouse/material-kinds'
import { demoStock } from '../../warehouse/demo'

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
  const { name, unit } = [...demoStock(), ...UNSTOCKED].find((row) => row.sku === sku)!
  return { sku, name, unit }
}

/** Packed goods that wait for their check come from the step before, like any semi-finished material. */
const kindOf = (sku: string) => (sku.startsWith('F-') ? '半成品' : matKind(goods(sku).name))

function takes(quantities: Record<string, number>) {
  const ins = Object.entries(quantities).map(([sku, qty]): StepInput => {
    return { ...goods(sku), kind: kindOf(sku), qty, basis: 'batch' }
  })
  return { ins }
}

function makes(outSku: string, outQty: number, yieldRate: number) {
  const { name: outName, unit: outUnit } = goods(outSku)
  return { outKind: stepOutKind({ outName }), outSku, outName, outQty, outUnit, yield: yieldRate }
}

function steps(...drafts: (Partial<RoutingStep> & Pick<RoutingStep, 'name' | 'rate'>)[]): RoutingStep[] {
  return drafts.map((draft, at) => ({
    id: at + 1,
    seq: at + 1,
    outKind: 'none',
    outName: '',
    outSku: '',
    outQty: 0,
    outUnit: '',
    yield: 100,
    mode: '计件',
    stdH: 0,
    speed: 0,
    speedUnit: '张/小时',
    workMode: '人工+自动',
    maxWorkers: STEP_EQUIP[draft.name]?.labor?.n ?? 1,
    ins: [],
    ...STEP_EQUIP[draft.name],
    ...draft,
  }))
}

export function demoRoutings(): Routing[] {
  const routings: Omit<Routing, 'lastStep'>[] = [
    {
      code: 'RT-CL28',
      prod: '大红春联 28cm',
      unit: '副',
      base: 10_000,
      lineId: 'L-01',
      steps: steps(
        { name: '印刷', rate: 0.02, ...takes({ 'P-003': 12, 'P-009': 2 }), ...makes('S-001', 9800, 98) },
        { name: '裁切', rate: 0.012, ...takes({ 'S-001': 9800 }), ...makes('S-004', 9702, 99) },
        { name: '烫金', rate: 0.03, ...takes({ 'S-004': 9702, 'P-012': 3 }), ...makes('S-005', 9411, 97) },
        {
          name: '包装',
          rate: 0.015,
          ...takes({ 'S-005': 9411, 'P-020': 9411 }),
          ...makes('F-001', 9364, 99.5),
        },
        {
          name: '质检',
          mode: '计时',
          rate: 30,
          stdH: 2,
          ...takes({ 'F-001': 9364 }),
          ...makes('F-001', 9317, 99.5),
        },
      ),
    },
    {
      code: 'RT-FZ35',
      prod: '烫金福字 35cm',
      unit: '张',
      base: 10_000,
      lineId: 'L-02',
      steps: steps(
        { name: '印刷', rate: 0.018, ...takes({ 'P-002': 8, 'P-009': 1.5 }), ...makes('S-008', 9800, 98) },
        { name: '烫金', rate: 0.035, ...takes({ 'S-008': 9800, 'P-012': 4 }), ...makes('S-002', 9506, 97) },
        {
          name: '模切包装',
          rate: 0.02,
          ...takes({ 'S-002': 9506, 'P-020': 950 }),
          ...makes('F-002', 9411, 99),
        },
      ),
    },
    {
      code: 'RT-3C28',
      prod: '三色春联 28cm',
      unit: '副',
      base: 10_000,
      lineId: 'L-01',
      steps: steps(
        { name: '印刷红', rate: 0.008, ...takes({ 'P-003': 12, 'P-009': 2 }) },
        { name: '印刷黄', rate: 0.008, ...takes({ 'P-010': 1.2 }) },
        { name: '印刷黑', rate: 0.008, ...takes({ 'P-011': 0.8 }) },
        { name: '烘干', mode: '计时', rate: 32, stdH: 1.5, energy: electricity(45) },
        { name: '裁切', rate: 0.012, ...takes({ 'S-007': 10_000 }), ...makes('S-006', 9900, 99) },
        {
          name: '包装',
          rate: 0.015,
          ...takes({ 'S-006': 9900, 'P-020': 990 }),
          ...makes('F-005', 9850, 99.5),
        },
      ),
    },
  ]
  return routings.map((routing) => ({ ...routing, lastStep: routing.steps.length }))
}
