/** Each flow's record of its conditional approval. It is a summary for readers: documents go by the nodes. */
import type { Flow } from '../../../../api/approval/model'
import { html, actionBar, button, card, note } from '../../../kit/page'
import { asOptions } from '../../../kit/choices'
import { say } from '../../../kit/dialogs'
import { dropDown } from '../../../kit/drop-down'
import { typing } from '../../../kit/half-written'
import { typedNumber } from '../../../../api/money'
import { workingEmployees } from '../../../org/people/employees'
import { loaded } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { confirmSheet, selectField, textField } from '../controls'
import { openDesign, saveDesign, TO_GALLERY } from '../designing'
import { FLOWS } from '../records'
import { fieldStack } from '../../../kit/form'

type Summary = NonNullable<Flow['cond']>

/**
 * Proposals for a new condition by flow type. A type that isn't listed starts in addCondition with
 * 金额 above 50,000.
 */
const FIRST = new Map([
  ['请假', { field: '请假天数', val: 3 }],
  ['加班', { field: '加班时长', val: 4 }],
  ['报价', { field: '实际报价', val: 50_000 }],
])

/**
 * Lies beneath the stored and entered values in `shown`, so that every control has something to
 * draw even when only one field was entered.
 */
const BLANK: Summary = { field: '', op: '>', val: '', l2: '' }

/**
 * Draws a card for each flow and gathers the edits of all cards in `entered`. Adding or changing a
 * condition only writes to that map, and saveConditions sends it in one request; removing a
 * condition is sent at once.
 */
export async function vCondMgr() {
  if (!(await openDesign())) return
  /** What was entered and not saved yet, by the flow's type. */
  const entered = new Map<string, Partial<Summary>>()
  // The map is handed over as a plain object and filled again from one. Each edit made in a field
  // must call `entry.touch()` after it has changed the map, as `set` does below.
  const entry = typing(
    () => Object.fromEntries(entered),
    (before) => {
      for (const [type, cond] of Object.entries(before)) entered.set(type, cond!)
    },
  )

  // The later spread wins. With 金额 and 50000 stored and only `val: '60000'` entered, the card
  // shows 金额 with 60000.
  const shown = ({ type, cond }: Pick<Flow, 'type' | 'cond'>) => ({ ...BLANK, ...cond, ...entered.get(type) })

  async function addCondition(type: string) {
    // The owner is fetched first because the new condition names them as signer. If that fails,
    // nothing is entered and the card stays as it was.
    const owner = await loaded(apiGet('/approval/owner'))
    if (!owner) return
    // The entry alone turns the card into a form, since summaryCard asks whether `entered` has the
    // type. Nothing is stored yet.
    entered.set(type, {
      ...(FIRST.get(type) ?? { field: '金额', val: 50_000 }),
      op: '>',
      l2: owner.name,
    })
  }

  async function removeCondition(type: string, stored: Flow['cond']) {
    const question = `确定取消「${type}」的条件审批？`
    if (!(await confirmSheet(question, ['取消后该单据仅按固定审批人流转'], '确认取消', '返回'))) return
    const request = apiPost('/approval/flow/conds', {
      flows: [{ type, was: { cond: stored }, now: { cond: null } }],
    })
    // The entry goes only after success; after a refusal the card keeps what the user had typed.
    await saveDesign(request, `已取消条件审批：${type}`, (ok) => ok && entered.delete(type))
  }

  function saveConditions() {
    // Flows without an entry are left out of the request. For the others the complete condition is
    // sent beside the stored one, not just the fields that changed.
    const flows = FLOWS.filter(({ type }) => entered.has(type)).map((flow) => {
      const { type, cond: stored } = flow
      const { field, val, ...rest } = shown(flow)
      // An untouched threshold passes as it was stored. A typed one is text and gets converted; an
      // emptied one is replaced by a dash first, because typedNumber reads empty text as 0, and
      // the missing number would be saved as a threshold of 0.
      const number = val === stored?.val ? val : typedNumber(String(val).trim() || '—')
      const cond = { ...rest, field: field.trim(), val: number }
      return { type, was: { cond: stored }, now: { cond } }
    })
    // Both checks run before the request is made, and one bad card holds back the whole batch. The
    // message names the first flow at fault.
    const unnamed = flows.find(({ now }) => !now.cond.field)
    if (unnamed) return say(`「${unnamed.type}」请填写条件字段`)
    const wrong = flows.find(({ now }) => Number.isNaN(now.cond.val))
    if (wrong) return say(`「${wrong.type}」的阈值请填数字`)
    const request = apiPost('/approval/flow/conds', { flows })
    // Clearing waits for success, so a refused save can be corrected and sent again without
    // retyping.
    return saveDesign(request, '条件审批设置已保存', (ok) => ok && entered.clear())
  }

  function summaryCard(flow: (typeof FLOWS)[number]) {
    const { type, cond: stored } = flow
    const toNodes = button('流程设计', () => show('vFlowDesign', type), 'small')
    // A flow with neither a stored nor an entered condition offers only the button that adds one.
    if (!stored && !entered.has(type)) {
      const add = button('+ 添加条件审批', () => addCondition(type), 'small')
      return card(type, fieldStack(note('当前无条件审批（仅按固定审批人流转）'), add), toNodes)
    }
    const cond = shown(flow)
    // Merges into the earlier entry, so an edit of the threshold doesn't undo one of the field
    // name. Only edited fields are held; the rest keep coming from the stored condition.
    const set = (values: Partial<Summary>) => {
      entered.set(type, { ...entered.get(type), ...values })
      entry.touch()
    }
    const signer = {
      id: `signer-${type}`,
      choices: asOptions([...new Set([...workingEmployees().map(({ name }) => name), cond.l2])]),
      chosen: cond.l2,
      // A choice reported as undefined falls back to the signer shown, so it can't blank the
      // field.
      choose: (l2 = cond.l2) => set({ l2 }),
      none: false as const,
    }
    const body = fieldStack(
      html`<div class="side-by-side">
        ${textField('判断字段', cond.field, (field) => set({ field }))}
        ${selectField('条件', asOptions<Summary['op']>(['>', '<', '=']), cond.op, (op) => set({ op }))}
        ${textField('阈值', String(cond.val), (val) => set({ val }), { digits: true })}
        <div class="field"><label for=${signer.id}>加签审批人</label>${dropDown(signer)}</div>
      </div>`,
      button('取消条件', () => removeCondition(type, stored), 'small danger'),
    )
    return card(type, body, toNodes)
  }
  // The page is given as a function, so the cards are worked out from `entered` and FLOWS each
  // time it runs.
  drawPage(() => [
    { back: TO_GALLERY, title: '条件审批设置', sub: '满足条件自动加签上级' },
    note('要让条件生效，请点「流程设计」。下面填的只是给同事看的说明，不改变单据怎么走。'),
    html`<div id="${entry.id}-all" class="two">${FLOWS.map(summaryCard)}</div>`,
    actionBar(button('保存条件设置', saveConditions, 'main')),
    note(
      '示例：报价「实际报价 > 50000」自动加签总经理；请假「请假天数 > 3」加签总经理。满足条件时在固定审批后追加一级审批。',
    ),
  ])
}
