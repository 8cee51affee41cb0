/** Asking for leave, overtime and transfers, and the register of lent files. */
import { stateOf } from '../../../api/approval/documents/record'
import { groupBy } from '../../../api/groups'
import { HOURS_A_DAY, leaveKinds } from '../../../api/hr/choices'
import {
  Exchange,
  LeaveEnd,
  NewLeave,
  NewLoan,
  NewOvertime,
  NewTransfer,
  OvertimeDone,
  type RequestsApi,
  Totals,
} from '../../../api/hr/requests'
import { sum } from '../../../api/money'
import { whoIs } from '../../../api/org/who'
import { ByNumber, Editing } from '../../../api/schemas'
import { dayText, timeText } from '../../../api/times'
import { TEMPLATES } from '../../approval/forms/lists'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import { employeeByNo, ownRecord, scopeOf } from '../../org/employees'
import {
  checkedLeave,
  checkedOvertime,
  correctOvertime,
  deciding,
  endLeave,
  fileLeave,
  fileOvertime,
  fileTransfer,
  LEAVE,
  OVERTIME_WORK,
  submit,
  TRANSFER,
} from './request-documents'
import { ARCHIVES, EXCHANGES, LEAVE_QUOTAS, LEAVES, OVERTIME, TRANSFERS } from './request-records'
import { balanceOf, hoursToExchange, takenFrom } from './overtime'
import { EDIT, myself, ownRows, PERSONAL, personOf } from '../staff'

/**
 * Keeps just what the per-person summary needs. The status is reduced to one flag here, so the
 * summary can count waiting requests without knowing the states.
 */
const asked = LEAVES.derived(({ emp, name, dept, days, st }) => {
  return { emp, name, dept, days, waits: stateOf(st).waits }
})

/**
 * The letter tells the lists apart, and the count is added to 1000: with L, a count of 7 gives
 * L-1007.
 */
const numbered = (letter: string) => (count: number) => `${letter}-${1000 + count}`

/**
 * The omitted endpoint is served by transfers.ts. Because of the Omit, the compiler asks for every
 * other request endpoint here.
 */
