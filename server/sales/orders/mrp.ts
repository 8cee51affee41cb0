/** Material requirements: from the demand for products, through their bills, to one purchase order. */
import { Type } from '@sinclair/typebox'
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import {
  ByPlan,
  Demand,
  type MaterialRow,
  type NamedLine,
  NewPlan,
  type Plan,
  type PlanLine,
  type PlansApi,
  type Reckoning,
} from '../../../api/sales/orders/mrp'
import { needOf, perPiece } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import { ById } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { monthly, nextCount } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { WORKORDERS } from '../../production/orders/records'
import { goodsToCome } from '../../purchasing/coming'
import { raisePurchase } from '../../purchasing/legacy/orders'
import { materialsByCode } from '../../warehouse/materials'
import { openWork } from './chain-work'
import { heldIn, stockByCode } from './goods'
import { billsOf } from './product-bills'
import { CHAIN_ORDERS } from './records'

export const planTables = [
  `create table material_plans (
    company bigint not null, id bigint not null, plan_no text not null, title text not null, at text not null,
    need_count bigint not null, need_amount double precision not null, po_no text not null, data text not null,
    primary key (company, id))`,
]

/** What a plan's `data` holds. */
interface Reckoned {
  items: NamedLine[]
  rows: MaterialRow[]
  safe: boolean
}

const READ = { module: 'mes' } as const
const EDIT = { module: 'mes', edit: true } as const

export const mrp: Endpoints<PlansApi> = {
  'POST /mrp/calc': {
    right: READ,
    body: Demand,
    async steps(at) {
      const { rows, need_amount, miss } = await reckon(at, at.body.items, { safe: at.body.include_safe })
      return { rows, need_amount, miss }
    },
  },

  'POST /mrp/save': {
    right: EDIT,
    body: NewPlan,
    async run(change) {
      const { title, items, include_safe: safe } = change.body
      const lines = items.map(({ product_code, qty, due_date }) => ({ product_code, qty, due_date }))
      return keepPlan(change, title.trim() || '生产计划', await reckon(change, lines, { safe }))
    },
  },

  'POST /mrp/from-so': {
    right: EDIT,
    body: Type.Object({}),
    async run(change) {
      const { lines, so_count } = await openDemand(change)
      if (!so_count) refuse('没有待备料的销售订单')
      const reckoned = await reckon(change, lines, { safe: true, transit: true })
      const { id: plan_id, plan_no } = await keepPlan(change, '销售订单推算', reckoned)
      const { items, rows, need_amount, miss } = reckoned
      return { plan_id, plan_no, so_count, items, rows, need_amount, miss }
    },
  },

  'POST /mrp/to-po': {
    right: EDIT,
    body: ByPlan,
    async run(change) {
      const { plan, po_no, items, rows, safe } = await planOf(change, change.body.plan_id)
      if (po_no) refuse(`该计划已生成采购单 ${po_no}`)
      const short = rows.filter(isShort)
      if (!short.length) refuse('库存充足，无需采购')
      // Another plan may have ordered the same shortage since this one was reckoned.
      const { rows: fresh } = await reckon(change, items, { safe, transit: true })
      const stillShort = new Map(fresh.map(({ sku, suggest_qty }) => [sku, suggest_qty]))
      if (short.some(({ sku, suggest_qty }) => (stillShort.get(sku) ?? 0) < suggest_qty))
        refuse('库存或在途数量已有变化，请重新推算')

      const materials = await materialsByCode(change)
      const lines = short.map(({ sku, mat_name: mat, unit, suggest_qty: qty }) => {
        return { sku, mat, unit, qty, price: materials.get(sku)?.price ?? 0 }
      })
      const { no, waits } = await raisePurchase(change, { lines })
      await change.sql`update material_plans set po_no = ${no} where company = ${change.session.company} and id = ${plan.id}`
      return { po_no: no, waits }
    },
  },

  'GET /mrp/list': {
    right: READ,
    run: async ({ sql, session }) => ({
      list: await sql<Plan>`select id, title, plan_no, at, need_count, need_amount from material_plans
        where company = ${session.company} order by id desc`,
    }),
  },

  'GET /mrp/detail': {
    right: READ,
    async run(at) {
      const { plan, items, rows } = await planOf(at, Number(at.query.id ?? 0))
      return { plan, items, rows }
    },
  },

  'POST /mrp/del': {
    right: EDIT,
    body: ById,
    async run(change) {
      const { plan } = await planOf(change, change.body.id)
      await change.sql`delete from material_plans where company = ${change.session.company} and id = ${plan.id}`
      await audit(change, '删除物料计划', plan.plan_no)
      return null
    },
  },
}

