/** Requests to change a budget: filing one, and an administrator's decision. */
import { BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import { stateOf } from '../../../api/approval/documents/record'
import type { BudgetBook, BudgetRequest, Excess, Place, Status } from '../../../api/finance/expenses/budgets'
import { budgetInForce, CLAIM_STATES, MONTHS } from '../../../api/finance/expenses/rules'
import { yuan } from '../../../api/money'
import { html, actionBar, button, decision, callout, page, toast } from '../../kit/page'
import { chips } from '../../kit/choices'
import { myConfirm } from '../../kit/dialogs'
import { toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { decidesOn, may } from '../../shell/session/user'
import { redraw } from '../../shell/routing/routing'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { saved, service, together } from '../../shell/requests/service'
import {
  amountField,
  changeOf,
  choiceField,
  formBox,
  periodOf,
  placeName,
  statusColour,
  statusTag,
  toHub,
} from './budget-lines'

const TABS = [...CLAIM_STATES, '全部'] as const
/**
 * Kept outside the view so that the tab lasts between visits; it starts on the requests still to
 * be decided.
 */
let openTab: Status | '全部' = '待审批'

/** With a tab it opens there; otherwise as it was left. */
export function vBudgetReq(tab = openTab) {
  // Set before the service is built, so the first drawing already filters by the tab asked for.
  openTab = tab
  return service({
    frame: (content) =>
      page(
        { back: toHub(), title: '预算调整申请', sub: '增加 / 修改预算 · 需审批生效' },
        callout(
          html`· 预算的增加或修改需提交申请，由<b>管理层审批</b>后生效<br />· 申请人不能审批自己提交的单据`,
        ),
        content,
      ),
    // The order of the three requests is the order in which `content` takes the answers apart.
    load: () => together(apiGet('/expense/requests'), apiGet('/expense/book'), apiGet('/expense/choices')),
    // The loaded answers are held by the outer function, and the inner one filters them by
    // `openTab` at each drawing. The list holds requests of all states, so changing the tab needs
    // no other query.
    content:
      ([requests, book, { depts }]) =>
      () => {
        // A request just filed is waiting, so its tab is opened, or the new row could be hidden
        // behind another filter.
        const filed = () => ((openTab = '待审批'), redraw())
        return [
          chips(
            TABS.map((tab) => {
              // 全部 is ruled out first because `stateOf` takes only real states. A count of 0 is
              // falsy and leaves the plain label, while 3 gives 待审批 3.
              const waiting =
                tab !== '全部' && stateOf(tab).waits && requests.filter(({ st }) => st === tab).length
              return [tab, waiting ? `${tab} ${waiting}` : tab] as const
            }),
            openTab,
            (tab) => (openTab = tab),
          ),
          rows(
            requests.filter(({ st }) => openTab === '全部' || st === openTab),
            (request) => requestRow(request),
            '暂无申请',
          ),
          may(BUDGETING) &&
            actionBar(button('＋ 提交预算调整申请', () => newRequest(book, depts, filed), 'main')),
        ]
      },
  })
}

/**
 * Deciding takes both the `BUDGET_KEEPING` duty and `decidesOn` for the person who filed it.
 * Others read whom the request waits for, and once it is decided neither buttons nor note are
 * shown.
 */
function requestRow(request: BudgetRequest) {
  const { id, oldV, newV, by, byId, at, memo, st } = request
  const decides = may(BUDGET_KEEPING) && decidesOn(byId)
  const answers = decides
    ? decision(
        ['驳回', () => decideRequest(request, 'reject')],
        ['通过并生效', () => decideRequest(request, 'pass')],
        'small',
      )
    : html`<span class="note">等待${decidesOn(byId) ? '' : '其他'}管理层审批</span>`
  return row({
    key: id,
    title: `${periodOf(request)}预算 · ${placeName(request)}`,
    mark: statusTag(st),
    edge: statusColour(st),
    text: [
      html`${changeOf(request)}（${newV > oldV ? '增加' : '减少'} ${yuan(Math.abs(newV - oldV))}）`,
      `${id} ｜ ${by} ｜ ${at.slice(0, 16)}`,
      `事由：${memo}`,
    ],
    buttons: stateOf(st).waits && answers,
  })
}

/**
 * An answer with `excess` means the request was not passed. If the months add up to 13,000 against
 * a yearly 12,000, the dialog names both and the 1,000 between them.
 */
async function decideRequest({ id, item }: BudgetRequest, act: 'pass' | 'reject') {
  await saved(apiPost('/expense/request/decide', { id, act }), {
    next({ excess }) {
      if (!excess) return toast(act === 'pass' ? '已通过，预算已生效' : '已驳回')
      const { months, year } = excess
      const text = `通过后「${item}」12 个月预算合计 ${yuan(months)}，超出年度预算 ${yuan(year)} 共 ${yuan(months - year)}。`
      myConfirm('无法通过：超出年度预算', `${text}\n\n请先通过该科目的年度预算调整，再审批本条。`)
    },
  })
  // The list is loaded again after a pass, a rejection or an excess alike, so the row shows its
  // state as stored.
  await redraw()
}

/** `raise` fills in the yearly request that makes room for a monthly one. */
function newRequest(
  book: BudgetBook,
  depts: string[],
  filed: () => unknown,
  raise?: Place & { newV: number },
) {
  // The form, the amount in force and the sending work on one draft: the current budget is worked
  // out anew from the type, month, department and item chosen.
  const entry = form({
    scope: field.select(
      '预算类型',
      [
        ['年度', '年度预算'],
        ['月度', '月度预算'],
      ],
      { required: true, value: '年度' },
    ),
    month: field.select(
      '月份',
      MONTHS.map((m) => [m, `${m} 月`] as const),
      {
        required: true,
        value: book.month,
        // The return type is written out because the function reads `entry` inside its own
        // initialiser, and TypeScript could not infer the type otherwise.
        when: (): boolean => entry.draft.scope === '月度',
      },
    ),
    dept: choiceField('部门', depts, raise?.dept),
    item: choiceField(
      '费用科目',
      book.items.map(({ name }) => name),
      raise?.item,
    ),
    oldV: field.custom('当前预算（元）', null, (): unknown => html`<b>${yuan(inForce())}</b>`),
    newV: amountField('调整后预算（元）', '请填写调整后预算', '0', raise?.newV),
    memo: field.text('调整事由', {
      hint: '说明为什么需要调整',
      max: 200,
      value: raise && '月度预算合计不足，追加年度预算',
    }),
  })
  // A yearly request looks up the budget with `null` for the month. The figure is for show and is
  // not among the values sent.
  function inForce(): number {
    const { scope, month = book.month, dept = '', item = '' } = entry.draft
    return budgetInForce(book, { dept, item }, scope === '月度' ? month : null)
  }
  formBox('预算调整申请', entry, '提交审批', ({ scope, month, dept, item, newV, memo }) =>
    saved(apiPost('/expense/request', { scope, month, dept, item, newV, memo }), {
      // With an excess, `filed` is not called, and the user is offered a yearly request instead.
      // That opens this form again with the same department and item and `excess.months` filled
      // in, so months of 13,000 against a year of 12,000 propose 13,000.
      next({ excess }) {
        if (excess)
          return offerRaise(item, excess, () =>
            newRequest(book, depts, filed, { dept, item, newV: excess.months }),
          )
        toast('已提交，等待管理层审批')
        return filed()
      },
    }),
  )
}

/**
 * `raise` runs only if the user takes the offer; closing the dialog opens no second form.
 */
function offerRaise(item: string, { months, year }: Excess, raise: () => void) {
  const text = [
    html`科目「${item}」12 个月预算合计将为 <b>${yuan(months)}</b>，<br />`,
    html`而年度预算仅 <b>${yuan(year)}</b>，超出 ${toned(yuan(months - year), 'red')}。`,
    '\n\n月度预算需与年度预算匹配，请先增加年度预算后再调整月度。',
  ]
  myConfirm('月度合计超出年度预算', text, '去增加年度预算', raise, 'onward')
}
