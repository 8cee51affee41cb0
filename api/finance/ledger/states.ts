/** The numbers by which an invoice tells how its verification went. */
export const INVOICE = { waiting: 0, verified: 1, failed: 2 } as const
export type InvoiceStatus = (typeof INVOICE)[keyof typeof INVOICE]
interface Meaning {
  name: string
  tone: 'amber' | 'green' | 'red'
  /** A voucher may book it. */
  bookable?: true
}
export const INVOICE_STATES: Record<InvoiceStatus, Meaning> = {
  [INVOICE.waiting]: { name: '待查验', tone: 'amber', bookable: true },
  [INVOICE.verified]: { name: '已查验', tone: 'green', bookable: true },
  [INVOICE.failed]: { name: '查验不符', tone: 'red' },
}

/** By the key in `itype`. */
export const INVOICE_TYPES = new Map([
  ['special', '增值税专用发票'],
  ['normal', '增值税普通发票'],
  ['electronic', '增值税电子普通发票'],
  ['digital_special', '数电专票'],
  ['digital', '数电普票'],
  ['other', '其他票据'],
])
