/** The CRM's customers. They are the archive's records, and the same people see them. */
import { ASSIGNING } from '../../../api/sales/customers/duties'
import { isEdit } from '../../../api/edits'
import { groupBy } from '../../../api/groups'
import type { Stamps } from '../../../api/lists'
import { round, sum } from '../../../api/money'
import {
  type CrmApi,
  type CrmCustomer,
  CrmFollow,
  type CrmRow,
  CustomerFields,
  NewCrmProduct,
  NewCustomer,
} from '../../../api/sales/customers/crm'
import { amountOf, isOpen } from '../../../api/sales/customers/crm-rules'
import type { Customer } from '../../../api/sales/customers/parties'
import { cusDue, customerId, daysOfTerm, termOfDays } from '../../../api/sales/customers/party-rules'
import type { Opportunity } from '../../../api/sales/customers/pipeline'
import { customerState } from '../../../api/sales/customers/states'
import { ById, Id, Saving } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { mayUse } from '../../base/caller'
import { checkedDay } from '../../base/days'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { List } from '../../base/lists'
import { audit } from '../../base/audit'
import { checkedName } from '../../org/people'
import { dropFile } from '../../shell/files'
import { addFollow, productOf, saveProduct } from './archive'
import {
  addCustomer,
  CUSTOMERS,
  editedTeam,
  firstTeam,
  namesOfCustomers,
  seenCustomer,
  seenParty,
  teamsNow,
} from './parties'
import { CONTACTS, CONTRACTS, FOLLOWS, newestFirst, OPPORTUNITIES, PRODUCTS, VISITS } from './records'
import { dealingsOf } from './trade'
import { typedFigure } from './typed'

export const READ = { module: 'crm' } as const
export const EDIT = { module: 'crm', edit: true } as const

export const crm: Endpoints<CrmApi> = {
  'GET /crm/dashboard': {
    right: READ,
    async run(reading) {
      const today = dayText()
      const month = today.slice(0, 7)
      const customers = await CUSTOMERS.shown(reading)
      const opps = await OPPORTUNITIES.shown(reading)
      const open = opps.filter(isOpen)
      const won = opps.filter(({ won_on }) => won_on.startsWith(month))
      return {
        customers: customers.length,
        customers_new: customers.filter(({ createdAt }) => createdAt.startsWith(month)).length,
        opps: open.length,
        opps_amount: amountOf(open),
        won_count: won.length,
        won_amount: amountOf(won),
        follow_todo: customers.filter((each) => needsFollow(each, today)).length,
      }
    },
  },

  'GET /crm/customer/list': {
    right: READ,
    async run(reading) {
      const kw = reading.query.kw?.trim().toLowerCase()
      const matches = ({ n, short, contact, ph }: Customer) =>
        !kw || `${n}\n${short}\n${contact}\n${ph}`.toLowerCase().includes(kw)
      const opps = groupBy(await OPPORTUNITIES.all(reading), ({ customer_id }) => customer_id)
      const today = dayText()
      const names = await namesOfCustomers(reading)
      const found = (await CUSTOMERS.shown(reading)).filter(matches).toReversed()
      // Whoever has no limit takes up none of it.
      const limited = found.filter(({ credit }) => credit)
      const [limit, used] = [sum(limited, ({ credit }) => credit), sum(limited, cusDue)]
      const sent = found.slice(0, Number(reading.query.most) || undefined).map(await teamsNow(reading))
      return {
        list: sent.map((each) => ({
          ...crmRow(each, opps.get(each.rid) ?? [], today),
          label: names.get(each.id) ?? each.n,
        })),
        count: found.length,
        credit: { limit, used, free: round(limit - used), over: found.filter(isOver).length },
      }
    },
  },

  'GET /crm/customer/detail': {
    right: READ,
    async run(reading) {
      const customer = await seenCustomer(reading, Number(reading.query.id))
      const { id, rid, amt, back, cnt } = customer
      const { chainOrders, receivables } = await dealingsOf(reading, customer)
      return {
        customer: crmCustomer((await teamsNow(reading))(customer)),
        sales_total: amt,
        order_count: cnt,
        ar: { received: back, balance: cusDue(customer) },
        orders: chainOrders,
        payments: receivables,
        contacts: await CONTACTS.all(reading, { of: id }),
        products: await PRODUCTS.all(reading, { of: id }),
        opps: await newestFirst(reading, OPPORTUNITIES, rid),
        contracts: (await newestFirst(reading, CONTRACTS, id)).map(({ no, name, amount, sign, demo }) => {
          return { no, title: name, amount, sign_date: sign, demo }
        }),
        follows: (await newestFirst(reading, FOLLOWS, id)).map(({ at, way, by, txt, next }) => {
          return { at, type: way, owner: by, content: txt, next_date: next }
        }),
      }
    },
  },

  'POST /crm/customer/save': {
    right: EDIT,
    body: Saving({ id: Id }, NewCustomer),
    async run(change) {
      const { body, session } = change
      const before = isEdit(body)
        ? await seenCustomer(change, body.id)
        : await addCustomer(change, { n: body.name ?? '', ...firstTeam(session) })
      const edit = isEdit(body) ? body : { was: {}, now: body }
      const was = crmCustomer((await teamsNow(change))(before))
      const now: TypedCustomer = isEdit(body)
        ? edited<TypedCustomer>(CustomerFields, was, body)
        : { ...was, ...declared(NewCustomer, body) }
      const team = mayUse(session, ASSIGNING) ? await editedTeam(change, before, edit) : {}
      const after = await CUSTOMERS.put(change, { ...recordOf(before, was, now), ...team })
      await audit(
        change,
        isEdit(body) ? '编辑客户' : '新增客户',
        `${after.id} ${after.n} 额度 ¥${after.credit}`,
      )
      return { id: after.rid }
    },
  },

  'POST /crm/customer/del': {
    right: EDIT,
    body: ById,
    async run(change) {
      const customer = await seenCustomer(change, change.body.id)
      const { id, rid, avatar } = customer
      const business = [
        await CONTRACTS.all(change, { of: id }),
        ...Object.values(await dealingsOf(change, customer)),
      ]
      if (customer.cnt || cusDue(customer) || business.flat().length)
        refuse('该客户有合同、订单或应收，不能删除；可把状态改为「暂停」')
      for (const rows of [CONTACTS, FOLLOWS, VISITS, PRODUCTS] as List<any>[])
        for (const row of await rows.all(change, { of: id })) await rows.remove(change, row.id)
      for (const opp of await OPPORTUNITIES.all(change, { of: rid }))
        await OPPORTUNITIES.put(change, { ...opp, customer_id: 0, customer_name: customer.n })
      if (avatar) await dropFile(change.sql, change.session.company, avatar)
      await CUSTOMERS.remove(change, id)
      await audit(change, '删除客户', `${id} ${customer.n}`)
      return null
    },
  },

  'POST /crm/product/save': {
    right: EDIT,
    body: Saving({ id: Id }, NewCrmProduct),
    async run(change) {
      const { body } = change
      const party = isEdit(body) ? (await productOf(change, body.id)).party : customerId(body.customer_id)
      const { id } = await saveProduct(change, (await seenParty(change, party)).id, body, '品名')
      return { id }
    },
  },

  'POST /crm/follow/save': {
    right: EDIT,
    body: CrmFollow,
    async run(change) {
      const { customer_id, type, content, next_date } = change.body
      const customer = await seenCustomer(change, customer_id)
      await addFollow(change, customer, content, type, checkedDay(next_date, '下次跟进日'))
      return null
    },
  },
}

