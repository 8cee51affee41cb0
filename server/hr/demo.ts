/** The demonstration company's rows. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../api/demo'
import type { AttGroup } from '../../api/hr/attendance'
import { FACTORY_COORD } from '../../api/hr/attendance-rules'
import type { DemoWork } from '../../api/hr/demo-pay'
import type { FieldPunch, FixCard } from '../../api/hr/punch-requests'
import type { Leave, LentFile, Overtime, Transfer } from '../../api/hr/requests'
import type { Shift } from '../../api/hr/roster'
import { demoEmployees } from '../../api/org/demo-employees'
import { daysFrom, dayText, isWorkDay } from '../../api/times'
import type { Change } from '../base/database'
import { monthly } from '../base/numbers'
import { clockIn, clockOut, markLeave } from './attendance/days'
import { OFFICE_HOURS } from '../../api/hr/office-hours'
import { personOf } from './staff'

/** The hours of overtime with which each of the demonstration's people begins, and those on their first payslip. */
export const DEMO_CREDIT = 12
export const DEMO_OVERTIME = 15

/**
 * The number must be one of demoEmployees(): the assertion silences the type check, and an unknown
 * number would pass undefined on.
 */
const who = (no: string) => personOf(demoEmployees().find((each) => each.no === no)!)

export function demoGroups(): AttGroup[] {
  // What both workshop shifts share. Each adds its own id, name, hours and users below.
  const workshop = {
    ...OFFICE_HOURS,
    flex: 0,
    place: '车间门口',
    range: 150,
    coord: '120.38364,36.06753',
    late: 3,
    latePen: '每次扣 10 元',
    absent: 30,
    absentPen: '旷工半天扣 1.5 日工资',
  }
  // E045 stands in both workshop groups, but the night one is switched off. The first group
  // matters to demoAttendance as well, which reads its users.
  return [
    { ...OFFICE_HOURS, coord: FACTORY_COORD, users: ['E001', 'E088', 'E102'] },
    {
      ...workshop,
      id: 2,
      name: '车间早班',
      in: '08:00',
      out: '17:00',
      rest: '12:00-12:30',
      users: ['E012', 'E023', 'E031', 'E045', 'E067'],
    },
    {
      ...workshop,
      id: 3,
      name: '车间晚班',
      in: '20:00',
      out: '05:00',
      rest: '00:00-00:30',
      users: ['E045'],
      on: false,
    },
  ]
}

