/** The stock ledger, which is the one stock with the master's prices. */
import { round, sum } from '../../../api/money'
import type { LedgerApi, LedgerLine } from '../../../api/warehouse/ledger'
import type { StockRow } from '../../../api/warehouse/stock'
import type { Endpoints } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { lowLevels, scarceLevels } from '../stock/levels'
import { materialsByCode } from '../masters/materials'
import { warehouseNames } from '../masters/warehouses'

export const ledger: Endpoints<LedgerApi> = {
  'GET /stock/summary': {
    right: 'member',
    async run(reading) {
      const { company, seesPrices } = reading.session
      const rows = await reading.sql<Pick<StockRow, 'sku' | 'qty'>>`
        select sku, qty from stock where company = ${company}`
      const low = await lowLevels(reading)
      return {
        cnt: new Set(rows.map(({ sku }) => sku)).size,
        seePrice: seesPrices,
        value: await stockValue(reading, rows),
        low: low.length,
        lowList: low.slice(0, 20).map(({ name, qty, unit }) => ({ name, qty, unit })),
      }
    },
  },

  'GET /stock/scarce': { right: 'member', run: scarceLevels },

  'GET /stock/list': {
    right: 'member',
    async run(reading, query) {
      const { sql, session } = reading
      const most = limitOf(query.limit, 200)
      const pattern = `%${(query.kw ?? '').trim().slice(0, 100).replace(/[!%_]/g, '!$&')}%`
      const from = Math.max(0, Math.trunc(Number(query.from)) || 0)
      const [all] = await sql<{ total: number }>`
        select count(*) as total from stock where company = ${session.company}
          and (lower(name) like lower(${pattern}) escape '!' or lower(sku) like lower(${pattern}) escape '!')`
      const rows = await sql<StockRow>`
        select * from stock where company = ${session.company}
          and (lower(name) like lower(${pattern}) escape '!' or lower(sku) like lower(${pattern}) escape '!')
        order by place limit ${most} offset ${from}`
      const nameOf = await warehouseNames(reading)
      const materials = session.seesPrices ? await materialsByCode(reading) : undefined
      const low = new Set((await lowLevels(reading)).map(({ sku }) => sku))
      const list = rows.map(({ name, sku, wh, loc, qty, unit, min }): LedgerLine => ({
        name,
        sku,
        wh: nameOf(wh),
        loc,
        qty,
        unit,
        min_qty: min,
        low: low.has(sku),
        price: materials && (materials.get(sku)?.price ?? 0),
      }))
      return { list, total: all!.total, seePrice: session.seesPrices }
    },
  },
}

type Quantities = readonly Pick<StockRow, 'sku' | 'qty'>[]

/** The rows' worth, or nothing for a caller who may not see prices. */
export const stockValue = (reading: Acting, rows: Quantities) =>
  reading.session.seesPrices ? worthOf(reading, rows) : undefined

/** What the rows are worth at the master's prices. */
async function worthOf(reading: InCompany, rows: Quantities) {
  const materials = await materialsByCode(reading)
  return round(sum(rows, ({ sku, qty }) => qty * (materials.get(sku)?.price ?? 0)))
}
