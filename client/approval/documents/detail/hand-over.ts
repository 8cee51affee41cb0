/** Somebody else decides: a colleague whom the approver brings in, or the owner for an approver who is away. */
import type { Candidate } from '../../../../api/approval/candidates'
import {
  type ApprovalDocument,
  type DocumentNode,
  awaited,
  isMyTurn,
} from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import { bareName } from '../../../../api/names'
import { toldApart } from '../../../../api/namesakes'
import { askText, menu, ask } from '../../../kit/dialogs'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { me } from './document'
import { show } from '../../../shell/routing/routing'
import { may } from '../../../shell/session/user'
import { actions, button } from '../../../kit/page'

/**
 * What transfer and addSigner share: the node at which the user decides, the colleagues among whom
 * a typed name is looked up, and `next`, which gets the changed document once the request has
 * succeeded.
 */
interface Turn {
  no: string
  node: DocumentNode
  colleagues: Candidate[]
  next: (doc: ApprovalDocument) => unknown
}

export async function transfer(turn: Turn) {
  const current = namesOf(turn.node.users)
  const name = await askName(`转交他人\n当前审批人：${current}\n请输入要转交的姓名：`)
  if (name)
    await bringIn(turn, '/approval/transfer', name, `已转交给 ${name}\n该单当前审批人已变更为 ${name}`)
}

export async function addSigner(turn: Turn) {
  const name = await askName('加签\n在当前审批节点之后增加一位审批人\n请输入姓名：')
  if (name)
    await bringIn(turn, '/approval/signer', name, `已加签 ${name}\n该单将在当前节点后增加 ${name} 审批`)
}

/**
 * A missing answer stays undefined and one of blanks only is trimmed to nothing, so the single `if
 * (name)` in both callers stops either before a request is made.
 */
const askName = async (question: string) => (await askText(question))?.trim()

/**
 * Names are compared by bareName on both sides. With two or more matches nothing is sent until the
 * user has picked one from the menu, because the name alone wouldn't tell the server whom they
 * mean.
 */
function bringIn(
  { no, colleagues, next }: Turn,
  path: '/approval/transfer' | '/approval/signer',
  name: string,
  done: string,
) {
  const send = (id?: number) => saved(apiPost(path, { no, name, id }), { alert: true, done, next })
  const called = colleagues.filter((each) => bareName(each.name) === bareName(name))
  // One match sends that colleague's id. With no match the id is undefined and the request goes
  // out with the typed name alone, leaving the answer to the server.
  if (called.length < 2) return send(called[0]?.id)
  const names = toldApart(
    called,
    (each) => each.name,
    (each) => each.dept,
    (each) => each.pos,
  )
  return menu(
    `有 ${called.length} 位同事叫「${name}」，请选择`,
    [...names].map(([{ id }, text]) => [text, () => send(id)] as const),
  )
}

/**
 * False without the owner permission. An owner whose own turn it is gets an empty row, since there
 * is nothing to take over; otherwise each awaited approver has a button.
 */
export const takeOverButtons = (doc: ApprovalDocument) =>
  may('owner') &&
  (isMyTurn(doc, me())
    ? actions()
    : actions(
        ...awaited(doc).map(({ id, name }) =>
          button(`接手 ${name} 的审批`, () => takeOver(doc.no, id, name)),
        ),
      ))

async function takeOver(no: string, id: number, name: string) {
  if (!(await ask(`${name} 暂时无法处理？接手后由您审批这张单据，${name} 会收到通知。`))) return
  await saved(apiPost('/approval/take-over', { no, id }), {
    done: '已接手，请审批',
    // Opening the screen again loads the document anew, so the decision buttons appear once it is
    // the owner's turn.
    next: () => show('vTodoDetail', no),
  })
}
