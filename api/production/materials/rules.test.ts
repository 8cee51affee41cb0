/*
 * Checks the calculations behind assembly, material demand and running lines on plain objects,
 * with expected figures that can be redone by hand. `fed` builds a line with one step and its
 * materials for the demand functions, and `routing` a bare assembly routing for the part, wage and
 * energy functions. Both cast partial objects to the full types, so a function that starts to read
 * another field gets undefined here without a type error. Where `toMatchObject` compares arrays,
 * their length has to match too, so an extra row fails the test although extra fields don't.
 */
import { expect, test } from 'vitest'
import type { StockRow } from '../../warehouse/stock'
import type { AssemblyRouting, Part } from './assembly/routings'
import { hourlyFigures, partsOfSteps, assemblyNeeds, assemblyWage, readParts } from './assembly/rules'
import { auditDifference, materialDemand, pickRows, shiftUsage } from './usage/demand'
import { downMinutes, inputRates, shiftTotals, simulatedSpeed } from './running/rules'
import type { FedLine, Use } from './running/lines'

// An end before the start lies past midnight, so 23:30 to 00:20 is 50 minutes, while equal times
// are 0 and not a whole day. A full-width colon, a one-digit hour and 24:00 are readable; a word
// or 25:00 gives 0.
test.each([
  ['08:20', '09:10', 50],
  ['23:30', '00:20', 50],
  ['8：20', '24:00', 940],
  ['09:10', '09:10', 0],
  ['早上', '09:10', 0],
  ['08:20', '25:00', 0],
])('downtime from %s to %s is %d minutes', (from, to, min) => expect(downMinutes(from, to)).toBe(min))

// A batch quantity is per 10,000 pieces here: 12 × 12,000 / 10,000 = 14.4 an hour. An hourly one
// goes the other way, 3 × 10,000 / 12,000 = 2.5. At speed 0 the rate that depends on speed is 0,
// and 0.0024 must not be rounded away.
test.each([
  [12, 'batch', 12_000, 14.4, 12],
  [1, 'batch', 0, 0, 1],
  [3, 'hour', 12_000, 3, 2.5],
  [3, 'hour', 0, 3, 0],
  [0.02, 'batch', 1200, 0.0024, 0.02],
] as const)('%d for each %s at a speed of %d', (qty, basis, speed, perH, per10k) => {
  expect(inputRates({ qty, basis }, 10_000, speed)).toEqual({ perH, per10k })
})

test('the simulated speed repeats every ten steps', () => {
  expect([0, 1, 2, 3, 10].map((at) => simulatedSpeed(1000, at))).toEqual([880, 950, 920, 890, 880])
})

/**
 * `left` is what the job still has to make: undefined means no job at all, 0 a finished one. Each
 * further argument adds one material to the single step, with the paper below as its default, so
 * `{}` is plain paper and no argument means no material.
 */
function fed(name: string, left: number | undefined, speed: number, ...uses: Partial<Use>[]) {
  const paper = {
    mat: '纸',
    name: '纸',
    unit: '卷',
    kind: '原料',
    perH: 14.4,
    stock: 300,
    elsewhere: 4,
    lineStock: 300,
    kg: 25,
  }
  const cur = left === undefined ? undefined : { qty: 50_000, done: 50_000 - left }
  const feeds = [{ uses: uses.map((use) => ({ ...paper, ...use })) }]
  return { line: { name, cur, steps: [{ name: '印', speed }] }, feeds } as FedLine
}

// The three idle lines have no job, a finished job and a speed of 0, and none may appear. 甲 needs
// 14.4 × 1.7 = 24.48, so the hours are rounded before they are multiplied. Both lines see the same
// stock, which counts once: 324.5 - 300 - 4 = 20.5.
test('demand comes from unfinished jobs with a speed, and is merged by material', () => {
  const idle = [fed('闲', undefined, 100, {}), fed('完', 0, 100, {}), fed('停', 100, 0, {})]
  const { detail, merged } = materialDemand([
    fed('甲', 20_000, 12_000, {}),
    ...idle,
    fed('乙', 10_000, 1000, { perH: 30 }),
  ])
  expect(detail).toMatchObject([
    { hoursLeft: 1.7, need: 24.5 },
    { hoursLeft: 10, need: 300 },
  ])
  expect(merged).toMatchObject([{ need: 324.5, gap: 20.5, runOut: 6.8, lines: ['甲', '乙'] }])
})

