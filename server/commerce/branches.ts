/** Shop-front stores and the orders taken at their counters. An order keeps the name of a store that is deleted. */
import { isEdit } from '../../api/edits'
import {
  type Branch,
  type BranchesApi,
  BranchFields,
  type BranchOrder,
  BranchStep,
  BroughtBack,
  NewBranchOrder,
} from '../../api/commerce/branches'
import { BRANCH_STATES, type BranchStatus } from '../../api/commerce/rules'
import { yuan, round, sum } from '../../api/money'
import { ById, Editing, Id, Saving } from '../../api/schemas'
import { dayText, thisMonth } from '../../api/times'
import type { Reminder } from '../../api/workbench/workbench'
import { checkedDay } from '../base/days'
import { edited } from '../base/edits'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import { newId, states } from '../base/database'
import { limitOf } from '../base/input'
import type { InCompany } from '../base/lists'
import { monthly, nextCount } from '../base/numbers'
import { putRow } from '../base/rows'
import type { Teller } from '../base/subsystem'
import { checkedName } from '../org/people'
import { dropTakings, lowerTakings, setTakings } from '../park/store/costs'
import { deletion, mustFind, MOST_LISTED, waitSince } from './rows'

export const branchesTables = [
  `create table branches (
    company bigint not null, id bigint not null, name text not null, address text not null, manager text not null,
    phone text not null, primary key (company, id));
  create table branch_orders (
    company bigint not null, id bigint not null, order_no text not null, store_id bigint not null, store_name text not null,
    customer text not null, phone text not null, product text not null, spec text not null, qty double precision not null,
    price double precision not null, amount double precision not null, need_date text, remark text not null,
    status text not null, day text not null, primary key (company, id));
  create index branch_orders_by_day on branch_orders (company, day)`,
]

const view = { module: 'store' } as const
const edit = { module: 'store', edit: true } as const

