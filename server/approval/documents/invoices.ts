/**
 * The one register of used invoices, for expense claims and purchase payments. An invoice stays in it when its document
 * is rejected or withdrawn, and only that document's filer may then use it again.
 */
import {
  type InvoiceFault,
  invoiceFault,
  type InvoicesApi,
  plainInvoiceNo,
  type TypedInvoice,
  usedFault,
} from '../../../api/approval/documents/invoices'
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { findDocument } from './store'

export const invoicesTables = [
  `create table used_invoices (
    company bigint not null, no text not null, code text not null, type text not null, amt double precision not null,
    date text not null, sup text not null, used text not null, primary key (company, no))`,
]

export const invoices: Endpoints<InvoicesApi> = {
  'GET /approval/invoice': {
    right: 'member',
    async run(reading, { no }) {
      const used = await invoiceUse(reading, no ?? '')
      return { used: used === undefined || (await isGivenUp(reading, used)) ? null : used }
    },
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
export async function useInvoice(change: InCompany, invoice: InvoiceUse, taken = usedFault) {
  const earlier = await enterInvoice(change, invoice)
  if (earlier !== undefined) refuseInvoice(taken(earlier))
}

/** The same for an expense claim, whose filer may have used the invoice for one that came to nothing. */
export async function useForClaim(change: Acting, invoice: InvoiceUse) {
  const earlier = await enterInvoice(change, invoice)
  if (earlier === undefined) return
  if (!(await isGivenUp(change, earlier))) refuseInvoice(usedFault(earlier))
  await moveInvoice(change, invoice.no, earlier, invoice.used)
  const { amt, date } = invoice
  await change.sql`update used_invoices set amt = ${amt}, date = ${date}
    where company = ${change.session.company} and used = ${invoice.used}`
}

/** Answers the number of the document that has used the invoice already, if any. */
async function enterInvoice(change: InCompany, invoice: InvoiceUse) {
  const { amt, date, used, sup, code = '', type = '费用发票' } = invoice
  const fault = invoiceFault(invoice)
  if (fault) refuseInvoice(fault)
  const no = plainInvoiceNo(invoice.no)
  const [entered] = await change.sql`insert into used_invoices (company, no, code, type, amt, date, sup, used)
    values (${change.session.company}, ${no}, ${code}, ${type}, ${amt}, ${date}, ${sup}, ${used})
    on conflict (company, no) do nothing returning no`
  return entered ? undefined : ((await invoiceUse(change, no)) ?? '')
}

/** Whether the document is the caller's own, rejected or withdrawn, and unpaid. */
async function isGivenUp(reading: Acting, no: string) {
  const doc = await findDocument(reading, no)
  return doc?.byId === reading.session.user && !doc.payProof && ['已驳回', '已撤回'].includes(doc.st)
}

/** Refuses to go on with a document whose invoice has been used for another one since. */
export async function checkStillUsed(reading: InCompany, { no, invoice }: ApprovalDocument) {
  const used = invoice && (await invoiceUse(reading, invoice.no))
  if (used && used !== no) refuseInvoice(usedFault(used))
}

/** Hands an invoice from a document that came to nothing to the one that repeats it. A second repetition is refused. */
export async function moveInvoice(change: InCompany, no: string, from: string, to: string) {
  const { company } = change.session
  const [moved] = await change.sql`update used_invoices set used = ${to}
    where company = ${company} and no = ${plainInvoiceNo(no)} and used = ${from} returning no`
  if (!moved) refuseInvoice(usedFault((await invoiceUse(change, no)) ?? ''))
  await markHandedOn(change, from)
}

/** A document is gone, and with it its use of the invoice, unless another one has used the same. */
export async function freeInvoice({ sql, session }: InCompany, no: string, from: string, sharing?: string) {
  const { company } = session
  const number = plainInvoiceNo(no)
  await (sharing
    ? sql`update used_invoices set used = ${sharing} where company = ${company} and no = ${number} and used = ${from}`
    : sql`delete from used_invoices where company = ${company} and no = ${number} and used = ${from}`)
}

/** The invoice ledger counts a claim no longer, once another one repeats it. */
export async function markHandedOn({ sql, session: { company } }: InCompany, claim: string) {
  await sql`update claim_figures set handed_on = 1 where company = ${company}
    and doc = (select id from approval_documents where company = ${company} and no = ${claim})`
}

/** The number of the document that has used the invoice. */
export async function invoiceUse({ sql, session }: InCompany, no: string) {
  const [row] = await sql<{ used: string }>`
    select used from used_invoices where company = ${session.company} and no = ${plainInvoiceNo(no)}`
  return row?.used
}

const refuseInvoice = ({ title, detail }: InvoiceFault) => refuse(`${title}\n${detail}`)
