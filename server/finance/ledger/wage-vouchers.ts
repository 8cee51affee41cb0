/** The vouchers of a month's wages. */
import { LENT, type SubjectCode, TAX_PAYABLE, WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { type Figures, payFigures } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { sum, toCents } from '../../../api/money'
import { closingDay } from '../../../api/times'
import { newId } from '../../base/database'
import { postUnlessEmpty } from './automatic'
import type { Posting, VoucherLine } from './voucher-draft'

/** `subject` is the account of the department's wages. */
type Slip = Figures & Partial<Pick<Payslip, 'no' | 'name' | 'subject' | 'repaid'>>

/** Books the wages of a month and their payment: the slips that are paid now, less those that are taken back. */
export async function postWages(change: Posting, month: string, paid: Slip[], takenBack: Slip[] = []) {
  const cents = (figure: (slip: Slip) => number) =>
    sum(paid, (slip) => toCents(figure(slip))) - sum(takenBack, (slip) => toCents(figure(slip)))
  const net = cents((slip) => payFigures(slip).net)
  const insurance = cents(({ ins, fund }) => ins + fund)
  const tax = cents((slip) => slip.tax)
  const repaid = cents((slip) => slip.repaid ?? 0)
  const earned = net + insurance + tax + repaid
  const kind = takenBack.length ? '（撤回）' : ''
  const subjects = new Set([...paid, ...takenBack].map(subjectOfWages))
  const earnedAt = (code: SubjectCode) =>
    cents((slip) =>
      subjectOfWages(slip) === code ? payFigures(slip).gross - slip.deduct + (slip.repaid ?? 0) : 0,
    )
  // What the company owed already when the books began is only paid.
  const owed = subjects.delete(WAGES_OWED) ? earnedAt(WAGES_OWED) : 0
  // Each slip is paid once: two colleagues may well earn the same.
  const names = { payment: newId() }
  await postUnlessEmpty(change, {
    source: 'salary',
    names,
    date: closingDay(month),
    summary: `计提 ${month} 工资${kind}`,
    lines: [
      ...[...subjects].map((code) => ({ code, debit: earnedAt(code) })),
      { code: WAGES_OWED, credit: earned - owed },
    ],
  })
  await postUnlessEmpty(change, {
    source: 'salary_pay',
    names,
    summary: `发放 ${month} 工资${kind}`,
    lines: [
      { code: WAGES_OWED, debit: earned },
      { code: '1002', credit: net },
      { code: '2241', credit: insurance, memo: '代扣社保、公积金' },
      { code: TAX_PAYABLE, credit: tax, memo: '代扣个税' },
      ...repayments(paid, 1),
      ...repayments(takenBack, -1),
    ],
  })
}

/** An advance or a loan that was taken off the pay. */
const repayments = (slips: Slip[], times: 1 | -1) =>
  slips.map(({ no, name, repaid = 0 }): VoucherLine => {
    return { code: LENT, credit: times * toCents(repaid), party: no, who: name }
  })

const subjectOfWages = ({ subject = '6602' }: Slip) => subject
