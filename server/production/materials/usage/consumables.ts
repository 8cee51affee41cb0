/** Keeps the line-side store stocked for a shift, and asks for what the running jobs lack. */
import {
  materialDemand,
  pickRows,
  type PickRow,
  runsShort,
} from '../../../../api/production/materials/usage/demand'
import { ByMaterial, type ConsumablesApi } from '../../../../api/production/materials/usage/consumables'
import { timeText } from '../../../../api/times'
import { LINE_STORE, RAW_STORE } from '../../../../api/warehouse/rules'
import type { StockRow } from '../../../../api/warehouse/stock'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { type Acting, list } from '../../../base/lists'
import { monthly } from '../../../base/numbers'
import { bookStock } from '../../../warehouse/stock/stock'
import { stockAt } from '../../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { rowServing } from '../../floor/picks'
import { fedLines } from '../running/feeds'
import { edit, read } from '../records'

/**
 * Keyed by the document number. A pick of one material and a pick of many both end up here,
 * written by logPick.
 */
const CONSUMABLE_PICKS = list('consumablePicks', { key: 'no', read, at: ({ at }) => at })

export const consumables: Endpoints<ConsumablesApi> = {
  'POST /mat/pick': {
    right: edit,
    body: ByMaterial,
    // The caller names only a material and a unit. The quantity is worked out here from what the
    // lines need now, so a figure that has gone stale on a screen can't be booked. Both fields
    // must match, as one material can have a row for each unit.
    async run(change, { mat, unit }) {
      const row = pickRows(await fedLines(change)).find((each) => each.mat === mat && each.unit === unit)
      if (!row?.suggest) return refuse('线边仓库存充足，无需领料')
      const source = (await sourceOf(change, row)) ?? refuse(`原料仓无此物料：${row.name}`)
      // The suggestion is in the unit of the demand, the stock in its own, so it is converted
      // before the two are compared. With 2 drums suggested and a source kept in kg at 20 kg a
      // drum, the source must hold 40.
      if (source.qty < (await inStockUnit(change, { qty: row.suggest, unit }, source)))
        refuse(`原料仓库存不足（现有 ${source.qty}${source.unit}）`)
      await moveToLine(change, row, source)
      await logPick(change, [{ row, source }])
      await audit(change, '耗材领用', `${row.name} ${row.suggest}${unit} 原料仓→线边仓`)
      return { qty: row.suggest }
    },
  },

  'POST /mat/pick-all': {
    right: edit,
    async run(change) {
      // Stricter than the single pick, which needs only a suggestion: here the row must run short
      // as well.
      const wanted = pickRows(await fedLines(change)).filter((row) => runsShort(row) && row.suggest)
      if (!wanted.length) refuse('无需补领')
      const moved = []
      for (const row of wanted) {
        // One material may be wanted in two units, so its row is read anew.
        const source = await sourceOf(change, row)
        // An unknown conversion yields undefined here, so that one odd unit skips its own row and
        // the other materials still move.
        const needed =
          source && (await inStockUnitIfKnown(change, { qty: row.suggest, unit: row.unit }, source))
        // A source that holds exactly what is needed passes and is emptied.
        if (!source || needed === undefined || source.qty < needed) continue
        await moveToLine(change, row, source)
        moved.push({ row, source })
      }
      // One document covers all that moved. If every row was skipped, nothing is logged, and the
      // answer is still a success: of 5 wanted with 3 moved it says 3 and 2, at worst 0 and 5.
      if (moved.length) {
        await logPick(change, moved)
        await audit(change, '耗材批量领用', `${moved.length} 种`)
      }
      return { moved: moved.length, skipped: wanted.length - moved.length }
    },
  },

  'POST /mat/shortage': {
    right: edit,
    async run(change) {
      // Books no stock. Only raw materials with a gap other than zero go into the audit entry and
      // the answer.
      const lacking = materialDemand(await fedLines(change)).merged.filter(
        ({ kind, gap }) => kind === '原料' && gap,
      )
      if (!lacking.length) refuse('无原料缺口')
      await audit(
        change,
        '缺料采购申请',
        lacking.map(({ name, gap, unit }) => `${name} ${gap} ${unit}`).join('、'),
      )
      return lacking.map(({ name, gap, unit }) => ({ name, qty: gap, unit }))
    },
  },
}

/** The raw store has it, or else another one that holds enough, as in a company with two works. */
async function sourceOf(change: Acting, { mat, name, suggest: qty, unit }: PickRow) {
  const source = await rowServing(change, { sku: mat, name }, RAW_STORE, { qty, unit })
  // Goods that lie in the line-side store already can't be fetched to it, so such a row counts as
  // no source.
  return source?.wh === LINE_STORE ? undefined : source
}

async function moveToLine(change: Acting, { suggest, unit }: PickRow, source: StockRow) {
  const { sku, name, cat } = source
  // Goods join the place that the material already has at the line, and 'L-05' is for a material
  // without one.
  const loc = (await stockAt(change, sku, LINE_STORE))?.loc ?? 'L-05'
  const fresh = { name, unit: source.unit, cat: cat || '耗材', min: 0 }
  const lines = [
    { sku, wh: source.wh, qty: -suggest, unit },
    { sku, wh: LINE_STORE, qty: suggest, unit, loc, fresh },
  ]
  // Both lines go into one booking with opposite quantities in the same unit, so the move changes
  // where the goods are and not how many there are.
  await bookStock(change, lines, {
    as: 'other',
    rel: '耗材领用（领至线边仓）',
    serves: { kind: 'supply', rest: true },
  })
}

async function logPick(change: Acting, moved: { row: PickRow; source: StockRow }[]) {
  await CONSUMABLE_PICKS.put(change, {
    no: await CONSUMABLE_PICKS.newKey(change, monthly('MP')),
    items: moved.map(({ row, source }) => ({
      sku: source.sku,
      name: source.name,
      qty: row.suggest,
      unit: row.unit,
    })),
    at: timeText(),
    by: change.session.name,
  })
}
