/** Approvers who filed a paper were once asked about it themselves. Somebody else decides on what waits since then. */
import type { DocumentNode } from '../../../api/approval/documents/record'
import { standIn } from '../../../api/approval/documents/engine'
import { timeText } from '../../../api/times'
import type { Upgrade } from '../../base/upgrades'
import { ownerOf } from '../../org/people'
import { decidesAlone, whoOf } from './approvers'
import { findDocument, saveDocument } from './store'

export const nobodyDecidesAlone: Upgrade = async (change) => {
  const { sql, session } = change
  const waiting = await sql<{ no: string }>`
    select no from approval_documents where company = ${session.company} and due_at is not null`
  if (!waiting.length) return
  const owner = whoOf(await ownerOf(change))
  for (const { no } of waiting) {
    const doc = (await findDocument(change, no))!
    const isOwn = (node: DocumentNode) =>
      !['passed', 'skipped', 'rejected'].includes(node.state ?? '') &&
      node.users.some(({ id }) => decidesAlone(node, id, doc.byId, owner.id))
    if (!doc.nodes.some(isOwn)) continue
    const asked = standIn(doc, doc.byId, owner, timeText(), '不能审批自己的单据')
    // Nodes that the document hasn't reached yet.
    for (const node of asked.nodes.filter(isOwn)) {
      const others = node.users.filter(({ id }) => id !== doc.byId)
      node.users = others.length ? others : [owner]
    }
    await saveDocument(change, asked)
  }
}
