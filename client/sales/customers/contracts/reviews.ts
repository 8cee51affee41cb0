/** The records of contract reviews, and deciding one. */
import { RUNS_COMPANY } from '../../../../api/rights'
import type { ListedReview, Review } from '../../../../api/sales/customers/reviews'
import { REVIEW_STATES } from '../../../../api/sales/customers/states'
import { html, adding, button, ways, callout, card, fold, notes, page, minuteOf } from '../../../kit/page'
import { tag, tinted, row, rows, timeline } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { ready, saved, service } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { elementsCard, scoreCard, scoreText, versionRows } from './check-result'

/**
 * The heading and the buttons are in `frame`, which takes the list as its content, so they don't
 * depend on the reply. The button to the flow's settings is there only for those with
 * `RUNS_COMPANY`.
 */
export function vCtrReviewList() {
  return service({
    frame: (content) =>
      page(
        {
          back: ['返回 合同管理', () => show('vContractsHub')],
          title: '📋 审查记录',
          sub: '多轮审查留档 · 法务/领导审核进度',
        },
        adding('＋ 新建合同审查', () => show('vCtrReview')),
        may(RUNS_COMPANY) && ways(button('⚙️ 流程配置', to('vCtrFlowSet'))),
        content,
      ),
    load: () => apiGet('/ctrreview/list'),
    content: ({ list }) => rows(list, reviewRow, '暂无审查记录'),
  })
}

/**
 * A review that waits is marked with the name at its current step instead of its status.
 * `cur_step` counts from 0, so 1 names the second entry of `flow`. The `!` relies on a waiting
 * review having such an entry; without one, drawing the row would throw.
 */
function reviewRow({ id, name, submitter, created_at, rounds, score, status, flow, cur_step }: ListedReview) {
  const { tone, waits } = REVIEW_STATES[status]
  return row({
    title: name,
    mark: tag(waits ? `待${flow[cur_step]!.name}审核` : status, tone),
    text: `${submitter} · ${minuteOf(created_at)} · 共 ${rounds} 轮`,
    end: scoreText(score),
    edge: tone,
    open: () => show('vCtrReviewDetail', id),
  })
}

/**
 * Draws one review from a single reply, from its score down to the buttons. `may_act` and
 * `may_continue` come with that reply and decide whether the user gets the form for deciding and
 * the button for going on; nothing is worked out here from the user's own rights.
 */
export async function vCtrReviewDetail(id: number) {
  const [review] = await ready([], apiGet(`/ctrreview/get?id=${id}`))
  const { name, case_key, version, versions, created_at, score, status, text_len, items, advice } = review
  const found = items.filter(({ ok }) => ok).length
  const { waits, draft } = REVIEW_STATES[status]
  // This is either false or the step whose turn it is, so the one value decides whether the last
  // card is shown and also supplies its title and name.
  const waiting = waits && review.flow[review.cur_step]
  drawPage(
    {
      back: ['返回 审查记录', () => show('vCtrReviewList')],
      title: name,
      sub: `${case_key} · 第 ${version} 轮 · ${minuteOf(created_at)}`,
    },
    scoreCard(score, `当前状态：${status}`, `正文 ${text_len} 字 · 要素通过 ${found}/${items.length}`),
    versions.length > 1 && card('审查轮次', versionRows(versions)),
    fold('合同正文', html`<p class="lines">${review.text}</p>`),
    elementsCard(items),
    advice.length > 0 && card(`采纳的整改意见（${advice.length}）`, notes(...advice.map(({ t }) => t))),
    card('审核流转', [steps(review), !review.flow.length && html`<p class="note">未进入审批流程</p>`]),
    waiting &&
      (review.may_act ? card(waiting.title, decision(review)) : callout(`当前节点审批人：${waiting.name}`)),
    review.may_continue &&
      button(draft ? '📝 继续审查' : '📝 修改后重新提交', () => show('vCtrReview', case_key), 'main'),
  )
}

/**
 * Turns the flow into a timeline, beginning with the customer's confirmation. A draft has none and
 * gets false. While the review waits, steps not yet taken are drawn as pending: with three steps
 * and the first passed, one result and two pending entries follow. Once it no longer waits they
 * are left out, so a review rejected at its first step ends with that rejection.
 */
function steps({ submitter, created_at, status, flow, steps }: Review) {
  if (REVIEW_STATES[status].draft) return false
  return timeline([
    { title: `📤 客户确认提交 · ${submitter} · ${minuteOf(created_at)}`, colour: 'blue' },
    ...flow.flatMap(({ title, name }, at) => {
      // A taken step is matched by its position in the flow, counted from 0, and not by its place
      // in `steps`, so the order of the taken steps doesn't matter.
      const taken = steps.find(({ step }) => step === at)
      if (!taken && !REVIEW_STATES[status].waits) return []
      if (!taken) return { title: html`⏳ ${title} ${tinted(`待 ${name} 审核`, 'amber')}` }
      // Any act other than `pass` is drawn as a rejection.
      const [mark, colour] = taken.act === 'pass' ? (['✅', 'green'] as const) : (['❌', 'red'] as const)
      const text = taken.opinion && `意见：${taken.opinion}`
      return { title: `${mark} ${title} · ${taken.by} ${minuteOf(taken.at)}`, text, colour }
    }),
  ])
}

/**
 * Both buttons read the same optional opinion through the form and differ only in the action. The
 * step is sent along with the review's id, as it was when the screen was drawn, so the request
 * says which step the decision was meant for.
 */
function decision({ id, cur_step: step }: Review) {
  const entry = form({ opinion: field.text('审核意见', { hint: '审核意见（选填）', lines: 2, max: 500 }) })
  const decideStep = (action: 'pass' | 'reject', { opinion }: { opinion: string }) =>
    saved(apiPost('/ctrreview/step', { id, step, action, opinion }), {
      done: action === 'pass' ? '已通过' : '已退回',
    })
  return entry.view('通过', (values) => decideStep('pass', values), {
    beside: button('退回修改', () => entry.submit((values) => decideStep('reject', values)), 'danger'),
  })
}