/** Five weeks of punches. Those who can sign in have today's left to make. */
export async function demoAttendance({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  // The first entry of demoLeaves must stay the passed one of a single day: only its from date is
  // marked here and kept free of punches below.
  const onLeave = demoLeaves()[0]!
  await markLeave(change, onLeave.emp, [onLeave.from], onLeave.type)
  // 36 days are the 35 before today and today itself. Today stays in even at a weekend, so that
  // there is something to see on any day.
  for (const day of daysFrom(dayText(-35), 36).filter((day) => isWorkDay(day) || day === dayText())) {
    for (const { no, name } of demoEmployees()) {
      const isToday = day === dayText()
      // Two different reasons to skip: today, whoever can sign in punches for themselves; on
      // earlier days, only the person on leave has no punch.
      if (
        isToday ? DEMO_PEOPLE.some((each) => each.name === name) : no === onLeave.emp && day === onLeave.from
      )
        continue
      // From 0 to 16, and the same for the same day and number. 5 gives 07:45 and 17:38; 0 gives
      // 08:26 and 17:33, which is late except for the users of the first group.
      const luck = hashN(day + no, 17)
      await clockIn(
        change,
        no,
        day,
        luck ? `07:${40 + luck}` : '08:26',
        luck || demoGroups()[0]!.users.includes(no) ? '正常' : '迟到',
      )
      // Nobody has clocked out today yet, so the running day looks unfinished.
      if (!isToday) await clockOut(change, no, day, `17:${33 + luck}`, '正常')
    }
  }
}

export function demoLeaves(): Leave[] {
  const all = [
    ['E067', '事假', -9, 1, '家中有事', '已通过'],
    ['E088', '年假', 5, 3, '回家探亲', '待审批'],
    ['E045', '病假', 1, 1, '感冒就医', '待审批'],
  ] as const
  return all.map(([emp, type, first, days, reason, st], at) => {
    // The last day is included, hence the minus one: a start in 5 days with 3 days of leave runs
    // from day 5 to day 7.
    const [from, to] = [dayText(first), dayText(first + days - 1)]
    return { no: monthly('L')(at + 1), ...who(emp), type, from, to, days, reason, st }
  })
}

export const demoOvertime = (): Overtime[] => [
  { no: monthly('O')(1), ...who('E023'), date: dayText(-3), hours: 2, reason: '设备保养', st: '已通过' },
  { no: monthly('O')(2), ...who('E045'), date: dayText(-1), hours: 3, reason: '旺季赶单', st: '待审批' },
]

export function demoTransfers(): Transfer[] {
  // The same person files these transfers as documents in demoRequests, so both places must name
  // the same entry of DEMO_PEOPLE.
  const { id: byId, name: by } = DEMO_PEOPLE[1]!
  const all = [
    ['E045', '印刷车间 · 副机长', '印刷车间 · 机长', -20, '晋升', '技能考核通过', '已通过'],
    ['E067', '后道车间 · 装订工', '后道车间 · 质检员', 6, '平级调动', '质检岗位缺员', '待审批'],
  ] as const
  return all.map(([emp, from, to, days, kind, reason, st], at) => {
    return {
      no: monthly('T')(at + 1),
      ...who(emp),
      from,
      to,
      date: dayText(days),
      kind,
      reason,
      st,
      by,
      byId,
    }
  })
}

export function demoLentFiles(): LentFile[] {
  const all = [
    ['E031', '劳动合同原件', '合同续签核对', -8, '已归还'],
    ['E067', '员工档案（纸质全套）', '社保办理', -1, '调出中'],
  ] as const
  return all.map(([emp, file, use, days, st], at) => {
    // Due two days after it was lent: a file out since 8 days ago was due 6 days ago, one lent
    // yesterday is due tomorrow.
    const [{ name }, due] = [who(emp), dayText(days + 2)]
    // A returned file came back exactly on its due day; one still out shows a dash.
    const back = st === '已归还' ? due : '—'
    return { no: monthly('F')(at + 1), name, file, use, out: dayText(days), due, back, st }
  })
}

export function demoFieldPunches(): FieldPunch[] {
  const { id: approverId, name: approver } = DEMO_PEOPLE[1]!
  const day = dayText()
  const all = [
    ['E088', '08:20', '客户拜访', '客户现场看样', '120.41520,36.08410', '已通过', `${day} 09:05:00`],
    ['E031', '07:55', '设备外修', '送修配件', '120.35110,36.09230', '待确认', '—'],
  ] as const
  // Numbers run from W-1001, and the photo's name comes from the time: 08:20 gives IMG_0820.jpg. A
  // punch that still waits has a dash as its time of decision.
  return all.map(([emp, hm, type, reason, loc, st, decidedAt], at) => ({
    no: `W-${1001 + at}`,
    ...who(emp),
    date: day,
    day,
    hm,
    kind: '上班打卡',
    type,
    reason,
    loc,
    photo: `IMG_${hm.replace(':', '')}.jpg`,
    st,
    approver,
    approverId,
    at: decidedAt,
    anomaly: [],
  }))
}

export function demoFixCards(): FixCard[] {
  const all = [
    [3, 'E088', -7, '下班卡', '外出办事未回厂', '已驳回'],
    [2, 'E067', -5, '上班卡', '手机没电', '已通过'],
    [1, 'E045', -3, '下班卡', '加班后忘记打卡', '待审批'],
  ] as const
  // The number comes from the entry, not from its place in the list, so these run 3, 2, 1.
  return all.map(([count, emp, days, period, reason, st]) => {
    return { id: monthly('BK')(count), ...who(emp), date: dayText(days), period, reason, st }
  })
}

export function demoShifts(): Shift[] {
  const shifts = [
    ['印刷组', 'E045', '早班'],
    ['印刷组', 'E023', '中班'],
    ['装订组', 'E067', '早班'],
    ['包装组', 'E031', '晚班'],
    ['印刷组', 'E012', '晚班'],
  ] as const
  // All shifts are for today, so the roster is filled on whichever day the rows are made.
  return shifts.map(([bz, emp, cls], at) => ({
    id: at + 1,
    date: dayText(),
    bz,
    who: who(emp).name,
    emp,
    cls,
  }))
}

/** A month's work, made up from number and name, so that the demonstration's pay can be calculated on any day. */
export function demoWork(no: string, name: string, reported: number): DemoWork {
  // From 0 to 999. A value of 10 gives 23 days, 16 hours of overtime and, as it divides by 5, 8
  // hours of leave. A reported quantity of 0 is replaced by one from 12,000 to 18,999.
  const h = hashN(no, 1000)
  return {
    days: 21 + (h % 4),
    otH: 6 + (h % 15),
    leaveH: h % 5 ? 0 : 8,
    qty: reported || 12_000 + hashN(name, 7000),
  }
}

function hashN(text: string, modulus: number) {
  // The remainder at each step keeps the number small enough to stay exact. For ab it goes from 97
  // to 97 * 31 + 98 = 3105, which gives 11 with a modulus of 17.
  return text.split('').reduce((hash, unit) => (hash * 31 + unit.charCodeAt(0)) % 99_991, 0) % modulus
}
