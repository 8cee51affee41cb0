/** A small shop's stock. Every change of a quantity goes through `bookStoreStock`. */
import { round, sum } from '../../../api/money'
import {
  NewStoreItem,
  StoreCount,
  StoreIn,
  type StoreItem,
  type StoreMove,
  StoreOut,
  type StoreStockApi,
} from '../../../api/park/store'
import { isWarned } from '../../../api/park/store/rules'
import { timeText } from '../../../api/times'
import { inUnit } from '../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { checkedName } from '../../org/people'

export const storeStockTables = [
  `create table store_items (
    company bigint not null, id bigint not null, name text not null, unit text not null,
    qty double precision not null check (qty >= 0), cost double precision not null, warn_qty double precision not null,
    primary key (company, id), unique (company, name, unit));
  create table store_moves (
    company bigint not null, item bigint not null, place bigint not null, ltype text not null,
    qty double precision not null, price double precision not null, after_qty double precision not null,
    purchase bigint not null, note text not null, t text not null, primary key (company, item, place));
  create index store_moves_of_purchases on store_moves (company, purchase) where purchase > 0`,
]

/** One change of one item. */
export interface StoreLine {
  id: number
  /** Comes in when positive, goes out when negative. It is rounded to three decimals, so 3 × 0.035 books 0.105. */
  qty: number
  note: string
  /** What a unit that comes in has cost. Without it, the item's cost stays. */
  price?: number
  /** For what has been used up already: takes what is there, where less would refuse the whole action. */
  short?: 'takeAll'
  /** The change is the result of a count. */
  counted?: true
  /** The purchase that the change belongs to. */
  purchase?: number
}

/** Books the lines one after the other and logs them. Answers what really came in or went out by each, with its sign. */
export async function bookStoreStock(change: InCompany, lines: readonly StoreLine[]): Promise<number[]> {
  const { sql, session } = change
  const booked = []
  for (const { id, qty, note, price = 0, short, counted, purchase = 0 } of lines) {
    if (!Number.isFinite(qty)) refuse('请填写数量')
    const item = await storeItemOf(change, id)
    const wanted = round(item.qty + round(qty, 3), 3)
    if (wanted < 0 && short !== 'takeAll') refuse(`库存不足：${item.name} 仅 ${item.qty}${item.unit}`)
    const remaining = Math.max(wanted, 0)
    const moved = round(remaining - item.qty, 3)
    await sql`update store_items set qty = ${remaining}, cost = ${costAfter(item, moved, price)}
      where company = ${session.company} and id = ${id}`
    await sql`insert into store_moves (company, item, place, ltype, qty, price, after_qty, purchase, note, t)
      values (${session.company}, ${id}, ${await nextCount(change, 'store moves')}, ${counted ? 'check' : qty > 0 ? 'in' : 'out'},
        ${moved}, ${price}, ${remaining}, ${purchase}, ${note}, ${timeText()})`
    booked.push(moved)
  }
  return booked
}

/** The moving average. Stock that came without a price takes the first price that is given. */
function costAfter({ qty, cost }: Pick<StoreItem, 'qty' | 'cost'>, added: number, price: number) {
  if (added <= 0 || price <= 0) return cost
  return round(cost ? (qty * cost + added * price) / (qty + added) : price, 6)
}

/**
 * Takes back what a deleted purchase stocked in, as far as it is still there, and answers how much was not. The item's
 * cost is reckoned anew without the purchase, so a mistyped price leaves no trace.
 */
export async function takeBack(change: InCompany, purchase: number) {
  const { sql, session } = change
  const [stocked] = await sql<{ item: number; qty: number }>`
    select item, qty from store_moves where company = ${session.company} and purchase = ${purchase} and purchase > 0`
  if (!stocked) return 0
  const [moved = 0] = await bookStoreStock(change, [
    { id: stocked.item, qty: -stocked.qty, note: '删除采购记录', short: 'takeAll', purchase },
  ])
  const moves = await sql<StoreMove & { price: number }>`
    select ltype, qty, price, after_qty from store_moves where company = ${session.company} and item = ${stocked.item}
      and (purchase = 0 or purchase in (select id from store_purchases where company = ${session.company}))
    order by place`
  let stock = { qty: 0, cost: 0 }
  for (const { ltype, qty, price, after_qty } of moves) {
    stock = {
      qty: ltype === 'check' ? after_qty : Math.max(stock.qty + qty, 0),
      cost: costAfter(stock, qty, price),
    }
  }
  await sql`update store_items set cost = ${stock.cost} where company = ${session.company} and id = ${stocked.item}`
  await forgetEmptyItem(change, stocked.item, purchase)
  return round(stocked.qty + moved, 3)
}

/** An item that only this purchase has made, such as one with a mistyped name, goes with it. Ids grow with time. */
async function forgetEmptyItem({ sql, session: { company } }: InCompany, item: number, purchase: number) {
  const [deleted] =
    await sql`delete from store_items where company = ${company} and id = ${item} and id > ${purchase}
    and qty = 0 and not exists (
      select 1 from store_moves where company = ${company} and item = ${item} and purchase <> ${purchase})
    and not exists (select 1 from shop_recipes where company = ${company} and item = ${item}) returning id`
  if (deleted) await sql`delete from store_moves where company = ${company} and item = ${item}`
}

