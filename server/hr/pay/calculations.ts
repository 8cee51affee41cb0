/** Reckoning a month's pay, correcting it, and submitting a department's for approval. */
import { stateOf } from '../../../api/approval/documents/record'
import { namesOf, nodeOf, stopsAt, untilChosen } from '../../../api/approval/flows'
import { DEMO_COMPANY, DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { HOURS_A_DAY } from '../../../api/hr/choices'
import {
  ALL_DEPTS,
  autoPayFor,
  calculated,
  FIGURE_KEYS,
  money,
  ofDept,
  payCalc,
  payTotals,
  taxByCumulative,
} from '../../../api/hr/pay-rules'
import {
  Adjustment,
  OfDept,
  OfMonth,
  OfSlip,
  type PayrollApi,
  type Payslip,
  SlipFields,
  Submission,
} from '../../../api/hr/payroll'
import { round } from '../../../api/money'
import { demoWho } from '../../../api/org/demo-employees'
import { inScope } from '../../../api/org/employee-rules'
import { Editing } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { whoOf } from '../../approval/documents/approvers'
import { fileDocument, onStatus } from '../../approval/documents/door'
import { FLOWS } from '../../approval/forms/lists'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { type Acting, type InCompany, list } from '../../base/lists'
import { padded } from '../../base/numbers'
import type { Upgrade } from '../../base/upgrades'
import { audit } from '../../messaging/notices'
import { departmentId, departmentNames, NO_DEPT } from '../../org/department-ids'
import { employeeByNo, enrolMembers, scopeOf } from '../../org/employees'
import { ownerOf } from '../../org/people'
import { demoWork } from '../demo'
import { checkedMonth, EDIT, READ } from '../staff'
import { talliesOf } from '../tallies'
import { keepAndBook, keepSlip, paidEarlierInYear, payrollOf, slipOf } from './payslips'
import { piecesOf } from './pieces'

const TYPE = '工资核算'

export const CALCULATIONS = list('salaryCalcs', {
  key: 'no',
  read: { role: 'admin' },
  at: ({ month }) => month,
})
const PAYLOG = list('payLog', { key: 'id', read: { role: 'admin' }, of: ({ no }) => no })

export type CalculationsApi = Pick<
  PayrollApi,
  | `GET /hr/pay/${'basis' | 'slip' | 'log'}`
  | `POST /hr/pay/${'flow' | 'auto' | 'submit' | 'tax' | 'edit' | 'batch'}`
>

export const calculations: Endpoints<CalculationsApi> = {
  'GET /hr/pay/basis': {
    right: READ,
    async run(reading) {
      const basis = await basisOf(reading, checkedMonth(reading.query.month))
      return basis.map(({ slip, auto }) => ({ no: slip.no, ...auto }))
    },
  },

  'GET /hr/pay/slip': {
    right: READ,
    run: (reading) => slipOf(reading, checkedMonth(reading.query.month), reading.query.no ?? ''),
  },

  'GET /hr/pay/log': {
    right: READ,
    async run(reading) {
      const employee = await employeeByNo(reading, reading.query.no ?? '')
      if (!employee || !inScope(await scopeOf(reading), employee)) return refuse('工资条不存在')
      const { no, name, dept } = employee
      return { name, dept, entries: (await PAYLOG.all(reading, { of: no })).toReversed() }
    },
  },

  'POST /hr/pay/flow': {
    right: READ,
    async run(change) {
      await ensureSalaryFlow(change)
      return null
    },
  },

  'POST /hr/pay/auto': {
    right: EDIT,
    body: OfDept,
    async run(change) {
      const { month, dept } = change.body
      await enrolMembers(change)
      const open = ofDept(await basisOf(change, checkedMonth(month)), dept).filter(({ slip }) => isOpen(slip))
      const slips = open.map(({ slip, salary, auto }) => ({ ...slip, ...calculated(slip, salary, auto) }))
      await keepAndBook(change, month, slips)
      return { count: open.length }
    },
  },

  'POST /hr/pay/submit': {
    right: EDIT,
    body: Submission,
    async run(change) {
      const { body, session } = change
      const { month } = body
      await enrolMembers(change)
      await ensureSalaryFlow(change)
      const scope = await scopeOf(change)
      const own = (await departmentNames(change)).get(scope.dept!) ?? NO_DEPT
      const dept = body.dept === ALL_DEPTS && !scope.all ? own : body.dept
      const slips = ofDept((await payrollOf(change, month)).slips, dept)
      if (!slips.length) refuse('该部门暂无员工')
      const deptId = dept === ALL_DEPTS ? undefined : await departmentId(change.sql, session.company, dept)
      await refuseSecond(change, month, deptId)
      // From now on the figures are those that were submitted, whatever changes in the records.
      for (const slip of slips) if (!slip.rev) await keepSlip(change, slip)

      const totals = payTotals(slips)
      const no = await CALCULATIONS.newKey(
        change,
        (count) => `SAL-${month.replace('-', '')}-${padded(count, 2)}`,
      )
      await CALCULATIONS.put(change, {
        no,
        month,
        dept,
        deptId,
        by: session.name,
        st: '待审批',
        emps: slips.map(({ no }) => no),
      })
      const vals = {
        核算月份: month,
        核算部门: dept,
        核算人数: `${slips.length} 人`,
        应发合计: money(totals.gross),
        扣缴合计: money(totals.cut),
        实发合计: money(totals.net),
        核算说明: body.note.trim() || '—',
        提交人: session.name,
      }
      // The totals of a small department tell what its people earn.
      const confidential = ['应发合计', '扣缴合计', '实发合计', '核算说明']
      const { nodes } = await fileDocument(change, {
        source: 'salary',
        no,
        type: TYPE,
        ...(deptId === undefined ? { deptId: 0, dept } : { deptId }),
        vals,
        confidential,
      })
      return {
        no,
        dept,
        count: slips.length,
        ...totals,
        chain: nodes.filter(stopsAt).map(({ users }) => namesOf(users)),
      }
    },
  },

  'POST /hr/pay/tax': {
    right: EDIT,
    body: OfMonth,
    async run(change) {
      const { month } = change.body
      const slips = (await payrollOf(change, month)).slips.filter(isOpen)
      const earlier = await paidEarlierInYear(change, month)
      let difference = 0
      for (const slip of slips) {
        const tax = taxByCumulative(slip, Number(month.slice(5)), earlier.get(slip.no))
        difference = round(difference + tax - slip.tax)
        slip.tax = tax
      }
      await keepAndBook(change, month, slips)
      await audit(change, '重算个税', `${slips.length} 人 · 差额 ${difference}`)
      return { count: slips.length, change: difference }
    },
  },

  'POST /hr/pay/edit': {
    right: EDIT,
    body: Editing(OfSlip.properties, SlipFields),
    async run(change) {
      const { body, session } = change
      const { no, month } = body
      const before = await slipOf(change, month, no)
      if (!isOpen(before)) refuse('已确认的工资条不可修改')
      const slip = edited(SlipFields, before, body)
      for (const key of FIGURE_KEYS) slip[key] = round(slip[key])
      const changes = FIGURE_KEYS.map((k) => ({ k, from: before[k], to: slip[k] })).filter(
        ({ from, to }) => from !== to,
      )
      await keepAndBook(change, month, [slip])
      if (changes.length)
        await PAYLOG.put(change, { id: newId(), no, month, at: timeText(), by: session.name, changes })
      await audit(
        change,
        '修改工资条',
        `${slip.name} ${month}${changes.length ? `（${changes.length} 项）` : ''}`,
      )
      return { net: payCalc(slip).net }
    },
  },

  'POST /hr/pay/batch': {
    right: EDIT,
    body: Adjustment,
    async run(change) {
      const { month, dept, field, amount, note } = change.body
      const slips = ofDept((await payrollOf(change, month)).slips, dept).filter(isOpen)
      if (!slips.length) refuse('没有可调整的工资条')
      const adjusted = slips.map((slip) => ({
        ...slip,
        [field]: round(slip[field] + amount),
        note: note || slip.note,
      }))
      await keepAndBook(change, month, adjusted)
      const signed = field === 'bonus' ? amount : -amount
      await audit(
        change,
        '批量调整工资',
        `${dept === ALL_DEPTS ? '全部' : dept} ${slips.length} 人 ${signed >= 0 ? '+' : ''}${signed}`,
      )
      return { count: slips.length }
    },
  },
}

onStatus('salary', async (change, { no, st }) => {
  const calculation = (await CALCULATIONS.get(change, no))!
  if (stateOf(st).waits) await refuseSecond(change, calculation.month, calculation.deptId)
  await CALCULATIONS.put(change, { ...calculation, st })
})

const isOpen = ({ st }: Payslip) => st !== '已确认'

async function refuseSecond(at: InCompany, month: string, deptId: number | undefined) {
  const waiting = (await CALCULATIONS.all(at, { during: month })).find(
    (each) => each.deptId === deptId && stateOf(each.st).waits,
  )
  if (waiting) refuse(`该部门本月核算单正在审批中：${waiting.no}`)
}

/** Each slip with what the month's punches, requests and reports come to. */
async function basisOf(at: Acting, month: string) {
  const { slips, employees } = await payrollOf(at, month)
  const tallyOf = await talliesOf(at, month)
  const pieces = await piecesOf(at, month, [...employees.values()])
  return slips.map((slip) => {
    const { no, name, dept } = slip
    const { pos, salary: agreed } = employees.get(no)!
    const { days, otH, leave } = tallyOf(no)
    const qty = pieces.get(no) ?? 0
    const work =
      at.session.company === DEMO_COMPANY
        ? demoWork(no, name, qty)
        : { days, otH, leaveH: leave * HOURS_A_DAY, qty }
    const salary = agreed || slip.base
    return { slip, dept, salary, auto: autoPayFor(pos, salary, work) }
  })
}

export const hasSalaryFlow = async (at: InCompany) => (await FLOWS.all(at)).some(({ type }) => type === TYPE)

/** In a real company the owner stands at every node, until somebody draws the flow otherwise. */
async function ensureSalaryFlow(change: InCompany) {
  if (await hasSalaryFlow(change)) return
  const owner = whoOf(await ownerOf(change))
  const isDemo = change.session.company === DEMO_COMPANY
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

/** Calculations once named their department. */
export const linkCalculations: Upgrade = async (change) => {
  for (const calculation of await CALCULATIONS.all(change)) {
    const { dept } = calculation
    if (dept === ALL_DEPTS) continue
    const deptId = await departmentId(change.sql, change.session.company, dept)
    await CALCULATIONS.put(change, { ...calculation, deptId })
  }
}
