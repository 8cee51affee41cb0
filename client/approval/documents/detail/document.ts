/** What the screens of one document share. */
import { html } from 'lit-html'
import {
  type ApprovalDocument,
  awaitedAt,
  type DocumentNode,
  nodeStatus,
} from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import type { Reply } from '../../../../api/contract'
import type { View } from '../../../kit/page'
import { myUser } from '../../../shell/company'
import { inIndustryWords } from '../../../shell/mirrors'
import { apiGet } from '../../../shell/rest'
import { statusTag } from '../centre/items'
import '../centre/centre.css'
import './detail.css'

export async function loadDocument(no: string): Promise<Reply<ApprovalDocument>> {
  const reply = await apiGet(`/approval/doc?no=${encodeURIComponent(no)}`)
  if (reply.ok) inIndustryWords(reply.data)
  return reply
}

export const me = () => myUser().id ?? -1

/** One line with something at each end. */
export const line = (left: View, right: View) =>
  html`<div class="appr-ends appr-line"><span>${left}</span><span>${right}</span></div>`

export function nodeLines(doc: ApprovalDocument, text: (node: DocumentNode) => string) {
  return doc.nodes.map((node, at) => line(`${at + 1}. ${text(node)}`, statusTag(nodeStatus(doc, node))))
}

/** The nodes at which the document waits, each with those who have yet to answer. */
export function openNodes({ nodes }: ApprovalDocument) {
  return nodes
    .filter(({ state }) => state === 'open')
    .map((node) => ({ ...node, names: namesOf(awaitedAt(node)) }))
}