// Two hours at 0.02 need 0.04, less 0.01 and 0.006 leaves 0.024. The suggestions fit eight hours'
// use less what is at the line: 0.16 - 0.01 = 0.15 for tons, while 12.24 kg goes up to 13.
test('what is weighed in tons is needed and picked to the kilogram', () => {
  const tons = { unit: '吨', perH: 0.02, stock: 0.01, elsewhere: 0.006, lineStock: 0.01 }
  const lines = [fed('甲', 2, 1, tons)]
  expect(materialDemand(lines).merged).toMatchObject([{ need: 0.04, gap: 0.024 }])
  expect(pickRows(lines)).toMatchObject([{ suggest: 0.15 }])
  expect(pickRows([fed('甲', 2, 1, { unit: 'kg', perH: 1.53, lineStock: 0 })])).toMatchObject([
    { suggest: 13 },
  ])
})

// 1000 kg, 1 ton and 40 drums of 25 kg are one stock in three units. Four hours take 800 + 600 +
// 200 = 1600 kg, and 1000 kg last 2.5 hours at 400 an hour. The use in 米 has no weight to convert
// by, so it keeps a row of its own despite the same code.
test('lines that name one material in kilograms, tons and drums draw on one stock', () => {
  const lines = [
    fed('甲', 400, 100, { unit: 'kg', kg: 1, perH: 200, stock: 1000, elsewhere: 0, lineStock: 1000 }),
    fed('乙', 400, 100, { unit: '吨', kg: 1000, perH: 0.15, stock: 1, elsewhere: 0, lineStock: 1 }),
    fed('丙', 400, 100, { unit: '桶', kg: 25, perH: 2, stock: 40, elsewhere: 0, lineStock: 40 }),
    fed('丁', 400, 100, { unit: '米', kg: 0, perH: 1, stock: 0, elsewhere: 0, lineStock: 0 }),
  ]
  expect(materialDemand(lines).merged).toMatchObject([
    { unit: 'kg', need: 1600, gap: 600, runOut: 2.5, lines: ['甲', '乙', '丙'] },
    { unit: '米', lines: ['丁'] },
  ])
  expect(pickRows(lines)).toMatchObject([{ perH: 400, hours: 2.5, suggest: 2200 }, { unit: '米' }])
})

// 44.4 × 8 - 300 = 55.2 goes up to 56. In floating point 1.1 + 2.2 is slightly over 3.3, and
// rounding that tail up would suggest 1 where 0 is right. A rate of 0 gives 0 hours, not infinity.
test.each([
  [[14.4, 30], 300, 6.8, 56],
  [[1.1, 2.2], 26.4, 8, 0],
  [[0], 5, 0, 0],
  [[2.7], 0, 0, 22],
])('uses of %j an hour with %d at the line last %d hours and want %d', (rates, lineStock, hours, suggest) => {
  const lines = rates.map((perH) => fed('甲', 1, 1, { perH, lineStock }, { mat: '坯', kind: '半成品' }))
  // Every rate becomes a line named 甲, yet the name is listed once. The semi-finished 坯 and the
  // line without a job leave no trace.
  expect(pickRows([...lines, fed('闲', undefined, 1, {})])).toMatchObject([{ hours, suggest, lines: ['甲'] }])
})

test('a shift is weighed without semi-finished goods, and a day stays 16 hours', () => {
  const usage = shiftUsage(fed('甲', 1, 1, { lineStock: 100 }, { kind: '半成品' }), 10)
  // 14.4 × 25 = 360 kg an hour; the shift takes the 10 hours passed in, the day 360 × 16 whatever
  // the shift. Had the semi-finished use counted, the weights would double.
  expect(usage).toMatchObject({ rows: [{ useH: 144, left: -44 }], kgH: 360, kgShift: 3600, kgDay: 5760 })
})

