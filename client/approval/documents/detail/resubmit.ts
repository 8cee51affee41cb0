/** Filing the contents of a rejected document again. */
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { button } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { apiPost } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { me } from './document'

/** Only its filer gets the button. A subsystem's request is made anew on that subsystem's screen. */
export function resubmitButton({ no, st, byId, source, invoice, repeatedBy }: ApprovalDocument) {
  return (
    st === '已驳回' &&
    byId === me() &&
    !source &&
    !repeatedBy &&
    button('✎ 修改并重新提交', () => resubmitDoc(no, invoice), 'main')
  )
}

async function resubmitDoc(no: string, invoice: ApprovalDocument['invoice']) {
  const otherwise = invoice ? '\n金额等内容有误时，请重新填写一张报销单，原发票可以再次使用' : ''
  if (!(await ask(`以原单据内容重新提交？\n将生成新单号，原单保留在记录中${otherwise}`))) return
  await saved(apiPost('/approval/resubmit', { no }), {
    alert: true,
    done: (doc) => `已重新提交\n新单号：${doc.no}\n类型：${doc.type}\n原单号：${no}\n已进入审批流程`,
    next: () => show('vApprovalCenter'),
  })
}
