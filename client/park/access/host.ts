/** The host decides about visits: on a card of the message tab, and on a screen that lists them all. */
import { DECISIONS } from '../../../api/park/access/labels'
import type { Visit } from '../../../api/park/access/visitors'
import { html, decision, link, card, empty, type View, dotted } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'

/**
 * Shared by the card and the loader: loadWaitingVisits fills the list and the count together, and
 * the card reads them without asking the back end itself.
 */
let waitingVisits: Visit[] = []
/**
 * The back end's own count, not the length of the list, which can also hold visits already
 * decided.
 */
let countWaiting = 0

/** After a failure, what was known stays. */
export async function loadWaitingVisits() {
  const reply = await settled(apiGet('/park/access/visitor/approve/list'))
  // Both variables are replaced in one step, so count and list come from the same reply. The outer
  // parentheses are required: a statement that starts with a brace would be read as a block.
  if (reply.ok) ({ list: waitingVisits, pending: countWaiting } = reply.data)
  return reply
}

/** The first three visits that wait; nothing while none does. */
export function visitsToDecide(): View {
  if (!countWaiting) return false
  const openAll = () => show('vVisitorApprove')
  // Decided visits are filtered out before the cut to three; the other way round, they could take
  // up the places of visits still waiting.
  const waiting = waitingVisits.filter(({ approve_status }) => DECISIONS[approve_status].open).slice(0, 3)
  return card(
    html`<span @click=${openAll}>🚪 待我确认接待 ${tag(countWaiting, 'red')}</span>`,
    rows(waiting, ({ id, name, org, reason, visit_at }) =>
      row({
        title: html`🚪 ${name} <small class="note">${org}</small>`,
        text: `事由：${reason || '—'} ｜ 来访：${visit_at || '—'}`,
        buttons: decision(
          ['✕ 不接待', () => decide(id, 0, openAll)],
          ['✓ 同意接待', () => decide(id, 1, openAll)],
          'small',
        ),
      }),
    ),
    link('查看全部 ›', openAll),
  )
}

/**
 * The head is a function because the count is known only after loading. Unlike the card, the
 * screen lists every visit of the reply, decided ones included.
 */
export function vVisitorApprove() {
  return service({
    head: () => ({
      back: ['返回消息', () => show('vChatList')],
      title: '🚪 待我确认接待',
      sub: `待确认 ${countWaiting} 条`,
    }),
    load: loadWaitingVisits,
    content: ({ list }) => rows(list, (visit) => visitRow(visit), empty('暂无访客接待申请', undefined, '🚪')),
  })
}

/**
 * An open visit has the two buttons. A decided one has none and shows who decided, when, and with
 * what note instead.
 */
function visitRow(visit: Visit) {
  const { id, name, org, reason, visit_at, phone, plate_no, approve_status } = visit
  const { host: word, colour, open } = DECISIONS[approve_status]
  const decided = dotted(visit.approve_by, visit.approve_at, visit.approve_note)
  return row({
    key: id,
    title: html`${name} <small class="note">${org}</small>`,
    edge: colour,
    end: tag(word, colour),
    text: [
      `事由：${reason || '—'}`,
      [`来访时间：${visit_at || '—'}`, phone, plate_no].filter(Boolean).join(' ｜ '),
      ...(open ? [] : [decided]),
    ],
    buttons: !open
      ? undefined
      : decision(
          ['✕ 不接待 · 拦截', () => decide(id, 0)],
          ['✓ 同意接待 · 通知门岗放行', () => decide(id, 1)],
          'small',
        ),
  })
}

/**
 * Nothing is sent unless the user confirms. A pass of 1 admits the visitor and 0 turns them away,
 * each with its own question. The card passes openAll as next, so a decision made there leads to
 * the full list; the list itself passes nothing.
 */
async function decide(id: number, pass: 0 | 1, next?: () => unknown) {
  if (!(await ask(pass ? '确认接待该访客？门岗将收到放行通知' : '确定不接待？门岗将收到拦截通知'))) return
  await saved(apiPost('/park/access/visitor/approve', { id, pass }), { done: '已处理', next })
}
