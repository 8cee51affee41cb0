/*
 * Checks how heldFor turns stock into the unit of a need, and what it returns when there is no
 * weight to convert by.
 */
import { expect, test } from 'vitest'
import { WSTOCK } from '../warehouse/stock/records'
import { heldFor, WEIGHTS } from './goods'

// The lists are filled directly, without loading. 3 桶 at 20 kg each make 60 kg, so a need of 60 is
// just covered and 61 is not. M-2 has no weight, so its 3 桶 come back as they are.
test('the stock shows what covers a need of another unit, and its own unit where nothing converts', () => {
  const row = { cat: '油墨', wh: 'WH-05', min: 0, loc: '', batch: '', qty: 3 }
  Object.assign(WSTOCK, [
    { ...row, sku: 'M-1', name: '黑墨', unit: '桶' },
    { ...row, sku: 'M-2', name: '上光油', unit: '桶' },
  ])
  Object.assign(WEIGHTS, [{ sku: 'M-1', name: '黑墨', kg: 20, desc: '' }])
  const held = (sku: string, qty: number) => heldFor({ sku, name: '', qty, unit: 'kg' }, 'WH-05')
  expect([held('M-1', 60), held('M-1', 61)]).toMatchObject([
    { qty: 60, unit: 'kg', covers: true },
    { qty: 60, unit: 'kg', covers: false },
  ])
  expect(held('M-2', 1)).toMatchObject({ qty: 3, unit: '桶' })
  expect(held('M-2', 1).covers).toBeUndefined()
})
