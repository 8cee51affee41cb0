/** The sheets that create or edit a customer: the CRM's with all fields, and the credit files' with a few. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import { html, nothing } from 'lit-html'
import type { CrmCustomer, CustomerFields } from '../../../../api/sales/customers/crm'
import { button } from '../../../kit/buttons'
import { type Layer, sheet } from '../../../kit/dialogs'
import { field, form, type Form } from '../../../kit/form'
import type { Field } from '../../../kit/fieldset'
import { facts } from '../../../kit/page'
import { inTrade } from '../../../shell/industry-words'
import { may } from '../../../shell/may'
import { apiPost } from '../../../shell/rest'
import { isNamedOnPurpose } from '../records'
import { deleteAfter, type Reload, savedIn } from './pieces'
import '../customers.css'

const LEVELS = (['A', 'B', 'C', 'D'] as const).map((level) => [level, `${level} 级`] as const)
const TYPES = ['批发商', '经销商', '商超', '零售商', '终端', '其他']

function customerFields(held: Partial<CrmCustomer> = {}) {
  const assigns = () => may(ASSIGNING)
  return {
    name: field.text('客户名称', { value: held.name, required: true, max: 100 }),
    short_name: field.text('简称', { value: held.short_name, max: 40 }),
    contact: field.text('联系人', { value: held.contact, max: 50 }),
    phone: field.text('电话', { value: held.phone, as: 'tel', max: 40 }),
    level: field.select('等级', LEVELS, { value: held.level || 'A', none: false }),
    industry: field.text('行业', {
      value: held.industry,
      hint: inTrade('印刷/包装', '机械/五金', '零售/餐饮'),
      max: 40,
    }),
    source: field.text('来源', { value: held.source, hint: '转介绍/展会', max: 40 }),
    owner: field.text('负责人', { value: held.owner, max: 50, when: assigns }),
    credit_limit: field.number('信用额度', { value: held.credit_limit ?? 0, min: 0 }),
    credit_days: field.number('账期(天)', { value: held.credit_days ?? 30, min: 0, whole: true }),
    cus_type: field.select('客户类型', TYPES, { value: held.cus_type || undefined, none: '（未填）' }),
    status: field.select(
      '状态',
      [
        [1, '合作中'],
        [0, '暂停'],
      ],
      { value: held.status ?? 1, none: false },
    ),
    collabs: field.text('协同人（逗号分隔）', { value: held.collabs, hint: '张三,李四', when: assigns }),
    next_follow: field.date('下次跟进日', { value: held.next_follow }),
    taxno: field.text('税号', { value: held.taxno, max: 40 }),
    addr: field.text('地址', { value: held.addr, max: 200 }),
    remark: field.text('备注', { value: held.remark, max: 500 }),
  } satisfies Record<keyof CustomerFields, unknown>
}

/** A field that was cleared is sent as an empty text. */
function bodyOf<F extends Record<string, Field<any, any>>>(customer: Form<F>, held?: CrmCustomer) {
  const filled = (values: object) =>
    Object.fromEntries(Object.entries(values).map(([name, value = '']) => [name, value])) as CustomerFields
  return customer.body(held && { id: held.id }, filled)
}

async function saveCustomer<F extends { name: Field<any, any> }>(
  box: Layer,
  customer: Form<F>,
  held: CrmCustomer | undefined,
  reload: Reload,
) {
  if (held || (await isNamedOnPurpose('customer', String(customer.draft.name))))
    await savedIn(box, apiPost('/crm/customer/save', bodyOf(customer, held)), reload)
}

export function editCustomer(held: CrmCustomer | undefined, reload: Reload) {
  const customer = form(customerFields(held))
  const remove = (id: number, next: Reload) =>
    deleteAfter(
      '删除客户会同时删除其联系人和跟进记录，确定？',
      () => apiPost('/crm/customer/del', { id }),
      next,
    )
  sheet(
    held ? '编辑客户' : '新增客户',
    (box) =>
      html`<div class="paired">
        ${customer.view('保存', () => saveCustomer(box, customer, held, reload), {
          live: () =>
            held && !may(ASSIGNING) ? facts(['负责人', held.owner], ['协同人', held.collabs]) : nothing,
          beside: held
            ? button('删除客户', () => remove(held.id, () => (box.close(), reload())), 'danger')
            : nothing,
        })}
      </div>`,
    { id: 'ccMask' },
  )
}

export function editMainFields(held: CrmCustomer | undefined, reload: Reload) {
  const { name, contact, phone, taxno, credit_limit, credit_days, level } = customerFields(held)
  const customer = form({
    name,
    contact,
    phone,
    taxno,
    credit_limit,
    credit_days: { ...credit_days, label: '账期（天）' },
    level,
  })
  sheet(
    held ? '编辑客户' : '新增客户',
    (box) => customer.view('保存', () => saveCustomer(box, customer, held, reload)),
    { id: 'crmMask' },
  )
}
