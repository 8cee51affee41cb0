/** The owner decides in the place of an approver who is away. */
import { type ApprovalDocument, awaited, isMyTurn } from '../../../../api/approval/documents/record'
import { actions, button } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { ifMay } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { me } from './document'

/**
 * Offers the owner one button per awaited approver, or an empty row when it is already the owner's
 * own turn. After a confirmation, `takeOver` posts the document's number with the id of the
 * approver to be replaced.
 */
export const takeOverButtons = (doc: ApprovalDocument) =>
  ifMay(
    'owner',
    isMyTurn(doc, me())
      ? actions()
      : actions(
          ...awaited(doc).map(({ id, name }) =>
            button(`接手 ${name} 的审批`, () => takeOver(doc.no, id, name)),
          ),
        ),
  )

async function takeOver(no: string, id: number, name: string) {
  if (!(await ask(`${name} 暂时无法处理？接手后由您审批这张单据，${name} 会收到通知。`))) return
  await saved(apiPost('/approval/take-over', { no, id }), {
    done: '已接手，请审批',
    // Opens the document as a task, since the decision now lies with the owner.
    next: () => show('vTodoDetail', no),
  })
}
