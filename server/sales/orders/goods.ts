/** How the chain counts and takes goods. The one stock decides what is there; batches follow it. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { batchTotals, issueBatches } from '../../warehouse/batches'
import { bookStock, stockRows } from '../../warehouse/stock'

/** The rows of each code, in all warehouses. */
export const stockByCode = async (at: InCompany) => groupBy(await stockRows(at), ({ sku }) => sku)

export const heldIn = (rows: readonly { qty: number }[] = []) => sum(rows, ({ qty }) => qty)

interface Wanted {
  sku: string
  name: string
  qty: number
}

/** Takes the goods from the warehouse `first`, then from the others, or refuses the whole action with all that is short. */
export async function takeGoods(change: Acting, wanted: readonly Wanted[], first: string, rel: string) {
  const stock = await stockByCode(change)
  const totals = [...groupBy(wanted, ({ sku }) => sku).values()].map((lines) => ({
    ...lines[0]!,
    qty: heldIn(lines),
  }))
  const short = totals.flatMap(({ sku, name, qty }) => {
    const held = heldIn(stock.get(sku))
    return held < qty ? `${name} 需 ${qty}，现有 ${held}` : []
  })
  if (short.length) refuse(`库存不足：${short.join('；')}`)

  for (const { sku, qty: whole } of totals) {
    let missing = whole
    const rows = (stock.get(sku) ?? []).toSorted((a, b) => Number(b.wh === first) - Number(a.wh === first))
    for (const { wh, name, unit, loc, qty: held } of rows) {
      const qty = Math.min(held, missing)
      if (!qty) continue
      missing = round(missing - qty, 6)
      await bookStock(change, [{ sku, wh, qty: -qty }], {
        kind: '出库',
        mat: name,
        sku,
        qty,
        unit,
        loc,
        wh,
        rel,
        st: '已出库',
      })
    }
  }
  await drawBatches(change, totals, rel)
}

/** Not all goods came in with a batch, so the batches give only as much as they hold. */
export async function drawBatches(change: Acting, taken: readonly Omit<Wanted, 'name'>[], rel: string) {
  const held = await batchTotals(change)
  for (const { sku, qty: whole } of taken) {
    const qty = Math.min(whole, held.get(sku) ?? 0)
    if (qty > 0) await issueBatches(change, { sku, qty, rel })
  }
}
