/** The sheets that create or edit a customer: the CRM's with all fields, and the credit files' with a few. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import type { CrmCustomer, CustomerFields } from '../../../../api/sales/customers/crm'
import { button, facts, sideBySide } from '../../../kit/page'
import { field, form, type Form } from '../../../kit/form'
import type { Field } from '../../../kit/fieldset'
import { may } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { customerFields, type Entered, ownerField } from '../fields'
import { isNamedOnPurpose } from '../records'
import { deleteAfter } from './customer-lists'
import '../customers.css'
import { saved } from '../../../shell/requests/service'

/** The CRM has some fields of the record in a coarser form, and under names of its own. */
const recordOf = (held: CrmCustomer): Omit<Entered, 'term' | 'st'> => ({
  ...held,
  type: held.cus_type,
  level: held.level && `${held.level} 级`,
  credit: held.credit_limit,
  nextFollow: held.next_follow,
})

/**
 * Builds the fields for both sheets, which then pick and order what they need. A new customer
 * starts at level A, with a limit of 0, 30 days and the active status. The `satisfies` at the end
 * makes the compiler refuse a `CustomerFields` key that has no field here, or a field that has no
 * such key.
 */
function crmFields(held?: CrmCustomer) {
  const assigns = () => may(ASSIGNING)
  // These three are taken out because the CRM's record calls them `cus_type`, `credit_limit` and
  // `next_follow`; the returned object puts them back under those names.
  const { type, credit, nextFollow, ...same } = customerFields(
    held ? recordOf(held) : { level: 'A 级', credit: 0 },
  )
  const { name, short_name, contact, phone, level, industry, source, taxno, addr, remark } = same
  return {
    name,
    short_name,
    contact,
    phone,
    level,
    industry,
    source,
    owner: ownerField(held?.owner),
    credit_limit: credit,
    credit_days: field.number('账期（天）', {
      value: held?.credit_days ?? 30,
      min: 0,
      whole: true,
      required: true,
    }),
    cus_type: type,
    status: field.select(
      '状态',
      [
        [1, '合作中'],
        [0, '暂停'],
      ],
      { value: held?.status ?? 1, none: false },
    ),
    collabs: field.text('协同人（逗号分隔）', { value: held?.collabs, hint: '张三,李四', when: assigns }),
    next_follow: nextFollow,
    taxno,
    addr,
    remark,
  } satisfies Record<keyof CustomerFields, unknown>
}

/** A field that was cleared is sent as an empty text. */
function bodyOf<F extends Record<string, Field<any, any>>>(customer: Form<F>, held?: CrmCustomer) {
  // The form holds the level as `A 级` while the CRM keeps only the letter, so the first character
  // is sent. An absent level becomes an empty text, and so does each other value that is
  // undefined; a 0 stays 0.
  const filled = ({ level = '', ...values }: { level?: string }) =>
    Object.fromEntries(
      Object.entries({ ...values, level: level.charAt(0) }).map(([name, value = '']) => [name, value]),
    ) as CustomerFields
  return customer.body(held && { id: held.id }, filled)
}

/**
 * Only a new customer's name is checked first, so saving an existing one never asks about its own
 * name. If the check answers no, nothing is sent and the function just ends.
 */
async function saveCustomer<F extends { name: Field<any, any> }>(customer: Form<F>, held?: CrmCustomer) {
  if (held || (await isNamedOnPurpose('customer', String(customer.draft.name))))
    await saved(apiPost('/crm/customer/save', bodyOf(customer, held)), { done: '已保存' })
}

/**
 * The name comes first and the address and remark last; what remains in `short` goes side by side
 * between them. A field added to `crmFields` therefore appears in this sheet without a change
 * here.
 */
export function editCustomer(held?: CrmCustomer) {
  const { name, addr, remark, ...short } = crmFields(held)
  const customer = form({ name, ...short, addr, remark })
  const remove = (id: number) =>
    deleteAfter('删除客户会同时删除其联系人和跟进记录，确定？', () => apiPost('/crm/customer/del', { id }))
  customer.sheet(held ? '编辑客户' : '新增客户', '保存', () => saveCustomer(customer, held), {
    id: 'ccMask',
    // The names are read from `short` itself, so the fields keep the order in which `crmFields`
    // returns them.
    laidOut: () => [
      customer.fields('name'),
      sideBySide(customer.fields(...(Object.keys(short) as (keyof typeof short)[]))),
      customer.fields('addr', 'remark'),
    ],
    // Someone who may not assign has no field for the collaborators, so the sheet of an existing
    // customer shows them as plain facts, with the owner. The button for deleting needs an id and
    // so is also missing for a new customer.
    live: () => held && !may(ASSIGNING) && facts(['负责人', held.owner], ['协同人', held.collabs]),
    beside: held && button('删除客户', () => remove(held.id), 'danger'),
  })
}

/**
 * The short sheet for the credit files. It takes seven of the fields and saves through the same
 * `saveCustomer`, so the check of a new name and the conversion of the level apply here as well.
 * Unlike the CRM's sheet, it has no button for deleting.
 */
export function editMainFields(held?: CrmCustomer) {
  const { name, contact, phone, taxno, credit_limit, credit_days, level } = crmFields(held)
  const customer = form({ name, contact, phone, taxno, credit_limit, credit_days, level })
  customer.sheet(held ? '编辑客户' : '新增客户', '保存', () => saveCustomer(customer, held), {
    id: 'crmMask',
  })
}
