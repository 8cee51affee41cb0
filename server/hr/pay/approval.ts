/** Submitting a department's pay for approval. What is paid is what was approved, figure by figure. */
import { stateOf } from '../../../api/approval/documents/record'
import { namesOf, nodeOf, stopsAt, untilChosen } from '../../../api/approval/flows'
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import {
  ALL_DEPTS,
  changesOf,
  FIGURE_KEYS,
  type Figures,
  haveSameFigures,
  lateText,
  money,
  ofDept,
  payFigures,
  payTotals,
} from '../../../api/hr/pay-rules'
import type { Stored } from '../../../api/records'
import { type PayrollApi, type Payslip, Submission } from '../../../api/hr/payroll'
import { demoWho } from '../../../api/org/demo-employees'
import { isWorking } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { dayText, lastDayOf } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { whoOf } from '../../approval/documents/approvers'
import { fileDocument, onStatus } from '../../approval/documents/door'
import { FLOWS } from '../../approval/forms/lists'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { renewRows } from '../../base/upgrades'
import { departmentId, departmentNames, NO_DEPT } from '../../org/department-ids'
import { enrolMembers } from '../../org/employees'
import { ownerOf } from '../../org/people'
import { EDIT, READ } from '../staff'
import { CALCULATIONS, type FixedSlip, isOpen } from './kept'
import { payrollOf, payScopeOf } from './payslips'

const TYPE = '工资核算'

export type ApprovalApi = Pick<PayrollApi, `POST /hr/pay/${'flow' | 'submit'}`>

export const approval: Endpoints<ApprovalApi> = {
  'POST /hr/pay/flow': {
    right: READ,
    // Running this again changes nothing: ensureSalaryFlow returns at once when a flow of this
    // type is there.
    run: (change) => ensureSalaryFlow(change),
  },

  'POST /hr/pay/submit': {
    right: EDIT,
    body: Submission,
    // A sheet that was withdrawn goes out anew once its slips are right.
    again: false,
    // The order matters. Members are enrolled before the payroll is read, so that they have slips,
    // and the flow stands before the document is filed. Where numbers are given in nos, they
    // choose the slips and the department in the body is passed over; without them the whole
    // department goes out.
    async run(change, body) {
      const { session } = change
      const { month, nos } = body
      await enrolMembers(change)
      await ensureSalaryFlow(change)
      const scope = await payScopeOf(change)
      const ownDept = (await departmentNames(change)).get(scope.dept!) ?? NO_DEPT
      // Whoever may not see every department and asks for all of them gets their own instead of a
      // refusal.
      const dept = body.dept === ALL_DEPTS && !scope.all ? ownDept : body.dept
      const { slips: all } = await payrollOf(change, month)
      const chosen = nos ? all.filter(({ no }) => nos.includes(no)) : ofDept(all, dept)
      if (!chosen.length) refuse(nos ? '工资条不存在' : '该部门暂无员工')
      // For named people the department comes from their slips. Two people of 车缝 give 车缝, while
      // one of 车缝 and one of 后道 give ALL_DEPTS, which is stored without a department id.
      const depts = new Set(nos ? chosen.map((slip) => slip.dept) : [dept])
      const named = depts.size > 1 ? ALL_DEPTS : [...depts][0]!
      const deptId = named === ALL_DEPTS ? undefined : await departmentId(change.sql, session.company, named)
      // From here on only these slips count, for the totals as well as for the figures that are
      // kept. They may be fewer than were chosen, since paid, approved and waiting ones drop out.
      const slips = await slipsToSubmit(change, chosen, { month, deptId, isWhole: !nos })
      const totals = payTotals(slips)
      const { approvedOf } = await approvalsIn(change, month)
      // Whoever transfers by this document has transferred by the earlier ones.
      const transferred = payTotals(slips.flatMap(({ no }) => approvedOf(no) ?? [])).net
      // For 2027-02 and a count of 1 the number is SAL-202702-01.
      const no = await CALCULATIONS.newKey(
        change,
        (count) => `SAL-${month.replace('-', '')}-${padded(count, 2)}`,
      )
      // The calculation is stored before its document is filed, because the status handler below
      // looks it up by the same number and counts on finding it. The figures are a copy of what
      // was submitted, so later changes to a slip show up as a difference. A filled emp marks a
      // calculation of named people; slipsToSubmit and whyAlone take one without it for a whole
      // department's.
      await CALCULATIONS.put(change, {
        no,
        month,
        dept: named,
        deptId,
        emp: nos && slips[0]!.no,
        by: session.name,
        st: '待审批',
        figures: figuresOf(slips),
      })
      // People with approved figures who are here again have changed since, for slipsToSubmit
      // drops a slip that still equals its approval. The note tells the approvers what changed, or
      // gives just the name where changesOf has no text.
      const again = slips.filter((slip) => approvedOf(slip.no))
      const changes = again.map((slip) => {
        const change = changesOf(approvedOf(slip.no)!, slip)
        return change ? `${slip.name}（${change}）` : slip.name
      })
      const toldAgain = again.length > 0 && `已核算过、只转差额的 ${again.length} 人：${changes.join('、')}`
      const settling = slips.flatMap(({ name, late }) =>
        lateText(late) ? `${name}（${lateText(late)}）` : [],
      )
      const toldLate = settling.length > 0 && `含此前月份差额的 ${settling.length} 人：${settling.join('、')}`
      // Totals are the full pay of everybody in the document, while 本次转账 is what still has to
      // move. With a net of 9,000 now and 10,000 approved before, it says -1,000. It is left out
      // when nothing was approved earlier.
      const vals = {
        核算月份: month,
        核算部门: nos ? `${named} ${severalOf(slips.map(({ name }) => name))}` : dept,
        核算人数: `${slips.length} 人`,
        应发合计: money(totals.gross),
        扣缴合计: money(totals.cut),
        实发合计: money(totals.net),
        ...(transferred && { 本次转账: money(totals.net - transferred) }),
        核算说明: [body.note.trim(), toldAgain, toldLate].filter(Boolean).join('；') || '—',
        提交人: session.name,
      }
      // The totals of a small department tell what its people earn.
      const confidential = ['应发合计', '扣缴合计', '实发合计', '本次转账', '核算说明']
      // A calculation across departments has no id, so it is filed under 0 with its name in words.
      const { nodes } = await fileDocument(change, {
        source: 'salary',
        no,
        type: TYPE,
        ...(deptId === undefined ? { deptId: 0, dept: named } : { deptId }),
        vals,
        confidential,
      })
      // The chain names the people of those nodes at which the document stops, in the order of the
      // flow.
      return {
        no,
        dept: named,
        count: slips.length,
        ...totals,
        chain: nodes.filter(stopsAt).map(({ users }) => namesOf(users)),
      }
    },
  },
}

