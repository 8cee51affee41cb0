/*
 * Pins the exact figures that the calculators show, with their formatting and rounding. `shownBy`
 * runs a calculator through `calculate` and flattens the answer into one text, which two tables
 * match in part: first with the presets alone, then with fields typed over them. The last two
 * tests call the paper functions and `gangUp` directly.
 */
import { expect, test } from 'vitest'
import { calculate, type Calculator } from './calculator'
import { gangUp } from './imposition'
import { calcImposition, orderFigures, paperOf, sheetFigures } from './paper-calculators'
import * as trades from './trade-calculators'

/**
 * Keyed by export name, so the first column of both tables must match an export exactly.
 */
const all: Record<string, Calculator<any>> = { calcImposition, ...trades }

/** The result as one text, from the calculator's presets and what was typed over them. */
function shownBy(name: string, typed: Record<string, number | undefined> = {}) {
  const presets = Object.entries(all[name]!.inputs).map(([key, [, preset]]) => [key, preset])
  // A typed `undefined` still overwrites the preset, and so stands for an emptied field:
  // `calculate` then takes the input's fallback, or 0.
  const result = calculate(all[name]!, { ...Object.fromEntries(presets), ...typed })
  if (typeof result === 'string') return result
  // A verdict reads as its text and colour, such as "正常 green"; a missing verdict or note leaves
  // no empty place between the bars.
  return [...result.rows.map(([, value]) => value), result.verdict?.join(' '), result.note]
    .filter(Boolean)
    .join('|')
}

test.each([
  [
    'calcImposition',
    '10 开（旋转拼）|1,000 张|1,030 张|885.19 m²|138.97 kg|¥806.05|¥0.0806|正向 9 开 · 旋转 10 开',
  ],
  [
    'calcScrap',
    '80.00 kg|20.00 kg|20.0%|6.00 kg|14.00 kg|¥893.00|31.25 g|¥0.2791|模穴 8 穴 · 每模产出 0.20 kg · 每模水口 0.050 kg',
  ],
  ['calcCutPlan', '3 片（横排）|400 层|8 床|240.0 m|384.00 m²|324.00 m²|84.4%|¥6720.00|¥5.600|损耗率 15.6%'],
  ['calcMoldLife', '180,000 次|36.0%|360,000 件|9.0 个月|¥0.0800|¥51200|寿命不足一半，建议安排备模 amber'],
  ['calcFirstPiece', '✅ 合格|24.950 ~ 25.050|25.020 ✓|24.980 ✓|25.030 ✓|25.010|+0.010'],
  ['calcShelfLife', '168 天|41.7 天|+126 天|正常|常规出库|可售完，无临期风险 green'],
  [
    'calcBoardOpt',
    '12 件|17 张|50.61 m²|48.00 m²|94.9%|¥3060.00|¥15.30|正向 12 件 · 旋转 12 件，取大值。损耗率 5.1%',
  ],
  ['calcLaborHours', '83.3%|150.0 h|180.0 h|+30.0 h|¥4500.00|¥750.00|明显超时，需排查原因 red'],
  ['calcFormula', '450.00 kg|300.00 kg|200.00 kg|50.00 kg|100.0% ✓|1000.00 kg|比例校验通过'],
  [
    'calcWireLen',
    '830 mm|330 mm|280 mm|1440 mm|720.0 m|¥864.00|¥1.728|每根线两端各加 5mm 剥皮 + 10mm 余量 = 30mm',
  ],
])('%s with its presets', (name, figures) => expect(shownBy(name)).toContain(figures))

// Spoilage is added to whole sheets: 10,001 copies at 10 up need 1,001, and 3% more is 1,031.03,
// hence 1,032. The 0.7 ± 0.1 case sits on the limit, where floating point makes 0.7 + 0.1 slightly
// less than 0.8.
test.each([
  ['calcImposition', { qty: 10_001 }, '1,001 张|1,032 张'],
  ['calcImposition', { fl: 2000 }, '大纸装不下成品'],
  ['calcImposition', { qty: undefined }, '请填完尺寸和份数'],
  ['calcScrap', { mold: undefined }, '模穴 1 穴'],
  ['calcCutPlan', { plen: 45, pwid: 60 }, '3 片（纵排）'],
  ['calcCutPlan', { layers: 0 }, '— 床'],
  ['calcCutPlan', { width: 40 }, '幅宽装不下裁片'],
  ['calcMoldLife', { used: 400_001 }, '即将到寿，请立即安排新模 red'],
  ['calcFirstPiece', { nom: 0.7, tol: 0.1, m1: 0.8, m2: 0.6, m3: 0.7 }, '✅ 合格'],
  ['calcFirstPiece', { m2: 25.051 }, '❌ 不合格（1 项超差）'],
  ['calcShelfLife', { stored: 180 }, '已过期，不得出售 red'],
  ['calcShelfLife', { daily: 10 }, '卖不完，预计剩 332 天库存会临期 green'],
  ['calcFormula', { d: 4 }, '比例合计 99.0%，不等于 100%，请核对配方。 red'],
])('%s with %o', (name, typed, figures) => expect(shownBy(name, typed)).toContain(figures))

test('the paper calculator', () => {
  const paper = { gsm: 157, price: 6800, sl: 1092, sw: 787 }
  const order = { fl: 285, fw: 210, qty: 10_000, add: 3 }
  const values = (rows: readonly (readonly unknown[])[]) => rows.map(([, value]) => value).join('|')
  expect(values(sheetFigures(paper))).toBe('0.8594 m²|134.93 g|7,411 张|67.46 kg|¥0.9175|¥458.75')
  expect(values(orderFigures(paper, order))).toBe(
    '10 开（旋转拼）|1,030 张|885.19 m²|138.97 kg|¥945.02|¥0.0945',
  )
  // `orderFigures` counts one copy a sheet for a size that doesn't fit, where `calcImposition`
  // refuses it.
  expect(values(orderFigures(paper, { ...order, fl: 2000 }))).toMatch(/^1 开\|/)
  const stocked = { name: '铜版纸 157g', spec: '787×1092', unit: '令', price: 580 }
  // A ream of 500 sheets weighs 67.46 kg, so ¥580 for it comes to ¥8,597 a tonne.
  expect(paperOf(stocked)).toEqual({ gsm: 157, sl: 787, sw: 1092, price: 8597 })
  expect(paperOf({ ...stocked, unit: '卷', spec: '' })).toEqual({ gsm: 157 })
  expect(paperOf({ ...stocked, name: '双胶纸', spec: '80g 889×1194' })).toMatchObject({ gsm: 80, sl: 889 })
})

test('ganging orders', () => {
  const sheet = { w: 787, h: 1092, add: 3 }
  const order = (qty: number, w = 210) => ({ name: '', w, h: 297, qty })
  // Turned, 2 × 5 pieces fit, against 3 × 3 straight. 800 / 10 × 1.03 is 82.4, hence 83 sheets;
  // 186 instead of 1,854 saves 90%.
  expect(gangUp(sheet, [order(1000), order(800)])).toMatchObject({
    items: [
      { nup: 10, sheets: 103 },
      { nup: 10, sheets: 83 },
    ],
    total: 186,
    single: 1854,
    save: 90,
  })
  // Too wide or without a size, each counts one copy a sheet, so nothing is saved.
  expect(gangUp(sheet, [order(100, 2000), order(100, 0)])).toMatchObject({ total: 206, save: 0 })
  expect(gangUp(sheet, [])).toMatchObject({ total: 0, save: 0 })
})
