/** The platform operator's view of all merchants. The system takes no money online, so nothing counts as paid. */
import { NO_RIGHT } from '../../api/refusals'
import { RUNS_COMPANY } from '../../api/rights'
import { Commission, type Merchant, type OperatorApi } from '../../api/commerce/operator'
import { DEMO_COMPANY } from '../../api/demo'
import type { Database } from '../base/database'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { putRow } from '../base/rows'

export const operatorTables = [
  `create table commissions (company bigint primary key, rate double precision not null)`,
]

/** Marks the company that the settings name as the operator, and no other. */
export function nameOperator(database: Database, company: number) {
  return database.change(
    ({ sql }) =>
      sql`update companies set platform = case when id = ${company} then 1 else 0 end where platform = 1 or id = ${company}`,
  )
}

const right = RUNS_COMPANY

export const operator: Endpoints<OperatorApi> = {
  'GET /isv/overview': {
    right,
    async run(reading) {
      await onlyOperator(reading)
      const [all] = await reading.sql<{ shops: number; rate: number | null }>`
        select count(*) as shops, (select rate from commissions where company = ${reading.session.company}) as rate from shops where company <> ${DEMO_COMPANY}`
      return {
        shops: all!.shops,
        rate: all!.rate ?? 0.1,
        paid_shops: 0,
        amount_month: 0,
        orders_month: 0,
        commission_month: 0,
      }
    },
  },

  'GET /isv/merchants': {
    right,
    async run(reading) {
      await onlyOperator(reading)
      const shops = await reading.sql<Merchant>`select name, slug, coalesce(domain, '') as domain,
          (select count(*) from shop_orders o where o.company = s.company and o.shop = s.id) as all_orders
        from shops s where company <> ${DEMO_COMPANY} order by id desc`
      const unpaid = { pay_enabled: false, auth_app_id: '', auth_at: '', paid_orders: 0, paid_amount: 0 }
      return { list: shops.map((shop) => ({ ...shop, ...unpaid })) }
    },
  },

  'GET /isv/orders': {
    right,
    async run(reading) {
      await onlyOperator(reading)
      return { list: [] }
    },
  },

  'POST /isv/config': {
    right,
    body: Commission,
    async run(change, { rate }) {
      await onlyOperator(change)
      await putRow(change.sql, 'commissions', { company: change.session.company }, { rate })
      await audit(change, '设置分润比例', `${rate}%`)
    },
  },
}

export async function onlyOperator({ sql, session }: InCompany) {
  const [operates] = await sql`select 1 as one from companies where id = ${session.company} and platform = 1`
  if (!operates) refuse(`${NO_RIGHT}，仅平台运营方的管理员可用`, 403)
}
