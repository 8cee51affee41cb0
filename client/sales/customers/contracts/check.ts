/** Checks a contract's text, keeps each round as a version, and submits the last one for review. */
import {
  type Advice,
  type CheckResult,
  checkContract,
  LEAST_LENGTH,
  scoreBand,
  TOO_SHORT,
} from '../../../../api/sales/customers/contract-check'
import type { ReviewVersion } from '../../../../api/sales/customers/reviews'
import { html, actions, button, link, callout, card, notes, spread, toast } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { progress, row, rows } from '../../../kit/records'
import { chooseFiles } from '../../../kit/files'
import { field, form } from '../../../kit/form'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, here, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { elementsCard, scoreCard, versionRows } from './check-result'
import '../customers.css'

/** A check's result, with the text that went through it: saving keeps that text, whatever was typed since. */
interface Round extends CheckResult {
  text: string
}

/** The review that the page shows: its earlier rounds, and the text that is being checked. */
interface Review {
  /** Empty until the first round is saved. */
  caseKey: string
  /**
   * Replaced as a whole by `loadHistory`, never appended to here.
   */
  history: ReviewVersion[]
  /** Whether a submitted contract goes through an approval flow. */
  hasFlow: boolean
  /**
   * The form holds the text as typed so far, while a finished round has its own copy.
   */
  entry: ReturnType<typeof textForm>
  fileName: string
  /** The result of the last check. */
  round?: Round
}

const textForm = () =>
  form({ text: field.text('合同正文', { lines: 10, hint: '把合同全文粘贴到这里，整改后重新粘贴再审查…' }) })

/** With a key, the page goes on with that case. */
export async function vCtrReview(key = '') {
  // The form is made once, outside the draw function, so that drawing the page again does not
  // throw away the text.
  const entry = textForm()
  const review: Review = { caseKey: key, history: [], hasFlow: false, entry, fileName: '' }
  drawPage(() => {
    // Read inside the draw function, so each drawing sees the present key, rounds and result.
    // Taken outside, they would stay as empty as they were at the start.
    const { caseKey, history, round } = review
    return [
      {
        back: ['返回 合同管理', () => show('vContractsHub')],
        title: '🔍 合同审查',
        sub: caseKey
          ? `审查单 ${caseKey} · 支持多轮整改后再提交`
          : '上传或粘贴合同文本，自动检测要素完整性与合规风险',
      },
      history.length > 0 && card(`本单审查轮次（${history.length} 轮）`, versionRows(history)),
      fileCard(review),
      textCard(review),
      button('🔍 开始审查', () => runCheck(review), 'main'),
      round && result(review, round),
    ]
  })
  // The page is drawn before this request, so the user may type while it runs. The last round's
  // text is filled in only if the field is still empty, and a failed load fills in nothing.
  const begun = await loadHistory(review)
  // The last round's text is what the user goes on with.
  if (begun?.text && !entry.draft.text) entry.set({ text: begun.text })
}

async function loadHistory(review: Review) {
  // The request is made with an empty key too, because its reply also tells whether there is an
  // approval flow.
  const { data } = await here(apiGet(`/ctrreview/case?key=${encodeURIComponent(review.caseKey)}`))
  // Both fields are set together from one reply, and without data they keep their former values.
  if (data) [review.history, review.hasFlow] = [data.versions, data.has_flow]
  return data
}

function fileCard(review: Review) {
  const { fileName } = review
  return card(
    '📄 上传合同文件',
    html`<div class="stacked">
      ${link('点击选择文件（.txt 直接解析，Word/PDF 请复制正文粘贴）', () => pickFile(review))}
      ${fileName && html`<p class="note">已选择：${fileName}</p>`}
    </div>`,
  )
}

async function pickFile(review: Review) {
  const [file] = await chooseFiles({ accept: '.txt,.md,text/plain' })
  if (!file) return
  // `File.text()` reads the content as UTF-8. The name and text below are set only once this is
  // done, so a failed read changes neither.
  const text = await file.text()
  review.fileName = file.name
  review.entry.set({ text })
}

function textCard({ entry }: Review) {
  const records = link('审查记录 ›', () => show('vCtrReviewList'))
  return card(
    '✍️ 合同正文',
    html`<div class="form review-text">
      ${entry.fields()} ${spread(`${entry.draft.text.length} 字`, records)}
    </div>`,
  )
}

/**
 * Checks the text in the page itself, without a request; nothing is kept on the server until
 * `saveRound`.
 */
