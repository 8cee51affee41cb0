/** The filer names the approvers who were left to them, where the document's template allows that after filing. */
import { type ApprovalDocument, isLeftToFiler } from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import { idsOf } from '../../../../api/org/who'
import { button } from '../../../kit/page'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { openPeoplePicker } from '../filing/controls/pickers'
import { me } from './document'

/**
 * Gives each node of the flow either a button or false, so `at` stays the node's index in
 * `doc.nodes`, which `pick` posts with the chosen people's ids.
 */
export const pickButtons = (doc: ApprovalDocument) =>
  doc.nodes.map(
    (node, at) =>
      doc.byId === me() &&
      isLeftToFiler(doc, node) &&
      button(`👤 指定「${node.name}」的审批人`, () => pick(doc.no, at)),
  )

async function pick(no: string, node: number) {
  // Leaves out the filer as well as people who have no `userId`.
  const people = await openPeoplePicker({ only: ({ userId }) => !!userId && userId !== me() })
  // An empty choice ends here, before any request is sent.
  if (!people.length) return
  await saved(apiPost('/approval/pick', { no, node, users: idsOf(people) }), {
    done: `已指定：${namesOf(people)}`,
  })
}