export const branches: Endpoints<BranchesApi> = {
  'GET /store/list': { right: view, run: branchesOf },

  'POST /store/save': {
    right: edit,
    body: Saving({ id: Id }, BranchFields),
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      const branch = isEdit(body)
        ? edited(BranchFields, mustFind((await branchesOf(change)).filter(({ id }) => id === body.id)), body)
        : { ...body, id: newId() }
      const { id, address, manager, phone } = branch
      const name = checkedName(branch.name, '门店名称')
      await putRow(sql, 'branches', { company, id }, { name, address, manager, phone })
      await sql`update branch_orders set store_name = ${name} where company = ${company} and store_id = ${id}`
      await audit(change, '保存门店', name)
      return { id }
    },
  },

  'POST /store/del': deletion(
    edit,
    '删除门店',
    ({ sql, session, body }) =>
      sql`delete from branches where company = ${session.company} and id = ${body.id} returning name`,
  ),

  // The newest, and all older ones that are still open.
  'GET /store/orders': {
    right: view,
    run({ json, session: { company } }, query) {
      const store = Number(query.store_id ?? 0)
      return json<BranchOrder>`select id, order_no, store_id, store_name, customer, phone, product, spec, qty, price, amount, need_date, remark, status
        from branch_orders where company = ${company} and (store_id = ${store} or cast(${store} as bigint) = 0)
          and (status in ${states(BRANCH_STATES, 'open')} or id >= (select min(id) from (select id from branch_orders
            where company = ${company} and (store_id = ${store} or cast(${store} as bigint) = 0)
            order by id desc limit ${limitOf(query.limit, MOST_LISTED)}) newest))
        order by id desc`
    },
  },

  'POST /store/orders/save': {
    right: edit,
    body: NewBranchOrder,
    again: true,
    async run(change, { store_id, customer, phone, product, spec, qty, price, need_date, remark }) {
      const store = store_id
        ? ((await branchesOf(change)).find(({ id }) => id === store_id) ?? refuse('门店不存在，可能已被删除'))
        : undefined
      const no = monthly('MD')(await nextCount(change, 'branch orders'))
      await change.sql`insert into branch_orders (company, id, order_no, store_id, store_name, customer, phone, product, spec,
          qty, price, amount, need_date, remark, status, day)
        values (${change.session.company}, ${newId()}, ${no}, ${store_id}, ${store?.name ?? ''}, ${checkedName(customer, '客户')}, ${phone},
          ${product}, ${spec}, ${qty}, ${price}, ${round(qty * price)}, ${checkedDay(need_date, '交期') || null}, ${remark}, ${'待确认' satisfies BranchStatus}, ${dayText()})`
      await audit(change, '门店接单', `${no} ${customer}`)
    },
  },

  'POST /store/orders/update': {
    right: edit,
    body: Editing({ id: Id }, BranchStep),
    async run(change, body) {
      const { sql, session } = change
      const order = mustFind(await orderOf(change))
      const { order_no, status } = edited(BranchStep, order, body)
      await sql`update branch_orders set status = ${status} where company = ${session.company} and id = ${body.id}`
      await countTakings(change, { ...order, status })
      await audit(change, '门店订单', `${order_no} ${status}`)
    },
  },

  'POST /store/orders/return': {
    right: edit,
    body: BroughtBack,
    async stands(change) {
      const { amount } = mustFind(await orderOf(change))
      return { amount }
    },
    async run(change, body) {
      const { sql, session } = change
      const order = mustFind(await orderOf(change))
      const { cancelled, done } = BRANCH_STATES[order.status]
      const qty = round(order.qty - body.qty, 6)
      const refund = round(body.refund)
      if (cancelled) refuse('该订单已取消')
      if (qty < 0) refuse(`该订单只有 ${order.qty}，不能退 ${body.qty}`)
      if (refund > order.amount) refuse(`退款不能超过订单金额 ${yuan(order.amount)}`)
      // Whoever has taken back too much completes the order again, with all that was sold.
      const left = qty
        ? { ...order, qty, amount: round(order.amount - refund) }
        : { ...order, status: '已取消' satisfies BranchStatus }
      await sql`update branch_orders set qty = ${left.qty}, amount = ${left.amount}, status = ${left.status}
        where company = ${session.company} and id = ${body.id}`
      if (done) await lowerTakings(change, saleOf(body), refund)
      await audit(change, '门店退货', `${order.order_no} 退 ${body.qty}，退款 ${yuan(refund)}`)
    },
  },

  'POST /store/orders/del': deletion(edit, '删除门店订单', async (change) => {
    const { sql, session, body } = change
    await dropTakings(change, saleOf(body))
    return sql`delete from branch_orders where company = ${session.company} and id = ${body.id} returning order_no as name`
  }),

  'GET /store/stats': {
    right: view,
    async run(reading) {
      const { sql, session } = reading
      const { company } = session
      const taken = await sql<{ day: string; store_id: number; amt: number; n: number }>`
        select day, store_id, sum(amount) as amt, count(*) as n from branch_orders
        where company = ${company} and day >= ${dayText(-31)} and status not in ${states(BRANCH_STATES, 'cancelled')} group by day, store_id`
      const totals = (rows: typeof taken) => ({
        amt: round(sum(rows, ({ amt }) => amt)),
        n: sum(rows, ({ n }) => n),
      })
      const month = taken.filter(({ day }) => day.startsWith(thisMonth()))
      const days = Array.from({ length: 14 }, (_, at) => dayText(at - 13))
      const statuses = await sql<{ status: BranchStatus; n: number }>`
        select status, count(*) as n from branch_orders where company = ${company} group by status`
      return {
        month: totals(month),
        trend: days.map((each) => ({
          d: each.slice(8),
          amt: totals(taken.filter(({ day }) => day === each)).amt,
        })),
        stores: (await branchesOf(reading))
          .map(({ id, name }) => ({ name, ...totals(month.filter(({ store_id }) => store_id === id)) }))
          .sort((a, b) => b.amt - a.amt),
        byStatus: Object.fromEntries(statuses.map(({ status, n }) => [status, n])),
      }
    },
  },
}

export const branchOrdersDue: Teller<Reminder> = {
  right: edit,
  async tell({ sql, session }) {
    const due = await sql<Pick<BranchOrder, 'customer' | 'order_no'> & { day: string }>`
      select customer, order_no, need_date as day from branch_orders where company = ${session.company}
        and status in ${states(BRANCH_STATES, 'open')} and need_date <= ${dayText()} order by need_date, id`
    return waitSince(due, '张门店订单', { icon: '🏬', view: 'vStore' })
  },
}

const orderOf = ({ sql, session, body }: InCompany & { body: ById }) =>
  sql<BranchOrder>`select id, order_no, status, qty, amount from branch_orders
    where company = ${session.company} and id = ${body.id}`

const saleOf = ({ id }: ById) => `counter ${id}`

/** What is sold at a counter belongs to the month's takings as the web shops' orders do: once it is completed. */
function countTakings(change: InCompany, { id, status, amount }: BranchOrder) {
  return setTakings(change, saleOf({ id }), BRANCH_STATES[status].done ? { amount } : undefined)
}

function branchesOf({ sql, session }: InCompany) {
  return sql<Branch>`select id, name, address, manager, phone from branches where company = ${session.company} order by id`
}
