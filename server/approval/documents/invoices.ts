/**
 * The one register of used invoices, for expense claims and purchase payments. An invoice stays in it when its document
 * is rejected or withdrawn.
 */
import {
  type InvoiceFault,
  invoiceFault,
  type InvoicesApi,
  plainInvoiceNo,
  type TypedInvoice,
  usedFault,
} from '../../../api/approval/documents/invoices'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'

export const invoicesTables = [
  `create table used_invoices (
    company bigint not null, no text not null, code text not null, type text not null, amt double precision not null,
    date text not null, sup text not null, used text not null, primary key (company, no))`,
]

export const invoices: Endpoints<InvoicesApi> = {
  'GET /approval/invoice': {
    right: 'member',
    run: async (at) => ({ used: (await invoiceUse(at, at.query.no ?? '')) ?? null }),
  },
}

export interface InvoiceUse extends TypedInvoice {
  /** The number of the document that uses the invoice. */
  used: string
  /** The seller of a purchase, or who claims the expense. */
  sup: string
  code?: string
  type?: string
}

/**
 * Checks an invoice and enters it, inside the transaction that makes its document. The table's key decides between two
 * people who bring the same invoice at once. `taken` words that refusal.
 */
export async function useInvoice(at: InCompany, invoice: InvoiceUse, taken = usedFault) {
  const { amt, date, used, sup, code = '', type = '费用发票' } = invoice
  const fault = invoiceFault(invoice)
  if (fault) refuseInvoice(fault)
  const no = plainInvoiceNo(invoice.no)
  const [entered] = await at.sql`insert into used_invoices (company, no, code, type, amt, date, sup, used)
    values (${at.session.company}, ${no}, ${code}, ${type}, ${amt}, ${date}, ${sup}, ${used})
    on conflict (company, no) do nothing returning no`
  if (!entered) refuseInvoice(taken((await invoiceUse(at, no)) ?? ''))
}

/** Hands an invoice from a rejected document to the one that repeats it. A second repetition is refused. */
export async function moveInvoice(at: InCompany, no: string, from: string, to: string) {
  const [moved] = await at.sql`update used_invoices set used = ${to}
    where company = ${at.session.company} and no = ${plainInvoiceNo(no)} and used = ${from} returning no`
  if (!moved) refuseInvoice(usedFault((await invoiceUse(at, no)) ?? ''))
}

/** The number of the document that has used the invoice. */
export async function invoiceUse({ sql, session }: InCompany, no: string) {
  const [row] = await sql<{ used: string }>`
    select used from used_invoices where company = ${session.company} and no = ${plainInvoiceNo(no)}`
  return row?.used
}

const refuseInvoice = ({ title, detail }: InvoiceFault) => refuse(`${title}\n${detail}`)
