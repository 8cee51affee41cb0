/** Correcting one payslip or a whole department's, and the log of corrections. */
import type { Static } from '@sinclair/typebox'
import { stateOf } from '../../../api/approval/documents/record'
import { groupBy } from '../../../api/groups'
import {
  ALL_DEPTS,
  FIGURE_KEYS,
  type Figures,
  haveSameFigures,
  money,
  ofDept,
  payFigures,
  payTotals,
  type Typed,
} from '../../../api/hr/pay-rules'
import { Adjustment, OfSlip, type PayChange, type PayrollApi, SlipFields } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { round } from '../../../api/money'
import { Editing } from '../../../api/schemas'
import { shortTime, timeText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { type Entry, isSame } from '../../base/twins'
import { type Acting, isDemoCompany, list } from '../../base/lists'
import type { Upgrade } from '../../base/upgrades'
import { audit } from '../../base/audit'
import { employeeByNo } from '../../org/employees'
import { checkedMonth, EDIT, READ } from '../staff'
import { CALCULATIONS, type FixedSlip, isOpen, keepSlip, keepTyped, keptSlips } from './kept'
import { mayTouch, payrollOf, payScopeOf, reckoningOf, slipOf } from './payslips'

export const PAY_LOG = list('payLog', {
  key: 'id',
  read: { role: 'admin', module: 'hr' },
  of: ({ no }) => no,
})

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
      if (!employee || !(await payScopeOf(reading)).sees(employee)) return refuse('工资条不存在')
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
      if (PAYSLIP_STATES[before.st].confirmed) refuse('已确认的工资条不可修改')
      const after = edited(SlipFields, before, body)
      for (const key of FIGURE_KEYS) after[key] = round(after[key])
      if (!isOpen(before) && !haveSameFigures(before, after)) refuse('工资条已发放，请先撤回再修改金额')
      const changes = FIGURE_KEYS.map((k) => ({ k, from: before[k], to: after[k] })).filter(
        ({ from, to }) => from !== to,
      )
      const slip = { ...before, note: after.note }
      if (changes.length) {
        const employee = (await employeeByNo(change, no))!
        const { reckon } = await reckoningOf(change, month, [employee], no)
        const typed = typedAfter(before, changes, (figures) => reckon(employee, figures))
        Object.assign(slip, reckon(employee, typed))
        const asTyped = { ...slip, ...Object.fromEntries(changes.map(({ k, to }) => [k, to])) }
        if (payFigures(asTyped).net < 0) refuse('扣款超过了应发工资，实发不能为负数')
        await keepTyped(change, slip, typed)
      } else await keepSlip(change, slip)
      if (changes.length)
        await PAY_LOG.put(change, { id: newId(), no, month, at: timeText(), by: session.name, changes })
      await audit(
        change,
        '修改工资条',
        `${before.name} ${month}${changes.length ? `（${changes.length} 项）` : ''}`,
      )
      return { net: payFigures(slip).net }
    },
  },

  'POST /hr/pay/batch': {
    right: EDIT,
    body: Adjustment,
    stands: async (change) => ({ net: payTotals(await adjustable(change)).net }),
    async run(change) {
      const { dept, field, amount, note } = change.body
      const slips = await adjustable(change)
      if (!slips.length) refuse('没有可调整的工资条')
      await refuseAdjusted(change, slips)
      const by = { at: timeText(), by: change.session.name }
      for (const slip of slips) {
        await keepTyped(
          change,
          { ...slip, note: note || slip.note },
          { ...slip.typed, [field]: round((slip.typed[field] ?? 0) + amount) },
        )
        const changes = [{ k: field, from: slip[field], to: round(slip[field] + amount) }]
        await PAY_LOG.put(change, { id: newId(), no: slip.no, month: slip.month, ...by, changes })
      }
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

/** Asks where a colleague has typed the same amount on one of the slips, such as the advance that is taken off now. */
async function refuseAdjusted(
  change: Acting & { entry?: Entry; body: Pick<Static<typeof Adjustment>, 'field' | 'amount'> },
  slips: FixedSlip[],
) {
  const { field, amount } = change.body
  for (const { no, name, month, typed } of slips) {
    if (typed[field] !== amount) continue
    const log = await PAY_LOG.all(change, { of: no })
    const entry = log.findLast((each) => each.month === month && each.changes.some(({ k }) => k === field))
    if (!entry || entry.by === change.session.name) continue
    const what = `${name} 的${field === 'bonus' ? '其他奖励' : '其他扣款'} ${money(amount)}`
    const question = `${entry.by} 已登记过 ${what}（${shortTime(entry.at)}）。是同一笔吗？`
    await isSame(change, { id: `pay ${entry.id}`, question, same: '同一笔', drops: true })
  }
}

async function adjustable(change: Acting & { body: Pick<Static<typeof Adjustment>, 'month' | 'dept'> }) {
  const { month, dept } = change.body
  const touches = await mayTouch(change)
  return ofDept((await payrollOf(change, month)).slips, dept).filter((slip) => isOpen(slip) && touches(slip))
}

/** What stands typed after these changes. Whoever types what is reckoned lets it be reckoned again. */
function typedAfter(
  { typed: before, unpaid = 0, late = 0 }: FixedSlip,
  changes: PayChange['changes'],
  reckon: (typed: Typed) => Figures,
) {
  const typed: Typed = { ...before }
  for (const { k, to } of changes) {
    const { [k]: _, ...others } = typed
    const isReckoned = reckon(others)[k] === to
    if (isReckoned) delete typed[k]
    else typed[k] = round(to - ({ deduct: unpaid, bonus: late }[k as string] ?? 0))
  }
  return typed
}

/** Slips once kept all figures of the last button that was pressed. What people typed stays on those that are open. */
export const keepOnlyTyped: Upgrade = async (change) => {
  const holding = (await CALCULATIONS.all(change)).filter(({ st }) => stateOf(st).passed || stateOf(st).waits)
  const log = groupBy(await PAY_LOG.all(change), ({ no, month }) => no + month)
  for (const slip of (await keptSlips(change, { from: '' })) as FixedSlip[]) {
    const { no, month, bonus, deduct, unpaid = 0 } = slip
    const calc = holding.findLast(
      ({ figures, ...of }) => of.month === month && figures[no] && haveSameFigures(slip, figures[no]),
    )?.no
    const edits = (log.get(no + month) ?? []).flatMap(({ changes }) => changes)
    const last = new Map(edits.map(({ k, to }) => [k, to]))
    const kept = FIGURE_KEYS.filter((key) => isDemoCompany(change) || last.get(key) === slip[key])
    const typed: Typed = Object.fromEntries(kept.map((key) => [key, slip[key]]))
    Object.assign(typed, bonus && { bonus }, { deduct: round(deduct - unpaid) || undefined })
    if (calc || !isOpen(slip)) await keepSlip(change, { ...slip, typed, calc })
    else await keepTyped(change, slip, typed)
  }
}
