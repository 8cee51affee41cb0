/** Each customer's credit limit against what is outstanding: the CRM's tab, and the credit files, which edit it too. */
import { percent, yuan } from '../../../../api/money'
import type { CrmRow, CustomerList } from '../../../../api/sales/customers/crm'
import { html, adding, button, callout, empty, spread, type View, dotted } from '../../../kit/page'
import { kpi, kpis, progress, tag, tinted, row, rows } from '../../../kit/records'
import { begunBy, may } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, to } from '../../../shell/routing/routing'
import { service } from '../../../shell/requests/service'
import { editMainFields } from './customer-sheet'
import { customerPages, deleteAfter, freeCredit, orderedNotBilled } from './customer-lists'

/**
 * The totals come ready from the reply and aren't summed from `list`, which may hold fewer
 * customers than `count`. Without a total limit the share isn't computed, and a text stands in its
 * place.
 */
export function creditTab({ list, count, credit: { limit, used, free, over } }: CustomerList) {
  // A customer without a level is shown as B, as elsewhere in the CRM.
  const about = ({ level, credit_days, owner }: CrmRow) =>
    dotted(`${level || 'B'} 级`, `账期 ${credit_days} 天`, owner)
  return [
    kpis(
      kpi('授信总额', yuan(limit), '', `${count} 家客户`),
      kpi('已占用', yuan(used), '', limit ? `占用率 ${percent(used, limit)}%` : '未设额度', 'wn'),
      kpi('可用额度', yuan(free), '', '剩余', 'ok'),
      kpi('超额客户', over, '', '需催收', over ? 'dn' : 'ok'),
    ),
    callout(
      '额度占用 = 该客户未收完的应收账款。下单时连同未开单的在手订单一起核对，超过额度会提醒。额度为 0 表示不限。',
    ),
    rows(
      list,
      (customer) => creditRow(customer, about(customer)),
      empty('还没有客户', button('客户档案', to('openCustomers'), 'small main')),
    ),
  ]
}

/**
 * `customers` is made once, outside `load`, so that loading and the button for more work on the
 * same state. Made anew within `load`, the list would forget how far it had grown.
 */
export function vCrmCustomers() {
  const customers = customerPages()
  return service({
    head: { back: backTo('返回应收', 'vAR'), title: '👥 客户信用', sub: '档案 · 额度 · 占用' },
    load: () => customers.load(),
    content: (found) => [
      may('crm.edit') && adding('+ 新增客户', editMainFields),
      rows(found.list, fileRow, empty('还没有客户档案', begunBy('crm.edit'))),
      customers.more(found),
    ],
  })
}

/**
 * The row for the credit files, with the person to contact where the CRM's tab has the payment
 * days and the owner. Deleting asks first and sends the request only after a yes.
 */
function fileRow(customer: CrmRow) {
  const { id, contact, phone, level } = customer
  const remove = () => deleteAfter('删除该客户？', () => apiPost('/crm/customer/del', { id }))
  const buttons = [
    button('编辑', () => editMainFields(customer), 'small'),
    button('删除', remove, 'small danger'),
  ]
  // Without the right to edit, false is passed instead of the buttons, and the row has none.
  return creditRow(customer, dotted(contact, phone, `${level || 'B'} 级`), may('crm.edit') && buttons)
}

/**
 * Draws the part that both lists share; the caller supplies the first line and the buttons.
 * Whether the limit is exceeded is taken from `over`, which comes before the share in choosing the
 * bar's colour. For a limit of 1000, 800 in use is 80% and still green, 850 is amber, and a
 * customer marked as over is red whatever the share.
 */
function creditRow(customer: CrmRow, about: string, buttons?: View) {
  const { label, credit_limit, used, available, over, unbilled } = customer
  const share = percent(used, credit_limit)
  return row({
    title: label,
    mark: over ? tag('超额', 'red') : tag('正常', 'green'),
    text: [
      about,
      spread(
        `额度 ${yuan(credit_limit)}`,
        html`占用 ${used ? tinted(yuan(used), 'amber') : yuan(0)}`,
        freeCredit(credit_limit, available),
      ),
      orderedNotBilled(credit_limit, unbilled),
      progress(share, 100, over ? 'red' : share > 80 ? 'amber' : 'green'),
    ],
    buttons,
  })
}
