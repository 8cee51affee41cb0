/** Material requirements: from the demand for products, through their bills, to one purchase order. */
import { Type } from '@sinclair/typebox'
import { groupBy } from '../../../../api/groups'
import { round, sum, figureText } from '../../../../api/money'
import { BUYERS, MRP, MRP_EDIT, ORDERING } from '../../../../api/purchasing/duties'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import {
  Demand as TypedDemand,
  type MaterialRow,
  type NamedLine,
  NewPlan,
  PlanPurchase,
  type Plan,
  type PlansApi,
  type Reckoning,
} from '../../../../api/sales/orders/mrp'
import { isShort, ORDERS_LACK } from '../../../../api/sales/orders/rules'
import type { NoticeKind } from '../../../../api/messaging/notice-kinds'
import { ById } from '../../../../api/schemas'
import { dayText, monthDay, timeText } from '../../../../api/times'
import { buyable } from '../../../../api/warehouse/units'
import { mayAll } from '../../../base/caller'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { monthly, nextCount } from '../../../base/numbers'
import { madeIn } from '../../../base/made-in'
import { notifyThoseWho, settleNoticesOf } from '../../../messaging/notices'
import { goodsToCome } from '../../../purchasing/goods-to-come'
import { needsApproval, raisePurchase } from '../../../purchasing/orders/orders'
import { usableLevels } from '../../../warehouse/stock/levels'
import { materialsByCode } from '../../../warehouse/masters/materials'
import { VENDORS } from '../../../warehouse/masters/vendors'
import { type Demand, openDemand, typedDemand } from './demand'
import { billOf, billsOf, expanded, withPartsOf } from './product-bills'

export const planTables = madeIn(
  2,
  // `of_orders` is 1 for a plan that was reckoned from the sales orders.
  `create table material_plans (
    company bigint not null, id bigint not null, plan_no text not null, title text not null, at text not null,
    need_count bigint not null, need_amount double precision not null, po_no text not null, data text not null,
    of_orders bigint not null default 0, primary key (company, id))`,
)

/** What a plan's `data` holds. */
export interface Reckoned {
  items: NamedLine[]
  rows: MaterialRow[]
  safe: boolean
}

export const mrp: Endpoints<PlansApi> = {
  'POST /mrp/calc': {
    right: MRP,
    body: TypedDemand,
    async steps(reading, { items, include_safe: safe }) {
      return reckon(reading, await typedDemand(reading, items), { safe })
    },
  },

  'POST /mrp/save': {
    right: MRP_EDIT,
    body: NewPlan,
    async run(change, { title, items, include_safe: safe }) {
      const lines = items.map(({ product_code, qty, due_date }) => ({ product_code, qty, due_date }))
      const demand = await typedDemand(change, lines)
      const { rows } = await reckon(change, demand, { safe })
      return keepPlan(change, title.trim() || '生产计划', { items: demand.items, rows, safe })
    },
  },

  'POST /mrp/from-so': {
    right: MRP_EDIT,
    body: Type.Object({}),
    async run(change) {
      const { so_count, ...demand } = await openDemand(change)
      if (!so_count) refuse('没有待备料的销售订单')
      const reckoning = await reckon(change, demand, { safe: true, transit: true })
      const { items } = demand
      const kept = await keepOrdersPlan(change, { items, rows: reckoning.rows, safe: true })
      return { ...reckoning, plan_id: kept.id, plan_no: kept.plan_no, so_count, items }
    },
  },

  'POST /mrp/to-po': {
    right: ORDERING,
    body: PlanPurchase,
    async run(change, { plan_id, skus }) {
      const { plan, po_no, of_orders, items, rows, safe } = await planOf(change, plan_id)
      if (po_no) refuse(`该计划已生成采购单 ${po_no}`)
      const short = rows.filter((row) => isShort(row) && (!skus || skus.includes(row.sku)))
      if (!short.length) refuse('库存充足，无需采购')
      // Since the plan was reckoned, the shortage may have been ordered by another one, or come in and been used.
      const demand = of_orders ? await openDemand(change) : await typedDemand(change, items)
      const { rows: fresh } = await reckon(change, demand, { safe, transit: true })
      const stillShort = new Map(fresh.map(({ sku, suggest_qty }) => [sku, suggest_qty]))
      if (short.some(({ sku, suggest_qty }) => (stillShort.get(sku) ?? 0) < suggest_qty))
        refuse('订单、库存或在途数量已有变化，请重新推算')

      const orders = await placeOrders(change, short)
      await settleNoticesOf(change, '缺料', plan.plan_no)
      const numbers = orders.map(({ no }) => no).join('、')
      await change.sql`update material_plans set po_no = ${numbers}
        where company = ${change.session.company} and id = ${plan.id}`
      return { po_no: numbers, waits: orders.some(({ waits }) => waits) }
    },
  },

  'GET /mrp/list': {
    right: MRP,
    run: async ({ sql, session }) => ({
      list: await sql<Plan>`select id, title, plan_no, at, need_count, need_amount from material_plans
        where company = ${session.company} order by id desc`,
    }),
  },

  'GET /mrp/detail': {
    right: MRP,
    async run(reading, { id }) {
      const { plan, items, rows } = await planOf(reading, Number(id ?? 0))
      return { plan, items, rows }
    },
  },

  'POST /mrp/del': {
    right: MRP_EDIT,
    body: ById,
    async run(change, { id }) {
      const { plan } = await planOf(change, id)
      await change.sql`delete from material_plans where company = ${change.session.company} and id = ${plan.id}`
      await audit(change, '删除物料计划', plan.plan_no)
    },
  },
}

