/** What a company's registration means to the service providers. */
import type { Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { hasOperator } from '../operator'
import { addLead, closeDeal, leadsNamed, takeLead } from './lead-records'

interface Referrer {
  provider: number
  staff: number
  name: string
}

/** Whose code it is: a provider's, or the sales code of one of its staff. No code is nobody's; a wrong one is refused. */
export async function referrerOf(sql: Sql, code: string) {
  if (!code.trim()) return undefined
  const [referrer] = await sql<Referrer>`
    select a.provider, case when a.boss = 1 then 0 else a.id end as staff, p.name
    from provider_accounts a join providers p on p.id = a.provider
    where a.code = ${code.trim().toUpperCase()} and a.status = 1`
  return referrer ?? refuse('推荐码无效，请核对后重填，或留空')
}

type Registered = Record<'name' | 'contact' | 'phone' | 'province' | 'city' | 'industry' | 'scale', string>

/**
 * A new company becomes its referrer's customer. Without one it enters the city pool, unless it is a lead already.
 * Answers whether the operator is to find it a provider.
 */
export async function enterCustomer(sql: Sql, customer: number, registered: Registered, referrer?: Referrer) {
  if (!referrer && !(await hasOperator(sql))) return false
  // A lead that another provider holds stays that provider's, so the referrer gets one of its own.
  const namesakes = (await leadsNamed(sql, registered.name)).filter((lead) => !lead.customer)
  const lead = namesakes.find(({ provider }) => !referrer || !provider || provider === referrer.provider)
  const id =
    lead?.id ??
    (await addLead(sql, {
      ...registered,
      district: '',
      street: '',
      region: registered.province + registered.city,
      remark: '',
    }))
  await sql`update provider_leads set customer = ${customer} where id = ${id}`
  if (!referrer) return true
  if (!lead?.provider) await takeLead(sql, id, referrer, 'new')
  if (lead?.stage !== 'deal') await closeDeal(sql, id, referrer)
  return false
}
