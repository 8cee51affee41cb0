/** A contract's fulfilment nodes, on its page. */
import { yuan } from '../../../../api/money'
import { NODE_KINDS, type NodeKind } from '../../../../api/sales/customers/contract-rules'
import type { Contract, ContractFile, DatedNode } from '../../../../api/sales/customers/contracts'
import { NODE_STATES } from '../../../../api/sales/customers/states'
import { html, button, dotted } from '../../../kit/page'
import type { Colour } from '../../../kit/colours'
import { ask } from '../../../kit/dialogs'
import { tag, tinted, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { loadEmployees, namesOfEmployees } from '../../../org/people/choices'
import { workingEmployees } from '../../../org/people/employees'
import { myUser } from '../../../shell/session/user'
import { inTrade } from '../../../shell/words/industry-words'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'

/**
 * For nodes that are neither flagged nor done. The contracts' hub uses it too, so that nodes look
 * the same in both places.
 */
export const TEAL = '#0d9488'

export const loadNodes = ({ id }: Pick<Contract, 'id'>) => apiGet(`/ctr/node/list?contract=${id}`)

/**
 * Whoever may edit the contract gets the button for adding, and an empty list then mentions it.
 * Others see the list alone.
 */
export function nodeList(
  { contract, editable }: Pick<ContractFile, 'contract' | 'editable'>,
  nodes: DatedNode[],
) {
  const none = `还没有履约节点${editable ? '，点下方添加交付/付款/验收节点' : ''}`
  return html`<div class="stacked">
    ${rows(nodes, (node) => nodeRow(node, editable), none)}
    ${editable && button('＋ 添加节点', () => addNode(contract))}
  </div>`
}

/**
 * Two different rights meet here. Completing and reopening is open to editors and to the person
 * responsible for the node, deleting to editors alone.
 */
function nodeRow(
  { id, kind, name, dueDate, amount, owner, ownerId, status, flag, left }: DatedNode,
  editable: boolean,
) {
  const { done } = NODE_STATES[status]
  // The flag comes with the node and is asked first, so a flagged node keeps its warning colour
  // whatever its state.
  const colour: Colour = flag === 'overdue' ? 'red' : flag === 'soon' ? 'amber' : done ? 'green' : TEAL
  // -3 reads 逾期 3 天, 5 reads 5 天后到期, and 0, being falsy, falls through to 今天到期. A node that is
  // done shows its state in place of this text.
  const due = left < 0 ? `逾期 ${-left} 天` : left ? `${left} 天后到期` : '今天到期'
  // A refusal ends here with false, and no request is sent.
  const remove = async () =>
    (await ask('删除该节点？')) && saved(apiPost('/ctr/node/del', { id }), { alert: true })
  return row({
    key: id,
    title: done ? html`<s>${name}</s>` : name,
    mark: tag(NODE_KINDS[kind], colour),
    text: dotted(`📅 ${dueDate}`, amount > 0 && yuan(amount), owner),
    end: tinted(done ? status : due, colour),
    edge: colour,
    buttons: [
      (editable || ownerId === myUser().id) &&
        button(
          done ? '↺ 重开' : '✔ 完成',
          () => saved(apiPost('/ctr/node/done', { id, done: !done }), { alert: true }),
          flag ? 'small main' : 'small',
        ),
      editable && button('删除', remove, 'small danger'),
    ],
  })
}

async function addNode({ id: contract }: Pick<Contract, 'id'>) {
  // The names and suggestions below are read at once from what is loaded, so the employees have to
  // be there before the form is built.
  await here(loadEmployees())
  // The same function writes the suggestions and later finds the employee again. Were the two to
  // differ, a picked name would match nobody.
  const nameOf = namesOfEmployees()
  const kinds = Object.entries(NODE_KINDS).map(
    ([kind, label]) => [kind as NodeKind, kind === 'other' ? label : `${label}节点`] as const,
  )
  const node = form({
    kind: field.select('类型', kinds, { value: 'deliver', required: true }),
    name: field.text('节点名称', {
      hint: inTrade('节点名称，如：首批交付 5 万副', '节点名称，如：首批交付 500 件'),
      required: '请填节点名称',
      max: 100,
    }),
    dueDate: field.date('日期', { required: '请选日期' }),
    amount: field.amount('金额', { hint: '关联金额（可选）', min: 0 }),
    owner: field.text('负责人', {
      hint: '负责人（可选）',
      note: '到了日期会提醒负责人',
      max: 50,
      suggest: workingEmployees().map(nameOf),
    }),
  })
  // An amount left empty is saved as 0, which the list then leaves out. The owner is taken apart
  // from the other values, because it may turn into a name and an id.
  node.sheet('添加履约节点', '保存', ({ amount = 0, owner, ...values }) => {
    // Goes by the exact text. A suggestion that was picked and belongs to somebody with an account
    // gives the node an ownerId, and with it that person's right to complete the node. Free text,
    // such as the name of an outsider, is kept as a mere name.
    const chosen = workingEmployees().find((each) => nameOf(each) === owner)
    // Somebody without an account keeps what tells them from a colleague of the same name, who would get the node.
    const responsible = chosen?.userId ? { owner: chosen.name, ownerId: chosen.userId } : { owner }
    return saved(apiPost('/ctr/node/save', { contract, amount, ...values, ...responsible }), {
      alert: true,
    })
  })
}
