/** Asks for what runs short to be bought. */
import { awaited } from '../../api/approval/documents/record'
import { BUILT_IN } from '../../api/approval/templates'
import { round, sum } from '../../api/money'
import { isLow, needOf } from '../../api/warehouse/rules'
import type { ReplenishingApi } from '../../api/warehouse/stock'
import { piecesIn } from '../../api/warehouse/units'
import { fileDocument } from '../approval/documents/door'
import { audit, type Endpoints, refuse } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { firstOf, type Waiting } from '../base/subsystem'
import { notify } from '../messaging/notices'
import { addDocument, documentNumber } from '../warehouse/documents/document-log'
import { lowLevels } from '../warehouse/stock/levels'
import { KEEPING } from '../warehouse/masters/warehouses'
import { goodsToCome } from './goods-to-come'

/**
 * All that the caller learns or files here comes from `unasked`, worked out anew on every call:
 * the POST takes no goods or quantities from the browser, so a list that was opened long ago can't
 * order too much.
 */
export const replenishing: Endpoints<ReplenishingApi> = {
  'GET /wms/doc/replenish': {
    right: { module: 'wms' },
    run: async (reading) =>
      (await unasked(reading)).map(({ sku, name, unit, need }) => ({ sku, name, unit, need })),
  },

  'POST /wms/doc/replenish': {
    right: { module: 'wms', edit: true },
    async run(change) {
      const missing = await unasked(change)
      // The low levels are read once more only to word the refusal: either something is low but
      // covered by what is on its way, or nothing is low at all.
      if (!missing.length)
        refuse((await lowLevels(change)).length ? '缺的物料都已申请或订货，还没有到' : '无补货需求')
      const no = await documentNumber(change, 'PR', 1100)
      // Needs come in different units, so each is turned into pieces before adding: a need of 2 in
      // a unit of 500 pieces counts as 1,000.
      const qty = sum(missing, ({ need, unit }) => need * piecesIn(unit))
      // The '—' as `sku` is also a key: `replenishDocuments` finds this paper by it and by `no`
      // when it copies the approval's status.
      const summary = { mat: `${missing.length} 项物料`, sku: '—', qty, unit: '', loc: '—' }
      await addDocument(change, { no, kind: '采购申请', ...summary, rel: '安全库存补货', st: '待审批' })
      await audit(change, '生成采购申请', `${no} ${missing.length} 项`)
      // `goodsIn` splits this text at ' ; ' again and `quantityIn` reads the number right after
      // the name, so separator and word order have to stay as they are.
      const wanted = missing.map(({ name, need, unit }) => `${name} ${need} ${unit}`).join(' ; ')
      const doc = await fileDocument(change, {
        source: 'replenish',
        no,
        template: 'purchase',
        type: BUILT_IN.purchase,
        vals: { 采购明细: wanted, 采购事由: '安全库存补货' },
      })
      await notify(
        change,
        awaited(doc).map(({ id }) => id),
        '🛒 采购申请待审批',
        `${no} · ${missing.length} 项物料低于安全库存`,
        '审批',
        no,
      )
      return { no, items: missing.length }
    },
  },
}

/** Goods below their safety line wait for whoever keeps the warehouse, until enough of them is asked for or ordered. */
export const lowStock: Waiting<'stock'> = {
  type: 'stock',
  icon: '📦',
  name: '库存预警',
  title: '库存低于安全线，需要补货',
  sub: '有物料低于安全库存',
  right: KEEPING,
  async find(reading, most) {
    return firstOf(await unasked(reading), most, ({ sku, name, qty, unit, min, loc }) => {
      return { sku, name, qty, unit, safe: min, loc }
    })
  },
}

/** What is below its safety line and will stay there with all that was ordered or asked for already. */
async function unasked(reading: InCompany) {
  // With 20 in stock, 50 to come and a safety line of 100, the level is judged at 70: still low,
  // and `need` is reckoned from 70. The `qty` handed back stays 20, what lies there now.
  const low = await lowLevels(reading)
  if (!low.length) return []
  const coming = await goodsToCome(reading)
  return low.flatMap((level) => {
    const then = { ...level, qty: round(level.qty + (coming.get(level.sku)?.qty ?? 0), 6) }
    return isLow(then) ? [{ ...level, need: needOf(then) }] : []
  })
}
