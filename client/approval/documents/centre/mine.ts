/** The user's own applications, to follow, withdraw and resubmit. */
import type { ApprovalItem } from '../../../../api/approval/documents/overviews'
import { hasOwnScreen, stateOf } from '../../../../api/approval/documents/record'
import { adding, button, dotted, heading } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { row, rows } from '../../../kit/records'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { dayOf, loadItems, moreButton, noInvoiceTag, statusTag } from './items'
import { reachHere } from '../../../shell/requests/reach'

export async function vMyDocs() {
  const shown = reachHere(50)
  // The scope limits the list to what the user submitted, and shown sets how many of the newest
  // are requested.
  const [found] = await ready([], loadItems({ scope: 'submit' }, shown))
  drawPage(
    {
      title: '📄 我的申请',
      sub: `${found.count} 张单据 · 我发起的`,
    },
    adding('+ 发起新申请', to('vApprovalCenter')),
    heading('我的单据'),
    rows(found.list, application, '还没有单据，点上面按钮发起'),
    moreButton(found, shown),
  )
}

function application(item: ApprovalItem) {
  const { no, type, about, source, st, at, dept, prog, logs } = item
  // Built for each row but used only when the status is 已撤回. The first button resubmits the
  // document as it stands; the second leads to the approval centre and sends nothing.
  const again = [
    button('↻ 重新提交', () => resubmitMyDoc(item), 'small main'),
    button('改内容重提', () => show('vApprovalCenter'), 'small'),
  ]
  // Whatever waiting state the document is in, its tag reads 审批中, which statusColour makes amber
  // because it ends in 中. Waiting documents can be withdrawn, withdrawn ones resubmitted, and the
  // others get no buttons.
  return row({
    title: dotted(type, about),
    mark: [noInvoiceTag(item), statusTag(stateOf(st).waits ? '审批中' : st)],
    text: [dotted(no, dayOf(at), dept), `审批进度：${prog} · 流转记录 ${logs} 条`],
    buttons: stateOf(st).waits
      ? button('↩ 撤回申请', () => withdrawDoc(item), 'small')
      : st === '已撤回' && again,
    // The source decides the screen: documents whose source has a screen of its own open in
    // vTodoDetail, the rest in vDocTrace.
    open: () => show(hasOwnScreen(source) ? 'vTodoDetail' : 'vDocTrace', no),
  })
}

/**
 * Declining the question returns before anything is sent. The request carries the number alone;
 * the type serves the wording of the question.
 */
async function withdrawDoc({ no, type }: ApprovalItem) {
  if (!(await ask(`撤回《${type}》（${no}）？\n撤回后需重新提交，审批人会收到撤回提醒`))) return
  await saved(apiPost('/approval/withdraw', { no }), { done: '已撤回，审批人已收到提醒' })
}

/**
 * Follows the same pattern as withdrawDoc: nothing is posted unless the user agrees, and the
 * number identifies the document.
 */
async function resubmitMyDoc({ no, type }: ApprovalItem) {
  if (!(await ask(`重新提交《${type}》（${no}）？\n将重新进入审批流程`))) return
  await saved(apiPost('/approval/resubmit', { no }), { done: '已重新提交，审批人已收到通知' })
}
