/** The reports, in the order of the report centre. */
import { EXPENSE_HEADINGS, EXPENSE_REPORT, expenseCells } from '../../../api/finance/expenses/report'
import { groupBy } from '../../../api/groups'
import { FIELD_PUNCH_STATES } from '../../../api/hr/states'
import { readRate } from '../../../api/messaging/announcement-rules'
import { contractState, inScope } from '../../../api/org/employee-rules'
import { thisMonth } from '../../../api/times'
import type { ReportKind, ReportRow } from '../../../api/workbench/reports'
import type { Right } from '../../base/endpoints'
import { type Acting, isDemoCompany } from '../../base/lists'
import { MANAGING, PATROL_LOG } from '../../equipment/patrols/records'
import { allReimbursements, reimbursementCount } from '../../finance/expenses/reimbursements'
import { FIELD_PUNCHES } from '../../hr/attendance/punch-requests'
import { READ as HR, workingInScope } from '../../hr/staff'
import { monthOfPeople, workedInScope } from '../../hr/attendance/statistics'
import { announcementCount, readFigures } from '../../messaging/announcements/announcements'
import { employeesOf, scopeOf } from '../../org/employees'
import { ORDERS } from '../../sales/orders/orders'
import { ERP } from '../../sales/orders/records'

/**
 * The count is taken out of the listed kind because it is a finished number there, while here it
 * is a function that works it out for the caller.
 */
interface Report extends Omit<ReportKind, 'count'> {
  /** The right to the records that it is made of. */
  source: Right
  /**
   * Cells carry no names and are matched to the headings by position, so a column has to be added
   * or moved in both places.
   */
  headings: string[]
  rows(reading: Acting): Promise<ReportRow[]>
  /** Where the rows can be counted without making them. */
  count?(reading: Acting): Promise<number>
}

/**
 * The key k is what a table is asked for by. It has to be unique, as the first match is taken.
 */
