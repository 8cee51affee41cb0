/** Batches of raw material that near the end of their shelf life, and their disposal. */
import { Disposal, type LotsApi } from '../../../api/production/materials/lots'
import { LOT_STATES } from '../../../api/production/states'
import { RAW_STORE } from '../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../base/endpoints'
import { list } from '../../base/lists'
import { audit, notify } from '../../messaging/notices'
import { bookStock, documentNumber } from '../../warehouse/stock'
import { keeperOf, warehouseOf } from '../../warehouse/warehouses'
import { demoLots } from './demo-recipes'

/**
 * Disposes of lots whose state is marked as unusual. A return or a scrapping first books the goods
 * out of the warehouse where the lot lies, then sets the lot to zero; any other way leaves stock
 * and quantity alone. Either way the lot is marked, the action is audited and the keeper of the
 * raw store is told.
 */
const LOTS = list('lots', { key: 'no', read: { module: 'wms' }, demo: demoLots })

export const lots: Endpoints<LotsApi> = {
  'POST /lot/dispose': {
    right: { module: 'wms', edit: true },
    body: Disposal,
    async run(change) {
      const { no, way } = change.body
      const lot = (await LOTS.get(change, no)) ?? refuse('批次不存在')
      if (!LOT_STATES[lot.st].unusual) refuse('该批次状态正常，无需处置')
      const { sku, name, qty, unit, wh, loc } = lot
      const leaves = way === '退货' || way === '报废'
      let taken = 0
      if (leaves) {
        // A lot with nothing left books no row, so there may be no result to read and the amount
        // taken stays 0.
        const [booked] = await bookStock(
          change,
          qty ? [{ sku, wh, qty: -qty, unit, short: 'takeAll' }] : [],
          {
            no: await documentNumber(change, way === '退货' ? 'RT' : 'SC'),
            kind: way,
            mat: name,
            sku,
            qty,
            unit,
            loc,
            wh,
            rel: `${no} 保质期处置`,
            st: '已完成',
          },
        )
        // Stock going out is a negative movement, and the caller is told the amount without its
        // sign.
        taken = Math.abs(booked?.moved ?? 0)
      }
      await LOTS.put(change, { ...lot, qty: leaves ? 0 : qty, st: '已处置', way })
      await audit(change, '批次处置', `${no} ${way}`)
      const keeper = await keeperOf(change, await warehouseOf(change, RAW_STORE))
      await notify(change, keeper.id, '⏳ 批次已处置', `${no} ${name}：${way}`, '批次')
      return { taken }
    },
  },
}
