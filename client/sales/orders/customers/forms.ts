/** Adding and editing a customer. What is left empty gets its usual value, or keeps the one that it had. */
import type { Customer } from '../../../../api/sales/customers/parties'
import { isCustomer } from '../../../../api/sales/customers/party-rules'
import type { CustomerForm } from '../../../../api/sales/orders/desk'
import { CUSTOMER_CHOICES, type CustomerState } from '../../../../api/sales/customers/states'
import { field, form } from '../../../kit/form'
import { card, page } from '../../../kit/page'
import { apiPost } from '../../../shell/rest'
import { c, show } from '../../../shell/routing'
import { saved } from '../../../shell/saving'
import { state } from '../../../shell/state'
import { openFile } from '../../customers/archive/context'
import { isNamedOnPurpose } from '../../customers/records'
import { toCustomers } from '../pieces'

export function vCustomerNew() {
  state.v = 'cus'
  const entry = form(customerFields())
  const fields = entry.view('保存客户', async ({ credit = 0, ...values }) => {
    if (await isNamedOnPurpose('customer', values.n))
      await saved(apiPost('/bizdata/customer/save', { ...values, credit }), {
        alert: true,
        done: ({ n }) => `已新增客户：${n}`,
        next: () => show('openCustomers'),
      })
  })
  c(page({ back: toCustomers(), title: '新增客户', sub: '登记后可用于销售订单' }, card('', fields)))
}

export async function vCustomerEdit(id: string) {
  state.v = 'cus'
  const held = (await openFile(id, 'erp'))?.party
  if (!held || !isCustomer(held)) return
  const entry = form({
    ...customerFields(held),
    lv: field.select('等级', ['A 级', 'B 级', 'C 级'] as string[], { value: held.level, none: false }),
    st: field.select('状态', CUSTOMER_CHOICES, { value: held.st as CustomerState, none: false }),
  })
  const showDetail = () => show('vCustomerDetail', id)
  const edit = () => entry.edit(({ credit = held.credit, ...values }) => ({ ...values, credit }))
  const fields = entry.view('保存修改', () =>
    saved(apiPost('/bizdata/customer/save', { id, ...edit() }), {
      alert: true,
      done: ({ n }) => `已保存：${n}`,
      next: showDetail,
    }),
  )
  c(page({ back: ['返回客户详情', showDetail], title: '编辑客户', sub: held.name }, card('', fields)))
}

function customerFields(held?: Customer) {
  const text = (label: string, value: string | undefined, max: number, note?: string) =>
    field.text(label, { value, max, note, hint: `请输入${label}` })
  return {
    n: field.text('客户名称', {
      value: held?.name,
      hint: '请输入客户名称',
      required: !held && '请填写客户名称',
      max: 100,
    }),
    type: text(held ? '类型' : '客户类型', held?.type, 40, '批发商/经销商/商超/零售商/终端'),
    contact: text('联系人', held?.contact, 50),
    ph: text(held ? '电话' : '联系电话', held?.phone, 40),
    addr: text('地址', held?.addr, 200),
    credit: field.number(held ? '信用额度' : '信用额度（元）', {
      value: held?.credit,
      hint: '请输入信用额度（元）',
      min: 0,
      note: held ? '0 为不限' : '不填为 10 万元。不设额度的客户，保存后可改为 0（不限）',
    }),
    term: text('账期', held?.term, 40, '月结 30 天 / 月结 60 天 / 现款'),
    note: field.text('备注', { value: held?.remark, hint: '选填', max: 500 }),
  } satisfies Record<Exclude<keyof CustomerForm, 'lv' | 'st'>, unknown>
}
