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
import { clockIn, clockOut, markLeave } from './days'
import { OFFICE_HOURS } from './office-hours'
import { personOf } from './staff'

/** The hours of overtime with which each of the demonstration's people begins, and those on their first payslip. */
export const DEMO_CREDIT = 12
export const DEMO_OVERTIME = 15

const who = (no: string) => personOf(demoEmployees().find((each) => each.no === no)!)

export function demoGroups(): AttGroup[] {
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
  const onLeave = demoLeaves()[0]!
  await markLeave(change, onLeave.emp, [onLeave.from], onLeave.type)
  for (const day of daysFrom(dayText(-35), 36).filter((day) => isWorkDay(day) || day === dayText())) {
    for (const { no, name } of demoEmployees()) {
      const isToday = day === dayText()
      if (
        isToday ? DEMO_PEOPLE.some((each) => each.name === name) : no === onLeave.emp && day === onLeave.from
      )
        continue
      const luck = hashN(day + no, 17)
      await clockIn(
        change,
        no,
        day,
        luck ? `07:${40 + luck}` : '08:26',
        luck || demoGroups()[0]!.users.includes(no) ? '正常' : '迟到',
      )
      if (!isToday) await clockOut(change, no, day, `17:${33 + luck}`, '正常')
    }
  }
}

export function demoLeaves(): Leave[] {
  const leave = (
    count: number,
    no: string,
    type: Leave['type'],
    first: number,
    days: number,
    reason: string,
  ) => {
    return {
      no: monthly('L')(count),
      ...who(no),
      type,
      from: dayText(first),
      to: dayText(first + days - 1),
      days,
      reason,
    }
  }
  return [
    { ...leave(1, 'E067', '事假', -9, 1, '家中有事'), st: '已通过' },
    { ...leave(2, 'E088', '年假', 5, 3, '回家探亲'), st: '待审批' },
    { ...leave(3, 'E045', '病假', 1, 1, '感冒就医'), st: '待审批' },
  ]
}

export const demoOvertime = (): Overtime[] => [
  { no: monthly('O')(1), ...who('E023'), date: dayText(-3), hours: 2, reason: '设备保养', st: '已通过' },
  { no: monthly('O')(2), ...who('E045'), date: dayText(-1), hours: 3, reason: '旺季赶单', st: '待审批' },
]

export function demoTransfers(): Transfer[] {
  const { id: byId, name: by } = DEMO_PEOPLE[1]!
  return [
    {
      no: monthly('T')(1),
      ...who('E045'),
      from: '印刷车间 · 副机长',
      to: '印刷车间 · 机长',
      date: dayText(-20),
      kind: '晋升',
      reason: '技能考核通过',
      st: '已通过',
      by,
      byId,
    },
    {
      no: monthly('T')(2),
      ...who('E067'),
      from: '后道车间 · 装订工',
      to: '后道车间 · 质检员',
      date: dayText(6),
      kind: '平级调动',
      reason: '质检岗位缺员',
      st: '待审批',
      by,
      byId,
    },
  ]
}

export const demoLentFiles = (): LentFile[] => [
  {
    no: monthly('F')(1),
    name: who('E031').name,
    file: '劳动合同原件',
    use: '合同续签核对',
    out: dayText(-8),
    due: dayText(-6),
    back: dayText(-6),
    st: '已归还',
  },
  {
    no: monthly('F')(2),
    name: who('E067').name,
    file: '员工档案（纸质全套）',
    use: '社保办理',
    out: dayText(-1),
    due: dayText(1),
    back: '—',
    st: '调出中',
  },
]

export function demoFieldPunches(): FieldPunch[] {
  const { id: approverId, name: approver } = DEMO_PEOPLE[1]!
  const shared = {
    date: dayText(),
    day: dayText(),
    kind: '上班打卡' as const,
    approver,
    approverId,
    anomaly: [],
  }
  return [
    {
      ...shared,
      no: 'W-1001',
      ...who('E088'),
      hm: '08:20',
      type: '客户拜访',
      reason: '客户现场看样',
      loc: '120.41520,36.08410',
      photo: 'IMG_0820.jpg',
      st: '已通过',
      at: `${dayText()} 09:05:00`,
    },
    {
      ...shared,
      no: 'W-1002',
      ...who('E031'),
      hm: '07:55',
      type: '设备外修',
      reason: '送修配件',
      loc: '120.35110,36.09230',
      photo: 'IMG_0755.jpg',
      st: '待确认',
      at: '—',
    },
  ]
}

export const demoFixCards = (): FixCard[] => [
  {
    id: monthly('BK')(3),
    ...who('E088'),
    date: dayText(-7),
    period: '下班卡',
    reason: '外出办事未回厂',
    st: '已驳回',
  },
  {
    id: monthly('BK')(2),
    ...who('E067'),
    date: dayText(-5),
    period: '上班卡',
    reason: '手机没电',
    st: '已通过',
  },
  {
    id: monthly('BK')(1),
    ...who('E045'),
    date: dayText(-3),
    period: '下班卡',
    reason: '加班后忘记打卡',
    st: '待审批',
  },
]

export function demoShifts(): Shift[] {
  const shifts = [
    ['印刷组', 'E045', '早班'],
    ['印刷组', 'E023', '中班'],
    ['装订组', 'E067', '早班'],
    ['包装组', 'E031', '晚班'],
    ['印刷组', 'E012', '晚班'],
  ] as const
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
  const h = hashN(no, 1000)
  return {
    days: 21 + (h % 4),
    otH: 6 + (h % 15),
    leaveH: h % 5 ? 0 : 8,
    qty: reported || 12_000 + hashN(name, 7000),
  }
}

function hashN(text: string, modulus: number) {
  return text.split('').reduce((hash, unit) => (hash * 31 + unit.charCodeAt(0)) % 99_991, 0) % modulus
}
