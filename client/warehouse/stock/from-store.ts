/** From which store the material for a work order is taken. */
import { LINE_STORE } from '../../../api/warehouse/rules'
import { askWhich } from '../../kit/dialogs'
import { loadLists } from '../../shell/requests/mirrors'
import { here } from '../../shell/routing/routing'
import { usableStock, WAREHOUSES, whOf, WSTOCK } from './records'

const ANY = ''

/** The stores that hold some of these materials, as far as the stock has been loaded. */
export function storesOf(skus: readonly string[]) {
  const held = usableStock().filter(({ sku, wh, qty }) => qty > 0 && wh !== LINE_STORE && skus.includes(sku))
  return [...new Set(held.map(({ wh }) => wh))]
}

/** Asks where several stores hold one of them. Answers '' for any store, and nothing when the user gives up. */
export async function askStoreOf(skus: readonly string[]): Promise<string | undefined> {
  await here(loadLists(WAREHOUSES, WSTOCK))
  // Boards that were made lie in another store than bought parts, and nobody has to choose between these two.
  if (!skus.some((sku) => storesOf([sku]).length > 1)) return ANY
  const stores = storesOf(skus)
  return askWhich('从哪个仓库领料？', [
    ...stores.map((id) => [id, whOf(id).name] as const),
    [ANY, '不限仓库，先到期的先用'],
  ])
}
