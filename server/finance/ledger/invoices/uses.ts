/** What has booked a received invoice already. Posting it from the register would then pay it a second time. */
import { plainInvoiceNo } from '../../../../api/approval/documents/invoices'
import type { FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import type { SubjectCode } from '../../../../api/finance/ledger/subjects'
import { toCents, toYuan } from '../../../../api/money'
import type { InCompany } from '../../../base/lists'
import { SUPPLIER_PAYMENTS } from '../../../purchasing/hub/records'

/** Under this key, the payout of an expense claim is booked. */
export const claimKey = (no: string) => `payout ${no}`

/** A claim of the hub is booked under this key; with a number behind it, what moved a claim's cost. */
export const movedKey = (no: string) => `claim ${no}`

const paymentNumbers = SUPPLIER_PAYMENTS.derived(({ no }) => no)

/** Answers a function that tells which payment order or paid reimbursement books one of these invoices. */
export async function invoiceUses(reading: InCompany, invoices: readonly Pick<FinanceInvoice, 'number'>[]) {
  const { sql, session } = reading
  const inTurn = invoices.map(({ number }) => number).toSorted()
  const used = await sql<{ no: string; amt: number; by: string; payout: number | null }>`
    select no, amt, used as by, voucher.id as payout from used_invoices as own
    left join fin_vouchers as voucher on voucher.company = own.company and source_key = ${claimKey('')} || used
    where own.company = ${session.company} and no between ${inTurn[0] ?? ''} and ${inTurn.at(-1) ?? ''}`
  const uses = new Map(used.map((each) => [each.no, each]))
  const payments = new Set(await paymentNumbers(reading))
  // Documents don't know an invoice's code. Where two invoices share their 8 digits, the amount tells them apart.
  const shared = await sql<{ number: string }>`select number from fin_invoices
    where company = ${session.company} group by number having count(*) > 1`
  const ambiguous = new Set(shared.map(({ number }) => number))
  return ({
    number,
    total,
  }: Pick<FinanceInvoice, 'number' | 'total'>): Pick<FinanceInvoice, 'payment' | 'claim'> => {
    const use = uses.get(number)
    if (!use || (ambiguous.has(number) && use.amt !== total)) return {}
    return payments.has(use.by) ? { payment: use.by } : use.payout ? { claim: use.by } : {}
  }
}

/** An invoice that was posted from the register. Of the old kind with 8 digits, the amount tells two apart. */
export async function bookedInvoice({ sql, session }: InCompany, { no, amt }: { no: string; amt: number }) {
  const number = plainInvoiceNo(no)
  const isUnique = number.length > 8 ? 1 : 0
  const [booked] = await sql<{ data: string }>`select data from fin_invoices
    where company = ${session.company} and number = ${number} and voucher <> 0
      and (${isUnique} = 1 or total_cents = ${toCents(amt)}) limit 1`
  return booked && (JSON.parse(booked.data) as FinanceInvoice)
}

/** Where a reimbursement stands in the books, with the tax of its invoice: also after it went over to another account. */
export async function expenseOf({ sql, session }: InCompany, claim: string) {
  const [expense] = await sql<{ code: SubjectCode; dept: string; memo: string }>`
    select code, dept, memo from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where voucher.company = ${session.company} and (source_key = ${claimKey(claim)}
      or (source_key >= ${`${movedKey(claim)} `} and source_key < ${`${movedKey(claim)}!`}))
    group by code, dept, memo having sum(debit) > 0 order by sum(debit) desc limit 1`
  return expense!
}

/** The posted invoice that backs a reimbursement: its voucher may hold the expense, or the tax that was taken off it. */
export async function invoiceBehind(reading: InCompany, claim: string) {
  const [backing] = await reading.sql<{ no: string; cents: number }>`
    select invoice_no as no, backed_cents as cents from claim_figures as figures
    join approval_documents as doc on doc.company = figures.company and doc.id = figures.doc
    where figures.company = ${reading.session.company} and doc.no = ${claim} and invoice_no <> ''`
  return backing && bookedInvoice(reading, { no: backing.no, amt: toYuan(backing.cents) })
}