/**
 * Those that aren't paid, and don't stand as they were approved. Whoever has left and owes wages is submitted alone. Of a
 * department one calculation waits at a time, and nobody stands in two of them.
 */
async function slipsToSubmit(
  reading: InCompany,
  chosen: readonly FixedSlip[],
  { month, deptId, isWhole }: { month: string; deptId?: number; isWhole: boolean },
) {
  const { isApproved } = await approvalsIn(reading, month)
  // A whole department leaves out slips with a negative net, so that one person's debt doesn't
  // lower the sum to transfer. Such a slip goes out only when its number is given.
  const unpaid = chosen.filter((slip) => isOpen(slip) && !(isWhole && payFigures(slip).net < 0))
  if (!unpaid.length) refuse('没有待发放的工资条')
  // An approved slip whose figures have changed since counts as open again; one that still equals
  // its approval doesn't.
  const open = unpaid.filter((slip) => !isApproved(slip))
  if (!open.length) refuse('核算已通过，此后没有变动，可以直接发放')
  const waiting = (await CALCULATIONS.all(reading, { during: month })).filter(({ st }) => stateOf(st).waits)
  // Two calculations for all departments match here as well, since both have an undefined id.
  const same = isWhole && waiting.find((each) => !each.emp && each.deptId === deptId)
  // A waiting calculation of the same department holds back every slip, even of somebody who isn't
  // in it. Otherwise a slip is held back only by a calculation that has its figures, whichever
  // department that was filed for.
  const calculationOf = ({ no }: FixedSlip) => same || waiting.find(({ figures }) => figures[no])
  const free = open.filter((slip) => !calculationOf(slip))
  // Slips that are free go out without those that wait; it is refused only when none is left. Then
  // each open slip has a calculation, so the first one can name it.
  if (!free.length)
    refuse(`该${isWhole ? '部门' : '员工'}本月核算单正在审批中：${calculationOf(open[0]!)!.no}`)
  return free
}

/**
 * Keeps the calculation's state equal to its document's, which approvalsIn and slipsToSubmit go
 * by. The check comes before the write, so a refused resubmission leaves the stored state as it
 * was.
 */
export const salaryDocuments = onStatus('salary', async (change, { no, st }) => {
  const calculation = (await CALCULATIONS.get(change, no))!
  if (stateOf(st).waits) await refuseOlder(change, calculation)
  await CALCULATIONS.put(change, { ...calculation, st })
})

/** One that was withdrawn can't go out again once a later one has the pay of its people: it would be transferred twice. */
async function refuseOlder(reading: InCompany, { no, month, figures }: Stored<'salaryCalcs'>) {
  // Later means further down the month's list, so this depends on the list being in the order of
  // filing. One shared employee is enough to refuse.
  const all = await CALCULATIONS.all(reading, { during: month })
  const later = all
    .slice(all.findIndex((each) => each.no === no) + 1)
    .find((each) => stateOf(each.st).takes && Object.keys(figures).some((emp) => each.figures[emp]))
  if (later) refuse(`其中有员工的工资已在 ${later.no} 中核算，请在「工资发放」重新提交`)
}

