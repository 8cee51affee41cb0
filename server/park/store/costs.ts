/** What a small shop's month costs, against what it takes in. */
import { groupBy } from '../../../api/groups'
import { percent, round, sum } from '../../../api/money'
import {
  type CostOverview,
  type Expense,
  NewExpense,
  NewPurchase,
  type Purchase,
  type StoreCostsApi,
} from '../../../api/park/store'
import { COST_KINDS, type CostKind } from '../../../api/park/store/rules'
import { dayText, instantOf, monthBefore, thisMonth } from '../../../api/times'
import { ById } from '../../../api/schemas'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { checkedName } from '../../org/people'
import { itemNamed, stockIn, takeBack } from './stock'

export const storeCostTables = madeIn(
  2,
  `create table store_purchases (
    company bigint not null, id bigint not null, item text not null, qty double precision not null check (qty >= 0),
    unit text not null, price double precision not null, amount double precision not null, pdate text not null,
    ymonth text not null, supplier text not null, primary key (company, id));
  create index store_purchases_by_month on store_purchases (company, ymonth);
  create table store_expenses (
    company bigint not null, id bigint not null, category text not null, amount double precision not null,
    note text not null, ymonth text not null, primary key (company, id));
  create index store_expenses_by_month on store_expenses (company, ymonth);
  create table store_takings (
    company bigint not null, sale text not null, ymonth text not null, amount double precision not null,
    voucher bigint not null default 0, primary key (company, sale));
  create index store_takings_by_month on store_takings (company, ymonth, amount)`,
  // The voucher that holds a sale, and those that hold a month's costs. Without one, somebody has booked them elsewhere.
  `create table store_costs_booked (
    company bigint not null, voucher bigint not null, ymonth text not null, category text not null,
    amount double precision not null, primary key (company, voucher, ymonth, category))`,
)

/**
 * Counts an order among the takings of the month in which it is completed, once however often it is told. Without `taken`, the
 * order no longer counts: once the books hold it, that lowers the takings of this month. `sale` tells the order from all
 * others of the company.
 */
export async function setTakings(change: InCompany, sale: string, taken?: { day?: string; amount: number }) {
  const { sql, session } = change
  const counted = await takingsRows(change, sale)
  const booked = counted.filter(({ voucher }) => voucher)
  const unbooked = counted.filter(({ voucher }) => !voucher)
  for (const row of unbooked)
    await sql`delete from store_takings where company = ${session.company} and sale = ${row.sale}`
  // Beside a booked row, only the difference is entered.
  const rest = round((taken?.amount ?? 0) - sum(booked, ({ amount }) => amount))
  if (booked.length ? !rest : !taken) return
  const month = unbooked[0]?.month ?? taken?.day?.slice(0, 7) ?? thisMonth()
  await addTakings(change, booked.length ? `${sale} ${newId()}` : sale, month, rest)
}

/** What customers got back of their money lowers the takings of this month, whichever has counted the sale. */
export async function lowerTakings(change: InCompany, sale: string, amount: number) {
  const [lowered] = await change.sql`update store_takings set amount = amount - ${amount}
    where company = ${change.session.company} and sale = ${sale} and ymonth = ${thisMonth()} and voucher = 0 returning sale`
  if (!lowered) await addTakings(change, `${sale} ${newId()}`, thisMonth(), -amount)
}

/** An order was entered by mistake: the month that counted it never had it, also where the books hold it. */
export async function dropTakings(change: InCompany, sale: string) {
  for (const [month, rows] of groupBy(await takingsRows(change, sale), ({ month }) => month)) {
    const amount = round(sum(rows, ({ amount }) => amount))
    if (amount) await addTakings(change, `${sale} ${newId()}`, month, -amount)
  }
}

/** The rows of a sale, by month. Those that follow a booked one bear its name with a number: "order 7 1512". */
function takingsRows({ sql, session }: InCompany, sale: string) {
  // No text that begins with "order 7 " comes after "order 7!".
  return sql<{ sale: string; month: string; amount: number; voucher: number }>`
    select sale, ymonth as month, amount, voucher from store_takings
    where company = ${session.company} and (sale = ${sale} or (sale >= ${`${sale} `} and sale < ${`${sale}!`}))
    order by ymonth, sale`
}

async function addTakings({ sql, session }: InCompany, sale: string, month: string, amount: number) {
  await sql`insert into store_takings (company, sale, ymonth, amount)
    values (${session.company}, ${sale}, ${month}, ${amount})`
}

/** The shops' completed orders of a month. What was given back for one of an earlier month is no order. */
export async function takingsOf({ sql, session }: InCompany, month: string) {
  const rows = await sql<{ sale: string; amount: number }>`
    select sale, amount from store_takings where company = ${session.company} and ymonth = ${month}`
  const sales = [...groupBy(rows, ({ sale }) => sale.split(' ', 2).join(' ')).values()]
  const amounts = sales.map((rows) => round(sum(rows, ({ amount }) => amount)))
  return { orders: amounts.filter((amount) => amount > 0).length, amount: round(sum(amounts)) }
}

/** Stands in place of a voucher's id where somebody has booked the shops' sales or costs in another way. */
export const ELSEWHERE = -1

const view = { module: 'store' } as const
const edit = { module: 'store', edit: true } as const
const GONE = '这条记录不存在，可能已被删除'

