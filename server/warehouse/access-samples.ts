/*
 * Prepares request bodies for warehouse endpoints, keyed by method and path. An entry first
 * creates the records that its body refers to, through `call` or straight in the database, then
 * returns the body without sending it to the endpoint it is keyed by.
 */
import type { Database } from '../base/database'
import type { AccessSamples } from '../testing/access'
import { OTHER_COMPANY } from '../testing/app'
import { material, newStore } from '../testing/materials'
import { stockShelf } from '../testing/shelf'

/**
 * The quantity of 1 stays far below the 99 put on the shelf; callers spread the result and may
 * override it.
 */
async function stocked(wh: string, database: Database) {
  const fresh = { name: '牛皮纸箱', unit: '个', cat: '成品' }
  const session = { company: OTHER_COMPANY, user: 1, name: '仓管' }
  await database.change(({ sql }) => stockShelf({ sql, session }, [{ sku: 'SEEN', wh, qty: 99, fresh }]))
  return { sku: 'SEEN', qty: 1 }
}

export const samples: AccessSamples = {
  edits: {
    async 'POST /mat/edit'(call) {
      return { sku: (await call('POST /mat/save', material({ name: '牛皮纸', min: 1, shelf: 1 }))).data.sku }
    },
  },
  adding: {
    'POST /wms/doc/book': async (_, database) => ({
      ...(await stocked('WH-01', database)),
      kind: '出库',
      wh: 'WH-01',
      loc: '',
      rel: '',
      by: '',
    }),
    async 'POST /wms/move/send'(call, database) {
      const { id: toWh } = (await call('POST /wms/warehouse/save', newStore('成品二仓', '成品'))).data
      return { ...(await stocked('WH-02', database)), fromWh: 'WH-02', toWh, toLoc: '', note: '' }
    },
    // `qty: 9` must follow the spread, which brings 1. Receiving 1 of the 9 sent makes a partial
    // receipt.
    async 'POST /wms/move/receive'(call, database) {
      const { id: toWh } = (await call('POST /wms/warehouse/save', newStore('成品三仓', '成品'))).data
      const sent = {
        ...(await stocked('WH-02', database)),
        qty: 9,
        fromWh: 'WH-02',
        toWh,
        toLoc: '',
        note: '',
      }
      return { no: (await call('POST /wms/move/send', sent)).data.no, qty: 1 }
    },
    'POST /inv/batch/in': (_, database) => stocked('WH-01', database),
    // Shelf stock doesn't count here: `issueBatches` reads only batches and refuses when they fall
    // short. So 9 are received first, and issuing 1 would leave 8.
    async 'POST /inv/batch/out'(call, database) {
      const { sku } = await stocked('WH-01', database)
      await call('POST /inv/batch/in', { sku, qty: 9 })
      return { sku, qty: 1 }
    },
  },
}