export async function storeItemOf({ sql, session }: InCompany, id: number) {
  const [item] = await sql<StoreItem>`
    select id, name, unit, qty, cost, warn_qty from store_items where company = ${session.company} and id = ${id}`
  return item ?? refuse('库存品类不存在')
}

/** The item of that name, in that unit or one that converts to it. It is made when there is none. */
export async function itemNamed(
  { sql, session }: InCompany,
  typedName: string,
  typedUnit: string,
  warnQty = 0,
) {
  const [name, unit] = [checkedName(typedName, '名称'), typedUnit.trim()]
  const namesakes = await sql<{ id: number; unit: string }>`
    select id, unit from store_items where company = ${session.company} and name = ${name}`
  const found =
    namesakes.find((each) => each.unit === unit) ??
    namesakes.find((each) => inUnit(1, unit, each.unit) !== undefined)
  if (found) return { ...found, isNew: false }
  const id = newId()
  await sql`insert into store_items (company, id, name, unit, qty, cost, warn_qty)
    values (${session.company}, ${id}, ${name}, ${unit}, 0, 0, ${round(warnQty, 3)})`
  return { id, unit, isNew: true }
}

/** Books what came in another unit in that of the item: 10 斤 at 14 are 5 kg at 28. */
export function stockIn(
  change: InCompany,
  item: { id: number; unit: string },
  {
    unit,
    qty,
    price,
    ...more
  }: { unit: string; qty: number; price: number; note: string; purchase?: number },
) {
  const converted = inUnit(qty, unit, item.unit) ?? qty
  return bookStoreStock(change, [{ ...more, id: item.id, qty: converted, price: (price * qty) / converted }])
}

async function inStock(change: InCompany & { body: { id: number } }) {
  const { qty } = await storeItemOf(change, change.body.id)
  return { qty }
}

const view = { module: 'store' } as const
const edit = { module: 'store', edit: true } as const

export const storeStock: Endpoints<StoreStockApi> = {
  'GET /store/stock/list': {
    right: view,
    async run({ sql, session }) {
      const list = await sql<StoreItem>`
        select id, name, unit, qty, cost, warn_qty from store_items where company = ${session.company} order by id`
      const totalVal = round(sum(list, ({ qty, cost }) => qty * cost))
      return { kinds: list.length, warnCount: list.filter(isWarned).length, totalVal, list }
    },
  },

  'GET /store/stock/logs': {
    right: view,
    run: async ({ sql, session, query }) => ({
      list: await sql<StoreMove>`select ltype, qty, note, substr(t, 1, 16) as t, after_qty from store_moves
        where company = ${session.company} and item = ${Number(query.id ?? 0)} order by place desc limit 500`,
    }),
  },

  'POST /store/stock/save': {
    right: edit,
    body: NewStoreItem,
    async run(change, { name, unit, warn_qty }) {
      if (!(await itemNamed(change, name, unit, warn_qty)).isNew) refuse(`该品类已存在：${name.trim()}`)
      await audit(change, '新增库存品类', name)
    },
  },

  'POST /store/stock/in': {
    right: edit,
    body: StoreIn,
    async stands({ sql, session }, body) {
      const [item] = await sql<{ qty: number }>`select qty from store_items
        where company = ${session.company} and name = ${body.name.trim()} and unit = ${body.unit.trim()}`
      return item ?? { qty: 0 }
    },
    async run(change, { name, unit, qty, price, note }) {
      await stockIn(change, await itemNamed(change, name, unit), { unit, qty, price, note })
      await audit(change, '门店入库', `${name} ${qty}${unit}`)
    },
  },

  'POST /store/stock/out': {
    right: edit,
    body: StoreOut,
    stands: inStock,
    async run(change, { id, qty, note }) {
      const { name, unit } = await storeItemOf(change, id)
      await bookStoreStock(change, [{ id, qty: -qty, note }])
      await audit(change, '门店出库', `${name} ${qty}${unit}`)
    },
  },

  'POST /store/stock/check': {
    right: edit,
    body: StoreCount,
    stands: inStock,
    async run(change, { id, qty, note }) {
      const item = await storeItemOf(change, id)
      const [diff = 0] = await bookStoreStock(change, [
        { id, qty: round(qty, 3) - item.qty, note, counted: true },
      ])
      await audit(change, '门店盘点', `${item.name} ${item.qty} → ${qty}${item.unit}`)
      return { diff }
    },
  },

  // A purchase with a quantity has made its item already. This adds those that were recorded by their amount alone.
  'POST /store/stock/frompurchase': {
    right: edit,
    async run(change) {
      const missing = await change.sql<{ item: string; unit: string }>`
        select item, unit from store_purchases p where company = ${change.session.company}
          and not exists (select 1 from store_items i where i.company = p.company and i.name = p.item and i.unit = p.unit)
        group by item, unit order by min(id)`
      let created = 0
      for (const { item, unit } of missing) if ((await itemNamed(change, item, unit)).isNew) created++
      if (created) await audit(change, '从采购单生成品类', `${created} 个`)
      return { created }
    },
  },
}
