/** One document for its approvers: its values, its route and history, and the panel on which they decide. */
import { aboutOf, valueText } from '../../../../api/approval/documents/overviews'
import {
  type ApprovalDocument,
  isMyTurn,
  type LogEntry,
  stateOf,
} from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import { face } from '../../../kit/face'
import { tag, timeline } from '../../../kit/records'
import type { Colour } from '../../../kit/colours'
import { html, callout, card, dotted, panel, facts, note, type View } from '../../../kit/page'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { attachmentList } from '../attachments/attachments'
import { dayOf } from '../centre/items'
import { changeNotes, copiedLines, loadDocument, me, nodeLines, openNodes, toItsList } from './document'
import { evidenceOf } from './evidence'
import { decisionPanel } from './panel'
import { restButton } from './payout'
import { confirmations } from './reading'
import { resubmitButton } from './resubmit'
import './detail.css'

export async function vDocDetail(no?: string) {
  // Without a number there is nothing to load, so the page is left undrawn.
  if (!no) return
  let [doc, people] = await ready(
    [],
    loadDocument(no),
    apiGet(`/approval/people?no=${encodeURIComponent(no)}`),
  )
  // The panel outlives an added signer, so that the opinion and the signature stay.
  const take = (changed: ApprovalDocument) => (doc = changed)
  // The panel is made once, outside the drawing function, and reads the document through a getter,
  // so it works on the latest one that take() stored. Whether it is the user's turn is asked here
  // to create the panel and again at each drawing, which hides it once the document has moved on.
  const deciding = isMyTurn(doc, me()) && decisionPanel(() => doc, people, take)
  drawPage(() => [
    {
      back: toItsList(),
      title: dotted(doc.type, aboutOf(doc)),
      sub: dotted(no, doc.by, doc.rules.showDept === 'top' && doc.dept, dayOf(doc.at)),
    },
    banner(doc),
    doc.rejection &&
      callout(`原单 ${doc.resubmitOf} 被 ${doc.rejection.user} 驳回：${doc.rejection.op}`, 'gray'),
    card(
      '📋 提交内容',
      facts(
        ...Object.entries(doc.vals).map(([label, text]) => [label, valueText(label, text)] as const),
        doc.rules.showDept === 'bottom' && ['提交部门', doc.dept],
      ),
      changeNotes(doc),
    ),
    attachmentList(doc),
    evidenceOf(doc),
    restButton(doc, take),
    card('审批流转', route(doc), progressOf(doc)),
    confirmations(doc),
    doc.log.length > 0 &&
      card('🕓 审批历史', timeline(doc.log.map((entry) => historyStep(entry, doc.rules.showDur)))),
    deciding && isMyTurn(doc, me()) && deciding(),
    !stateOf(doc.st).waits && result(doc),
  ])
}

function banner(doc: ApprovalDocument) {
  const { no, st, by, at, hours } = doc
  const lines = (first: string, second: string) => html`<b>${first}</b>${`\n${second}`}`
  if (stateOf(st).waits) {
    // Several nodes can be open at once; each is listed with its people, and they are joined by ；.
    // If hours is 0, the banner says the document was just submitted instead of giving a waiting
    // time.
    const current = openNodes(doc).map(({ name, names }) => `${name} · ${names}`)
    return callout(
      lines('⏳ 审批中', `当前节点：${current.join('；')} ｜ ${hours ? `已等待 ${hours}h` : '刚提交'}`),
      'amber',
    )
  }
  // Keyed by the colour of the state, so a new colour among the document states needs an entry
  // here. Gray has no sign, yet its callout is red below, as is that of any finished state that
  // has not passed.
  const sign = { amber: '', green: '✅ ', red: '❌ ', gray: '' }[stateOf(st).colour]
  return callout(
    lines(sign + st, `单号 ${no} ｜ ${by} ｜ ${dayOf(at)}`),
    stateOf(st).passed ? 'green' : 'red',
  )
}

/**
 * A node in another state, or with none, finds no colour here, and its tag shows its number
 * without one.
 */
const MARKS: Partial<Record<string, Colour>> = { passed: 'green', open: 'amber', rejected: 'red' }

/** The nodes' numbers in their colours, beside the title of the card that lists them. */
const progressOf = ({ nodes }: ApprovalDocument) =>
  html`<span aria-hidden="true">
    ${nodes.map(({ state = '' }, at) => [at ? ' — ' : '', tag(state === 'passed' ? '✓' : at + 1, MARKS[state])])}
  </span>`

function route(doc: ApprovalDocument): View {
  // The ⚡ marks a node that has conditions, whether or not they are met by this document. A node
  // without people shows a dash in place of names.
  return [
    nodeLines(
      doc,
      ({ name, mode, users, conds }) =>
        `${name} · ${mode} · ${namesOf(users) || '—'}${conds?.length ? ' ⚡' : ''}`,
    ),
    copiedLines(doc).map(note),
  ]
}

/**
 * A template that leaves showDur unset passes undefined, so the default hides the durations.
 */
function historyStep({ kind, node, user, ok, op, at, hours }: LogEntry, showsHours = false) {
  const colour = kind === 'withdrawal' ? 'gray' : ok ? 'green' : 'red'
  // Decisions, also automatic ones, read as passed or rejected. Other kinds of entry have no
  // verdict, so the name of the node stands in its place.
  const verdict = kind === 'decision' || kind === 'auto' ? (ok ? '✓ 通过' : '✗ 驳回') : node
  // The time is cut from the text by position: characters 11 to 15 of 2026-01-05 08:30:00 are
  // 08:30. A duration of 0 is still shown, because only undefined leaves it out.
  return {
    colour,
    title: html`${tag(face(undefined, user))} ${user} ${tag(verdict, colour)}`,
    text: html`${node} · ${dayOf(at)}
    ${at.slice(11, 16)}${showsHours && hours !== undefined ? ` · 耗时 ${hours}h` : ''}${op && html`<span class="appr-opinion lines">${op}</span>`}`,
  } as const
}

/**
 * Used once the document no longer waits, so there is a final state to show, with the way to
 * resubmit beneath it.
 */
function result(doc: ApprovalDocument) {
  return [
    panel(html`<p>审批结果：${tag(doc.st, stateOf(doc.st).passed ? 'green' : 'red')}</p>`),
    resubmitButton(doc),
  ]
}