/**
 * Moves calculations to the department that took the other one in. Without this, slipsToSubmit and
 * whyAlone would no longer find them by id. The figures and the stored name stay as they were
 * submitted.
 */
export const moveCalculations: Hears['departmentsJoined'] = (change, gone, into) =>
  renewRows(change, CALCULATIONS, (calculation) =>
    calculation.deptId === gone ? { ...calculation, deptId: into } : undefined,
  )

/** Before its last day, a month has ended only for who has left. */
export const isOver = (reading: InCompany, month: string) =>
  isDemoCompany(reading) || dayText() >= lastDayOf(month)

/** What was approved of a month's pay. */
export async function approvalsIn(reading: InCompany, month: string) {
  const all = await CALCULATIONS.all(reading, { during: month })
  const passed = all.filter(({ st }) => stateOf(st).passed)
  // A later entry replaces an earlier one with the same number. If E101 was approved twice in a
  // month, the figures of the second calculation are the ones that count.
  const approved = new Map(passed.flatMap(({ figures }) => Object.entries(figures)))
  const isApproved = (slip: Payslip) => {
    const before = approved.get(slip.no)
    return before !== undefined && haveSameFigures(before, slip)
  }
  return {
    /** An employee's figures as they were last approved. */
    approvedOf: (no: string) => approved.get(no),
    /** The slip stands as it was approved. */
    isApproved,
    /** Why an open slip has to be submitted by itself, whatever becomes of its department's; nothing where it needn't. */
    whyAlone(slip: Payslip, employee: Employee) {
      // The order of the checks decides which reason is told. Paid, waiting and unchanged slips
      // need none; then come money owed back, a change since approval, leaving before the month's
      // end, and last a slip that its department's calculation passed over.
      const before = approved.get(slip.no)
      const isWaiting = all.some(({ st, figures }) => stateOf(st).waits && figures[slip.no])
      if (!isOpen(slip) || isWaiting || isApproved(slip)) return undefined
      const hasLeft = !isWorking(employee)
      const { net } = payFigures(slip)
      if (net < 0) return `已离职，多发的 ${money(-net)} 请本人退回，退回后提交核算`
      if (before) return `${hasLeft ? '已离职，' : ''}${changesOf(before, slip)}`
      if (!isOver(reading, month) && hasLeft) return '已离职，可先发放'
      // A calculation without a department id was for all departments, so it falls back to the
      // employee's own and counts for everybody. Those of named people don't count.
      const isCalculated = passed.some(
        ({ emp, deptId = employee.deptId }) => !emp && deptId === employee.deptId,
      )
      // Somebody added after the department was approved is named here, but only with some gross
      // pay: an empty slip has nothing to submit.
      return isCalculated && payFigures(slip).gross ? '还没有核算' : undefined
    },
  }
}

/**
 * Two names, E101 and E102, give "E101 等 2 人"; a single name stands as it is, and an empty list
 * gives undefined.
 */
export const severalOf = (names: readonly string[]) =>
  names.length > 1 ? `${names[0]} 等 ${names.length} 人` : names[0]

/**
 * Keyed by employee number, with the pay figures alone. Notes, typed values and the rest of a slip
 * stay out of what is approved.
 */
function figuresOf(slips: readonly (Figures & { no: string })[]) {
  const figures = (slip: Figures) => Object.fromEntries(FIGURE_KEYS.map((key) => [key, slip[key]]))
  return Object.fromEntries(slips.map((slip) => [slip.no, figures(slip) as Figures]))
}

/**
 * Goes by type and not by id, because a flow with the id salary may have been given another type.
 */
export const hasSalaryFlow = async (reading: InCompany) =>
  (await FLOWS.all(reading)).some(({ type }) => type === TYPE)

/** In a real company the owner stands at every node, until somebody draws the flow otherwise. */
async function ensureSalaryFlow(change: InCompany) {
  // A flow that is already there is left alone, however the company has changed it.
  if (await hasSalaryFlow(change)) return
  const owner = whoOf(await ownerOf(change))
  const isDemo = isDemoCompany(change)
  const supervisor = isDemo ? whoOf(DEMO_PEOPLE[1]!) : owner
  const accountant = isDemo ? demoWho(DEMO_STAFF.accountant) : owner
  // The order is the path of the document, with the transfer as the last step.
  const nodes = [
    nodeOf('部门经理核实', supervisor),
    nodeOf('财务核准', accountant),
    nodeOf('总经理签批', owner),
    nodeOf('会计记账', accountant),
    nodeOf('财务打款', accountant),
  ]
  await FLOWS.put(change, {
    // The company may have renamed an earlier one.
    id: (await FLOWS.get(change, 'salary')) ? `salary-${newId()}` : 'salary',
    type: TYPE,
    cond: null,
    limit: 24,
    readers: isDemo ? [owner] : [],
    ccs: isDemo ? [supervisor] : [],
    nodes: isDemo ? nodes : untilChosen(nodes, owner),
  })
}
