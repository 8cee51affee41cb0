/** Customers as the ERP screens have them. */
import { isEdit } from '../../../api/edits'
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { type Customer, PartyId } from '../../../api/sales/customers/parties'
import { archiveTotals, cusDue, mayOpenParty, pickerNames } from '../../../api/sales/customers/party-rules'
import { type Account, CustomerForm, type DeskApi } from '../../../api/sales/orders/desk'
import { SEES_INVOICES } from '../../../api/sales/orders/duties'
import { cusAging } from '../../../api/sales/orders/rules'
import { Saving } from '../../../api/schemas'
import { declared, edited, trimmed } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { checkedName } from '../../org/people'
import { heldAs, inRowNames } from '../customers/former-names'
import { addCustomer, CUSTOMERS, firstTeam, namesOfCustomers } from '../customers/parties'
import { ordered, ordersOf } from './orders'
import { agesByCustomer } from './receivables/owed'
import { invoicedByOrder } from './receivables/invoices'
import { goodsOf } from './chain/store'
import { CHAIN_ORDERS, ERP, ERP_EDIT } from './records'

/**
 * The part of the desk's interface that is answered here. `Pick` makes the compiler demand an
 * endpoint for each of these keys, so a new one has to be added in both places.
 */
type Own =
  | 'GET /sales/accounts'
  | 'GET /sales/turnovers'
  | 'GET /sales/customer-names'
  | 'GET /sales/customer-orders'
  | 'GET /sales/invoice-titles'
  | 'GET /sales/account-totals'
  | 'POST /bizdata/customer/save'

/** The demonstration has no such figures: its ages are estimated. */
const realAges = (reading: InCompany) => (isDemoCompany(reading) ? undefined : agesByCustomer(reading))

/** Tells which customer it is, where several have the name. */
async function labels(reading: InCompany) {
  const names = await namesOfCustomers(reading)
  // Undefined means that the name alone is enough. Only a text that differs from the plain name is
  // passed on as a label.
  return ({ id, name }: Pick<Customer, 'id' | 'name'>) => (names.get(id) === name ? undefined : names.get(id))
}