/** Net need = gross need with loss − stock − what is on order + safety stock. */
async function reckon(
  at: InCompany,
  lines: readonly (PlanLine & Partial<NamedLine>)[],
  { safe, transit = false }: { safe: boolean; transit?: boolean },
): Promise<Reckoning & Reckoned> {
  const bills = await billsOf(at)
  const materials = await materialsByCode(at)
  const stock = await stockByCode(at)
  const coming = transit ? await goodsToCome(at) : undefined

  const needs = new Map<string, { name: string; gross: number }>()
  for (const [code, own] of groupBy(lines, ({ product_code }) => product_code)) {
    const products = heldIn(own)
    for (const each of bills.get(code) ?? []) {
      const gross = (needs.get(each.sku)?.gross ?? 0) + needOf(each, products)
      needs.set(each.sku, { name: each.mat_name, gross })
    }
  }

  const rows = [...needs].map(([sku, { name, gross }]): MaterialRow => {
    const material = materials.get(sku)
    const known = material ?? stock.get(sku)?.[0]
    const gross_qty = round(gross, 4)
    const stock_qty = heldIn(stock.get(sku))
    const mat_name = known?.name || name || sku
    const in_transit = coming?.get(sku) ?? 0
    const safe_qty = safe ? (known?.min ?? 0) : 0
    const net_qty = Math.max(0, round(gross_qty - stock_qty - in_transit + safe_qty, 4))
    return {
      sku,
      mat_name,
      unit: known?.unit ?? '',
      gross_qty,
      stock_qty,
      in_transit,
      safe_qty,
      net_qty,
      suggest_qty: net_qty,
      amount: round(net_qty * (material?.price ?? 0)),
    }
  })
  const items = lines.map((line) => ({
    ...line,
    product_name: line.product_name || bills.get(line.product_code)?.[0]?.product_name || line.product_code,
  }))
  const miss = items
    .filter(({ product_code }) => !bills.has(product_code))
    .map((line) => line.product_name || '—')
  return { items, rows, safe, need_amount: sum(rows, ({ amount }) => amount), miss: [...new Set(miss)] }
}

/** The products still to be made for the sales orders. A work order that has its materials needs no more. */
async function openDemand(at: InCompany) {
  const supplied = new Set(
    (await openWork(at)).flatMap(({ issued, order_id, item }) => (issued ? `${order_id} ${item}` : [])),
  )
  const orders = (await CHAIN_ORDERS.all(at)).filter(({ status }) => SO_STATES[status].unmade)
  const ofProduction = orders.some(({ dispatched }) => dispatched) ? await WORKORDERS.all(at) : []
  const picked = groupBy(
    ofProduction.filter(({ matDone, inDone }) => matDone && !inDone),
    ({ order }) => order,
  )
  const wanted = orders.flatMap((order) => {
    const { id, order_no, dd, items } = order
    let covered = heldIn(picked.get(order_no))
    return items.flatMap(({ product_code, product_name, ...line }, item) => {
      const unmade = supplied.has(`${id} ${item}`) ? 0 : Math.max(0, line.qty - line.produced_qty)
      const factor = perPiece(order, line)
      const qty = Math.max(0, round(unmade - covered * factor, 4))
      covered = Math.max(0, covered - unmade / factor)
      return qty ? { id, dd, product_code, product_name, qty } : []
    })
  })
  const byProduct = groupBy(wanted, ({ product_code, product_name }) => product_code || product_name)
  const lines = [...byProduct.values()].map((own): NamedLine => {
    const { product_code, product_name } = own[0]!
    const [due_date = null] = own.flatMap(({ dd }) => dd || []).sort()
    return { product_code, product_name, qty: heldIn(own), due_date }
  })
  return { lines, so_count: new Set(wanted.map(({ id }) => id)).size }
}

const isShort = ({ suggest_qty }: MaterialRow) => suggest_qty > 0

async function keepPlan(
  change: Acting,
  title: string,
  { items, rows, safe, need_amount }: Reckoning & Reckoned,
) {
  const id = await nextCount(change, 'material plans')
  const [plan_no, at, need_count] = [monthly('MRP')(id), timeText(), rows.filter(isShort).length]
  await change.sql`insert into material_plans (company, id, plan_no, title, at, need_count, need_amount, po_no, data)
    values (${change.session.company}, ${id}, ${plan_no}, ${title}, ${at}, ${need_count}, ${need_amount}, '',
      ${JSON.stringify({ items, rows, safe })})`
  await audit(change, '保存物料计划', `${plan_no} ${title}`)
  return { id, title, plan_no, at, need_count, need_amount }
}

async function planOf({ sql, session }: InCompany, id: number) {
  const [row] = await sql<Plan & { po_no: string; data: string }>`
    select id, title, plan_no, at, need_count, need_amount, po_no, data from material_plans
    where company = ${session.company} and id = ${id}`
  const { po_no, data, ...plan } = row ?? refuse('计划不存在，可能已被删除')
  return { plan, po_no, ...(JSON.parse(data) as Reckoned) }
}
