/** The company's side of its customers' inquiries. `public/inquiry.ts` takes them in. */
import { type InquiriesApi, type Inquiry, InquiryStep } from '../../api/commerce/inquiries'
import { round } from '../../api/money'
import { ById } from '../../api/schemas'
import type { Endpoints } from '../base/endpoints'
import { audit } from '../messaging/notices'
import { found } from './checks'

export const inquiriesTables = [
  `create table inquiries (
    company bigint not null, id bigint not null, receipt text not null unique, customer text not null, product text not null,
    qty text not null, spec text not null, phone text not null, need_date text not null, remark text not null,
    created_at text not null, quote double precision not null default 0, status text not null default '待报价',
    primary key (company, id))`,
]

const edit = { module: 'crm', edit: true } as const

export const inquiries: Endpoints<InquiriesApi> = {
  'GET /portal/orders': {
    right: { module: 'crm' },
    run: ({ json, session }) => json<Inquiry>`
      select id, customer, product, qty, spec, phone, need_date, remark, substr(created_at, 1, 16) as created_at, quote, status
      from inquiries where company = ${session.company} order by id desc`,
  },

  'POST /portal/orders/update': {
    right: edit,
    body: InquiryStep,
    async run(change) {
      const {
        sql,
        session,
        body: { id, status, quote },
      } = change
      const { customer } = found(
        await sql<Inquiry>`
        update inquiries set status = ${status}, quote = coalesce(${quote === undefined ? null : round(quote)}, quote)
        where company = ${session.company} and id = ${id} returning customer`,
      )
      await audit(change, '客户询价', `${customer} ${status}`)
      return null
    },
  },

  'POST /portal/orders/del': {
    right: edit,
    body: ById,
    async run(change) {
      const { sql, session, body } = change
      const { customer } = found(
        await sql<Inquiry>`delete from inquiries where company = ${session.company} and id = ${body.id} returning customer`,
      )
      await audit(change, '删除询价单', customer)
      return null
    },
  },
}
