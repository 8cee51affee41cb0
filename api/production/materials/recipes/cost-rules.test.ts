/*
 * Pins the arithmetic of the cost and recipe rules with numbers small enough to redo by hand.
 * Small builders make inputs, steps and routings, which `rollUp` hands to `semiCostOf` with one
 * register and one flat price, so an expected unit cost follows from quantities and rates alone.
 * The later tests call the price, cost-card and recipe functions directly on literals of their
 * own. Fixtures such as `first` and `register` serve several cases and are spread into copies
 * where a case varies them, so changing one shifts several expected values at once.
 */
import { describe, expect, test } from 'vitest'
import type { Routing, RoutingStep, StepInput } from '../../structure/routings'
import type { AssemblyRouting, FinishedGood } from '../assembly/routings'
import { goodsCost, listedPrice, rawPrice, semiCostOf } from './cost-rules'
import { recipeCost, costAdvice, costStructure, recipeNamed, pickNeed } from './rules'
import type { Recipe } from './recipes'

/**
 * The first letter of the code decides the path through `semiCostOf`: S is rolled up, anything
 * else is bought at the flat price. `more` is spread last, so `{ sku: '' }` blanks the code but
 * keeps the kind and the name 料S9.
 */
const input = (sku: string, qty: number, more: Partial<StepInput> = {}): StepInput => {
  return {
    sku,
    name: `料${sku}`,
    qty,
    unit: '个',
    kind: sku[0] === 'S' ? '半成品' : '原料',
    basis: 'batch',
    ...more,
  }
}
const step = (outSku: string, outQty: number, more: Partial<RoutingStep> = {}) => {
  // A step costs nothing by default, so each case states just what it spends.
  const idle = { mode: '计件', rate: 0, stdH: 0, speed: 0, ins: [] }
  return { name: `制${outSku}`, outSku, outName: `料${outSku}`, outQty, ...idle, ...more } as RoutingStep
}
const routing = (...steps: RoutingStep[]): Routing => ({
  code: 'RT',
  prod: '',
  unit: '',
  base: 1000,
  steps,
  lastStep: steps.length,
})
const register = [{ sku: 'S9', name: '料S9', cost: 0.5 }]
/** Every bought material costs 10 yuan. */
const rollUp = (routings: Routing[], sku = 'S1') =>
  semiCostOf({ routings, register, price: () => 10 }, { sku, name: `料${sku}` })

