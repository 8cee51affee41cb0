/** Correcting one payslip or a whole department's, and the log of corrections. */
import { ALL_DEPTS, FIGURE_KEYS, haveSameFigures, ofDept, payFigures } from '../../../api/hr/pay-rules'
import { Adjustment, OfSlip, type PayrollApi, SlipFields } from '../../../api/hr/payroll'
import { round } from '../../../api/money'
import { inScope } from '../../../api/org/employee-rules'
import { Editing } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { list } from '../../base/lists'
import { audit } from '../../base/audit'
import { employeeByNo } from '../../org/employees'
import { checkedMonth, EDIT, READ } from '../staff'
import { isOpen, keepSlip, mayTouch, payrollOf, payScopeOf, slipOf } from './payslips'

const PAY_LOG = list('payLog', { key: 'id', read: { role: 'admin', module: 'hr' }, of: ({ no }) => no })

export type CorrectionsApi = Pick<
  PayrollApi,
  `GET /hr/pay/${'slip' | 'log'}` | `POST /hr/pay/${'edit' | 'batch'}`
>

export const corrections: Endpoints<CorrectionsApi> = {
  'GET /hr/pay/slip': {
    right: READ,
    run: (reading) => slipOf(reading, checkedMonth(reading.query.month), reading.query.no ?? ''),
  },

  'GET /hr/pay/log': {
    right: READ,
    async run(reading) {
      const employee = await employeeByNo(reading, reading.query.no ?? '')
      if (!employee || !inScope(await payScopeOf(reading), employee)) return refuse('工资条不存在')
      const { no, name, dept } = employee
      return { name, dept, entries: (await PAY_LOG.all(reading, { of: no })).toReversed() }
    },
  },

  'POST /hr/pay/edit': {
    right: EDIT,
    body: Editing(OfSlip.properties, SlipFields),
    async run(change) {
      const { body, session } = change
      const { no, month } = body
      const before = await slipOf(change, month, no)
      if (!(await mayTouch(change))(before)) refuse('自己的工资条请由企业负责人修改')
      if (before.st === '已确认') refuse('已确认的工资条不可修改')
      const slip = edited(SlipFields, before, body)
      for (const key of FIGURE_KEYS) slip[key] = round(slip[key])
      if (!isOpen(before) && !haveSameFigures(before, slip)) refuse('工资条已发放，请先撤回再修改金额')
      const changes = FIGURE_KEYS.map((k) => ({ k, from: before[k], to: slip[k] })).filter(
        ({ from, to }) => from !== to,
      )
      await keepSlip(change, slip)
      if (changes.length)
        await PAY_LOG.put(change, { id: newId(), no, month, at: timeText(), by: session.name, changes })
      await audit(
        change,
        '修改工资条',
        `${slip.name} ${month}${changes.length ? `（${changes.length} 项）` : ''}`,
      )
      return { net: payFigures(slip).net }
    },
  },

  'POST /hr/pay/batch': {
    right: EDIT,
    body: Adjustment,
    async run(change) {
      const { month, dept, field, amount, note } = change.body
      const touches = await mayTouch(change)
      const slips = ofDept((await payrollOf(change, month)).slips, dept).filter(
        (slip) => isOpen(slip) && touches(slip),
      )
      if (!slips.length) refuse('没有可调整的工资条')
      for (const slip of slips)
        await keepSlip(change, { ...slip, [field]: round(slip[field] + amount), note: note || slip.note })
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