export const storeCosts: Endpoints<StoreCostsApi> = {
  'GET /store/cost/overview': { right: view, run: (reading) => overviewOf(reading, monthOf(reading.query)) },

  'GET /store/cost/purchases': {
    right: view,
    run: async ({ sql, session, query }) => ({
      list: await sql<Purchase>`select id, item, qty, unit, price, amount, pdate, supplier from store_purchases
        where company = ${session.company} and ymonth = ${monthOf(query)} order by pdate desc, id desc`,
    }),
  },

  'GET /store/cost/expenses': {
    right: view,
    run: async ({ sql, session, query }) => ({
      list: await sql<Expense>`select id, category, amount, note from store_expenses
        where company = ${session.company} and ymonth = ${monthOf(query)} order by id desc`,
    }),
  },

  'GET /store/cost/trend': {
    right: view,
    async run(reading) {
      const list = []
      for (let month = thisMonth(); list.length < 6; month = monthBefore(month)) {
        const { total: cost, revenue, gross } = await overviewOf(reading, month)
        list.unshift({ month, cost, revenue, gross })
      }
      return { list }
    },
  },

  'POST /store/cost/purchase/save': {
    right: edit,
    body: NewPurchase,
    again: true,
    async run(change, body) {
      await addPurchase(change, body)
      await audit(change, '记录门店采购', body.item)
    },
  },

  'POST /store/cost/purchase/del': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const [deleted] = await sql<Purchase>`
        delete from store_purchases where company = ${session.company} and id = ${body.id} returning item, pdate`
      if (!deleted) return refuse(GONE)
      await audit(change, '删除门店采购', `${deleted.pdate} ${deleted.item}`)
      return { short: await takeBack(change, body.id) }
    },
  },

  'POST /store/cost/expense/save': {
    right: edit,
    body: NewExpense,
    again: true,
    async run(change, body) {
      await addExpense(change, body)
      await audit(change, '记录固定支出', `${body.ymonth} ${COST_KINDS[body.category]}`)
    },
  },

  'POST /store/cost/expense/del': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const [deleted] = await sql<NewExpense>`
        delete from store_expenses where company = ${session.company} and id = ${body.id} returning category, ymonth`
      if (!deleted) return refuse(GONE)
      await audit(change, '删除固定支出', `${deleted.ymonth} ${COST_KINDS[deleted.category]}`)
    },
  },

  'POST /store/cost/demo': {
    right: edit,
    async run(change) {
      const { sql, session } = change
      const [any] = await sql`select 1 as one from store_purchases where company = ${session.company}
        union all select 1 from store_expenses where company = ${session.company} limit 1`
      if (any) return { skipped: true }
      for (const [item, qty, unit, price] of SAMPLE_PURCHASES) {
        await addPurchase(change, {
          item,
          qty,
          unit,
          price,
          amount: qty * price,
          pdate: '',
          supplier: '示例供应商',
        })
      }
      for (const [category, amount] of SAMPLE_EXPENSES) {
        await addExpense(change, { category, amount, note: '示例数据', ymonth: thisMonth() })
      }
      await audit(change, '生成演示成本数据', thisMonth())
      return { skipped: false }
    },
  },
}

const SAMPLE_PURCHASES = [
  ['五花肉', 40, '斤', 14.5],
  ['鸡腿', 30, '斤', 9.8],
  ['大米', 200, '斤', 2.6],
  ['食用油', 4, '桶', 68],
  ['时令蔬菜', 80, '斤', 3.2],
  ['打包盒', 500, '个', 0.45],
] as const
const SAMPLE_EXPENSES = [
  ['rent', 4500],
  ['water', 120],
  ['elec', 680],
  ['gas', 420],
  ['property', 200],
  ['salary', 7600],
] as const

/** Records a purchase and stocks its quantity in. */
async function addPurchase(change: InCompany, { price, amount, supplier, ...purchase }: NewPurchase) {
  const item = checkedName(purchase.item, '原料名称')
  const [id, qty, unit, pdate] = [
    newId(),
    round(purchase.qty, 3),
    purchase.unit.trim(),
    purchase.pdate || dayText(),
  ]
  if (Number.isNaN(instantOf(pdate))) refuse('日期不正确')
  await change.sql`insert into store_purchases (company, id, item, qty, unit, price, amount, pdate, ymonth, supplier)
    values (${change.session.company}, ${id}, ${item}, ${qty}, ${unit}, ${price}, ${round(amount)}, ${pdate},
      ${pdate.slice(0, 7)}, ${supplier.trim()})`
  if (!qty) return
  const stocked = await itemNamed(change, item, unit)
  await stockIn(change, stocked, { unit, qty, price: price || amount / qty, note: '', purchase: id })
}

async function addExpense({ sql, session }: InCompany, { category, amount, note, ymonth }: NewExpense) {
  await sql`insert into store_expenses (company, id, category, amount, note, ymonth)
    values (${session.company}, ${newId()}, ${category}, ${round(amount) || refuse('请填写金额')}, ${note}, ${ymonth})`
}

async function overviewOf(reading: InCompany, month: string): Promise<CostOverview> {
  const { sql, session } = reading
  const { company } = session
  const costs = await sql<{ category: CostKind; amount: number }>`
    select 'purchase' as category, coalesce(sum(amount), 0) as amount from store_purchases
      where company = ${company} and ymonth = ${month}
    union all select category, sum(amount) from store_expenses where company = ${company} and ymonth = ${month} group by category`
  const { orders, amount: revenue } = await takingsOf(reading, month)
  const total = round(sum(costs, ({ amount }) => amount))
  const gross = round(revenue - total)
  return {
    total,
    revenue,
    gross,
    grossRate: percent(gross, revenue, 1),
    unitCost: orders > 0 ? round(total / orders) : 0,
    byCat: Object.fromEntries(costs.map(({ category, amount }) => [category, round(amount)])),
  }
}

const monthOf = (query: { month?: string }) => query.month || thisMonth()