/**
 * An order goes into production. Where neither the stock nor the purchases hold its materials, who buys hears what the orders
 * lack.
 */
export async function tellOfShortage(change: Acting, { order_no, items }: ChainOrder) {
  const bills = await billsOf(change)
  const products = items.flatMap((line) => billOf(bills, line)?.[0]!.product_code ?? [])
  if (!products.length) return
  const own = withPartsOf(bills, products)
  const short = await shortForOrders(change)
  if (!short.some(({ sku }) => own.includes(sku))) return
  await settleNoticesOf(change, '缺料', ORDERS_LACK)
  const lacks = short.map(
    ({ mat_name, suggest_qty, unit }) => `${mat_name} ${figureText(suggest_qty)}${unit}`,
  )
  const text = `${order_no} 已投产，在产订单还缺 ${lacks.join('、')}`
  await notifyThoseWho(change, BUYERS, '🛒 订单缺料，请采购', text, '缺料', ORDERS_LACK)
}

async function shortForOrders(reading: InCompany) {
  const { rows } = await reckon(reading, await openDemand(reading), { safe: false, transit: true })
  return rows.filter(isShort)
}

/** Once the orders lack nothing any more, for whatever reason, the buyers have done what they were told of. */
export async function endShortage(change: InCompany, arrivals?: ReadonlyMap<string, number>) {
  const [told] =
    await change.sql`select id from notices where company = ${change.session.company} and is_read = 0
    and kind = ${'缺料' satisfies NoticeKind} and record = ${ORDERS_LACK} limit 1`
  if (!told) return
  // Who reads the whole stock collides with everybody who changes it.
  const needed = arrivals && withPartsOf(await billsOf(change), (await openDemand(change)).materials.keys())
  if (needed && !needed.some((sku) => arrivals.has(sku))) return
  if (!(await shortForOrders(change)).length) await settleNoticesOf(change, '缺料', ORDERS_LACK)
}

/** An order to each supplier of the materials, and one without a supplier for the rest. */
async function placeOrders(change: Acting, short: readonly MaterialRow[]) {
  const materials = await materialsByCode(change)
  const unknown = short.filter(({ sku, unit }) => !materials.has(sku) && !unit)
  if (unknown.length)
    refuse(
      `没有这种物料：${unknown.map(({ sku, mat_name }) => `${mat_name}（${sku}）`).join('、')}，请更正 BOM 或先建档`,
    )
  const lines = short.map(({ sku, mat_name: mat, unit, suggest_qty: qty }) => {
    return { sku, mat, unit, qty, price: materials.get(sku)?.price ?? 0 }
  })
  const [priced, unpriced] = [lines.filter(({ price }) => price), lines.filter(({ price }) => !price)]
  const orders = []
  const vendors = await VENDORS.all(change)
  /** The material's own supplier, or else the only one that delivers it. */
  function supplierOf({ sku }: { sku: string }) {
    const [vendor, other] = vendors.filter(({ mats }) => mats.includes(sku))
    return materials.get(sku)?.vid || (other ? undefined : vendor?.id)
  }
  // Dividing a purchase among suppliers doesn't take it below the limit. What has no price yet waits for that by itself.
  for (const [some, waits] of [
    [priced, needsApproval(priced)],
    [unpriced, true],
  ] as const)
    for (const [vid, own] of groupBy(some, supplierOf))
      orders.push(await raisePurchase(change, { vid, lines: own, waits }))
  return orders
}