describe('the unit cost of a semi-finished good', () => {
  // Worth 96 yuan: 8 × 10 for material and 0.02 × 800 for piece work. Over 800 pieces that is the
  // 0.12 that several cases expect.
  const first = step('S1', 800, { rate: 0.02, ins: [input('P', 8)] })
  // 20 yuan an hour; a step without `stdH` is charged for one hour.
  const power = { type: '电', rate: 40, price: 0.5 }
  // At an output of 500 and a speed of 250 the batch runs 2 hours and takes 12 P, so 120 yuan;
  // without a speed the 6 count once, so 60.
  const hourly = [input('P', 6, { basis: 'hour' })]

  // Time pay for a crew of three is 30 × 2 × 3 = 180, and its energy 20 × 2 = 40, so 220 / 100 =
  // 2.2. In the cycle S1 consumes itself: depths 0 to 5 add 1 yuan each and depth 6 returns
  // nothing, hence 6. S7 is neither made nor registered and adds 0.
  test.each<[string, Routing[], number]>([
    ['the first step alone', [routing(first, step('S2', 500, { rate: 9 }))], (80 + 16) / 800],
    [
      'earlier steps, over the later output',
      [routing({ ...first, outSku: 'S0' }, step('S1', 500, { rate: 0.1 }))],
      (96 + 50) / 500,
    ],
    [
      'a step without output works on the base',
      [routing(step('', 0, { rate: 0.1 }), step('S1', 500))],
      100 / 500,
    ],
    [
      'the earlier of two sources',
      [routing(first, step('S1', 400, { rate: 9 })), routing(step('S1', 1, { rate: 9 }))],
      0.12,
    ],
    [
      'an hourly input for the hours of the batch',
      [routing(step('S1', 500, { speed: 250, ins: hourly }))],
      120 / 500,
    ],
    ['an hourly input once, without a speed', [routing(step('S1', 500, { ins: hourly }))], 60 / 500],
    [
      'time pay for the crew',
      [routing(step('S1', 100, { mode: '计时', rate: 30, stdH: 2, labor: { n: 3 }, energy: power }))],
      2.2,
    ],
    [
      'time pay for one, without a crew',
      [routing(step('S1', 100, { mode: '计时', rate: 30, stdH: 2 }))],
      0.6,
    ],
    [
      'no labour but an hour of energy, without hours',
      [routing(step('S1', 100, { mode: '计时', rate: 30, energy: power }))],
      0.2,
    ],
    [
      'a good of another routing',
      [routing(step('S1', 100, { ins: [input('S2', 200)] })), routing({ ...first, outSku: 'S2' })],
      0.24,
    ],
    [
      'a good of an earlier step only once',
      [routing({ ...first, outSku: 'S2' }, step('S1', 800, { ins: [input('S2', 800)] }))],
      0.12,
    ],
    [
      'the register for a good that nothing makes',
      [routing(step('S1', 100, { ins: [input('S9', 100), input('S7', 100)] }))],
      0.5,
    ],
    ['a typed input by its name', [routing(step('S1', 100, { ins: [input('S9', 100, { sku: '' })] }))], 0.5],
    ['a typed output by its name', [routing({ ...first, outSku: '' })], 0.12],
    ['six levels of a cycle', [routing(step('S1', 1, { rate: 1, ins: [input('S1', 1)] }))], 6],
  ])('counts %s', (_, routings, unit) => expect(rollUp(routings).unit).toBeCloseTo(unit, 10))

  test('is told in its parts, or as the register has it', () => {
    const ins = [input('P', 8), input('S9', 400)]
    // Over 800 pieces: 80 for P, 16 for labour, 20 for one hour of energy and 400 × 0.5 = 200 for
    // S9, together 316.
    expect(rollUp([routing({ ...first, ins, energy: power })])).toEqual({
      unit: 0.395,
      raw: 0.1,
      labor: 0.02,
      energy: 0.025,
      subSemi: 0.25,
      source: { rt: 'RT', step: '制S1', out: 800 },
    })
    expect(rollUp([], 'S9')).toEqual({ unit: 0.5, raw: 0, labor: 0, energy: 0, subSemi: 0 })
  })

  test('ends soon on a wide cycle', () => {
    // Sixty inputs at each of six depths would multiply into billions of calls without the
    // `unitCosts` map, which works a good out once per depth. The result stays 6, because (60 + 60
    // × deeper) / 60 is 1 + deeper.
    const ins = Array.from({ length: 60 }, () => input('S1', 1))
    expect(rollUp([routing(step('S1', 60, { rate: 1, ins }))]).unit).toBe(6)
  })
})

// The rows follow the order of precedence: cost price, list by code, list by name, guess. 提袋 takes
// 0.3 from the list although 袋 would guess 0.08. Among the guesses 袋 and 油墨 are tried before 纸, so
// 纸袋 is 0.08 and 纸用油墨 is 80.
test.each([
  ['P-1', '油墨', 7],
  ['P-20', '', 0.3],
  ['', '提袋', 0.3],
  ['', '纸袋', 0.08],
  ['', '纸用油墨', 80],
  ['', '卡纸', 4],
  ['', '胶水', 0],
])('the demonstration prices %s %s at %d', (sku, name, price) => {
  expect(rawPrice(new Map([['P-1', 7]]), [{ sku: 'P-20', name: '提袋', price: 0.3 }], { sku, name })).toBe(
    price,
  )
})

test.each([
  ['kg', 20],
  ['g', 0.02],
  ['桶', 400],
  // Nobody knows how many of these a drum holds, so it is as if the list lacked it.
  ['瓶', 0],
])('a drum of 20 kg at 400 yuan by %s costs %d', (unit, price) => {
  const drum = { sku: 'G', name: '胶', price: 400, unit: '桶', kg: 20 }
  expect(listedPrice([drum], { sku: 'G', name: '', unit })).toBeCloseTo(price, 10)
})

