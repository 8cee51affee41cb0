/** The hub's claims: the list with its decisions, a new claim, and the page on which staff see their own. */
import { BUDGETING } from '../../../api/finance/expenses/duties'
import { stateOf } from '../../../api/approval/documents/record'
import type { BudgetBook, Status } from '../../../api/finance/expenses/budgets'
import type { Expense, Expenses, OwnClaim } from '../../../api/finance/expenses/claims'
import { DEMO_DEPARTMENTS } from '../../../api/finance/expenses/demo'
import { sum, yuan } from '../../../api/money'
import {
  html,
  adding,
  button,
  decision,
  link,
  callout,
  card,
  empty,
  notes,
  spread,
  type View,
} from '../../kit/page'
import { kpi, kpisInLine, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { myUser, may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { amountField, choiceField, formBox, loadChoices, statusColour, statusTag } from './budget-lines'
import { openQuickClaim } from './quick-claim'
import type { Reach } from '../../shell/requests/reach'

/**
 * The totals cover more than the loaded list. With 3 waiting, 5 passed and 1 rejected, "全部" gives
 * 9, however many of them are in the list.
 */
export const countOf = ({ totals }: Expenses, st: Status | '全部') =>
  st === '全部' ? sum(Object.values(totals), ({ count }) => count) : totals[st].count

/** The newest claims of a status, and the way to older ones. */
export function claimRows(
  claims: Expenses,
  st: Status | '全部',
  reached: Reach,
  draw: (claim: Expense) => View,
  none: string,
) {
  // The filter must come before the cut, or the other statuses would use up places. With `newest`
  // at 100 and 250 claims of the status, at most 100 are shown, and since that is below 250 the
  // way to older ones appears.
  const shown = claims.list.filter((claim) => st === '全部' || claim.st === st).slice(0, reached.newest)
  return [rows(shown, draw, none), reached.more('显示更早的记录', shown.length < countOf(claims, st))]
}

export function claimList(claims: Expenses, tab: Status | '全部', reached: Reach) {
  // A label with its action, in the order `button` takes them. One's own claim spreads the pair
  // into a single button, while `decision` takes it whole.
  const reject = (no: string) => ['驳回', () => decideClaim(no, 'reject')] as const
  // The buttons need `BUDGETING` and then follow the status. A passed claim can be corrected; a
  // waiting one can be decided, except that one's own can be rejected but not passed. Any other
  // status has no button. `alike` adds a hint about a claim of the same amount and blocks nothing.
  const line = ({ no, date, dept, item, amt, by, memo, st, own, alike }: Expense) =>
    row({
      key: no,
      title: `${item} · ${yuan(amt)}`,
      mark: statusTag(st),
      text: [
        `${no} ｜ ${date} ｜ ${dept} · ${by}`,
        memo,
        alike && toned(`同额报销：${alike.no} ${alike.by} ${alike.date}，请核对是否同一笔`, 'amber'),
      ],
      buttons:
        may(BUDGETING) &&
        (stateOf(st).passed
          ? button('更正', () => correctClaim({ no, dept, item }), 'small')
          : stateOf(st).waits &&
            (own
              ? [button(...reject(no), 'small danger'), html`<span class="note">由其他主管审批</span>`]
              : decision(reject(no), ['通过', () => decideClaim(no, 'pass')], 'small'))),
    })
  const { documents } = claims
  // Built even when there are no documents, hence the fallbacks. The callout that uses it appears
  // just on a tab whose status waits, and only with a count above zero.
  const others = `另有 ${documents?.count} 张报销单（${yuan(documents?.amt ?? 0)}）在审批中心待审批`
  return [
    card(`费用明细（${countOf(claims, tab)}）`, claimRows(claims, tab, reached, line, '暂无记录')),
    !!(tab !== '全部' && stateOf(tab).waits && documents?.count) &&
      callout(
        spread(
          others,
          link('审批中心 ›', () => show('vApprovalCenter')),
        ),
        'amber',
      ),
  ]
}

async function decideClaim(no: string, act: 'pass' | 'reject') {
  await saved(apiPost('/expense/claim/decide', { no, act }), {
    // The answer itself tells the two outcomes apart: with a `vno` the claim was passed and booked
    // under it, without one the toast reports a rejection.
    done: ({ vno }) => (vno ? `已通过，计入预算执行，已生成会计凭证\n已记账：${vno}` : '已驳回'),
  })
}

/** It was passed under the wrong department or item. */
async function correctClaim({ no, dept, item }: Pick<Expense, 'no' | 'dept' | 'item'>) {
  const choices = await loadChoices()
  if (!choices) return
  // The present item and department are put in front and also asked for as the chosen value. They
  // thus stay selected even if the loaded choices no longer contain them, and saving one
  // correction does not alter the other field unnoticed.
  const right = form({
    item: choiceField('费用科目', [item, ...choices.items], item),
    dept: choiceField('所属部门', [dept, ...choices.depts], dept),
  })
  right.sheet(`更正 ${no}`, '保存', (place) =>
    saved(apiPost('/expense/claim/correct', { no, ...place }), { done: '已更正，预算和凭证已随之调整' }),
  )
}

export async function newExpense(book: BudgetBook, filed: () => unknown) {
  // A demo book brings its departments along and needs no request. Otherwise they are loaded, and
  // a load without an answer leaves `own` undefined, so no form opens.
  const own = book.isDemo ? DEMO_DEPARTMENTS : (await loadChoices())?.depts
  if (!own) return
  // Departments known just from the budgets are offered as well. The user's own is preselected if
  // it is among them, else the first one.
  const entry = form({
    item: choiceField(
      '费用科目',
      book.items.map(({ name }) => name),
    ),
    dept: choiceField('所属部门', [...own, ...book.budgets.map(({ dept }) => dept)], myUser().dept),
    amt: amountField('金额（元）', '请填写金额', '0.00'),
    memo: field.text('事由', { hint: '简要说明用途', max: 200 }),
  })
  // The values are posted as they stand. `filed` runs as the next step, with which the hub reloads
  // and opens the tab of waiting claims.
  formBox('新增费用报销', entry, '提交', (claim) =>
    saved(apiPost('/expense/claim', claim), { done: '已提交，等待审批', next: filed }),
  )
}

export function vStaffCost() {
  return service({
    head: { title: '💰 费控中心', sub: '我的费用报销' },
    // The request names no user, so whose claims come back is for the server to decide.
    load: () => apiGet('/expense/mine'),
    content(claims) {
      const count = (st: Status) => claims.filter((claim) => claim.st === st).length
      // This asks the state instead of comparing a name, so it takes in whatever status counts as
      // waiting. `count` matches one exact status.
      const waiting = claims.filter(({ st }) => stateOf(st).waits).length
      // A row opens the approval trail only when `isDocument` is set; for other claims `open` is
      // not a function.
      const line = ({ no, date, item, amt, memo, st, isDocument }: OwnClaim) =>
        row({
          key: no,
          open: isDocument && (() => show('vDocTrace', no)),
          title: item,
          mark: statusTag(st),
          edge: statusColour(st),
          text: [`${no} · ${date}`, memo],
          end: yuan(amt),
        })
      return [
        kpi(
          '我的报销总额',
          yuan(sum(claims, ({ amt }) => amt)),
          '',
          `共 ${claims.length} 单 · 待审批 ${waiting} 单`,
        ),
        adding('＋ 填写报销单', () => openQuickClaim()),
        kpisInLine(
          kpi('待审批', waiting, '', '', 'wn'),
          kpi('已通过', count('已通过'), '', '', 'ok'),
          kpi('已驳回', count('已驳回'), '', '', 'dn'),
        ),
        card(
          `我的报销记录（${claims.length}）`,
          rows(claims, line, empty('还没有报销记录', html`<p>点上面按钮填写第一张报销单</p>`)),
        ),
        notes('点一张报销单查看审批进度'),
      ]
    },
  })
}
