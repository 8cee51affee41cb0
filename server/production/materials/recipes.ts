/** The recipes, and the pick of all that a work order's recipe needs. */
import { matchBOM, pickNeeds, shortages } from '../../../api/production/materials/recipe-rules'
import type { RecipesApi } from '../../../api/production/materials/recipes'
import { ByNumber } from '../../../api/schemas'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { bookStock, stockAt, stockRows } from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { bookPick } from '../orders/progress'
import { workOrderOf, WORKORDERS } from '../orders/records'
import { BOMS, edit, read } from './records'

export const recipes: Endpoints<RecipesApi> = {
  'GET /bom/match': {
    right: read,
    async run(reading) {
      // A missing number is looked up as an empty one. If no work order is found the answer is
      // null, not an error.
      const workOrder = await WORKORDERS.get(reading, reading.query.no ?? '')
      if (!workOrder) return null
      const { no, prod, qty, unit, demo } = workOrder
      return {
        workOrder: { no, prod, qty, unit, demo: demo && ['prod'] },
        recipe: await recipeOf(reading, prod),
      }
    },
  },

  'POST /bom/pick': {
    right: edit,
    body: ByNumber,
    async run(change) {
      const { no, prod, qty } = await workOrderOf(change, change.body.no)
      // Reading a match may give no recipe, but a pick cannot go on without one.
      const recipe = (await recipeOf(change, prod)) ?? refuse('该产品未配置 BOM 配方')
      // The raw store's rows are read once and keyed by sku, for the check of stock as well as for
      // the names and units booked below.
      const rawRows = new Map((await stockRows(change, RAW_STORE)).map((row) => [row.sku, row]))
      const needs = pickNeeds(recipe, qty, (sku) => rawRows.get(sku)?.qty ?? 0)
      // All needs are checked before the first booking, so a shortage of one item stops the pick
      // before anything has moved.
      if (shortages(needs)) refuse(`部分物料库存不足，无法一键领料\n缺口：${shortages(needs)}`)

      const { name: from } = await warehouseOf(change, RAW_STORE)
      const items = []
      for (const { sku, need } of needs) {
        // Only an item of which nothing is needed can be without a row here.
        if (!rawRows.has(sku)) continue
        const { name, unit, cat, demo } = rawRows.get(sku)!
        // An item that already lies at the line keeps its place there; otherwise it gets the
        // placeholder for one not yet assigned.
        const loc = (await stockAt(change, sku, LINE_STORE))?.loc ?? 'L-待分配'
        // Both sides go into one call and cancel out: a need of 420 is −420 in the raw store and
        // +420 at the line. `fresh` carries the raw row's details over to the line's row.
        await bookStock(
          change,
          [
            { sku, wh: RAW_STORE, qty: -need, unit },
            {
              sku,
              wh: LINE_STORE,
              qty: need,
              unit,
              loc,
              fresh: { name, unit, cat: cat || '原料', min: 0, demo },
            },
          ],
          {
            kind: '出库',
            mat: name,
            sku,
            qty: need,
            unit,
            loc: `${from} → 线边仓`,
            rel: `${no} BOM领料（领至线边仓）`,
            st: '已出库',
          },
        )
        items.push({ sku, name, qty: need, unit, from })
      }
      const pick = await bookPick(change, no, items)
      await audit(change, 'BOM领料', `${no} ${items.length}项`)
      // The work order is read again because the copy from the start predates the booking of the
      // pick.
      return { pick, st: (await workOrderOf(change, no)).st }
    },
  },
}

const recipeOf = async (reading: InCompany, prod: string) => matchBOM(await BOMS.all(reading), prod)
