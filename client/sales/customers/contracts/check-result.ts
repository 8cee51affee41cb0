/** What the check and the review's record both show. */
import { type CheckResult, scoreBand } from '../../../../api/sales/customers/contract-check'
import type { ReviewVersion } from '../../../../api/sales/customers/reviews'
import { tag, tags, tinted, row, rows } from '../../../kit/records'
import { html, card, type View, minuteOf } from '../../../kit/page'
import { show } from '../../../shell/routing/routing'
import '../customers.css'
import { REVIEW_STATES } from '../../../../api/sales/customers/states'

/**
 * Builds the views for a check's score, its elements and the saved rounds. Scores shown as text
 * and in the large card both take their colour from `scoreBand`, so the same score looks alike in
 * both. The rows of rounds reuse the score text and open a round's own page.
 */
export const scoreText = (score: number) => tinted(`${score} 分`, scoreBand(score).colour)

/**
 * `below` is optional and leaves its place empty when it is not given; the check puts a progress
 * bar there.
 */
export function scoreCard(score: number, title: string, line: string, below?: View) {
  return html`<section class="card">
    <b class="review-score">${tinted(score, scoreBand(score).colour)}</b>
    <div><b>${title}</b></div>
    <p class="note">${line}</p>
    ${below}
  </section>`
}

/**
 * Passed and missing elements keep the order of `items`, and a missing one also says that it needs
 * adding.
 */
export function elementsCard(items: CheckResult['items']) {
  return card(
    '要素检查',
    tags(...items.map(({ k, ok }) => tag(ok ? `✅ ${k}` : `❌ ${k} 需补充`, ok ? 'green' : 'red'))),
  )
}

/**
 * The number in a title is the stored `version` and not the row's position, so it stays right in
 * whatever order the rounds come.
 */
export function versionRows(versions: ReviewVersion[]) {
  return rows(versions, ({ id, version, created_at, score, status }) =>
    row({
      open: () => show('vCtrReviewDetail', id),
      title: `第 ${version} 轮 · ${minuteOf(created_at)}`,
      mark: tag(status, REVIEW_STATES[status].tone),
      end: scoreText(score),
    }),
  )
}
