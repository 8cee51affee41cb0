/** The small dialogs that change budgets without a request: a new budget, the alerts, a carry-over. */
import { editOf } from '../../../api/edits'
import type { AlertSetting, BudgetBook, Carry } from '../../../api/finance/expenses/budgets'
import { MONTHS, yearInto } from '../../../api/finance/expenses/rules'
import { yuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import { myConfirm } from '../../kit/dialogs'
import { toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { html, note, notes, spread } from '../../kit/page'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { redraw } from '../../shell/routing/routing'
import { amountField, choiceField, formBox, loadChoices } from './budget-lines'

export async function newBudget(book: BudgetBook, added: () => unknown) {
  // The choices are loaded on each opening. Without an answer the user has already been told, so
  // the dialog simply does not open.
  const choices = await loadChoices()
  if (!choices) return
  // Departments that already have a budget come first, and the first of them is preselected. One
  // that is in both lists appears once, because `choiceField` drops duplicates.
  const entry = form({
    dept: choiceField('部门', [...book.budgets.map(({ dept }) => dept), ...choices.depts]),
    item: choiceField(
      '费用科目',
      book.items.map(({ name }) => name),
    ),
    amt: amountField('预算金额（元）', '请填写预算金额'),
  })
  formBox(
    '新增预算项',
    entry,
    '保存',
    (values) =>
      saved(apiPost('/expense/budget/add', values), {
        // The amount in the toast is the one the server answers with. `added` is left to the
        // caller, so the form need not know which screen shows the new budget.
        done: ({ budget }) => `已新增预算项 ${yuan(budget)}`,
        next: added,
      }),
    { live: () => notes(`填 ${book.year} 全年的预算，月度预算按年/12 分解`) },
  )
}

/** The switch is stored at once, the threshold by "保存". */
export function alertSet(setting: AlertSetting) {
  // The setting as last sent or confirmed. It is kept apart from the form, which may hold a toggle
  // or a threshold that differs from it.
  let stored = setting
  const entry = form(
    {
      enabled: field.toggle('启用预算预警', { value: stored.enabled }),
      threshold: field.custom('预警阈值', stored.threshold, slider, {
        note: '执行率达到阈值即列入预警清单，超 100% 标红。',
      }),
    },
    ({ enabled }) => enabled !== stored.enabled && toggleAlert(enabled),
  )
  async function toggleAlert(enabled: boolean) {
    // The edit has to be built before `stored` changes, as it takes the old value from there.
    const edit = editOf({ enabled: stored.enabled }, { enabled })
    // Set before the answer comes, so that a further tap is compared with the value now on its
    // way. If the alerts were on and switching them off fails, `stored` goes from true to false
    // and back to true.
    stored = { ...stored, enabled }
    if (!(await saved(apiPost('/expense/alert', edit), { stays: true, next: redraw })))
      stored = { ...stored, enabled: !enabled }
    // Reached after success and failure. After a failure it turns the toggle back, and since
    // `enabled` then equals `stored.enabled`, the form's change handler sends nothing for it.
    entry.set(stored)
  }
  formBox('预算预警设置', entry, '保存', ({ threshold }) => {
    // Just the threshold is picked, since the toggle has its own request and is already stored by
    // then.
    const edit = entry.edit(({ threshold }) => ({ threshold }))
    return saved(apiPost('/expense/alert', edit), { done: `预警阈值已设为 ${threshold}%` })
  })
}

function slider(threshold: number, change: (next: number) => void) {
  // The value is bound as a property, because an input the user has moved no longer follows its
  // attribute. `valueAsNumber` hands the form a number, so the threshold does not turn into text.
  return html`<input
      type="range"
      min="50"
      max="100"
      step="5"
      aria-label="预警阈值"
      .value=${String(threshold)}
      @input=${(event: Event) => change((event.target as HTMLInputElement).valueAsNumber)}
    />
    ${spread('50%', toned(`${threshold}%`, 'blue'), '100%')}`
}

/** Of a year that is over, only December leaves anything: to the January after it. */
export function carryDialog(book: BudgetBook, item: string, fromM: number, balance: number) {
  const { year } = book
  // The years are compared as text, which gives the right order for years of four digits. A demo
  // book never counts as over, whatever its year.
  const isOver = !book.isDemo && String(year) < dayText().slice(0, 4)
  // The source month is no target for itself. For a year that is over, January is the sole target
  // left, and its label names the year whenever `yearInto` gives another than the book's.
  const others = MONTHS.filter((m) => m !== fromM && (!isOver || m === 1)).map((m) => {
    const into = yearInto(book, fromM, m)
    return [m, into === year ? `${m} 月` : `${into} 年 ${m} 月`] as const
  })
  // The following month is preselected: 3 gives 4, and 12 gives 12 % 12 + 1 = 1. For December of a
  // past year that is the one month on offer.
  const entry = form({
    toM: field.select('结转到月份', others, { required: true, value: (fromM % 12) + 1 }),
    amt: amountField('结转金额（元）', '请填写结转金额', '0', balance),
    memo: field.text('说明（可选）', { hint: '如：生产淡季结余', max: 200 }),
  })
  formBox(
    '结转结余',
    entry,
    '确认结转',
    (values) =>
      saved(apiPost('/expense/carry', { ...values, item, year, fromM, seen: { rest: balance } }), {
        // The balance that the dialog showed is sent as `seen.rest` beside the chosen amount, so
        // the server learns which figure the user decided on.
        done: ({ amt, toM }) => `已结转 ${yuan(amt)} 至 ${toM} 月`,
      }),
    {
      above: note(html`${item} · ${fromM} 月可用结余 ${toned(yuan(balance), 'green')}`),
      live: () => notes('结转后源月预算相应减少，目标月预算增加', '年度预算总额不变，不影响年度匹配'),
    },
  )
}

export function undoCarry({ id, item, fromM, toM, amt }: Carry) {
  // The carry's own figures serve this text only; the request names nothing but its `id`.
  const text = `将撤回「${item}」${fromM} 月 → ${toM} 月 的 ${yuan(amt)} 结转。\n撤回后额度回到源月份。`
  myConfirm('撤回结转', text, '确认撤回', async () => {
    await saved(apiPost('/expense/carry/undo', { id }), { done: '已撤回结转' })
  })
}
