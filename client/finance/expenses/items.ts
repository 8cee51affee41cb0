/** The company's expense items, with what is budgeted and spent under each. */
import { BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import type { ItemStats } from '../../../api/finance/expenses/budgets'
import { hasData } from '../../../api/finance/expenses/rules'
import { yuan } from '../../../api/money'
import { html, adding, button, callout, facts, page, spread } from '../../kit/page'
import { myConfirm } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { saved, service } from '../../shell/requests/service'
import { formBox, toHub } from './budget-lines'

const RULES = [
  '· 新增/重命名科目：管理层可操作，历史单据自动同步\n',
  html`· 删除科目：<b>无关联数据</b>可直接删；<b>已有预算或费用数据</b>仅管理层可删，且需二次确认`,
]

/**
 * The frame holds the header and rules, while the rows and the add button are built from the
 * loaded items. Adding, renaming and deleting each post through `saved`.
 */
export function vItems() {
  return service({
    frame: (content) =>
      page(
        { back: toHub(), title: '费用科目管理', sub: '自定义科目 · 有数据需权限删除' },
        callout(RULES),
        content,
      ),
    load: () => apiGet('/expense/items'),
    content: (items) => [
      rows(items, (item) => itemRow(item), '还没有费用科目'),
      may(BUDGETING) && adding('＋ 新增科目', () => addItem()),
    ],
  })
}

/**
 * One test, `hasData`, picks the hint, the look of the delete button and, through `mayDelete`,
 * whether that button is there. Without the `BUDGETING` duty the row has no buttons.
 */
function itemRow(item: ItemStats) {
  const { name, budget, used, docs } = item
  return row({
    title: name,
    text: [
      spread(`年度预算 ${yuan(budget)}`, `已用 ${yuan(used)}`, `单据 ${docs} 笔`),
      hasData(item) ? '⚠ 该科目已有数据，删除受限' : '✓ 无关联数据，可安全删除',
    ],
    buttons: may(BUDGETING) && [
      button('重命名', () => renameItem(name), 'small'),
      mayDelete(item) && button('删除', () => deleteItem(item), hasData(item) ? 'small' : 'small danger'),
    ],
  })
}

/**
 * An item without data needs no further duty here, since `itemRow` has already asked for
 * `BUDGETING`. One with data needs `BUDGET_KEEPING` too.
 */
const mayDelete = (item: ItemStats) => !hasData(item) || may(BUDGET_KEEPING)

/**
 * The starting budget is asked only of those with the `BUDGET_KEEPING` duty. A budget that comes
 * back undefined is sent as 0, so the request carries a number either way.
 */
function addItem() {
  const entry = form({
    name: field.text('科目名称', { required: true, hint: '如：市场推广、培训费用', max: 40 }),
    budget: field.number('初始年度预算（可留空）', { hint: '0', min: 0, when: () => may(BUDGET_KEEPING) }),
  })
  formBox('新增费用科目', entry, '保存', ({ name, budget = 0 }) =>
    saved(apiPost('/expense/item/add', { name, budget }), { done: `已新增科目「${name}」` }),
  )
}

/**
 * An unchanged name closes the box without a request. `rename` refers to `box` before its
 * declaration, which works because it runs only on submit, when `box` has been set.
 */
function renameItem(name: string) {
  const entry = form({ to: field.text('新名称', { required: true, value: name, max: 40 }) })
  const rename = ({ to }: { to: string }): unknown =>
    to === name
      ? box.close()
      : saved(apiPost('/expense/item/rename', { name, to }), { done: `已重命名为「${to}」` })
  const box = formBox('重命名科目', entry, '保存', rename, { above: facts(['原名', name]) })
}

/**
 * Both dialogs end in the same `remove`; they differ in how much they tell first. An item with
 * data lists its budget, departments, spending and documents before the button can be pressed.
 */
function deleteItem(item: ItemStats) {
  const { name, budget, used, docs, depts } = item
  // Taken once when the dialog opens, so the request states the case the user was shown, and the
  // closing message matches it.
  const withData = hasData(item)
  const remove = async () => {
    await saved(apiPost('/expense/item/del', { name, withData }), {
      done: withData ? `科目「${name}」已删除` : '已删除',
    })
  }
  if (!withData) return myConfirm('删除科目', `科目「${name}」无关联数据，可直接删除。`, '删除', remove)
  const has = `科目「${name}」已有数据：\n· 预算 ${yuan(budget)}（${depts} 个部门）\n· 已用 ${yuan(used)}\n· 关联单据 ${docs} 笔\n\n`
  const warning = html`删除后科目将从列表移除，<b>历史单据数据仍保留</b>但不再归入该科目。此操作需谨慎。`
  myConfirm('确认删除该科目？', [has, warning], '确认删除', remove)
}
