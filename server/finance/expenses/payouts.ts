/** Expense claims run through the approval flows. Whoever pays one out books it with the same tap. */
import type { ApprovalDocument, PayProof } from '../../../api/approval/documents/record'
import { expenseSubject, PAYABLE } from '../../../api/finance/ledger/subjects'
import { round, toCents } from '../../../api/money'
import { bareName } from '../../../api/names'
import { dayText } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { filledIn } from '../../approval/documents/claim-figures'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { postReimbursement } from '../ledger/automatic'
import { voucherOf } from '../ledger/vouchers'
import { claimKey, bookedInvoice } from '../ledger/invoices/invoices'
import { ITEMS, nextClaim } from './records'
import { isClaimDocument } from '../../../api/approval/templates'

export const bookPayout: Hears['paidOut'] = async (change, doc, paid) => {
  const { no, by, dept, invoice } = doc
  if (!isClaimDocument(doc)) return
  const { amt: amount, way } = paid
  const name = nameOfItem(doc)
  const before = round(doc.payProof!.amt - amount)
  // Whoever has posted the invoice from the register has booked this payment with it, unless that has left it a debt.
  const booked = invoice && (await bookedInvoice(change, invoice))
  const isBooked = before ? !(await voucherOf(change, claimKey(no))) : booked && !booked.owed
  const voucher = isBooked
    ? undefined
    : await postReimbursement(change, {
        key: before ? `${claimKey(no)} ${before}` : claimKey(no),
        subject: booked?.owed ? PAYABLE : ((await itemCalled(change, name))?.subject ?? expenseSubject(name)),
        party: booked && { name: booked.seller },
        dept,
        item: name,
        amount,
        way,
        date: dayOf(paid),
        summary: `报销 ${no} ${filledIn(doc, '报销事由')}（${by}）`,
        names: { reimbursement: no },
      })
  // A manager's claim of the same expense has charged the budget already.
  if (!voucher?.joined) await chargeBudget(change, doc, paid)
}

/** What was paid counts against the budget of the claim's department and item, as the hub's own claims do. */
async function chargeBudget(change: InCompany, doc: ApprovalDocument, paid: PayProof) {
  const { no, at, dept, by, byId } = doc
  const { company } = change.session
  const item = await itemCalled(change, nameOfItem(doc))
  const cents = toCents(paid.amt)
  if (!item || !cents || isDemoCompany(change)) return
  // Only the document's row follows its department after the approval.
  await change.sql`insert into expense_claims (company, id, no, date, dept, dept_id, item, item_id, cents, by_id, by_name,
      memo, st, passed_on)
    values (${company}, ${await nextClaim(change)}, ${no}, ${at.slice(0, 10)}, ${dept},
      (select dept_id from approval_documents where company = ${company} and no = ${no}),
      ${item.name}, ${item.id}, ${cents}, ${byId}, ${bareName(by)}, ${filledIn(doc, '报销事由') || '—'}, '已通过',
      ${dayOf(paid)})
    on conflict (company, no) do update set cents = expense_claims.cents + excluded.cents`
}

const nameOfItem = (doc: ApprovalDocument) => filledIn(doc, '费用科目') || filledIn(doc, '报销类型')

function dayOf({ date }: PayProof) {
  const today = dayText()
  return date < today ? date : today
}

/** The item that a claim names, also when it has been renamed since. */
export async function itemCalled(reading: InCompany, name: string) {
  const items = await ITEMS.all(reading)
  return (
    items.find((each) => each.name === name && !each.gone) ??
    items.findLast((each) => each.name === name || each.formerly?.includes(name))
  )
}
