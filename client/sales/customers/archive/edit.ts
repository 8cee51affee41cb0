/** The archive's form for a customer or supplier. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import type { CustomerFile, SupplierFile } from '../../../../api/sales/customers/archive'
import type { Customer, PartyKind, Supplier } from '../../../../api/sales/customers/parties'
import { isCustomer } from '../../../../api/sales/customers/party-rules'
import { field, form } from '../../../kit/form'
import { facts } from '../../../kit/page'
import { may } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { customerFields, ownerField } from '../fields'
import { KIND_WORD } from '../party-details'
import { foot, type From, openFile } from './context'

/**
 * Opens a record in a form and posts what the form's `edit()` yields, together with the id, to be
 * saved. The loaded party decides between customer and supplier fields; `kind` only words the
 * title and leads back to the detail page. The team fields are added to either set, subject to the
 * right to assign. A successful save goes on to the same detail page as the back link.
 */
export async function entityEdit(kind: PartyKind, id: string, from: From = 'appr') {
  const party = (await openFile(id, from))?.party
  if (!party) return
  // This is a function and not a value, so the right is looked up whenever the field or the live
  // part below asks for it.
  const assigns = () => may(ASSIGNING)
  const team = {
    owner: ownerField(party.owner),
    collabs: field.text('协同人（多个用逗号分隔）', { value: party.collabs.join(), when: assigns }),
  }
  // The two field sets have different keys, `phone` for a customer and `tel` for a supplier, so
  // each branch builds its own form.
  const edit = isCustomer(party)
    ? form({ ...filedFields(party), ...team })
    : form({ ...supplierFields(party), ...team })
  const showDetail = () => show('vEntityDetail', kind, id, from)
  drawPage(
    { back: ['返回详情', showDetail], title: `编辑${KIND_WORD[kind]}`, sub: '修改后立即生效' },
    edit.panel(
      '保存修改',
      () =>
        saved(apiPost('/archive/save', { id, ...edit.edit() }), {
          done: '已保存',
          alert: true,
          next: showDetail,
        }),
      {
        // Who may not assign sees the owner and collaborators as plain facts, since the
        // collaborators' field is held back by the same test.
        live: () => !assigns() && facts(['负责人', party.owner], ['协同人', party.collabs.join()]),
      },
    ),
    foot(from),
  )
}

/**
 * Picks the fields to be filed out of `customerFields`. The `satisfies` clause stops compiling
 * when `CustomerFile` gains a key that is not listed here, or loses one that is.
 */
function filedFields(party: Customer) {
  const { name, phone, contact, addr, type, level, term, st, credit } = customerFields(party)
  return { name, phone, contact, addr, type, level, term, st, credit } satisfies Record<
    keyof CustomerFile,
    unknown
  >
}

/**
 * The keys must match `SupplierFile` exactly, which `satisfies` checks at compile time. Only the
 * name is required.
 */
function supplierFields({ name, tel, contact, addr, cat, tax }: Supplier) {
  return {
    name: field.text('供应商名称', { value: name, required: true, max: 100 }),
    tel: field.text('联系电话', { value: tel, as: 'tel', max: 40 }),
    contact: field.text('联系人', { value: contact, max: 50 }),
    addr: field.text('地址', { value: addr, max: 200 }),
    cat: field.text('供应类别', { value: cat, max: 40 }),
    tax: field.text('税号', { value: tax, max: 40 }),
  } satisfies Record<keyof SupplierFile, unknown>
}
