/** Toll orders, and what is left of each customer's material. */
import { NewTollOrder, TollEdit, type TollOrder, type TollWorkApi } from '../../api/commerce/toll-work'
import { groupBy } from '../../api/groups'
import { BOOKKEEPING } from '../../api/finance/duties'
import { round, roundedYuan, sum } from '../../api/money'
import { ById, Editing, Id } from '../../api/schemas'
import { TOLL_STATES } from '../../api/commerce/rules'
import { dayText } from '../../api/times'
import type { Reminder } from '../../api/workbench/workbench'
import { checkedDay } from '../base/days'
import { edited } from '../base/edits'
import { type Endpoints, audit } from '../base/endpoints'
import { newId, states } from '../base/database'
import { limitOf } from '../base/input'
import type { InCompany } from '../base/lists'
import { monthly, nextCount } from '../base/numbers'
import type { Teller } from '../base/subsystem'
import { dayOf } from '../base/same-event'
import { inUnit } from '../../api/warehouse/units'
import { madeIn } from '../base/made-in'
import { notifyThoseWho } from '../messaging/notices'
import { checkedName } from '../org/people'
import { CUSTOMERS } from '../sales/customers/parties'
import { customerNamed } from '../sales/customers/typed-names'
import { mustFind, MOST_LISTED, waitSince } from './rows'
import { lowerFee } from './toll-bills'

export const tollWorkTables = madeIn(
  5,
  `create table toll_orders (
    company bigint not null, id bigint not null, order_no text not null, customer text not null, material text not null,
    in_qty double precision not null, price double precision not null, in_date text, due_date text,
    used_qty double precision not null default 0, out_qty double precision not null default 0,
    loss_qty double precision not null default 0, fee double precision not null default 0,
    status text not null default '待加工', party text not null default '', unit text not null default '件',
    done_day text not null default '', billed double precision not null default 0, primary key (company, id))`,
)

const view = { module: 'oem' } as const
const edit = { module: 'oem', edit: true } as const

const lossRateOf = (lost: number, used: number) => (used ? round((lost / used) * 100) : 0)

export const tollWork: Endpoints<Omit<TollWorkApi, 'GET /oem/unbilled' | 'POST /oem/bill'>> = {
  'GET /oem/stats': {
    right: view,
    async run(reading) {
      const sums = await reading.sql<Sums>`
        select customer, party, material, unit, count(*) as n, sum(in_qty) as inq, sum(used_qty) as used,
          sum(loss_qty) as lost, sum(fee) as fee
        from toll_orders where company = ${reading.session.company} group by customer, party, material, unit order by min(id)`
      const nameOf = await presentNames(reading)
      return {
        total: {
          n: sum(sums, ({ n }) => n),
          fee: round(sum(sums, ({ fee }) => fee)),
          lossRate: overallLossRate(sums),
        },
        // A renamed customer's material is one stock, and two of one name have a stock each.
        stock: [
          ...groupBy(
            sums,
            ({ party, customer, material }) => `${party || `?${customer}`} ${material}`,
          ).values(),
        ]
          .flatMap(byUnit)
          .map(([unit, own]) => {
            const [inq, used] = [sum(own, (each) => each.inq), sum(own, (each) => each.used)]
            return {
              customer: nameOf(own[0]!),
              material: own[0]!.material,
              unit,
              inq: round(inq, 3),
              used: round(used, 3),
              left: round(inq - used, 3),
            }
          }),
      }
    },
  },

  // The newest, and all older ones that are still worked on.
  'GET /oem/orders': {
    right: view,
    async run(reading, { limit }) {
      const { company } = reading.session
      const orders = await reading.sql<TollOrder>`
        select id, order_no, customer, party, material, in_qty, unit, price, in_date, due_date, used_qty, out_qty, loss_qty, fee, status
        from toll_orders where company = ${company} and (status not in ${states(TOLL_STATES, 'done')} or id >= (select min(id) from (
          select id from toll_orders where company = ${company} order by id desc
          limit ${limitOf(limit, MOST_LISTED)}) newest))
        order by id desc`
      const nameOf = await presentNames(reading)
      return orders.map((order) => ({
        ...order,
        customer: nameOf(order),
        lossRate: lossRateOf(order.loss_qty, order.used_qty),
      }))
    },
  },

  'POST /oem/orders': {
    right: edit,
    body: NewTollOrder,
    again: true,
    async run(change, body) {
      const { in_qty, unit = '', price, in_date, due_date } = body
      const material = body.material.trim()
      const known = await customerNamed(change, body.customer)
      const customer = checkedName(known?.name ?? body.customer, '客户名称')
      const order_no = monthly('OEM')(await nextCount(change, 'toll orders'))
      await change.sql`insert into toll_orders (company, id, order_no, customer, party, material, in_qty, unit, price, in_date, due_date)
        values (${change.session.company}, ${newId()}, ${order_no}, ${customer}, ${known?.id ?? ''}, ${material}, ${in_qty}, ${unit.trim() || '件'}, ${price},
          ${checkedDay(in_date, '来料日期') || null}, ${checkedDay(due_date, '交期') || null})`
      await audit(change, '来料登记', `${order_no} ${customer}`)
      return { order_no }
    },
  },

  'POST /oem/orders/update': {
    right: edit,
    body: Editing({ id: Id }, TollEdit),
    async run(change, body) {
      const { sql, session } = change
      const order = mustFind(
        await sql<TollOrder & { billed: number; done_day: string }>`
          select id, order_no, customer, party, price, used_qty, out_qty, loss_qty, fee, status, billed, done_day from toll_orders
          where company = ${session.company} and id = ${body.id}`,
      )
      const { id, order_no, price, used_qty, out_qty, loss_qty, status } = edited(TollEdit, order, body)
      const fee = round(price * out_qty)
      const [before, now] = [TOLL_STATES[order.status], TOLL_STATES[status]]
      const isNewlyDone = now.unbilled && !before.unbilled
      // What is counted again later was done on its own day, unless somebody says that more is done since its bill.
      const isMore = isNewlyDone && out_qty > order.out_qty
      const done_day = before.done && !isMore ? order.done_day : now.done ? dayOf(change) : dayText()
      await sql`update toll_orders set used_qty = ${used_qty}, out_qty = ${out_qty}, loss_qty = ${loss_qty},
        price = ${price}, fee = ${fee}, status = ${status}, done_day = ${done_day}
        where company = ${session.company} and id = ${id}`
      await audit(
        change,
        '登记加工',
        `${order_no} 已领 ${used_qty} 产出 ${out_qty} 损耗 ${loss_qty} ${status}${price === order.price ? '' : ` 单价 ${price}`}`,
      )
      const isCorrected = order.billed > 0 && fee !== order.fee
      if ((isNewlyDone || isCorrected) && fee !== order.billed) {
        const title = isCorrected ? '🏭 来料加工费有变，请更正应收' : '🏭 来料加工完成，请登记应收'
        const billed = isCorrected ? `，已登记应收 ${roundedYuan(order.billed)}` : ''
        const text = `${(await presentNames(change))(order)} ${order_no} 加工费 ${roundedYuan(fee)}${billed}`
        await notifyThoseWho(change, BOOKKEEPING, title, text, '加工费', order_no)
      }
    },
  },

  'POST /oem/orders/del': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const deleted = mustFind(
        await sql<TollOrder & { party: string; billed: number; done_day: string }>`delete from toll_orders
          where company = ${session.company} and id = ${body.id} returning order_no, customer, party, billed, status, done_day`,
      )
      if (deleted.billed) await lowerFee(change, deleted, deleted.billed)
      // Whoever mistyped it enters it anew, and its work was done when it was.
      const { status, done_day: day } = deleted
      const mistake = TOLL_STATES[status].done ? { day, named: [status] } : undefined
      await audit(change, '删除加工单', deleted.order_no, mistake)
    },
  },
}

