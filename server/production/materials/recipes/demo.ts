/** The demonstration plant's recipes, and its batches of raw material. */
import type { Lot } from '../../../../api/production/materials/usage/lots'
import type { Recipe } from '../../../../api/production/materials/recipes/recipes'
import { dayText } from '../../../../api/times'
import { RAW_STORE } from '../../../../api/warehouse/rules'
import { demoMaterials } from '../../../warehouse/demo'

/**
 * Turns short hard-coded tables into sample recipes and lots, taking the name and unit of each
 * material from demoMaterials so that they aren't written twice. A code used in either table must
 * exist there: the lookup doesn't check, and destructuring a missing material throws.
 */
const material = (sku: string) => demoMaterials().find((each) => each.sku === sku)!

function items(quantities: Record<string, [qty: number, loss: number]>) {
  return Object.entries(quantities).map(([sku, [qty, loss]]) => {
    const { name, unit } = material(sku)
    return { sku, name, unit, qty, loss }
  })
}

export function demoRecipes(): Recipe[] {
  return [
    {
      code: 'BOM-CL01',
      prod: '大红春联 28cm',
      unit: '副',
      base: 10_000,
      items: items({ 'P-003': [12, 3], 'P-009': [2, 5], 'P-012': [3, 6], 'P-015': [4, 1] }),
    },
    {
      code: 'BOM-FZ02',
      prod: '烫金福字 35cm',
      unit: '张',
      base: 10_000,
      items: items({ 'P-002': [8, 4], 'P-009': [1.5, 5], 'P-012': [4, 6] }),
    },
    {
      code: 'BOM-BZ03',
      prod: '外包装箱',
      unit: '个',
      base: 1000,
      items: items({ 'P-015': [10, 2], 'P-018': [0.5, 1] }),
    },
  ]
}

export function demoLots(): Omit<Lot, 'id'>[] {
  const all = [
    ['P-001', 40, 420],
    ['P-003', 120, 760],
    ['P-009', 6, 18],
    ['P-018', 5, 9],
    ['P-021', 4, -6],
  ] as const
  return all.map(([sku, qty, left], at) => {
    const { name, unit, shelf, loc } = material(sku)
    // Zero days left still counts as 临期. Of the lots above, 18 and 9 fall here, 420 and 760 are
    // 正常, and -6 is 过期.
    const st = left < 0 ? '过期' : left <= 30 ? '临期' : '正常'
    // Shelf life is in months and dayText takes an offset in days from today, so 12 months with 18
    // days left gives 18 - 365, received 347 days ago.
    const received = dayText(left - Math.round((shelf * 365) / 12))
    return { no: `LT-${2401 + at}`, sku, name, qty, unit, in: received, shelf, wh: RAW_STORE, loc, left, st }
  })
}