export const accounts: Endpoints<Pick<DeskApi, Own>> = {
  'GET /sales/accounts': {
    right: ERP,
    async run(reading) {
      const ages = await realAges(reading)
      const label = await labels(reading)
      // Lists all customers, also those whose record the caller may not open; `isOpen` tells the
      // screen which is which.
      return (await CUSTOMERS.all(reading)).map((customer): Account => {
        const { id, name, term } = customer
        const due = cusDue(customer)
        // Estimates are used only where there are no real ages at all. In a real company, a
        // customer missing from the ages gets four zeros below, not an estimate.
        const bands = ages ? ages.get(id)?.bands : cusAging(id, due)
        const isOpen = mayOpenParty(customer, reading.session)
        return { id, name, label: label(customer), term, due, bands: bands ?? [0, 0, 0, 0], isOpen }
      })
    },
  },

  'GET /sales/turnovers': {
    right: ERP,
    async run(reading) {
      const ages = await realAges(reading)
      const orders = groupBy(await ordered(reading), ({ party }) => party)
      const label = await labels(reading)
      return (await CUSTOMERS.all(reading)).map((customer) => {
        const { id, name, term, back } = customer
        // This `ordered` hides the imported function of the same name, but only inside the
        // callback; the call above still reaches the function.
        const ordered = sum(orders.get(id) ?? [], ({ amount }) => amount)
        // Stays undefined in the demonstration, which has no real ages. Elsewhere a customer
        // without an entry counts as 0 days late.
        const owed = ages && { due: cusDue(customer), lateDays: ages.get(id)?.lateDays ?? 0 }
        return { name, label: label(customer), term, back, ordered, owed }
      })
    },
  },

  'GET /sales/customer-names': {
    right: SEES_INVOICES,
    // `name` is the text to pick, `title` the customer's own name. `customerNamed` compares what
    // was typed with the same `pickerNames`, so a chosen entry leads back to its customer.
    run: async (reading) =>
      [...pickerNames(await CUSTOMERS.all(reading))].map(([{ id, back, name: title }, name]) => ({
        id,
        name,
        back,
        title,
      })),
  },

  'GET /sales/customer-orders': {
    right: SEES_INVOICES,
    async run(reading, query) {
      // Without an id the first customer of the list is taken. An id that finds nobody yields an
      // empty list of orders.
      const customer = query.id ? await CUSTOMERS.get(reading, query.id) : (await CUSTOMERS.all(reading))[0]
      const orders = customer ? await ordersOf(reading, customer) : []
      const invoiced = await invoicedByOrder(reading)
      const chained = customer ? await CHAIN_ORDERS.all(reading, { of: customer.id }) : []
      // Maps an order number to what its goods may be called. An item with sku A1 and name 杯 gives
      // A1, 杯 and 成品·杯.
      const goods = new Map(
        chained.map((order) => {
          const own = order.items.map((_, item) => goodsOf(order, item))
          // What production has made for another order is called so in the store.
          return [order.order_no, own.flatMap(({ sku, name }) => [sku, name, `成品·${name}`])]
        }),
      )
      return orders.map(({ id, prod, amount = 0, st }) => {
        // The tax of an odd amount may leave a part of a fen.
        const left = round(amount - (invoiced.get(id) ?? 0))
        // Never negative: an order of 100 with 120 invoiced has -20 left and answers 0.
        const uninvoiced = exceeds(left, 0) ? left : 0
        // `goods` is undefined for an order that isn't among the chain orders.
        return { id, prod, amount, st, uninvoiced, goods: goods.get(id) }
      })
    },
  },

  'GET /sales/invoice-titles': {
    right: SEES_INVOICES,
    run: async (reading) =>
      (await CUSTOMERS.all(reading)).slice(0, 8).map(({ name, taxno }) => ({ name, taxno })),
  },

  'GET /sales/account-totals': {
    right: ERP,
    async run(reading) {
      const customers = await CUSTOMERS.all(reading)
      const { all, active, paused } = archiveTotals(customers)
      // Adds up the figures kept on the customers' records instead of going through the orders.
      return {
        all,
        active,
        paused,
        amt: sum(customers, ({ amt }) => amt),
        back: sum(customers, ({ back }) => back),
        due: sum(customers, cusDue),
      }
    },
  },

  'POST /bizdata/customer/save': {
    right: ERP_EDIT,
    body: Saving({ id: PartyId }, CustomerForm),
    async run(change, body) {
      // `seen` rather than `get`, so that only a customer visible to the caller can be edited.
      const before = isEdit(body)
        ? ((await CUSTOMERS.seen(change, body.id)) ?? refuse('档案不存在，或无查看权限'))
        : undefined
      // The edit is worked out in the form's names, which is why the stored customer first goes
      // through `formOf`. `inRowNames` then turns the result into the names of the record. Without
      // that step, the spread below would add the form's names beside the record's fields and
      // leave those unchanged.
      const fields = trimmed(
        inRowNames(
          before && isEdit(body)
            ? edited<CustomerForm>(CustomerForm, formOf(before), body)
            : declared(CustomerForm, body as CustomerForm),
        ),
      )
      // Trimming has come first, so a name of nothing but spaces is empty here and refused.
      checkedName(fields.name || refuse('请填写客户名称'), '客户名称')
      // Spreading `before` first keeps what the form doesn't carry. Only a new customer is given a
      // team, taken from the caller's session.
      const { id, name } = before
        ? await CUSTOMERS.put(change, { ...before, ...fields })
        : await addCustomer(change, { ...fields, ...firstTeam(change.session) })
      await audit(change, before ? '编辑客户' : '新增客户', name)
      // Answers in the form's naming, where the name is `n`.
      return { id, n: name }
    },
  },
}

/** The customer in the names of the form, which other programs may send, too. */
const formOf = (customer: Customer) =>
  Object.fromEntries(
    Object.keys(CustomerForm.properties).map((name) => [name, customer[heldAs(name) as keyof Customer]]),
  ) as CustomerForm
