/** The CRM's leads: prospects that aren't customers yet. */
import type { Stored } from '../../../../api/records'
import type { Lead } from '../../../../api/sales/customers/pipeline'
import { LEAD_STATES } from '../../../../api/sales/customers/states'
import { adding, button, card, empty, dotted } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { tag, toned, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { begunBy, may } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { isNamedOnPurpose } from '../records'
import { deleteAfter } from './customer-lists'

/**
 * The heading counts just the leads whose state is open, while the rows show the whole list. With
 * five leads of which two are closed, it says 3 above five rows.
 */
export function leadsTab({ list }: { list: Stored<'leads'>[] }) {
  return [
    may('crm.edit') && adding('+ 新增线索', editLead),
    card(
      `待转化 ${list.filter(({ status }) => LEAD_STATES[status].open).length}`,
      rows(list, leadRow, empty('还没有线索', begunBy('crm.edit'))),
    ),
  ]
}

/**
 * A lead that is no longer open turns grey and loses the button for converting it, but can still
 * be edited or deleted by those with the right to edit.
 */
function leadRow(lead: Lead) {
  const { id, name, contact, phone, source, status } = lead
  const state = LEAD_STATES[status]
  const remove = () => deleteAfter('删除该线索？', () => apiPost('/crm/lead/del', { id }))
  return row({
    title: state.open ? name : toned(name, 'gray'),
    mark: tag(state.name, state.tone),
    text: dotted(contact, phone, source),
    buttons: may('crm.edit') && [
      state.open && button('转为客户', () => convertLead(lead), 'small main'),
      button('编辑', () => editLead(lead), 'small'),
      button('删除', remove, 'small danger'),
    ],
  })
}

/**
 * Two questions come before the request, and `&&` keeps their order: the name is checked only
 * after the user has agreed to convert. A no to either ends it with nothing sent. Only the id goes
 * out, so the new customer is made from the stored lead and not from what this screen shows.
 */
async function convertLead({ id, name }: Lead) {
  if ((await ask('转为正式客户？会同时创建联系人。')) && (await isNamedOnPurpose('customer', name)))
    await saved(apiPost('/crm/lead/convert', { id }), { done: '已转为客户', failed: '转化失败' })
}

/**
 * One form for new and existing leads. `held` supplies the starting values, and only the name is
 * required.
 */
function editLead(held?: Lead) {
  const lead = form({
    name: field.text('线索名称', { value: held?.name, hint: '公司名或项目名', required: true, max: 100 }),
    contact: field.text('联系人', { value: held?.contact, max: 50 }),
    phone: field.text('电话', { value: held?.phone, as: 'tel', max: 40 }),
    source: field.text('来源', { value: held?.source, hint: '转介绍/展会/电话', max: 40 }),
    industry: field.text('行业', { value: held?.industry, max: 40 }),
    remark: field.text('备注', { value: held?.remark, max: 500 }),
  })
  // The id is passed to the body only for an existing lead, which tells a change from a new entry.
  // The body is built when the user saves, so it holds what was typed and not the starting values.
  lead.sheet(
    held ? '编辑线索' : '新增线索',
    '保存',
    () => saved(apiPost('/crm/lead/save', lead.body(held && { id: held.id })), { done: '已保存' }),
    { id: 'clMask' },
  )
}