test('a cost card adds parts, labour and energy; without a routing only the parts', () => {
  const [blank, bag] = [
    { sku: 'S9', name: '半成品·坯', per: 2, unit: '个' },
    { sku: '', name: '包装袋', per: 1, unit: '个' },
  ]
  // The item has code S7 but the routing's steps have S9, so a semi-finished cost of 2 × 0.5 = 1
  // shows that the parts came from the steps.
  const good: FinishedGood = { sku: 'F', name: '成品', unit: '件', items: [{ ...blank, sku: 'S7' }, bag] }
  const steps = [
    { mats: [blank, bag], labor: { n: 2 }, energy: { type: '电', rate: 10 } },
    { mats: [bag], labor: { n: 3 } },
  ]
  const card = (routing?: object) =>
    goodsCost(good, routing as AssemblyRouting, register, [{ sku: 'P', name: '包装袋', price: 0.08 }])
  const byRouting = card({ code: 'AR', speed: 200, steps })
  expect(byRouting).toMatchObject({ semiCost: 1, auxCost: 0.16, laborUnit: 0.8, labor: 5, costH: 8.2 })
  // 1 + 0.16 + 0.8 + 8.2 / 200. The bag occurs in both steps, so it counts twice at 0.08.
  expect(byRouting.total).toBeCloseTo(2.001, 10)
  expect(card()).toMatchObject({ art: '—', semi: [{ price: 0 }], total: 0.08, speed: 1 })
  // A speed of 0 must yield 0 for both shares, not a division by zero.
  expect(card({ speed: 0, steps })).toMatchObject({ laborUnit: 0, energyUnit: 0 })
})

test('recipes are matched by keyword, and need and cost their losses too', () => {
  const item = (sku: string, qty: number, loss: number) => ({ sku, name: sku, qty, loss, unit: '卷' })
  const recipes: Recipe[] = [
    { code: 'BOM-BZ03', prod: '', unit: '', base: 1000, items: [item('纸', 10, 0)] },
    { code: 'BOM-CL01', prod: '', unit: '', base: 10_000, items: [item('纸', 12, 3), item('无价', 2, 5)] },
  ]
  const price = (sku: string) => (sku === '纸' ? 100 : 0)
  // 包装春联 contains two keywords, and 春联 wins because it stands first in `KEYS`. 福字 has a keyword
  // but no recipe with FZ in its code; 窗花 has no keyword.
  expect(['包装春联', '包装箱', '福字', '窗花'].map((prod) => recipeNamed(recipes, prod)?.code)).toEqual([
    'BOM-CL01',
    'BOM-BZ03',
    undefined,
    undefined,
  ])
  const needsFor = (qty: number) =>
    recipes[1]!.items.map((item) => pickNeed(recipes[1]!, item, qty, { stock: 42, picked: 0 }))
  // 12 with 3 % loss is 12.36 per 10,000, times 20 is 247.2. The other item needs 2.1 × 20 = 42,
  // exactly the stock, so nothing is short.
  expect(needsFor(200_000)).toMatchObject([
    { need: 247.2, short: 205.2 },
    { need: 42, short: 0 },
  ])
  // A single piece takes its share too, however small.
  expect(needsFor(1)[0]!.need).toBe(0.001236)
  expect(recipeCost(recipes[1]!, price)).toBe(1236)
  // Paper is merged by name across both recipes, 1000 + 1236, each for its own base quantity,
  // though the bases differ.
  expect(costStructure(recipes, price)).toMatchObject({
    total: 2236,
    materials: [{ share: 100 }, { share: 0 }],
  })
  // The limits are exclusive: exactly 40, 25 or 10 falls into the lower band.
  expect([40.1, 40, 25, 10].map((share) => costAdvice(share).slice(0, 4))).toEqual([
    '用量最大',
    '占比偏高',
    '关注价格',
    '占比较小',
  ])
})
