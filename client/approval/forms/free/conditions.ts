/** The section of the node editor in which a node, or the column that it heads, gets its condition. */
import { html, nothing } from 'lit-html'
import type { Condition, FlowNode, Operator } from '../../../../api/approval/model'
import { button, note } from '../../../kit/page'
import { asOptions } from '../../../kit/choices'
import { LOGICS, type Options, optionsOf, selectBox, selectField, textBox } from '../controls'
import { valueChoice } from '../condition-values'
import { FREE_DOC } from './draft'

const OPERATORS: Options<Operator> = [
  ...asOptions(['=', '≠', '>', '<'] as const),
  ['>=', '≥'],
  ['<=', '≤'],
  ...asOptions(['包含', '属于', '不属于'] as const),
]
const ACTIONS = optionsOf({ enter: '进入本节点审批', approve: '直接通过', reject: '直接驳回' })
const ELSE_ACTIONS = optionsOf({ skip: '跳过本节点', reject: '直接驳回' })

export function conditionSection(node: FlowNode, set: (values: Partial<FlowNode>) => void) {
  // The defaults only fill the controls. A node without these values keeps lacking them until
  // somebody makes a choice.
  const { conds = [], logic = 'and', action = 'enter', elseAction = 'skip' } = node
  // Conditions refer to a form field by its label, which is why renaming a field has to rewrite
  // them too. The three entries in front concern whoever files the document.
  const fields = ['发起人', '发起人部门', '发起人职务', ...FREE_DOC.fields.map(({ l }) => l)]
  // The joiner stands before every row but the first. One `logic` holds for the whole list, so 且
  // and 或 can't be mixed.
  const conditionRow = (row: Condition, at: number) => {
    // Hands `set` a new list in which only this row is replaced. Choosing another field also
    // empties the value, people and departments, as they belonged to the old field; the operator
    // stays.
    const put = (values: Partial<Condition>) => set({ conds: conds.with(at, { ...row, ...values }) })
    return html`${at ? html`<span class="joiner">${logic === 'or' ? '或' : '且'}</span>` : nothing}
      <div class="condition-row">
        ${selectBox('条件字段', asOptions(fields), row.field, (field) => put({ field, val: '', people: undefined, depts: undefined }))}
        ${selectBox('比较', OPERATORS, row.op, (op) => put({ op }))} ${valueEditor(row, put)}
        <button class="icon" aria-label="删除条件" @click=${() => set({ conds: conds.toSpliced(at, 1) })}>
          ✕
        </button>
      </div>`
  }
  return html`<div class="panel form conditions">
    ${selectField('条件分支（满足才进入本节点）', LOGICS, logic, (logic) => set({ logic }))}
    <div class="field">
      ${conds.length ? conds.map(conditionRow) : note('暂无条件（不设条件则该节点必走）')}
    </div>
    ${button('+ 添加条件', () => set({ conds: [...conds, { field: '发起人', op: '=', val: '' }] }), 'small')}
    <div class="side-by-side">
      ${selectField('满足时', ACTIONS, action, (action) => set({ action }))}
      ${selectField('不满足时', ELSE_ACTIONS, elseAction, (elseAction) => set({ elseAction }))}
    </div>
  </div>`
}

function valueEditor(row: Condition, put: (values: Partial<Condition>) => void) {
  // Undefined for entries such as 发起人 unless a form field has the same label.
  const formField = FREE_DOC.fields.find(({ l }) => l === row.field)
  const hint = row.field === '发起人职务' ? '如 总经理' : '值'
  // The text box is the fallback for when valueChoice offers no control of its own.
  return valueChoice(row, formField, put) ?? textBox('值', String(row.val), (val) => put({ val }), { hint })
}
