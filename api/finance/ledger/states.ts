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
