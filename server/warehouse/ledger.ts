/** The stock ledger, which is the one stock with the master's prices, and the right to see prices. */
import { round, sum } from '../../api/money'
import { type LedgerApi, type LedgerLine, type PriceRight, PriceRightEdit } from '../../api/warehouse/ledger'
import { isLow } from '../../api/warehouse/rules'
import type { StockRow } from '../../api/warehouse/stock'
import type { Figure } from '../../api/workbench/workbench'
import { type Endpoints, refuse } from '../base/endpoints'
import { limitOf } from '../base/input'
import type { Acting, InCompany } from '../base/lists'
import type { Teller, Waiting } from '../base/subsystem'
import { audit } from '../base/audit'
import { materialsByCode } from './materials'
import { WAREHOUSES } from './warehouses'

export const ledger: Endpoints<LedgerApi> = {
  'GET /stock/summary': {
    right: 'member',
    async run(reading) {
      const { company, seesPrices } = reading.session
      // Goods may have several rows, so `cnt` counts distinct codes while `low` counts rows: a
      // code that is short in two rows adds 1 to the first and 2 to the second.
      const rows = await reading.sql<StockRow>`
        select sku, name, qty, unit, min from stock where company = ${company} order by place`
      const low = rows.filter(isLow)
      return {
        cnt: new Set(rows.map(({ sku }) => sku)).size,
        seePrice: seesPrices,
        value: await stockValue(reading, rows),
        low: low.length,
        lowList: low.slice(0, 20).map(({ name, qty, unit }) => ({ name, qty, unit })),
      }
    },
  },

  'GET /stock/list': {
    right: 'member',
    async run(reading) {
      const { sql, session, query } = reading
      const most = limitOf(query.limit, 200)
      // The wildcards and the escape sign itself get a `!` in front, so that a search for 5%
      // becomes %5!%% and finds a literal percent sign. Without a keyword the pattern is %%, which
      // fits any text.
      const pattern = `%${(query.kw ?? '').trim().slice(0, 100).replace(/[!%_]/g, '!$&')}%`
      const rows = await sql<Omit<StockRow, 'demo'> & { demo: number }>`
        select * from stock where company = ${session.company}
          and (lower(name) like lower(${pattern}) escape '!' or lower(sku) like lower(${pattern}) escape '!')
        order by place limit ${most}`
      // A row whose warehouse isn't on the list shows the bare id in place of a name.
      const places = new Map((await WAREHOUSES.all(reading)).map(({ id, name }) => [id, name]))
      // Without the right to see prices the master isn't even read, and the lines carry no price.
      // With it, goods that the master doesn't know show 0.
      const materials = session.seesPrices ? await materialsByCode(reading) : undefined
      const list = rows.map(({ name, sku, wh, loc, qty, unit, min, demo }): LedgerLine => ({
        name,
        sku,
        wh: places.get(wh) ?? wh,
        loc,
        qty,
        unit,
        min_qty: min,
        price: materials && (materials.get(sku)?.price ?? 0),
        demo: demo ? ['name'] : undefined,
      }))
      return { list, seePrice: session.seesPrices }
    },
  },

  'GET /stock/perm': {
    right: 'member',
    async run({ sql, session }) {
      // The role is tested within the query: anybody but an admin gets an empty list, yet still
      // learns from `meCanSee` what holds for the caller.
      const list = await sql<PriceRight>`
        select user_id, name, dept, role, see_price from members
        where company = ${session.company} and status = 1 and ${session.role} = 'admin' order by user_id`
      return { meCanSee: session.seesPrices, list }
    },
  },

  'POST /stock/perm/set': {
    right: { role: 'admin' },
    body: PriceRightEdit,
    async run(change) {
      const { user_id, see_price } = change.body
      // The company in the condition keeps an admin from changing the members of another one. An
      // id that isn't found there gives no row back, which is refused as a missing member.
      const [member] = await change.sql<PriceRight>`update members set see_price = ${see_price}
        where company = ${change.session.company} and user_id = ${user_id} returning name, role`
      if (!member) refuse('成员不存在')
      if (member.role === 'admin') refuse('管理员/总经理默认可见，不可取消')
      await audit(change, `${see_price ? '开放' : '关闭'}金额查看`, member.name)
      return null
    },
  },
}

type Held = readonly Pick<StockRow, 'sku' | 'qty'>[]

/** The rows' worth, or nothing for a caller who may not see prices. */
export const stockValue = (reading: Acting, rows: Held) =>
  reading.session.seesPrices ? worthOf(reading, rows) : undefined

/** What the rows are worth at the master's prices. */
export async function worthOf(reading: InCompany, rows: Held) {
  const materials = await materialsByCode(reading)
  // Rounded once, after the sum, so that rounding errors don't pile up row by row. Goods without a
  // master price add 0.
  return round(sum(rows, ({ sku, qty }) => qty * (materials.get(sku)?.price ?? 0)))
}

/** Rows below their safety line wait for whoever keeps the warehouse. */
export const lowStock: Waiting<'stock'> = {
  type: 'stock',
  icon: '📦',
  name: '库存预警',
  title: '库存低于安全线，需要补货',
  sub: '有物料低于安全库存',
  right: { module: 'wms', edit: true },
  async find(sql, { company }, most) {
    // The window count is reckoned before the limit cuts the rows, so it tells how many are short
    // even where `items` holds fewer. Without a row there is no count to read either, hence the 0
    // below.
    const rows = await sql<StockRow & { count: number }>`
      select name, qty, unit, min, loc, count(*) over () as count
      from stock where company = ${company} and qty < min order by place limit ${most}`
    const items = rows.map(({ name, qty, unit, min, loc }) => ({ name, qty, unit, safe: min, loc }))
    return { count: rows[0]?.count ?? 0, items }
  },
}

export const stockWarnings: Teller<Figure> = {
  right: lowStock.right,
  async tell(sql, caller) {
    // Two names are enough for the note, while the count still covers the rest: five short rows
    // give 5 and two names.
    const { count, items } = await lowStock.find(sql, caller, 2)
    if (!count) return undefined
    return {
      label: '库存预警',
      value: count,
      unit: '项',
      note: items.map(({ name }) => name).join(' / '),
      warns: true,
    }
  },
}
