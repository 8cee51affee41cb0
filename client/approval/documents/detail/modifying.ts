/** The filer changes a document that still waits, where its template allows that. */
import { modifiableIn, modifyFault } from '../../../../api/approval/documents/modifying'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { button, note } from '../../../kit/page'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { corrections } from './corrections'
import { me } from './document'

/**
 * Drawn only for the filer, and only while modifyFault finds nothing against a change. The time is
 * taken when the button is drawn, not when it is pressed.
 */
export const modifyButton = (doc: ApprovalDocument) =>
  doc.byId === me() && !modifyFault(doc, Date.now()) && button('✎ 修改内容', () => openChanges(doc))

function openChanges(doc: ApprovalDocument) {
  const { inputs, changed } = corrections(doc, modifiableIn(doc))
  // changed() is called on saving rather than on opening, so the request carries what the inputs
  // hold at that moment.
  const send = () =>
    saved(apiPost('/approval/modify', { no: doc.no, vals: changed() }), { done: '已修改，单据重新进入审批' })
  inputs.sheet('修改内容', '保存', send, {
    live: () => note('保存后从第一个节点重新审批。附件、图片、位置和明细要改时，请撤回后重新发起'),
  })
}
