/** What proves a document's amounts: the invoice, photos and the payment. */
import { yuan } from '../../../../api/money'
import { invoiceVerdict } from '../../../../api/approval/documents/invoices'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { tinted } from '../../../kit/records'
import { card, note, stack, type View } from '../../../kit/page'
import { photoRow } from '../../../kit/pictures'
import { isDemoCompany } from '../../../shell/storage/lists'

/** The invoice, further photos and the proof of payment. The reading view gives the payment a card of its own. */
export function evidenceOf(
  { invoice, noInv, vals, attach, payProof: paid }: ApprovalDocument,
  isReading = false,
) {
  const receipts = [
    invoice && [
      tinted(
        `✓ 发票 ${invoice.no} ｜ ${yuan(invoice.amt)} ｜ ${invoice.date} ｜ ${invoiceVerdict(isDemoCompany())}`,
        'green',
      ),
      photoRow(invoice.imgs),
    ],
    noInv && note(`无票报销 · ${vals['无票原因'] ?? ''}`),
    attach.length > 0 && [
      note(isReading ? `附件材料 ${attach.length} 张（付款截图/商品照片）` : `附件 ${attach.length} 张`),
      photoRow(attach),
    ],
  ].filter(Boolean)
  const payment = [
    paid && [
      tinted(`✓ 已打款 ${yuan(paid.amt)} ｜ ${paid.way} ｜ ${paid.date}`, 'green'),
      note(`经办 ${paid.by}${paid.serial && ` ｜ 流水 ${paid.serial}`}`),
      photoRow(paid.imgs),
    ],
  ].filter(Boolean)
  const block = (title: string, parts: View[]) => parts.length > 0 && card(title, stack(...parts))
  return isReading
    ? [block('票据与附件', receipts), block('打款凭证', payment)]
    : block('票据与凭证', [...receipts, ...payment])
}