export const requests: Endpoints<Omit<RequestsApi, 'POST /hr/transfer/done'>> = {
  'GET /hr/balance': {
    right: 'member',
    run: async (reading) => balanceOf(reading, (await ownRecord(reading))?.no ?? '', reading.query.year),
  },

  'GET /hr/leave/mine': { right: 'member', run: (reading) => ownRows(reading, LEAVES) },
  'GET /hr/ot/mine': { right: 'member', run: (reading) => ownRows(reading, OVERTIME) },

  'GET /hr/leave/people': {
    right: 'member',
    async run(reading) {
      const scope = await scopeOf(reading)
      // The sums below are built from rows that passed this filter, so a person's count and days
      // cover no more than the caller may see.
      const seen = (await asked(reading)).filter((leave) => PERSONAL.visible(leave, reading.session, scope))
      // Reversed first, so that the name and department taken from leaves[0] are those of the
      // person's last row in the list. A group exists because of at least one row, which is why
      // leaves[0]! holds. Count and days include refused requests too, as no state is filtered
      // out.
      return [...groupBy(seen.toReversed(), ({ emp }) => emp).values()].map((leaves) => {
        const { emp, name, dept } = leaves[0]!
        const waiting = leaves.filter(({ waits }) => waits).length
        return { emp, name, dept, count: leaves.length, days: sum(leaves, ({ days }) => days), waiting }
      })
    },
  },

  'POST /hr/leave/submit': {
    right: 'member',
    body: NewLeave,
    async run(change, body) {
      const { type } = body
      // The kinds are read from the company's leave form at each submission, so a kind that was
      // taken off the form while somebody had the page open is refused.
      if (!leaveKinds(await TEMPLATES.get(change, 'leave')).includes(type))
        refuse(`本企业没有「${type}」这种假期，请重新选择`)
      // The body is checked before a number is asked for, so a refused request doesn't take one.
      const asked = checkedLeave(body)
      const no = await LEAVES.newKey(change, numbered('L'))
      return submit(change, LEAVE, { no, ...asked }, fileLeave)
    },
  },
  'POST /hr/leave/decide': deciding(LEAVE),

  'POST /hr/leave/end': { right: EDIT, body: LeaveEnd, run: endLeave },

  'POST /hr/leave/quota': {
    right: EDIT,
    body: Editing({}, Totals),
    async run(change, body) {
      // Stored under the key that quotaOf reads. Used days are counted afresh at each reading, so
      // new totals hold at once for everybody and for earlier years as well.
      await LEAVE_QUOTAS.put(change, await LEAVE_QUOTAS.edited(change, 'quota', Totals, body))
    },
  },

  'POST /hr/ot/submit': {
    right: 'member',
    body: NewOvertime,
    async run(change, body) {
      const asked = checkedOvertime(body)
      const no = await OVERTIME.newKey(change, numbered('O'))
      return submit(change, OVERTIME_WORK, { no, ...asked }, fileOvertime)
    },
  },
  'POST /hr/ot/decide': deciding(OVERTIME_WORK),

  'POST /hr/ot/correct': { right: EDIT, body: OvertimeDone, run: correctOvertime },

  'POST /hr/ot/exchange': {
    right: 'member',
    body: Exchange,
    again: true,
    async run(change, { days }) {
      const { no: emp } = await myself(change)
      const { credit } = await balanceOf(change, emp)
      // Credit is in hours, the request in days. At 8 hours a day, a credit of 12 covers 1 day but
      // not 2, which need 16; a credit of exactly 16 is enough for 2.
      if (credit < days * HOURS_A_DAY)
        refuse(
          `可兑换调休不足\n当前 ${credit} 小时，至少 8 小时（1 天）才可兑换\n已计入工资条的加班不能再兑换`,
        )
      // The exchange keeps which hours paid for it, beside the number of days. The credit must be
      // checked before this, as takenFrom is to find enough hours for the days.
      const hours = takenFrom(await hoursToExchange(change, emp), days)
      await EXCHANGES.put(change, { id: newId(), emp, days, at: timeText(), hours })
      // Worked out again after the exchange is stored, so the answer already has the new days in
      // its comp total, which quotaOf raises by the exchanged days.
      return balanceOf(change, emp)
    },
  },

  'POST /hr/transfer/submit': {
    right: EDIT,
    body: NewTransfer,
    async run(change, body) {
      const { session } = change
      // Trimmed before the test, so that a department or position of nothing but spaces counts as
      // missing.
      const [dept, pos] = [body.dept.trim(), body.pos.trim()]
      if (!dept || !pos) refuse('请填写调入部门和岗位')
      const employee = (await employeeByNo(change, body.emp)) ?? refuse('员工不存在')
      // Both places are stored as text joined by " · ", and deptIn in transfers.ts splits them at
      // that same separator, so the two must change together. The old place is copied now and
      // stays as it was when the transfer was asked for.
      const row = await TRANSFERS.put(change, {
        no: await TRANSFERS.newKey(change, numbered('T')),
        ...personOf(employee),
        from: `${employee.dept} · ${employee.pos}`,
        to: `${dept} · ${pos}`,
        date: checkedDay(body.date, '生效日期'),
        kind: body.kind,
        reason: body.reason.trim() || '（未填写）',
        st: '待审批',
        by: session.name,
        byId: session.user,
      })
      // Filed after the row is stored, since the document is made from the row with its number.
      await fileTransfer(change, row, whoIs(employee))
      return row
    },
  },
  'POST /hr/transfer/decide': deciding(TRANSFER),

  'POST /hr/archive/lend': {
    right: EDIT,
    body: NewLoan,
    again: true,
    async run(change, { emp, file, use, out, due }) {
      const { name } = (await employeeByNo(change, emp)) ?? refuse('员工不存在')
      return ARCHIVES.put(change, {
        no: await ARCHIVES.newKey(change, numbered('F')),
        name,
        file,
        use: use.trim() || '（未填写）',
        out: checkedDay(out, '调出日期'),
        due: checkedDay(due, '预计归还'),
        back: '—',
        st: '调出中',
      })
    },
  },

  'POST /hr/archive/return': {
    right: EDIT,
    body: ByNumber,
    async run(change, { no }) {
      const lent = (await ARCHIVES.get(change, no)) ?? refuse('调出记录不存在')
      // A second return is refused, so the date of the first one isn't overwritten.
      if (lent.st === '已归还') refuse(`该档案已于 ${lent.back} 归还`)
      await ARCHIVES.put(change, { ...lent, st: '已归还', back: dayText() })
    },
  },
}
