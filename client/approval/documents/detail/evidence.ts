/** What proves a document's amounts: the invoice, photos and the payment. */
import { html, nothing } from 'lit-html'
import { invoiceVerdict } from '../../../../api/approval/documents/invoices'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { fmt } from '../../../kit/records'
import { card, type View } from '../../../kit/page'
import { photoRow } from '../../../kit/pictures'
import { isDemoCompany } from '../../../shell/storage/lists'
import './detail.css'

/** The invoice, further photos and the proof of payment. The reading view gives the payment a card of its own. */
export function evidenceOf(
  { invoice, noInv, vals, attach, payProof: paid }: ApprovalDocument,
  isReading = false,
) {
  const receipts = [
    invoice &&
      html`<p class="fine">
          ✓ 发票 ${invoice.no} ｜ ¥${fmt(invoice.amt)} ｜ ${invoice.date} ｜
          ${invoiceVerdict(isDemoCompany())}
        </p>
        ${photoRow(invoice.imgs)}`,
    noInv && html`<p>无票报销 · ${vals['无票原因'] ?? ''}</p>`,
    attach.length > 0 &&
      html`<p>
          ${isReading ? `附件材料 ${attach.length} 张（付款截图/商品照片）` : `附件 ${attach.length} 张`}
        </p>
        ${photoRow(attach)}`,
  ].filter(Boolean)
  const payment = [
    paid &&
      html`<p class="fine">✓ 已打款 ¥${fmt(paid.amt)} ｜ ${paid.way} ｜ ${paid.date}</p>
        <p>经办 ${paid.by}${paid.serial && ` ｜ 流水 ${paid.serial}`}</p>
        ${photoRow(paid.imgs)}`,
  ].filter(Boolean)
  const block = (title: string, parts: View[]) =>
    parts.length ? card(title, html`<div class="evidence">${parts}</div>`) : nothing
  return isReading
    ? [block('票据与附件', receipts), block('打款凭证', payment)]
    : block('票据与凭证', [...receipts, ...payment])
}
