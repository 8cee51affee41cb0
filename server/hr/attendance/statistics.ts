/** The day's attendance, the month's report and the risks, over the people whose records the caller keeps. */
import { mayUse } from '../../base/caller'
import { cameTooLate, type Day, hasCome, isAtWork, isLate } from '../../../api/hr/attendance-rules'
import type { Anomaly, Risk, StatisticsApi } from '../../../api/hr/statistics'
import {
  contractOf,
  contractState,
  inScope,
  isEmployed,
  isShiftDay,
  workedIn,
  TRIAL_DAYS,
} from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { daysBetween, daysFrom, dayText, lastDayOf } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { employeesOf, scopeOf } from '../../org/employees'
import { recordOn } from '../../org/past-facts'
import { comersSince, everybodysDays, firstPunches } from './days'
import { ATTENDANCE_GROUPS } from './groups'
import { dutiesAt, type Duty } from './hours'
import { checkedMonth, personOf, READ, workingInScope } from '../staff'
import { talliesOf } from './tallies'

/**
 * Each handler demands READ and narrows what it answers to the caller's own people. Both daily
 * ones start from presenceOf, which sets each person against the shift that runs now. The monthly
 * one goes by the tallies and doesn't look at the running shift.
 */
export const statistics: Endpoints<StatisticsApi> = {
  'GET /att/stats': {
    right: READ,
    async run(reading) {
      // Seven days that end today: week[0] is six days ago, week[5] yesterday and week[6] today.
      // lateYesterday relies on that position, so a trend of another length needs another index
      // there.
      const week = daysFrom(dayText(-6), 7)
      const [{ people, days }, comers] = await Promise.all([
        presenceOf(reading),
        comersSince(reading, week[0]!),
      ])
      const scope = await scopeOf(reading)
      // Not narrowed to the scope yet. The trend asks for each day whether the person belonged to
      // the caller then, so a choice by today's record would change the counts of earlier days.
      const records = await employeesOf(reading.sql, reading.session.company)
      const recordOf = new Map(records.map((each) => [each.no, each]))
      // Who has left or moved since still came on that day.
      const wasMine = (no: string, day: string) =>
        recordOf.has(no) && inScope(scope, recordOn(recordOf.get(no)!, day))
      // A person has one group here, that of the present duty, and so counts in one group only. A
      // group without people has expected 0 and is left out below, except for an administrator of
      // hr.
      const groups = (await ATTENDANCE_GROUPS.all(reading)).map(({ id, name, in: start, out, on }) => {
        const theirs = people.filter(({ group }) => group.id === id)
        return { ...presence(name, theirs), in: start, out, on }
      })
      // Taken from the people themselves: a department with nobody in the caller's scope gets no
      // row, not a row of zeros.
      const depts = [...new Set(people.map(({ employee }) => employee.dept))]
      return {
        ...presence('', people),
        late: lateAmong(people),
        lateYesterday: days.filter((each) => each.day === week[5] && isLate(each)).length,
        leave: people.flatMap(({ day }) => day?.on_leave || []),
        groups: groups.filter(
          ({ expected }) => expected || mayUse(reading.session, { role: 'admin', module: 'hr' }),
        ),
        depts: depts.map((dept) =>
          presence(
            dept,
            people.filter(({ employee }) => employee.dept === dept),
          ),
        ),
        abnormal: people.flatMap(anomaliesOf),
        trend: week.map((day) => ({
          day,
          came: (comers.get(day) ?? []).filter((no) => wasMine(no, day)).length,
        })),
      }
    },
  },

  'GET /att/month': {
    right: READ,
    async run(reading, query) {
      const month = checkedMonth(query.month)
      return { month, people: await monthOfPeople(reading, month) }
    },
  },

  'GET /hr/risk': {
    right: READ,
    async run(reading, query) {
      const { people } = await presenceOf(reading)
      // These are risks, not people. Somebody with an expired contract who is also missing adds
      // one high and one mid, so total can exceed headcount.
      const list = people.flatMap(risksOf)
      const count = (level: Risk['level']) => list.filter((risk) => risk.level === level).length
      // One arrival is enough to make isWorkDay true, even when nobody is expected.
      const here = people.filter(({ day }) => hasCome(day))
      return {
        isWorkDay: here.length > 0 || people.some(({ isExpected }) => isExpected),
        summary: {
          high: count('high'),
          mid: count('mid'),
          low: count('low'),
          total: list.length,
          headcount: people.length,
          came: here.length,
          onDuty: people.filter(({ day }) => isAtWork(day)).length,
          absent: people.filter(isMissing).length,
        },
        list: query.list ? list : undefined,
      }
    },
  },
}

/** Who of the caller's people has come to the shift that runs now, as the day's statistics count it. */
export async function attendanceNow(reading: Acting) {
  const { people } = await presenceOf(reading)
  // expected is the length of the list, with those on leave or off duty included. due is narrower:
  // it takes those with isExpected whose shift began more than the group's flex ago.
  const { came, expected } = presence('', people)
  return {
    came,
    total: expected,
    late: lateAmong(people),
    due: people.filter(({ isExpected, shift, group }) => isExpected && shift.sinceStart > group.flex).length,
    away: people.filter(({ day }) => day?.on_leave).length,
  }
}

const presence = (name: string, some: Present[]) => ({
  name,
  expected: some.length,
  came: some.filter(({ day }) => hasCome(day)).length,
})

const lateAmong = (people: Present[]) => people.filter(({ day }) => isLate(day)).length