// The rate is the difference as a percentage of the standard, 0.5 / 9.6 = 5.2, and 0 when the
// standard is 0. Small amounts keep their third decimal.
test.each([
  [9.6, 10.1, { diff: 0.5, rate: 5.2, kg: 10 }],
  [2.6, 2.5, { diff: -0.1, rate: -3.8, kg: -2 }],
  [0, 1, { diff: 1, rate: 0, kg: 20 }],
  [0.008, 0.01, { diff: 0.002, rate: 25, kg: 0.04 }],
])('a standard of %d weighed as %d', (stdQty, actQty, difference) => {
  expect(auditDifference({ stdQty, actQty }, 20)).toEqual(difference)
})

test('a shift costs its electricity and labour over the output of the slowest step', () => {
  const steps = [
    { id: 1, name: '', does: [], unit: '', speed: 12_000, motor: { kw: 22, n: 2 }, labor: { n: 2 } },
    { id: 1, name: '', does: [], unit: '', speed: 0, motor: { kw: 7.5, n: 0 }, labor: { n: 1 } },
  ]
  // The motor with `n` 0 counts as one: (44 + 7.5) × 8 = 412, of which 350.2 is 85 %. The step
  // without a speed doesn't pull the output down to 0, but its worker is still paid.
  const costs = {
    kwh: 350.2,
    powerCost: 287.16,
    laborCost: 768,
    output: 96_000,
    powerUnit: 0.003,
    laborUnit: 0.008,
  }
  expect(shiftTotals({ steps }, 8)).toMatchObject(costs)
  expect(shiftTotals({ steps: steps.slice(1) }, 8)).toMatchObject({ output: 0, powerUnit: 0, laborUnit: 0 })
})

const routing = (speed: number, ...steps: object[]) => ({ speed, steps }) as AssemblyRouting

test('typed parts are merged by material and unit', () => {
  // The first 袋 has no unit and merges with the one in 个, so 个 is the default. The sum has to
  // print as 0.3, without a floating-point tail. Blank lines and stray spaces are dropped.
  const steps = [{ mats: readParts('袋，0.1\n\n 盒,1,个 ') }, { mats: readParts('袋,0.2,个\n袋,1,包') }]
  expect(partsOfSteps(routing(1, ...steps)).map(({ name, per, unit }) => name + per + unit)).toEqual([
    '袋0.3个',
    '盒1个',
    '袋1包',
  ])
})

test('energy without a price costs what its kind does, and only electricity counts as kWh', () => {
  const steps = [
    { energy: { type: '电', rate: 10, price: 0 } },
    { energy: { type: '蒸汽', rate: 5, price: 1 } },
  ]
  // 10 × 0.82 + 5 × 1 = 13.2: a price of 0 counts as not stated.
  expect(hourlyFigures(routing(1, ...steps))).toMatchObject({ kwh: 10, costH: 13.2 })
})

// Piece work pays 1500 × 0.2, and 1500 against 600 × 2 is 125 %. Time pay is 0.2 × 2 hours × the
// crew, where a crew of 0 counts as one.
test.each([
  ['计件', 3, { wage: 300, quota: 192, efficiency: 125 }],
  ['计时', 3, { wage: 1.2, quota: 192 }],
  ['计时', 0, { wage: 0.4, crew: 1 }],
] as const)('the wage by %s of a crew of %d', (mode, n, wage) => {
  expect(
    assemblyWage(routing(600, { labor: { n } }), { qty: 1500, hours: 2, mode, rate: 0.2 }),
  ).toMatchObject(wage)
})

