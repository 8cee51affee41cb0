/** Submitting a department's pay for approval. What is paid is what was approved, figure by figure. */
import { stateOf } from '../../../api/approval/documents/record'
import { namesOf, nodeOf, stopsAt, untilChosen } from '../../../api/approval/flows'
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { ALL_DEPTS, FIGURE_KEYS, type Figures, money, ofDept, payTotals } from '../../../api/hr/pay-rules'
import type { Stored } from '../../../api/records'
import { type PayrollApi, type Payslip, Submission } from '../../../api/hr/payroll'
import { demoWho } from '../../../api/org/demo-employees'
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
import { CALCULATIONS, isOpen } from './kept'
import { payrollOf, payScopeOf } from './payslips'

const TYPE = '工资核算'

export type ApprovalApi = Pick<PayrollApi, `POST /hr/pay/${'flow' | 'submit'}`>

export const approval: Endpoints<ApprovalApi> = {
  'POST /hr/pay/flow': {
    right: READ,
    run: (change) => ensureSalaryFlow(change),
  },

  'POST /hr/pay/submit': {
    right: EDIT,
    body: Submission,
    // A sheet that was withdrawn goes out anew once its slips are right.
    again: false,
    async run(change) {
      const { body, session } = change
      const { month } = body
      await enrolMembers(change)
      await ensureSalaryFlow(change)
      const scope = await payScopeOf(change)
      const ownDept = (await departmentNames(change)).get(scope.dept!) ?? NO_DEPT
      const dept = body.dept === ALL_DEPTS && !scope.all ? ownDept : body.dept
      const { no: emp } = body
      const { slips: all } = await payrollOf(change, month)
      const slips = emp ? all.filter((slip) => slip.no === emp && isOpen(slip)) : ofDept(all, dept)
      if (!slips.length) refuse(emp ? '该员工没有待发放的工资条' : '该部门暂无员工')
      const named = emp ? slips[0]!.dept : dept
      const deptId = named === ALL_DEPTS ? undefined : await departmentId(change.sql, session.company, named)
      await refuseSecond(change, { month, deptId, emp })
      const totals = payTotals(slips)
      const no = await CALCULATIONS.newKey(
        change,
        (count) => `SAL-${month.replace('-', '')}-${padded(count, 2)}`,
      )
      await CALCULATIONS.put(change, {
        no,
        month,
        dept: named,
        deptId,
        emp,
        by: session.name,
        st: '待审批',
        figures: figuresOf(slips),
      })
      const vals = {
        核算月份: month,
        核算部门: emp ? `${named} ${slips[0]!.name}` : dept,
        核算人数: `${slips.length} 人`,
        应发合计: money(totals.gross),
        扣缴合计: money(totals.cut),
        实发合计: money(totals.net),
        核算说明: [body.note.trim(), ...slips.flatMap(recalledNote)].filter(Boolean).join('；') || '—',
        提交人: session.name,
      }
      // The totals of a small department tell what its people earn.
      const confidential = ['应发合计', '扣缴合计', '实发合计', '核算说明']
      const { nodes } = await fileDocument(change, {
        source: 'salary',
        no,
        type: TYPE,
        ...(deptId === undefined ? { deptId: 0, dept: named } : { deptId }),
        vals,
        confidential,
      })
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

export const salaryDocuments = onStatus('salary', async (change, { no, st }) => {
  const calculation = (await CALCULATIONS.get(change, no))!
  if (stateOf(st).waits) await refuseSecond(change, calculation)
  await CALCULATIONS.put(change, { ...calculation, st })
})

export const moveCalculations: Hears['departmentsJoined'] = (change, gone, into) =>
  renewRows(change, CALCULATIONS, (calculation) =>
    calculation.deptId === gone ? { ...calculation, deptId: into } : undefined,
  )

/** Before its last day, a month has ended only for who has left. */
export const isOver = (reading: InCompany, month: string) =>
  isDemoCompany(reading) || dayText() >= lastDayOf(month)

/** Each employee's figures for the month as they were last approved, by employee number. */
export async function approvedIn(reading: InCompany, month: string) {
  const passed = (await CALCULATIONS.all(reading, { during: month })).filter(({ st }) => stateOf(st).passed)
  return new Map(passed.flatMap(({ figures }) => Object.entries(figures)))
}

/** Whoever pays a corrected slip reads what its employee may have got already. */
const recalledNote = ({ name, recalled }: Payslip) =>
  recalled ? `${name} 的工资条曾按实发 ${money(recalled)} 发放，钱已转账的只补或扣回差额` : []

function figuresOf(slips: readonly (Figures & { no: string })[]) {
  const figures = (slip: Figures) => Object.fromEntries(FIGURE_KEYS.map((key) => [key, slip[key]]))
  return Object.fromEntries(slips.map((slip) => [slip.no, figures(slip) as Figures]))
}

/** Of a department, or an employee, one calculation waits at a time. */
async function refuseSecond(
  reading: InCompany,
  { month, deptId, emp }: Pick<Stored<'salaryCalcs'>, 'month' | 'deptId' | 'emp'>,
) {
  const waiting = (await CALCULATIONS.all(reading, { during: month })).find(
    (each) => stateOf(each.st).waits && (emp ? each.figures[emp] : !each.emp && each.deptId === deptId),
  )
  if (waiting) refuse(`该${emp ? '员工' : '部门'}本月核算单正在审批中：${waiting.no}`)
}

export const hasSalaryFlow = async (reading: InCompany) =>
  (await FLOWS.all(reading)).some(({ type }) => type === TYPE)

/** In a real company the owner stands at every node, until somebody draws the flow otherwise. */
async function ensureSalaryFlow(change: InCompany) {
  if (await hasSalaryFlow(change)) return
  const owner = whoOf(await ownerOf(change))
  const isDemo = isDemoCompany(change)
  const supervisor = isDemo ? whoOf(DEMO_PEOPLE[1]!) : owner
  const accountant = isDemo ? demoWho(DEMO_STAFF.accountant) : owner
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