function runCheck(review: Review) {
  const { text } = review.entry.draft
  // A text of exactly `LEAST_LENGTH` passes. A shorter one leaves the former result standing.
  if (text.length < LEAST_LENGTH) return toast(TOO_SHORT, false)
  // Each check makes a new round with its own copy of the text, so advice ticked in the former
  // round is not carried over.
  review.round = { ...checkContract(text), text }
  // The result may not be on the page yet at this moment. The timeout lets the current work finish
  // first, and the `?.` passes over a result that is still absent.
  setTimeout(() => $('#ctrResult')?.scrollIntoView({ behavior: 'smooth' }))
}

/**
 * The buttons for saving and submitting are given this very round, so they act on the result shown
 * and not on text typed since.
 */
function result(review: Review, round: Round) {
  const { score, items, advice, passN, total, riskN } = round
  const { colour, verdict } = scoreBand(score)
  return html`<div class="stacked" id="ctrResult">
    ${scoreCard(score, `本轮审查得分 · ${verdict}`, `要素 ${passN}/${total} 项通过 · 风险提示 ${riskN} 条`, progress(score, 100, colour))}
    ${elementsCard(items)}
    ${
      advice.length
        ? card(`整改建议（${advice.length}）· 勾选采纳，最终以客户意见为准`, rows(advice, adviceRow))
        : callout('✅ 未发现明显缺失，合同要素齐全', 'green')
    }
    ${actions(
      button('💾 保存本轮', () => saveRound(review, round)),
      button('✅ 确认无风险 · 提交', () => submitReview(review, round), 'main'),
    )}
    ${actions(
      button('🔄 重新审查本轮', () => runCheck(review)),
      button('📝 修改文本', () => backToText(review)),
    )}
    ${notes(`整改完成后点「确认无风险·提交」，${review.hasFlow ? '按管理员配置的流程审核' : '审查即完成（管理员未配置审核流程）'}`, '不确认则可反复粘贴修改、多轮审查，历史轮次全部留档')}
  </div>`
}

function adviceRow(advice: Advice) {
  return row({
    title: advice.t,
    edge: advice.level === 'must' ? 'red' : 'amber',
    ticked: advice.on,
    // The tick is changed on the round's own advice, which is where `saveRound` later looks for
    // what was adopted.
    open: () => (advice.on = !advice.on),
  })
}

function backToText(review: Review) {
  // Dropping the round takes the result and its save buttons off the page; the text in the form
  // remains.
  review.round = undefined
  $('.review-text textarea')?.focus()
}

/** Answers the new version's id, unless it was refused. */
async function saveRound(review: Review, { text, advice }: Round) {
  // Only the last extension is cut: 'a.v2.txt' becomes 'a.v2'. For pasted text with no file chosen
  // the name is ''.
  const name = review.fileName.replace(/\.[^.]*$/, '')
  // Text and advice come from the round, and only ticked advice is sent. An empty key is sent for
  // a case that has not been saved yet.
  const reply = await here(
    apiPost('/ctrreview/save', {
      case_key: review.caseKey,
      name,
      text,
      advice: advice.filter(({ on }) => on),
    }),
  )
  // `void` turns the answer into undefined, by which `submitReview` knows that it must not go on.
  if (!reply.ok) return void toast(reply.msg || '保存失败', false)
  // The key from the first save is sent with later ones, which keeps further rounds in the same
  // case.
  review.caseKey = reply.data.case_key
  toast(`已保存第 ${reply.data.version} 轮`)
  // The history is loaded again after the key is set, since it is asked for by that key; otherwise
  // the new round would be missing from the list above.
  await loadHistory(review)
  return reply.data.id
}

/**
 * Runs in a fixed order: the user agrees, the round is saved, and only then is it confirmed by the
 * id that the save gave.
 */
async function submitReview(review: Review, round: Round) {
  const next = review.hasFlow ? '提交后将进入审核流程，审核期间不可再修改。' : '提交后审查即完成。'
  if (!(await ask(`确认本合同已整改完成、无风险？\n${next}`))) return
  // This saves a version even if the same round was saved with the other button before, so what is
  // confirmed is the round on the screen.
  const id = await saveRound(review, round)
  if (!id) return
  await saved(apiPost('/ctrreview/confirm', { id, note: '客户确认无风险' }), {
    // The reply decides the message: 2 steps announce two levels of approval, while 0 says that
    // the process is complete.
    done: ({ steps }) => (steps ? `已提交，共 ${steps} 级审核` : '已提交，流程完成'),
    next: () => show('vCtrReviewList'),
  })
}
