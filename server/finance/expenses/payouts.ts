/** Expense claims run through the approval flows. Whoever pays one out books it with the same tap. */
import { isClaim } from '../../../api/approval/templates'
import { expenseSubject } from '../../../api/finance/ledger/subjects'
import { dayText } from '../../../api/times'
import { filledIn } from '../../approval/documents/claim-figures'
import { onPayout } from '../../approval/documents/door'
import type { InCompany } from '../../base/lists'
import { postReimbursement } from '../ledger/automatic'
import { claimKey, isInvoiceBooked } from '../ledger/invoice-uses'
import { ITEMS } from './records'

onPayout(async (change, doc) => {
  const { no, type, template = '', by, dept, invoice } = doc
  if (!isClaim({ id: template, name: type })) return
  // Whoever has posted the invoice from the register has booked this payment with it.
  if (invoice && (await isInvoiceBooked(change, invoice.no))) return
  const { amt: amount, date, way } = doc.payProof!
  const item = filledIn(doc, '费用科目') || filledIn(doc, '报销类型')
  await postReimbursement(change, {
    key: claimKey(no),
    subject: await subjectOf(change, item),
    dept,
    item,
    amount,
    way,
    date: date < dayText() ? date : dayText(),
    summary: `报销 ${no} ${filledIn(doc, '报销事由')}（${by}）`,
  })
})

/** The account of the item that the claim names, also when the item has been renamed since. */
async function subjectOf(reading: InCompany, name: string) {
  const items = await ITEMS.all(reading)
  const item =
    items.find((each) => each.name === name && !each.gone) ??
    items.findLast((each) => each.name === name || each.formerly?.includes(name))
  return item?.subject ?? expenseSubject(name)
}
