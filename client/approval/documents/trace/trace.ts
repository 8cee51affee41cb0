/** The trace: everything that a document holds and that happened to it, to be read only. */
import {
  type DocumentNode,
  isMyTurn,
  type LogEntry,
  stateOf,
} from '../../../../api/approval/documents/record'
import { aboutOf } from '../../../../api/approval/documents/overviews'
import { namesOf } from '../../../../api/approval/flows'
import { html, actions, button, buttons, card, dotted, empty, facts, minuteOf } from '../../../kit/page'
import type { Colour } from '../../../kit/colours'
import { kpi, kpisInLine, tag, timeline } from '../../../kit/records'
import { pictureUrl } from '../../../kit/links'
import { orderingOf } from '../../../purchasing/requested'
import { ready } from '../../../shell/requests/service'
import { drawPage, show } from '../../../shell/routing/routing'
import { attachmentList } from '../attachments/attachments'
import { takeOverButtons } from '../detail/hand-over'
import { modifyButton } from '../detail/modifying'
import { pickButtons } from '../detail/picking'
import { resubmitButton } from '../detail/resubmit'
import { sendButton } from '../detail/sending'
import { changeNotes, loadDocument, me, nodeLines, toItsList } from '../detail/document'
import { evidenceOf } from '../detail/evidence'
import { restButton } from '../detail/payout'
import { printTrace } from './certificate'
import { exportTrace, resultOf } from './log'
import './trace.css'

/**
 * Loads all it needs before it draws, and hands drawPage finished parts, not a function as the
 * filing form does. Without a number it returns and draws nothing.
 */
export async function vDocTrace(no?: string) {
  if (!no) return
  const [doc] = await ready([], loadDocument(no))
  // This needs the loaded document, so the two waits can't run side by side.
  const ordering = await orderingOf(doc)
  const { log, nodes } = doc
  // Two buttons share this: the one shown when it is the user's turn, and the one near the end,
  // shown while the document's state still waits.
  const decide = () => show('vDocDetail', no)
  drawPage(
    { back: toItsList(), title: dotted(doc.type, aboutOf(doc)), sub: `${no} · ${doc.st}` },
    kpisInLine(
      kpi('审批记录', log.length, '条', '流水条数'),
      kpi('审批进度', `${doc.cur}/${nodes.length}`, '节点', '已完成'),
      kpi('已提交', `${doc.hours}h`, '', `时限 ${doc.limit}h`),
    ),
    card('单据信息', [
      facts(...Object.entries(doc.vals)),
      changeNotes(doc),
      html`<p class="note">提交人 ${doc.by} ｜ ${minuteOf(doc.at)}</p>`,
    ]),
    attachmentList(doc),
    evidenceOf(doc),
    restButton(doc, () => show('vDocTrace', no)),
    ordering,
    actions(
      isMyTurn(doc, me()) && button('⚡ 去审批此单', decide, 'main'),
      button('🗺 查看审批流程图', () => show('vFlowChartByType', doc.type)),
    ),
    card(`审批流水（共 ${log.length} 条）`, [
      buttons(
        button('📊 导出 Excel', () => exportTrace(doc), 'small'),
        button('🖨 导出 PDF / 打印', () => printTrace(doc), 'small'),
      ),
      log.length ? timeline(log.map(stepOf)) : empty('暂无审批记录，等待审批人处理'),
    ]),
    card('流程节点', nodes.length ? nodeLines(doc, nodeText) : empty('未配置节点')),
    stateOf(doc.st).waits && actions(button('去审批', decide)),
    takeOverButtons(doc),
    sendButton(doc),
    pickButtons(doc),
    modifyButton(doc),
    resubmitButton(doc),
  )
}

/**
 * The ⚡ marks a node with at least one condition. An empty list of conditions counts as none.
 */
const nodeText = ({ name, mode, users, conds }: DocumentNode) =>
  `${name} · ${mode} · ${namesOf(users)}${conds?.length ? ' ⚡' : ''}`

/**
 * Holds only the two outcomes of a decision. Any other result, such as 指定 or the node's name for a
 * transfer, finds no entry here and is drawn in gray by stepOf.
 */
const COLOURS: Partial<Record<string, Colour>> = { 通过: 'green', 驳回: 'red' }

/**
 * Turns one log entry into a step of the timeline. It is passed straight to `map`, so `at` counts
 * from 0 and the title adds 1.
 */
function stepOf(entry: LogEntry, at: number) {
  // `mentions` may be missing from an entry, and the empty default lets its length be read below.
  const { node, user, op, hours, sign, signDev, mentions = [] } = entry
  // The colour is looked up by the same word that the tag shows, so a change to the wording in
  // resultOf must be made in COLOURS too, or the step turns gray.
  const colour = COLOURS[resultOf(entry)] ?? 'gray'
  const when = minuteOf(entry.at)
  // Parts that don't apply become false, empty or undefined, and are filtered out before drawing.
  // The hours are compared with undefined because 0 is a real value: an entry with 0 hours still
  // shows 耗时 0h.
  const lines = [
    `${user} ｜ ${when}${hours === undefined ? '' : ` ｜ 耗时 ${hours}h`}`,
    op && `意见：${op}`,
    sign && `签名 ｜ ${when}${signDev ? ` ｜ ${signDev}` : ''}`,
    sign && html`<img class="signed-by" src=${pictureUrl(sign)} alt="${user}的签名" />`,
    mentions.length > 0 && `@ ${namesOf(mentions)}`,
  ]
  return {
    colour,
    title: html`${at + 1}. ${node} ${tag(resultOf(entry), colour)}`,
    text: html`<span class="lines">${lines.filter(Boolean).map((line) => [line, '\n'])}</span>`,
  }
}