/** The employees whose records the caller kept at the month's end and who worked here in it, also if they have left since. */
export async function workedInScope(reading: Acting, month: string) {
  const scope = await scopeOf(reading)
  return (await employeesOf(reading.sql, reading.session.company, lastDayOf(month))).filter(
    (each) => inScope(scope, each) && workedIn(each, month),
  )
}

export async function monthOfPeople(reading: Acting, month: string) {
  // The month is loaded once for everybody. The function that comes back only looks up and adds,
  // so the loop below makes no query for each person.
  const tallyOf = await talliesOf(reading, month)
  return (await workedInScope(reading, month)).map((each) => ({
    ...personOf(each),
    ...tallyOf(each),
  }))
}

/** Where somebody stands in the shift that runs now. */
interface Present extends Pick<Duty, 'group' | 'shift' | 'isJudged'> {
  employee: Employee
  /**
   * The row of the shift's own day, which may be yesterday. Undefined when that day has no row.
   */
  day?: Day
  /**
   * Goes by employment and plan on the shift's day. Leave isn't looked at here, so isMissing tests
   * it separately.
   */
  isExpected: boolean
  /** Has ever punched, and belongs to a group that does. Nobody else is missed. */
  punches: boolean
}

/** The people whose records the caller keeps, with their days of yesterday and today. */
async function presenceOf(reading: Acting) {
  // Yesterday is read too: at 02:00 a shift from 20:00 to 05:00 still belongs to the day before,
  // and lateYesterday needs those rows.
  const [employees, all, dutyOf, firstPunchOf] = await Promise.all([
    workingInScope(reading),
    everybodysDays(reading, dayText(-1), dayText()),
    dutiesAt(reading),
    firstPunches(reading),
  ])
  const numbers = new Set(employees.map(({ no }) => no))
  // The query covers the whole company. This cut keeps the rows of people outside the scope from
  // the callers that count days directly.
  const days = all.filter(({ emp }) => numbers.has(emp))
  // The key needs the day as well as the number, or one person's rows of yesterday and today would
  // overwrite each other.
  const recent = new Map(days.map((each) => [each.day + each.emp, each]))
  const people = employees.map((employee): Present => {
    // planned serves only to work out isExpected and is taken out, so that the spread below
    // doesn't carry it into the result.
    const { planned, ...duty } = dutyOf(employee.no)
    const { day: on } = duty.shift
    const isExpected = isEmployed(employee, on) && isShiftDay(on, planned)
    // False in a group that is switched off and for somebody who has never punched; isMissing then
    // can't hold.
    const punches = duty.group.on && firstPunchOf.has(employee.no)
    return { ...duty, employee, day: recent.get(on + employee.no), isExpected, punches }
  })
  return { people, days }
}

/**
 * With a flex of 10, somebody isn't missing at minute 10 but is from minute 11; with a flex of 0,
 * from minute 1.
 */
const isMissing = ({ isExpected, isJudged, punches, day, shift, group }: Present) =>
  isExpected && isJudged && punches && !hasCome(day) && !day?.on_leave && shift.sinceStart > group.flex

/** An hour after the shift's end. */
const forgotToLeave = ({ day, shift, isJudged }: Present) =>
  Boolean(isJudged && day?.came && !day.went && !day.vouched_out && shift.untilEnd < -60)

/**
 * One person can give several entries, such as one for coming late and one for leaving early on
 * the same day.
 */
function anomaliesOf(present: Present): Anomaly[] {
  const { employee, group, day } = present
  const found: Anomaly[] = []
  // done takes whatever the row holds: a vouched 1 becomes true, while 0 or no argument becomes
  // false.
  const add = (type: Anomaly['type'], detail: string, done: unknown = false) =>
    found.push({ ...personOf(employee), type, detail, done: Boolean(done) })
  if (day?.on_leave) add('请假', day.on_leave, true)
  if (day?.came_st === '迟到' || day?.came_st === '旷工')
    add(day.came_st, `${day.came} 打卡（${group.in} 上班）`, day.vouched_in)
  if (day?.went_st === '早退') add('早退', `${day.went} 打卡（${group.out} 下班）`, day.vouched_out)
  if (isMissing(present)) add('缺卡', '未打上班卡')
  if (forgotToLeave(present)) add('缺卡', '未打下班卡')
  return found
}

function risksOf(present: Present): Risk[] {
  const { employee, day, isExpected } = present
  const { ce = '', cst, cno, join = '' } = employee
  const found: Risk[] = []
  const add = (level: Risk['level'], text: string) => found.push({ ...personOf(employee), level, text })
  const { ended, endsSoon } = contractOf(contractState(employee))
  // Trial goes by the stored cst, whereas ended and endsSoon come from the state that
  // contractState works out from the record.
  const { onTrial } = contractOf(cst)
  // The end date is added only if there is one: 2025-01-31 gives 合同过期（2025-01-31）, an empty ce
  // just 合同过期. An ended contract isn't also reported as ending soon.
  if (ended) add('high', `合同过期${ce && `（${ce}）`}`)
  else if (endsSoon) add('high', `合同 30 天内到期${ce && `（${ce}）`}`)
  if (isMissing(present)) add('mid', '应到未到')
  // The day on which the count reaches TRIAL_DAYS is already reported.
  if (onTrial && daysBetween(join, dayText()) >= TRIAL_DAYS) add('mid', `试用超期（${join} 入职）`)
  if (!cno) add('low', '合同未登记')
  // Nobody is absent on a day off, as the month counts it too.
  if (isLate(day) || (isExpected && cameTooLate(day))) add('low', `${day!.came_st}（${day!.came} 打卡）`)
  if (forgotToLeave(present)) add('low', '未打下班卡')
  return found
}
