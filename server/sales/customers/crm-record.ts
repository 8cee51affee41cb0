/** A customer's record as the CRM has it, in its own field names, and back again. */
import { round } from '../../../api/money'
import type { CrmCustomer, CrmRow, CustomerFields } from '../../../api/sales/customers/crm'
import { amountOf } from '../../../api/sales/customers/crm-rules'
import type { Customer } from '../../../api/sales/customers/parties'
import { cusDue, daysOfTerm, termOfDays } from '../../../api/sales/customers/party-rules'
import type { Opportunity } from '../../../api/sales/customers/pipeline'
import { customerState } from '../../../api/sales/customers/states'
import { checkedDay } from '../../base/days'
import { refuse } from '../../base/endpoints'
import { checkedName } from '../../org/people'
import { typedFigure } from './typed'

/** A customer begins without a limit. */
export const isOver = (customer: Customer) => customer.credit > 0 && cusDue(customer) > customer.credit

export const needsFollow = ({ nextFollow }: Customer, today: string) =>
  nextFollow !== '' && nextFollow <= today

export function crmCustomer(customer: Customer): CrmCustomer {
  return {
    id: customer.rid,
    name: customer.name,
    short_name: customer.short_name,
    contact: customer.contact,
    phone: customer.phone,
    level: (['A', 'B', 'C', 'D'] as const).find((level) => customer.level.includes(level)) ?? '',
    industry: customer.industry,
    source: customer.source,
    owner: customer.owner,
    collabs: customer.collabs.join(),
    cus_type: customer.type,
    status: customerState(customer).active ? 1 : 0,
    credit_limit: customer.credit,
    credit_days: daysOfTerm(customer.term),
    next_follow: customer.nextFollow,
    taxno: customer.taxno,
    addr: customer.addr,
    remark: customer.remark,
  }
}

export function crmRow(
  customer: Customer,
  opps: Opportunity[],
  today: string,
): Omit<CrmRow, 'label' | 'unbilled'> {
  const used = cusDue(customer)
  return Object.assign(crmCustomer(customer), {
    need_follow: needsFollow(customer, today),
    opp_count: opps.length,
    opp_amount: amountOf(opps),
    ar_balance: used,
    used,
    over: isOver(customer),
    available: round(customer.credit - used),
    sales_total: customer.amt,
    received_total: customer.back,
    order_count: customer.cnt,
  })
}

/** The CRM's view of a customer, with what a user typed. */
export type TypedCustomer = Omit<CrmCustomer, 'status' | 'credit_limit' | 'credit_days'> &
  Pick<CustomerFields, 'status' | 'credit_limit' | 'credit_days'>

/**
 * The record after a CRM save. The CRM shows level, status and terms more coarsely than the archive keeps them
 * ("已终止" as paused, "货到付款" as 0 days), so each stays as it is unless the user chose another.
 */
export function recordOf(before: Customer, was: CrmCustomer, now: TypedCustomer) {
  const days = typedFigure(now.credit_days, '账期', 30)
  if (!Number.isInteger(days)) refuse('账期请填整数')
  const isActive = Boolean(Number(now.status))
  const changes = {
    name: { name: checkedName(now.name, '客户名称') },
    short_name: { short_name: now.short_name },
    contact: { contact: now.contact },
    phone: { phone: now.phone },
    industry: { industry: now.industry },
    source: { source: now.source },
    cus_type: { type: now.cus_type },
    credit_limit: { credit: typedFigure(now.credit_limit, '信用额度') },
    next_follow: { nextFollow: checkedDay(now.next_follow, '下次跟进日') },
    taxno: { taxno: now.taxno },
    addr: { addr: now.addr },
    remark: { remark: now.remark },
    level: { level: now.level === was.level ? before.level : `${now.level} 级` },
    credit_days: { term: days === was.credit_days ? before.term : termOfDays(days) },
    status: { st: isActive === Boolean(was.status) ? before.st : isActive ? '合作中' : '暂停' },
    // `editedTeam` knows who these are.
    owner: {},
    collabs: {},
  } satisfies Record<keyof CustomerFields, Partial<Customer>>
  return Object.assign({ ...before }, ...Object.values(changes)) as Customer
}