test('parts that draw on one row are short together, and a row in another warehouse does not count', () => {
  const stock = [
    { sku: 'P', name: '包装袋', wh: 'WH-01', qty: 150, unit: '个' },
    { sku: 'S', name: '半成品·坯', wh: 'WH-03', qty: 900, unit: '个' },
  ] as StockRow[]
  const parts: Part[] = readParts('包装袋,1,个\n包装袋,1,只\n半成品·坯,1,个')
  // 个 and 只 draw on the same 150: together they want 200, so each part reports the whole shortage
  // of 50. At 75 they want exactly 150, which is enough.
  expect(assemblyNeeds(parts, stock, [], 100)).toMatchObject([
    { ok: false, short: 50 },
    { ok: false, short: 50 },
    { ok: false, okWh: false, stock: 900 },
  ])
  expect(assemblyNeeds(parts, stock, [], 75).map(({ ok }) => ok)).toEqual([true, true, false])
})

test('a part is taken from the second works’ store where the raw store lacks it', () => {
  const stock = [
    { sku: 'P', name: '包装袋', wh: 'WH-01', qty: 10, unit: '个' },
    { sku: 'P', name: '包装袋', wh: 'WH-06', qty: 90, unit: '个' },
    { sku: 'B', name: '纸箱', wh: 'WH-06', qty: 90, unit: '个' },
  ] as StockRow[]
  // One store has to serve a part in full. At 80 the raw store's 10 bags are passed over for the
  // 90 in WH-06, and at 95 the two aren't added up to 100.
  const served = (qty: number) =>
    assemblyNeeds(readParts('包装袋,1,个\n纸箱,1,个'), stock, [], qty).map(({ ok, row }) => [ok, row?.wh])
  expect(served(10)).toEqual([
    [true, 'WH-01'],
    [true, 'WH-06'],
  ])
  expect(served(80)).toEqual([
    [true, 'WH-06'],
    [true, 'WH-06'],
  ])
  expect(served(95).map(([ok]) => ok)).toEqual([false, false])
})

// The category of the stock rows decides, not the name: a 半成品 row in WH-05 outweighs a bought one,
// and a bought row in WH-01 holds even for a part called 半成品. Rows in WH-03 carry no weight.
test.each([
  ['made at the line', [['WH-05', '半成品']], 'WH-05'],
  [
    'bought once and made since',
    [
      ['WH-01', '其他'],
      ['WH-05', '半成品'],
    ],
    'WH-05',
  ],
  [
    'only ever seen at the line',
    [
      ['WH-03', '—'],
      ['WH-05', '采购入库'],
    ],
    'WH-05',
  ],
  [
    'bought and picked for an order',
    [
      ['WH-01', '其他'],
      ['WH-05', '其他'],
    ],
    'WH-01',
  ],
  ['unknown', [], 'WH-01'],
  ['bought under such a name', [['WH-01', '其他']], 'WH-01', '半成品桌腿'],
] as const)(
  'table legs that are %s are taken where they are kept',
  (_, rows, wantWh, name: string = '桌腿') => {
    const stock = rows.map(([wh, cat]) => ({ sku: 'S', name, wh, cat, qty: 9, unit: '条' }) as StockRow)
    // Two pieces need 8 legs, and each row holds 9, so the part is served wherever the stock has a
    // row.
    expect(assemblyNeeds(readParts(`${name},4,条`), stock, [], 2)).toMatchObject([
      { wantWh, ok: Boolean(stock[0]) },
    ])
  },
)

test('an assembly takes kilograms from a stock in drums', () => {
  const stock = [{ sku: 'G', name: '胶', wh: 'WH-01', qty: 2, unit: '桶' }] as StockRow[]
  const weights = [{ sku: 'G', name: '胶', kg: 20, desc: '' }]
  const parts = readParts('胶,0.3,kg\n胶,0.01,桶')
  // At 80 pieces 24 kg and 0.8 of a drum use up the 40 kg exactly. At 100 the shortage of 10 kg is
  // told in each part's own unit, 10 kg and 0.5 of a drum.
  expect(assemblyNeeds(parts, stock, weights, 80)).toMatchObject([{ stock: 40, ok: true }, { ok: true }])
  expect(assemblyNeeds(parts, stock, weights, 100)).toMatchObject([{ short: 10 }, { short: 0.5 }])
})
