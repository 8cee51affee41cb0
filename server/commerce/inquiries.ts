/** The company's side of its customers' inquiries. `public/inquiry.ts` takes them in. */
import type { TodoItems } from '../../api/workbench/todos'
import { type InquiriesApi, type Inquiry, InquiryStep } from '../../api/commerce/inquiries'
import { INQUIRY_STATES, type InquiryStatus } from '../../api/commerce/rules'
import { round } from '../../api/money'
import { ById, Editing, Id } from '../../api/schemas'
import { edited } from '../base/edits'
import { type Endpoints, audit } from '../base/endpoints'
import { limitOf } from '../base/input'
import { counted, type Waiting } from '../base/subsystem'
import { states } from '../base/database'
import { madeIn } from '../base/made-in'
import { settleNoticesOf } from '../messaging/notices'
import { deletion, mustFind, MOST_LISTED } from './rows'

const WAITING = states(INQUIRY_STATES, 'waiting')
export const inquiriesTables = madeIn(
  3,
  // `to_call`: the customer has a quote, and nobody has called them yet. The page has promised them that.
  `create table inquiries (
    company bigint not null, id bigint not null, receipt text not null unique, customer text not null, product text not null,
    qty text not null, spec text not null, phone text not null, need_date text not null, remark text not null,
    created_at text not null, quote double precision not null default 0, status text not null default '待报价',
    to_call bigint not null default 0, primary key (company, id))`,
  `create index inquiries_by_status on inquiries (company, status, id);
  create index inquiries_to_call on inquiries (company, id) where to_call = 1`,
)

/** Who answers them, and so hears of each. */
export const edit = { module: 'crm', edit: true } as const

export const waitingInquiries: Waiting<'inquiry'> = {
  type: 'inquiry',
  icon: '🌐',
  name: '客户询价',
  title: '客户在询价页面留下了需求，报价并联系客户后自动移除',
  sub: '有客户询价等待报价或联系',
  right: edit,
  async find({ sql, session: { company } }, most) {
    const rows = await sql<TodoItems['inquiry'] & { count: number }>`
      select id, customer, phone, product, qty, quote, substr(created_at, 1, 16) as time, count(*) over () as count
      from inquiries where company = ${company} and (status in ${WAITING} or to_call = 1) order by id limit ${most}`
    return counted(rows, ({ id, customer, phone, product, qty, quote, time }) => {
      return { id, customer, phone, product, qty, quote, time }
    })
  },
}

export const inquiries: Endpoints<InquiriesApi> = {
  // The newest, and all older ones whose customers wait.
  'GET /portal/orders': {
    right: { module: 'crm' },
    run: ({ json, session: { company }, query }) => json<Inquiry>`
      select id, customer, product, qty, spec, phone, need_date, remark, substr(created_at, 1, 16) as created_at, quote, status,
        to_call
      from inquiries where company = ${company} and (status in ${WAITING} or to_call = 1 or id >= (select min(id) from (
        select id from inquiries where company = ${company} order by id desc
        limit ${limitOf(query.limit, MOST_LISTED)}) newest))
      order by id desc`,
  },

  'GET /portal/stats': {
    right: { module: 'crm' },
    async run({ sql, session }) {
      const counted = await sql<{ status: InquiryStatus; n: number }>`
        select status, count(*) as n from inquiries where company = ${session.company} group by status`
      return Object.fromEntries(counted.map(({ status, n }) => [status, n]))
    },
  },

  'POST /portal/orders/update': {
    right: edit,
    body: Editing({ id: Id }, InquiryStep),
    async run(change, body) {
      const { sql, session } = change
      const inquiry = mustFind(
        await sql<Inquiry>`select customer, status, quote from inquiries
          where company = ${session.company} and id = ${body.id}`,
      )
      const { customer, status, quote } = edited(InquiryStep, inquiry, body)
      // Whoever has agreed to the quote was told of it.
      const toCall = quote === inquiry.quote ? 0 : 1
      await sql`update inquiries set status = ${status}, quote = ${round(quote)}, to_call = ${toCall}
        where company = ${session.company} and id = ${body.id}`
      await settleNoticesOf(change, '询价', body.id)
      await audit(change, '客户询价', `${customer} ${status}`)
    },
  },

  'POST /portal/orders/called': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const { customer } = mustFind(
        await sql<Inquiry>`update inquiries set to_call = 0
          where company = ${session.company} and id = ${body.id} returning customer`,
      )
      await audit(change, '已联系询价客户', customer)
    },
  },

  'POST /portal/orders/del': deletion(edit, '删除询价单', async (change) => {
    const { sql, session, body } = change
    await settleNoticesOf(change, '询价', body.id)
    return sql`delete from inquiries where company = ${session.company} and id = ${body.id} returning customer as name`
  }),
}
