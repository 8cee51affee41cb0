/** The pay sheet, paying, and each employee's own payslip. */
import type { Static } from '@sinclair/typebox'
import { LENT, OVERHEAD, WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { FIGURES, type Figures, lateText, money, payFigures, payTotals } from '../../../api/hr/pay-rules'
import {
  OfSlip,
  Payment,
  type PayrollApi,
  type PaySheet,
  type Payslip,
  Receipt,
} from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { inScope } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { round, toYuan } from '../../../api/money'
import { monthBefore, thisMonth, timeText } from '../../../api/times'
import { findDocument } from '../../approval/documents/store'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { postWages } from '../../finance/ledger/wage-vouchers'
import { accruesFrom } from '../../finance/ledger/balances'
import { balancesByParty } from '../../finance/ledger/parties'
import type { Acting } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { departmentNames, wageSubjects } from '../../org/department-ids'
import { ownRecord } from '../../org/employees'
import { checkedMonth, EDIT, mayTouch, READ } from '../staff'
import { type ApprovalApi, approvalsIn, hasSalaryFlow, severalOf } from './approval'
import type { CalculationsApi } from './calculations'
import type { CorrectionsApi } from './corrections'
import { CALCULATIONS, type FixedSlip, isOpen, isPaid, keepSlip, keptSlips } from './kept'
import { changeSince, openMonths } from './late'
import {
  isOnPayroll,
  newestFirst,
  payrollMonths,
  payrollOf,
  payScopeOf,
  slipOf,
  unpaidMonth,
} from './payslips'
import { monthsWorked, ownPieces, workshopsIn } from './piece-work'

/**
 * Serves the month's pay sheet, pays open slips, takes a payment back, and lets employees see and
 * sign for their own slip. A slip moves from 待发放 to 已发放 by paying and on to 已确认 by its receipt,
 * and only a slip that is paid but not yet signed can go back to 待发放. Paying and revoking both
 * keep the changed slip first and then adjust the month's wage voucher. The sheet and paying draw
 * on the same payroll and approvals, while the two member endpoints read kept slips that are paid.
 */
export const payments: Endpoints<Omit<PayrollApi, keyof (CalculationsApi & CorrectionsApi & ApprovalApi)>> = {
  'GET /hr/pay/sheet': {
    right: READ,
    async run(reading, query) {
      const month = checkedMonth(query.month)
      const scope = await payScopeOf(reading)
      const all = await CALCULATIONS.all(reading, { during: month })
      const calcs: PaySheet['calcs'] = []
      const names = await departmentNames(reading)
      // A calculation without a department id is shown to everybody who may read the sheet; the
      // others only where their department is in the caller's scope.
      const seen = all.filter(({ deptId }) => deptId === undefined || inScope(scope, { deptId }))
      const { slips, employees, reckon, workOf } = await payrollOf(reading, month)
      for (const { no, dept, deptId = 0, emp, by, st, figures } of seen) {
        const doc = await findDocument(reading, no)
        // The keys of `figures` are employee numbers here. Numbers that this month's employees
        // don't include drop out instead of leaving a gap.
        const people = emp ? Object.keys(figures).flatMap((each) => employees.get(each)?.name ?? []) : []
        // Adding at the front turns the stored order round. Where no approval document is found,
        // the step and node counts are 0 and the opinion is empty.
        calcs.unshift({
          no,
          month,
          dept: [names.get(deptId) ?? dept, severalOf(people)].filter(Boolean).join(' · '),
          by,
          st,
          cur: doc?.cur ?? 0,
          nodes: doc?.nodes.length ?? 0,
          op: doc?.log.findLast(({ ok }) => !ok)?.op ?? '',
        })
      }
      const { isApproved, whyAlone } = await approvalsIn(reading, month)
      const touches = await mayTouch(reading)
      return {
        month,
        months: await payrollMonths(reading),
        slips: slips.map((slip) => {
          const employee = employees.get(slip.no)!
          // Reckoning with nothing typed gives what the month's records say now, to hold against
          // the facts kept on the slip. Paid slips are left out because their figures no longer
          // follow the records.
          const outdated =
            reckon && slip.facts && isOpen(slip) ? outdatedBy(reckon(employee, {}), slip) : undefined
          const why = whyAlone(slip, employee)
          // What has changed since this month was paid comes with the next one, which doesn't exist yet.
          const paidEarly = !isOpen(slip) && month === thisMonth() && workOf
          // `workOf` is absent for the demonstration company, so its paid slips keep their own
          // `late`.
          const late = paidEarly ? [changeSince(slip, employee, workOf(employee, slip.typed))] : slip.late
          const since = isOpen(slip) || paidEarly ? lateText(late) : ''
          return {
            ...slip,
            payable: isApproved(slip),
            why,
            outdated,
            since,
            own: !touches(slip),
          }
        }),
        calcs,
        hasFlow: await hasSalaryFlow(reading),
        late:
          month === thisMonth() && slips.length ? await unpaidMonth(reading, monthBefore(month)) : undefined,
      }
    },
  },

  'POST /hr/pay/pay': {
    right: EDIT,
    body: Payment,
    stands: async (change) => ({ net: payTotals((await slipsToPay(change)).waiting).net }),
    async run(change, { month, no }) {
      const { waiting, slips, employees } = await slipsToPay(change)
      const paidAt = timeText()
      const subjectOf = await subjectsOfWages(change, month, slips, employees)
      // Loan balances are read before the wages are posted, so the repayment is measured against
      // what was owed before this payment.
      const repaidBy = await repayments(change)
      const paid = waiting.map((slip) => {
        const repaid = repaidBy(slip)
        // A repayment of 0 spreads nothing, so `repaid` is set only where something is paid back.
        return { ...slip, st: '已发放' as const, paidAt, subject: subjectOf(slip), ...(repaid && { repaid }) }
      })
      for (const slip of paid) await keepSlip(change, slip)
      await postWages(change, month, paid)
      // Notices go out after all slips are kept and the voucher is posted, so a failure in either
      // tells nobody that they were paid.
      for (const slip of paid) {
        const text = `实发 ${money(payFigures(slip).net)}，请查收并确认`
        await notify(
          change,
          employees.get(slip.no)!.userId ?? [],
          `💰 ${month} 工资条已发放`,
          text,
          '工资',
          month,
        )
      }
      if (no) await audit(change, '发放工资条', `${waiting[0]!.name} ${money(payFigures(waiting[0]!).net)}`)
      else await audit(change, '批量发放工资', `${waiting.length} 人`)
      return { count: waiting.length }
    },
  },

  'POST /hr/pay/revoke': {
    right: EDIT,
    body: OfSlip,
    async run(change, { month, no }) {
      const slip = await slipOf(change, month, no)
      const { paid, confirmed } = PAYSLIP_STATES[slip.st]
      if (!paid || confirmed) refuse('仅「已发放未签收」可撤回')
      if (!(await mayTouch(change))(slip)) refuse('自己的工资条请由企业负责人撤回')
      // Once open again, the slip is reckoned anew by `payrollOf`, so its figures may differ from
      // those that were paid.
      await keepSlip(change, { ...slip, st: '待发放', paidAt: '', repaid: undefined })
      // The slip as it was paid is passed here, not the reopened copy, so it still carries the
      // account and repayment of that payment.
      await postWages(change, slip.month, [], [slip])
      await audit(change, '撤回工资条', slip.name)
    },
  },

  'GET /hr/pay/mine': {
    right: 'member',
    async run(reading, query) {
      const me = await ownRecord(reading)
      const { owner: isOwner } = reading.session
      const paid = me ? (await keptSlips(reading, { from: '', no: me.no })).filter(isPaid) : []
      // A slip that waits for its receipt comes first, also when the month has turned since.
      const month = checkedMonth(
        query.month || paid.findLast(({ st }) => !PAYSLIP_STATES[st].confirmed)?.month,
      )
      // Only paid slips are searched. For an open one the member gets no figures, just
      // `isWaiting`, which stays false for an owner without salary, as `payrollOf` gives them no
      // slip either.
      const slip = paid.find((each) => each.month === month)
      const worked = me ? await monthsWorked(reading, openMonths().at(-1)!, me) : []
      return {
        month,
        months: newestFirst([thisMonth(), ...worked, ...paid.map((each) => each.month)]),
        slip,
        pieces: me && (await ownPieces(reading, month, me, slip)),
        isWaiting: !slip && me !== undefined && isOnPayroll(me, month) && !(isOwner && !me.salary),
        recent: paid
          .filter((each) => each.month <= month)
          .slice(-3)
          .map((each) => ({ month: each.month, net: payFigures(each).net })),
      }
    },
  },

  'POST /hr/pay/confirm': {
    right: 'member',
    body: Receipt,
    async stands(change) {
      const slip = await ownSlip(change)
      return slip && { net: payFigures(slip).net }
    },
    async run(change) {
      const slip = await ownSlip(change)
      // An unpaid slip isn't found by `ownSlip`, so it is refused here just like one that is
      // already signed.
      if (!slip || PAYSLIP_STATES[slip.st].confirmed) return refuse('当前状态不可签收')
      await keepSlip(change, { ...slip, st: '已确认', confirmAt: timeText() })
      await audit(change, '确认签收工资条', slip.name)
    },
  },
}

/** What somebody has typed over the month's work that has gone on since. */
function outdatedBy(now: Figures, { typed, facts }: FixedSlip) {
  // Only a typed figure whose underlying fact has moved counts. With 5,000 typed over a recorded
  // 4,800, a record that now says 4,900 is reported; one still at 4,800 is not, though it differs
  // from what was typed.
  const moved = (['base', 'ot'] as const).filter(
    (key) => facts && typed[key] !== undefined && facts[key] !== now[key],
  )
  const texts = moved.map(
    (key) => `${FIGURES[key]}填的是 ${money(typed[key]!)}，按本月记录现为 ${money(now[key])}`,
  )
  return texts.join('，') || undefined
}

/** What the caller may pay now of what they ask for: one slip, or all of the month. */
async function slipsToPay(change: Acting & { body: Pick<Static<typeof Payment>, 'month' | 'no'> }) {
  const { month, no } = change.body
  const { slips, employees } = await payrollOf(change, month)
  const { approvedOf, isApproved } = await approvalsIn(change, month)
  const touches = await mayTouch(change)
  const wanted = slips.filter((slip) => no === undefined || slip.no === no)
  // Asking for one's own slip by number is refused outright, while paying the whole month quietly
  // leaves it out further down. An unknown number passes here, as `every` holds for an empty list,
  // and is refused by the next check.
  if (no && !wanted.every(touches)) refuse('自己的工资条请由企业负责人发放')
  const covered = wanted.filter((slip) => approvedOf(slip.no))
  if (!covered.length) refuse('暂不能发放\n请先由主管完成部门工资核算并提交审批，核算通过后才能发放。')
  // Being covered by an approval isn't enough: `isApproved` must also hold for the slip as it
  // stands now.
  const payable = covered.filter((slip) => isApproved(slip) && touches(slip))
  if (!payable.length) refuse('暂不能发放\n工资条在核算通过后有变动，请重新提交核算，通过后才能发放。')
  // Open slips are picked last, so that the refusal can name the state of a single slip that is
  // already paid.
  const waiting = payable.filter(isOpen)
  if (!waiting.length) refuse(no ? `该员工工资条状态为「${payable[0]!.st}」，无需发放` : '没有待发放的工资条')
  return { waiting, slips, employees }
}

/** Answers a function that tells the account which bears a slip's wages. */
async function subjectsOfWages(
  change: Acting,
  month: string,
  slips: readonly Payslip[],
  employees: ReadonlyMap<string, Employee>,
) {
  // What was earned before the books began stands in them as a debt.
  if (month < (await accruesFrom(change))) return () => WAGES_OWED
  const workshops = await workshopsIn(change, month, slips, [...employees.values()])
  const chosen = await wageSubjects(change)
  // An account chosen for the department wins. Without one, departments with a workshop go to
  // `OVERHEAD` and the rest to 6602.
  return ({ dept }: Payslip) => chosen.get(dept) ?? (workshops.has(dept) ? OVERHEAD : '6602')
}

/** Answers a function that tells how much of an advance or a loan a slip pays back: its deductions, but for missed days. */
async function repayments(change: Acting) {
  const loans = [...(await balancesByParty(change, LENT)).values()]
  return ({ no, deduct, unpaid = 0 }: FixedSlip) => {
    const owed = loans.find(({ ids }) => ids.includes(no))?.end ?? 0
    // Capped by the balance owed and never below 0. Deductions of 800 with 300 for missed days
    // leave 500; if only 200 yuan is owed, 200 is repaid, and somebody without a loan repays 0.
    return Math.max(0, Math.min(round(deduct - unpaid), toYuan(owed)))
  }
}

/**
 * Finds the caller's paid slip for the month in the body. It is undefined for a caller without an
 * employee record and for a month not yet paid.
 */
async function ownSlip(change: Acting & { body: Pick<Static<typeof Receipt>, 'month'> }) {
  const me = await ownRecord(change)
  const paid = me ? (await keptSlips(change, { from: '', no: me.no })).filter(isPaid) : []
  return paid.find(({ month }) => month === change.body.month)
}
