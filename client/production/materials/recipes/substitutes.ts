/** Another material takes the place of one that a work order lacks, whoever makes that. */
import type { PickNeed } from '../../../../api/production/materials/recipes/recipes'
import { LINE_STORE } from '../../../../api/warehouse/rules'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { fmt } from '../../../kit/records'
import { loadLists, newestIn } from '../../../shell/requests/mirrors'
import { apiPost } from '../../../shell/requests/rest'
import { loaded, saved } from '../../../shell/requests/service'
import { here } from '../../../shell/routing/routing'
import { stockByKey, stockChoices, usableStock, WAREHOUSES, WSTOCK } from '../../../warehouse/stock/records'

/**
 * Just the fields that the form shows or sends, so a caller can pass a whole PickNeed or a smaller
 * object.
 */
type Short = Pick<PickNeed, 'sku' | 'name' | 'short' | 'unit'>

export async function pickInstead(no: string, { sku, name, short, unit }: Short, next: () => unknown) {
  // The stock has to be loaded before usableStock is read below, or the choices would come from an
  // old or empty list.
  await here(loadLists(WSTOCK, WAREHOUSES))
  // Taken before the form opens, so that the mark sent as seen tells what the picks looked like
  // when the user began, not when they confirmed.
  const newest = await loaded(newestIn('picks'))
  if (!newest) return
  // The lacking material can't replace itself, and stock that already lies in the line store is no
  // source for this pick.
  const others = usableStock().filter((row) => row.qty > 0 && row.sku !== sku && row.wh !== LINE_STORE)
  const entry = form({
    key: field.select('替代料', stockChoices(others), { none: '— 选择物料 —', required: '请选择物料' }),
    qty: field.number('领用数量', { value: short, required: '请输入领用数量', above: 0 }),
  })
  entry.sheet(`代替 ${name}，还缺 ${fmt(short)} ${unit}`, '确认领料 · 扣减库存', ({ key, qty }) => {
    // The key stands for one stock row, so it settles both the material and the store it is taken
    // from.
    const { sku: other, wh, name: what, unit: own } = stockByKey(key)!
    const pick = { no, sku: other, wh, qty, by: '', instead: sku }
    return saved(apiPost('/prod/wo/pick', { ...pick, seen: seenOf(newest, 'newest') }), {
      done: `已领 ${what} ${fmt(qty)} ${own}，代替 ${name}`,
      next,
    })
  })
}