export const REPORTS: Report[] = [
  {
    k: 'order',
    n: '生产订单进度表',
    i: '📋',
    d: '订单号/客户/产品/数量/交期/状态',
    source: ERP,
    headings: ['订单号', '客户', '产品', '数量', '交期', '状态', '金额'],
    count: ORDERS.count,
    // The reversal works on a copy, so the list that the orders hand out keeps its own order.
    rows: async (reading) =>
      (await ORDERS.shown(reading)).toReversed().map(({ id, cus, prod, qty, del, st, amount = '' }) => {
        return { cells: [id, cus, prod, qty, del, st, amount] }
      }),
  },
  {
    k: 'emp',
    n: '在职人员花名册',
    i: '👥',
    d: '工号/姓名/部门/岗位/状态/合同',
    source: HR,
    headings: ['工号', '姓名', '部门', '岗位', '状态', '合同状态', '合同到期'],
    // There is no count for this report, so the report centre makes all the rows to learn their
    // number. The employees of the whole company are read first and then narrowed to the caller's
    // scope.
    async rows(reading) {
      const scope = await scopeOf(reading)
      return (await employeesOf(reading.sql, reading.session.company))
        .filter((employee) => inScope(scope, employee))
        .map((employee) => {
          // An employee without a state is shown as 在职, and a missing end of contract leaves its
          // cell empty.
          const { no, name, dept, pos, st, ce = '' } = employee
          return { cells: [no, name, dept, pos, st || '在职', contractState(employee), ce] }
        })
    },
  },
  {
    k: 'att',
    n: '考勤出勤统计',
    i: '⏰',
    d: '按人统计出勤/迟到/请假/外勤',
    source: HR,
    headings: ['姓名', '部门', '出勤天数', '迟到', '请假', '外勤', '异常'],
    count: async (reading) => (await workedInScope(reading, thisMonth())).length,
    // A demo company gets figures made up from the employees' numbers, any other company those of
    // its attendance records.
    rows: (reading) => (isDemoCompany(reading) ? demoAttendance(reading) : attendance(reading)),
  },
  {
    k: 'field',
    n: '外勤打卡记录',
    i: '🚗',
    d: '事由/位置/照片/确认状态',
    source: HR,
    headings: ['姓名', '类型', '事由', '位置', '时间', '状态', '距离'],
    count: FIELD_PUNCHES.count,
    rows: async (reading) =>
      (await FIELD_PUNCHES.shown(reading)).toReversed().map(({ name, type, reason, loc, date, hm, st }) => {
        // A field punch records a place, but no distance.
        return { cells: [name, type, reason || '—', loc || '—', `${date} ${hm}`, st, '—'] }
      }),
  },
  {
    k: 'ann',
    n: '公告阅读统计',
    i: '📢',
    d: '应读/已读/未读/阅读率',
    source: { role: 'manager', module: 'notice' },
    headings: ['公告标题', '类型', '发布人', '时间', '范围', '应读', '已读', '未读', '阅读率'],
    count: announcementCount,
    rows: async (reading) =>
      (await readFigures(reading, 0)).list.map(({ title, type, by, at, scope, targets, read }) => {
        // Unread is what remains of those who should read: with 8 addressed and 6 who have read,
        // it is 2.
        const figures = [targets, read, targets - read, `${readRate(read, targets)}%`]
        return { cells: [title, type, by, at.slice(0, 16), scope, ...figures] }
      }),
  },
  {
    k: 'insp',
    n: '巡检记录汇总',
    i: '🧭',
    d: '巡检点/类型/结果/异常/整改',
    source: MANAGING,
    headings: ['巡检点', '类型', '巡检人', '时间', '结果', '异常'],
    count: PATROL_LOG.count,
    rows: async (reading) =>
      (await PATROL_LOG.all(reading)).toReversed().map(({ point, by, time, items }) => {
        // Names the items found abnormal, joined into one text. If there are none the text is
        // empty, which counts as false below: the result then reads 正常 and the last column 无.
        const faults = items.flatMap(({ n, r }) => (r === '异常' ? [n] : [])).join('、')
        return { cells: [point, '日常', by, time.slice(0, 16), faults ? '异常' : '正常', faults || '无'] }
      }),
  },
  {
    k: 'expense',
    n: EXPENSE_REPORT,
    i: '🧾',
    d: '单号/报销人/部门/类型/金额/日期/状态',
    source: { module: ['fin', 'report'] },
    headings: EXPENSE_HEADINGS,
    count: reimbursementCount,
    // Headings and cells come from the same module, which keeps their columns together.
    rows: async (reading) =>
      (await allReimbursements(reading)).map((claim) => ({ cells: expenseCells(claim) })),
  },
]

/** This month as the attendance statistics count it. An anomaly is a day of leaving early or of absence. */
async function attendance(reading: Acting) {
  // Read once, so that the field punches and the statistics speak of the same month even if it
  // turns in between.
  const month = thisMonth()
  // Punches that are still undecided or were turned down do not count as days in the field.
  const passed = (await FIELD_PUNCHES.all(reading, { during: month })).filter(
    ({ st }) => FIELD_PUNCH_STATES[st].passed,
  )
  const punchesOf = groupBy(passed, ({ emp }) => emp)
  return (await monthOfPeople(reading, month)).map(
    ({ emp, name, dept, days, late, leave, early, absent }) => {
      // Counts days, not punches: three punches on the 3rd, the 3rd and the 9th make 2. Somebody
      // without punches has no group, and the empty set gives 0.
      const daysInField = new Set(punchesOf.get(emp)?.map(({ day }) => day)).size
      return { cells: [name, dept, days, late, leave, daysInField, early + absent] }
    },
  )
}

/** Figures that follow from the employee's number. */
async function demoAttendance(reading: Acting) {
  return (await workingInScope(reading)).map(({ no, name, dept }) => {
    // Drops the leading character and reads the rest as a decimal number. If that gives 0 or no
    // number at all, 1 is used, so the cells below never show NaN.
    const seed = Math.abs(parseInt(no.slice(1), 10)) || 1
    // For a number ending in 006 the seed is 6: 20 days present, not late, 1 leave, no day in the
    // field, no anomaly. The same employee gets the same figures on every call.
    return { cells: [name, dept, 20 + (seed % 3), seed % 2, seed % 3 ? 0 : 1, seed % 2, seed % 5 ? 0 : 1] }
  })
}
