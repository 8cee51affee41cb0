/** What the demonstration plant assembles, of which parts, and what they cost. */
import type {
  AssemblyRouting,
  AssemblyStep,
  FinishedGood,
  Part,
} from '../../../../api/production/materials/assembly/routings'
import type { SemiGood } from '../../../../api/production/materials/recipes/costs'
import { demoStock } from '../../../warehouse/demo'
import { electricity } from '../../structure/demo-routings'

/**
 * Name and unit come from the demonstration stock, so a code used here must have a row there. An
 * unknown one throws at once.
 */
export function demoGoods(sku: string) {
  const { name, unit } = demoStock().find((row) => row.sku === sku)!
  return { sku, name, unit }
}

/**
 * The keys are codes of goods, so one list can't name a part twice. `per` is the quantity for one
 * finished piece.
 */
const parts = (quantities: Record<string, number>): Part[] =>
  Object.entries(quantities).map(([sku, per]) => ({ ...demoGoods(sku), per }))

/**
 * `S-004` brings its own name instead of going through `demoGoods`, so it needs no row in the
 * demonstration stock.
 */
export function demoSemiGoods(): SemiGood[] {
  const stocked = (sku: string, cost: number) => ({ sku, name: demoGoods(sku).name, cost })
  return [
    stocked('S-001', 0.55),
    stocked('S-002', 0.6),
    stocked('S-003', 1.2),
    { sku: 'S-004', name: '半成品·春联坯（已裁）', cost: 0.18 },
    stocked('S-005', 0.68),
    stocked('S-006', 0.72),
  ]
}

/**
 * F-001, F-002 and F-004 take the same parts in the same quantities here as over all steps of
 * their routings below, so a change belongs in both places. F-003 has no routing and is described
 * here alone.
 */
export function demoRegister(): FinishedGood[] {
  const good = (sku: string, quantities: Record<string, number>) => {
    return { ...demoGoods(sku), items: parts(quantities) }
  }
  return [
    good('F-001', { 'S-005': 1, 'P-020': 1 }),
    good('F-002', { 'S-002': 1, 'P-020': 1 }),
    good('F-003', { 'S-006': 1 }),
    good('F-004', { 'S-005': 2, 'S-003': 1, 'P-020': 1 }),
  ]
}

/**
 * `more` is spread last, so it can replace the usual work mode and the empty description as well
 * as add machines.
 */
function step(name: string, crew: number, quantities: Record<string, number>, more?: Partial<AssemblyStep>) {
  return {
    name,
    labor: { n: crew },
    mats: parts(quantities),
    workMode: '人工+自动' as const,
    desc: '',
    ...more,
  }
}

/**
 * The order of the arguments is the order of work, numbered from 1. The code is derived from the
 * product: "F-001" gives "AR-F001".
 */
function routing(prod: string, speed: number, ...steps: Omit<AssemblyStep, 'seq'>[]): AssemblyRouting {
  const numbered = steps.map((each, at) => ({ ...each, seq: at + 1 }))
  return { code: `AR-F${prod.slice(2)}`, prod, name: demoGoods(prod).name, base: 100, speed, steps: numbered }
}

export function demoAssemblyRoutings(): AssemblyRouting[] {
  // Two routings share these figures. F-002 spreads them first and sets its own work mode after
  // them.
  const sealer = { energy: electricity(3), motor: { kw: 1.5, n: 2 } }
  return [
    routing(
      'F-001',
      600,
      step('配对', 2, { 'S-005': 1 }, { desc: '上下联配成一副' }),
      step('装袋', 2, { 'P-020': 1 }),
      step('封口装箱', 1, {}, sealer),
    ),
    routing(
      'F-002',
      1200,
      step('清废', 1, { 'S-002': 1 }, { workMode: '人工' }),
      step('装袋', 2, { 'P-020': 1 }),
      step('封口', 1, {}, { ...sealer, workMode: '自动' }),
    ),
    routing(
      'F-004',
      200,
      step('放内衬', 1, { 'S-003': 1 }, { workMode: '人工' }),
      step('装盒', 2, { 'S-005': 2 }, { workMode: '人工' }),
      step(
        '套袋热缩',
        1,
        { 'P-020': 1 },
        { energy: electricity(8), motor: { kw: 4, n: 1 }, fan: { flow: 600 } },
      ),
      step('装箱', 1, {}),
    ),
  ]
}

/** Purchase prices of auxiliary materials. */
export const MAT_PRICE = [{ sku: 'P-020', name: 'OPP 包装袋', price: 0.08 }]

/** Cost prices of what the routings take in. */
export const RAW_PRICE = new Map([
  ['P-001', 680],
  ['P-002', 420],
  ['P-003', 360],
  ['P-009', 520],
  ['P-010', 560],
  ['P-011', 380],
  ['P-012', 260],
  ['P-020', 0.08],
])