/**
 * Net need = gross need with loss − stock − what is on order + safety stock. What has a bill of its own isn't bought: its parts are
 * needed in its place.
 */
export async function reckon(
  reading: InCompany,
  { materials: needs, promised, miss }: Demand,
  { safe, transit = false }: { safe: boolean; transit?: boolean },
): Promise<Reckoning> {
  const materials = await materialsByCode(reading)
  const bills = await billsOf(reading)
  const names = new Map([...bills.values()].flat().map(({ sku, mat_name }) => [sku, mat_name]))
  const levels = await usableLevels(reading)
  const coming = transit ? await goodsToCome(reading) : undefined
  function there(sku: string) {
    const { qty: in_transit = 0, unconverted } = coming?.get(sku) ?? {}
    const safe_qty = safe ? ((materials.get(sku) ?? levels.get(sku))?.min ?? 0) : 0
    return { stock_qty: levels.get(sku)?.qty ?? 0, in_transit, unconverted, safe_qty }
  }
  function spare(sku: string) {
    const { stock_qty, in_transit, safe_qty } = there(sku)
    return stock_qty + in_transit - safe_qty - (promised?.get(sku) ?? 0)
  }

  const rows = [...(await expanded(reading, needs, spare))].map(([sku, gross]): MaterialRow => {
    const known = materials.get(sku) ?? levels.get(sku)
    const gross_qty = Math.max(0, round(gross + (promised?.get(sku) ?? 0), 6))
    const net_qty = Math.max(0, round(gross - spare(sku), 6))
    const unit = known?.unit ?? ''
    const from = bills.has(sku) ? '自制' : materials.get(sku)?.supplied ? '客户' : undefined
    const suggest_qty = from ? 0 : buyable(net_qty, unit)
    return {
      sku,
      mat_name: known?.name || names.get(sku) || sku,
      unit,
      gross_qty,
      ...there(sku),
      net_qty,
      suggest_qty,
      from,
      amount: round(suggest_qty * (materials.get(sku)?.price ?? 0)),
    }
  })
  return { rows, need_amount: sum(rows, ({ amount }) => amount), miss }
}

/** The plan of the orders. The same once more is no new plan, and another one replaces those that nobody has ordered by. */
async function keepOrdersPlan(change: Acting, reckoned: Reckoned) {
  const { sql, session } = change
  const earlier = await sql<Plan & { data: string }>`select id, plan_no, data from material_plans
    where company = ${session.company} and of_orders = 1 and po_no = ''`
  const same = earlier.find(({ data }) => data === JSON.stringify(reckoned))
  if (same) return same
  await sql`delete from material_plans where company = ${session.company} and of_orders = 1 and po_no = ''`
  for (const { plan_no } of earlier) await settleNoticesOf(change, '缺料', plan_no)
  return keepPlan(change, `销售订单推算 ${monthDay(dayText())}`, reckoned, 1)
}

async function keepPlan(change: Acting, title: string, reckoned: Reckoned, ofOrders = 0) {
  const id = await nextCount(change, 'material plans')
  const [plan_no, at] = [monthly('MRP')(id), timeText()]
  const need_count = reckoned.rows.filter(isShort).length
  const need_amount = sum(reckoned.rows, ({ amount }) => amount)
  await change.sql`
    insert into material_plans (company, id, plan_no, title, at, need_count, need_amount, po_no, of_orders, data)
    values (${change.session.company}, ${id}, ${plan_no}, ${title}, ${at}, ${need_count}, ${need_amount}, '',
      ${ofOrders}, ${JSON.stringify(reckoned)})`
  await audit(change, '保存物料计划', `${plan_no} ${title}`)
  if (need_count && !mayAll(change.session, BUYERS))
    await notifyThoseWho(
      change,
      BUYERS,
      '🛒 物料计划有缺料，请采购',
      `${plan_no} ${title}：${need_count} 项`,
      '缺料',
      plan_no,
    )
  return { id, title, plan_no, at, need_count, need_amount }
}

async function planOf({ sql, session }: InCompany, id: number) {
  const [row] = await sql<Plan & { po_no: string; of_orders: number; data: string }>`
    select id, title, plan_no, at, need_count, need_amount, po_no, of_orders, data from material_plans
    where company = ${session.company} and id = ${id}`
  const { po_no, of_orders, data, ...plan } = row ?? refuse('计划已被删除，或被新的推算代替，请重新推算')
  return { plan, po_no, of_orders, ...(JSON.parse(data) as Reckoned) }
}
