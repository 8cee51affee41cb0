/** What the CRM's users change: customers, their products and the history of contacts. */
import { yuan } from '../../../api/money'
import { isEdit } from '../../../api/edits'
import {
  type CrmApi,
  CrmFollow,
  CustomerFields,
  NewCrmProduct,
  NewCustomer,
} from '../../../api/sales/customers/crm'
import { ASSIGNING } from '../../../api/sales/customers/duties'
import { cusDue, customerId } from '../../../api/sales/customers/party-rules'
import { ById, Id, Saving } from '../../../api/schemas'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { mayUse } from '../../base/caller'
import { checkedDay } from '../../base/days'
import { declared, edited } from '../../base/edits'
import type { List } from '../../base/lists'
import { dropFile } from '../../base/files'
import { addFollow, productOf, saveProduct } from './archive'
import { EDIT } from './crm'
import { crmCustomer, recordOf, type TypedCustomer } from './crm-record'
import {
  addCustomer,
  CUSTOMERS,
  editedTeam,
  firstTeam,
  seenCustomer,
  seenParty,
  teamsNow,
  tellOwner,
} from './parties'
import { CONTACTS, CONTRACTS, FOLLOWS, OPPORTUNITIES, PRODUCTS, VISITS } from './records'
import { dealingsOf } from './trade'

export const crmChanges: Endpoints<Pick<CrmApi, Extract<keyof CrmApi, `POST ${string}`>>> = {
  'POST /crm/customer/save': {
    right: EDIT,
    body: Saving({ id: Id }, NewCustomer),
    async run(change, body) {
      const { session } = change
      // A new customer is first stored with a name and a team, and then takes the same path as an
      // edit. That gives `recordOf` a full record to start from.
      const before = isEdit(body)
        ? await seenCustomer(change, body.id)
        : await addCustomer(change, { name: body.name ?? '', ...firstTeam(session) })
      // For a new customer `was` is empty, as there is no earlier state to compare with.
      const edit = isEdit(body) ? body : { was: {}, now: body }
      const was = crmCustomer((await teamsNow(change))(before))
      const now: TypedCustomer = isEdit(body)
        ? edited<TypedCustomer>(CustomerFields, was, body)
        : { ...was, ...declared(NewCustomer, body) }
      // Without the assigning right, a typed owner or collaborator is passed over silently and the
      // rest is still saved. `recordOf` leaves the team as it was, so `team` must be spread after
      // it.
      const team = mayUse(session, ASSIGNING) ? await editedTeam(change, before, edit) : {}
      const after = await CUSTOMERS.put(change, { ...recordOf(before, was, now), ...team })
      await tellOwner(change, before, after)
      await audit(
        change,
        isEdit(body) ? '编辑客户' : '新增客户',
        `${after.id} ${after.name} 额度 ${yuan(after.credit)}`,
      )
      // The CRM knows customers by the number `rid`; the archive's text id stays on the server.
      return { id: after.rid }
    },
  },

  'POST /crm/customer/del': {
    right: EDIT,
    body: ById,
    async run(change, body) {
      const customer = await seenCustomer(change, body.id)
      const { id, rid, avatar } = customer
      const business = [
        await CONTRACTS.all(change, { of: id }),
        ...Object.values(await dealingsOf(change, customer)),
      ]
      // The customer's own figures are asked as well as the rows, so a count or a debt without any
      // row behind it also prevents deletion.
      if (customer.cnt || cusDue(customer) || business.flat().length)
        refuse('该客户有合同、订单或应收，不能删除；可把状态改为「暂停」')
      for (const rows of [CONTACTS, FOLLOWS, VISITS, PRODUCTS] as List<any>[])
        for (const row of await rows.all(change, { of: id })) await rows.remove(change, row.id)
      // Opportunities hang on `rid`, while the rows above hang on `id`. They are detached and keep
      // the customer's name, so business already won still counts on the dashboard after the
      // customer is gone.
      for (const opp of await OPPORTUNITIES.all(change, { of: rid }))
        await OPPORTUNITIES.put(change, { ...opp, customer_id: 0, customer_name: customer.name })
      if (avatar) await dropFile(change.sql, change.session.company, avatar)
      await CUSTOMERS.remove(change, id)
      await audit(change, '删除客户', `${id} ${customer.name}`)
    },
  },

  'POST /crm/product/save': {
    right: EDIT,
    body: Saving({ id: Id }, NewCrmProduct),
    async run(change, body) {
      // When editing, the party is taken from the stored product and not from the request.
      // `seenParty` then checks access to it before anything is saved.
      const party = isEdit(body) ? (await productOf(change, body.id)).party : customerId(body.customer_id)
      const { id } = await saveProduct(change, (await seenParty(change, party)).id, body, '品名')
      return { id }
    },
  },

  'POST /crm/follow/save': {
    right: EDIT,
    body: CrmFollow,
    again: true,
    async run(change, { customer_id, type, content, next_date }) {
      const customer = await seenCustomer(change, customer_id)
      // The day is checked while the arguments are worked out, so a bad date is refused before the
      // contact is recorded.
      await addFollow(change, customer, content, type, checkedDay(next_date, '下次跟进日'))
    },
  },
}
