/** Adding and editing a customer. */
import type { Customer } from '../../../../api/sales/customers/parties'
import { isCustomer, USUAL_TERM } from '../../../../api/sales/customers/party-rules'
import type { CustomerForm } from '../../../../api/sales/orders/desk'
import { form } from '../../../kit/form'
import { panel } from '../../../kit/page'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show, backTo } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { openFile } from '../../customers/archive/context'
import { customerFields } from '../../customers/fields'
import { isNamedOnPurpose } from '../../customers/records'

/** What a new customer gets unless somebody changes it. */
const USUAL = { type: '其他', credit: 100_000, term: USUAL_TERM }

/**
 * Starts the form from the usual values, passed through the same renaming as a stored customer.
 * Saving first asks isNamedOnPurpose about the entered name, and without its consent nothing is
 * posted and the form stays as it is.
 */
export function vCustomerNew() {
  const entry = form(entered(USUAL))
  const fields = entry.view('保存客户', async (values) => {
    if (await isNamedOnPurpose('customer', values.n))
      await saved(apiPost('/bizdata/customer/save', values), {
        alert: true,
        // The name in the message comes from the answer of the save, not from the form.
        done: ({ n }) => `已新增客户：${n}`,
        next: () => show('openCustomers'),
      })
  })
  drawPage(
    { back: backTo('返回客户档案', 'openCustomers'), title: '新增客户', sub: '登记后可用于销售订单' },
    panel(fields),
  )
}

/**
 * Stops without drawing when the file cannot be opened or its party is not a customer.
 */
export async function vCustomerEdit(id: string) {
  const held = (await openFile(id, 'erp'))?.party
  if (!held || !isCustomer(held)) return
  // Level and state join the form only when editing; entered leaves them out, so a new customer is
  // saved without them.
  const { level: lv, st } = customerFields(held)
  const entry = form({ ...entered(held), lv, st })
  const showDetail = () => show('vCustomerDetail', id)
  // Sends the id along with what entry.edit() gives, whereas a new customer goes out without an
  // id.
  const fields = entry.view('保存修改', () =>
    saved(apiPost('/bizdata/customer/save', { id, ...entry.edit() }), {
      alert: true,
      done: ({ n }) => `已保存：${n}`,
      next: showDetail,
    }),
  )
  drawPage({ back: ['返回客户详情', showDetail], title: '编辑客户', sub: held.name }, panel(fields))
}

/** The fields that a new customer has too, as the request calls them. */
function entered(held: Partial<Customer>) {
  // Renames the fields to the short keys of the request. The satisfies check ties the result to
  // CustomerForm: a key added there fails to compile until it is either returned here or excluded.
  const { name: n, type, contact, phone: ph, addr, credit, term, remark: note } = customerFields(held)
  return { n, type, contact, ph, addr, credit, term, note } satisfies Record<
    Exclude<keyof CustomerForm, 'lv' | 'st'>,
    unknown
  >
}