/** A customer begins without a limit. */
const isOver = (customer: Customer) => customer.credit > 0 && cusDue(customer) > customer.credit

const needsFollow = ({ nextFollow }: Customer, today: string) => nextFollow !== '' && nextFollow <= today

function crmCustomer(customer: Customer & Stamps): CrmCustomer {
  return {
    id: customer.rid,
    name: customer.n,
    short_name: customer.short,
    contact: customer.contact,
    phone: customer.ph,
    level: (['A', 'B', 'C', 'D'] as const).find((level) => customer.lv.includes(level)) ?? '',
    industry: customer.industry,
    source: customer.source,
    owner: customer.owner,
    collabs: customer.collabs.join(),
    cus_type: customer.type,
    status: customerState(customer).active ? 1 : 0,
    credit_limit: customer.credit,
    credit_days: daysOfTerm(customer.term),
    next_follow: customer.nextFollow,
    taxno: customer.tax,
    addr: customer.addr,
    remark: customer.note,
    demo: customer.demo,
  }
}

function crmRow(customer: Customer & Stamps, opps: Opportunity[], today: string): Omit<CrmRow, 'label'> {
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
type TypedCustomer = Omit<CrmCustomer, 'status' | 'credit_limit' | 'credit_days'> &
  Pick<CustomerFields, 'status' | 'credit_limit' | 'credit_days'>

/**
 * The record after a CRM save. The CRM shows level, status and terms more coarsely than the archive keeps them
 * ("已终止" as paused, "货到付款" as 0 days), so each stays as it is unless the user chose another.
 */
function recordOf(before: Customer & Stamps, was: CrmCustomer, now: TypedCustomer) {
  const days = typedFigure(now.credit_days, '账期', 30)
  if (!Number.isInteger(days)) refuse('账期请填整数')
  const isActive = Boolean(Number(now.status))
  const changes = {
    name: { n: checkedName(now.name, '客户名称') },
    short_name: { short: now.short_name },
    contact: { contact: now.contact },
    phone: { ph: now.phone },
    industry: { industry: now.industry },
    source: { source: now.source },
    cus_type: { type: now.cus_type },
    credit_limit: { credit: typedFigure(now.credit_limit, '信用额度') },
    next_follow: { nextFollow: checkedDay(now.next_follow, '下次跟进日') },
    taxno: { tax: now.taxno },
    addr: { addr: now.addr },
    remark: { note: now.remark },
    level: { lv: now.level === was.level ? before.lv : `${now.level} 级` },
    credit_days: { term: days === was.credit_days ? before.term : termOfDays(days) },
    status: { st: isActive === Boolean(was.status) ? before.st : isActive ? '合作中' : '暂停' },
    // `editedTeam` knows who these are.
    owner: {},
    collabs: {},
  } satisfies Record<keyof CustomerFields, Partial<Customer>>
  const after: Customer & Stamps = Object.assign({ ...before }, ...Object.values(changes))
  if (!before.demo) return after
  const texts = before.demo === true ? Object.keys(before) : before.demo
  return { ...after, demo: texts.filter((name) => Reflect.get(before, name) === Reflect.get(after, name)) }
}
