/** What the CRM shows of the customers. They are the archive's records, and the same people see them. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import type { CrmApi } from '../../../api/sales/customers/crm'
import { amountOf, FOLLOW_WAYS, type FollowWay, isOpen } from '../../../api/sales/customers/crm-rules'
import type { Customer } from '../../../api/sales/customers/parties'
import { cusDue, mayOpenParty } from '../../../api/sales/customers/party-rules'
import { dayText } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import { crmCustomer, crmRow, isOver, needsFollow } from './crm-record'
import { CUSTOMERS, namesOfCustomers, seenCustomer, teamsNow } from './parties'
import {
  CONTACTS,
  CONTRACTS,
  FOLLOWS,
  inOneHistory,
  newestFirst,
  OPPORTUNITIES,
  PRODUCTS,
  VISITS,
} from './records'
import { unbilledOf } from '../orders/receivables/credit'
import { dealingsOf } from './trade'

export const READ = { module: 'crm' } as const
export const EDIT = { module: 'crm', edit: true } as const

export const crm: Endpoints<Pick<CrmApi, Extract<keyof CrmApi, `GET ${string}`>>> = {
  'GET /crm/dashboard': {
    right: READ,
    async run(reading) {
      const today = dayText()
      // Days are texts that begin with year and month, so '2026-02-14' gives '2026-02', and
      // `startsWith` finds the days of that month.
      const month = today.slice(0, 7)
      const customers = await CUSTOMERS.shown(reading)
      const opps = await OPPORTUNITIES.shown(reading)
      const open = opps.filter(isOpen)
      // What counts is the day of winning, not whether the customer still exists. An opportunity
      // detached by a deletion stays in the month's figures.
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
    async run(reading, query) {
      const kw = (query.kw ?? '').trim().toLowerCase()
      // Numbers and Chinese have no capitals, so thousands of names needn't be turned into small letters.
      const hasCapitals = kw !== kw.toUpperCase()
      const holds = (text: string) => (hasCapitals ? text.toLowerCase() : text).includes(kw)
      const matches = ({ name, short_name, contact, phone }: Customer) =>
        holds(name) || holds(short_name) || holds(contact) || holds(phone)
      // Grouped once by `rid`, so that each row below finds its opportunities without going
      // through the whole list again.
      const opps = groupBy(await OPPORTUNITIES.all(reading), ({ customer_id }) => customer_id)
      const today = dayText()
      const found = (await CUSTOMERS.all(reading))
        .filter((each) => matches(each) && mayOpenParty(each, reading.session))
        .toReversed()
      // Whoever has no limit takes up none of it.
      const limited = found.filter(({ credit }) => credit)
      // Summed over everything found, before `most` cuts the list, so the totals don't depend on
      // how many rows are sent. With limits of 5000 and none, and 2000 owed by each, `limit` is
      // 5000 and `used` 2000, not 4000.
      const [limit, used] = [sum(limited, ({ credit }) => credit), sum(limited, cusDue)]
      // Without `most`, `Number(undefined)` is NaN, which becomes undefined, and `slice` then
      // keeps the whole list; 0 does the same. `teamsNow` is awaited once, and the function it
      // gives is applied to the rows being sent.
      const sent = found.slice(0, Number(query.most) || undefined).map(await teamsNow(reading))
      const names = await namesOfCustomers(reading, sent)
      // Unbilled orders are worked out just for the rows being sent that have a limit. The others
      // show 0, which doesn't mean that they have none.
      const unbilled = await unbilledOf(
        reading,
        sent.filter(({ credit }) => credit),
      )
      return {
        list: sent.map((each) => ({
          ...crmRow(each, opps.get(each.rid) ?? [], today),
          label: names.get(each.id) ?? each.name,
          unbilled: unbilled.get(each.id) ?? 0,
        })),
        count: found.length,
        credit: { limit, used, free: round(limit - used), over: found.filter(isOver).length },
      }
    },
  },

  'GET /crm/customer/detail': {
    right: READ,
    async run(reading, query) {
      const customer = await seenCustomer(reading, Number(query.id))
      // Both keys are needed: opportunities are filed under the number `rid`, the other rows read
      // below under the archive's text `id`.
      const { id, rid, amt, back, cnt } = customer
      const { chainOrders, receivables } = await dealingsOf(reading, customer)
      return {
        customer: crmCustomer((await teamsNow(reading))(customer)),
        sales_total: amt,
        order_count: cnt,
        ar: { received: back, balance: cusDue(customer) },
        unbilled: (await unbilledOf(reading, [customer])).get(id) ?? 0,
        orders: chainOrders,
        payments: receivables,
        contacts: await CONTACTS.all(reading, { of: id }),
        products: await PRODUCTS.all(reading, { of: id }),
        opps: await newestFirst(reading, OPPORTUNITIES, rid),
        contracts: (await newestFirst(reading, CONTRACTS, id)).map(({ no, name, amount, sign }) => {
          return { no, title: name, amount, sign_date: sign }
        }),
        follows: inOneHistory(
          await newestFirst(reading, FOLLOWS, id),
          (await newestFirst(reading, VISITS, id)).map((visit) => {
            // Visits are given the shape of follow-ups so that both fit into one history. They
            // carry no next date, and their way is worked out from the archive's free text.
            return { ...visit, way: wayOf(visit.type), next: '' }
          }),
        ).map(({ at, way, by, txt, next }) => {
          return { at, type: way, owner: by, content: txt, next_date: next }
        }),
      }
    },
  },
}

/** What the CRM calls the archive's 电话沟通. */
function wayOf(type: string) {
  // The first way with a name that the text begins with wins, so the order of the keys in
  // `FOLLOW_WAYS` matters. A text that begins with none of the names becomes 'other'.
  const ways = Object.keys(FOLLOW_WAYS) as FollowWay[]
  return ways.find((way) => FOLLOW_WAYS[way].some((name) => type.startsWith(name))) ?? 'other'
}