interface Sums extends Pick<TollOrder, 'customer' | 'party' | 'material' | 'fee'> {
  unit: string
  n: number
  inq: number
  used: number
  lost: number
}

/** The sums in as few units as possible: 50 kg and 1 吨 are 1,050 kg, but no number of boxes. */
function byUnit(sums: Sums[]) {
  const units = new Map<string, Sums[]>()
  for (const each of sums) {
    const unit = [...units.keys()].find((held) => inUnit(1, each.unit, held)) ?? each.unit
    const converted = (qty: number) => inUnit(qty, each.unit, unit)!
    const same = { ...each, inq: converted(each.inq), used: converted(each.used), lost: converted(each.lost) }
    units.set(unit, [...(units.get(unit) ?? []), same])
  }
  return [...units]
}

/** Kilograms can't be added to boxes, so each unit's own rate counts by the number of its orders. */
function overallLossRate(sums: Sums[]) {
  const started = byUnit(sums.filter(({ used }) => used)).map(([, own]) => ({
    n: sum(own, ({ n }) => n),
    rate: sum(own, ({ lost }) => lost) / sum(own, ({ used }) => used),
  }))
  const orders = sum(started, ({ n }) => n)
  return orders ? round((sum(started, ({ n, rate }) => n * rate) / orders) * 100) : 0
}

async function presentNames(reading: InCompany) {
  const names = new Map((await CUSTOMERS.all(reading)).map(({ id, name }) => [id, name]))
  return ({ party, customer }: Pick<TollOrder, 'party' | 'customer'>) => names.get(party) ?? customer
}

export const tollWorkDue: Teller<Reminder> = {
  right: edit,
  async tell(reading) {
    const { sql, session } = reading
    const due = await sql<Pick<TollOrder, 'customer' | 'party' | 'order_no'> & { day: string }>`
      select customer, party, order_no, due_date as day from toll_orders where company = ${session.company}
        and status not in ${states(TOLL_STATES, 'done')} and due_date <= ${dayText()} order by due_date, id`
    const nameOf = await presentNames(reading)
    const named = due.map((each) => ({ ...each, customer: nameOf(each) }))
    return waitSince(named, '单来料加工', { icon: '🏭', view: 'vOEM' })
  },
}
