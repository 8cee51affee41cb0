/** Punching. The back end's clock and its own reckoning of the distance decide; a device only tells where it is. */
import { isWorking } from '../../../api/org/employee-rules'
import { isEdit } from '../../../api/edits'
import {
  type AttendanceApi,
  type AttGroup,
  GroupFields,
  GroupSwitch,
  Hours,
  Punch,
  type PunchLine,
} from '../../../api/hr/attendance'
import { type Day, metresBetween, isCoord, judgeIn, judgeOut } from '../../../api/hr/attendance-rules'
import { FIELD_PUNCH_STATES } from '../../../api/hr/states'
import type { FieldPunch } from '../../../api/hr/punch-requests'
import { type Editing, Id, Saving } from '../../../api/schemas'
import { dayText, thisMonth, timeText } from '../../../api/times'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { employeesOf, ownRecord } from '../../org/employees'
import { clockIn, clockOut, daysOf } from './days'
import { ATTENDANCE_GROUPS, keepGroup } from './groups'
import { dutyOf } from './hours'
import { FIELD_PUNCHES } from './punch-requests'
import { EDIT, myself } from '../staff'
import { tallyOf } from './tallies'

/** The punch screen lists so many days. */
const LOGGED_DAYS = 62

export const punching: Endpoints<AttendanceApi> = {
  'GET /att/rule': {
    right: 'member',
    // A user without an employee record still gets a rule, namely that of the very first group, or
    // the office hours where no group exists.
    async run(reading) {
      const { group } = await dutyOf(reading, (await ownRecord(reading))?.no)
      const { name, late, flex, range } = group
      return {
        name,
        rule: { work_start: group.in, work_end: group.out, late_min: late, early_min: flex, radius_m: range },
      }
    },
  },

  'GET /att/mine': {
    right: 'member',
    async run(reading) {
      const me = await ownRecord(reading)
      const emp = me?.no ?? ''
      // The four reads do not depend on each other and run together. A user without an employee
      // record goes on with an empty number.
      const [{ shift, group: ownGroup }, days, inField, month] = await Promise.all([
        dutyOf(reading, emp),
        daysOf(reading, emp, dayText(-LOGGED_DAYS), dayText()),
        FIELD_PUNCHES.all(reading, { of: emp, newest: 200 }),
        tallyOf(reading, me ?? { no: '' }, thisMonth()),
      ])
      // The row of the running shift, which may be yesterday's: at 02:00 in a night shift the
      // screen still shows the punch of last evening.
      const now = days.find(({ day }) => day === shift.day)
      // A punched time comes first, then a supervisor's confirmation, then a field punch that
      // still waits. An empty `in` means that the shift has not begun.
      return {
        group: declared(Hours, ownGroup),
        in: now?.came || (now?.vouched_in ? '已确认' : beganInField(inField, shift.day) ? '待确认' : ''),
        out: now?.went ?? '',
        month,
        log: logOf(inField, days),
      }
    },
  },

  'POST /att/punch': {
    right: 'member',
    body: Punch,
    // The clock is read once, so the choice of the shift, the judgement and the stored time cannot
    // differ. The punch goes to the day of its shift: clocking out at 08:00 on the 6th from a
    // night shift of the 5th fills the row of the 5th.
    async run(change, { coord, out }) {
      const { no: emp } = await myself(change)
      const now = Date.now()
      const { group, shift, isJudged } = await dutyOf(change, emp, now)
      // Refuses before anything is read or written for the day, so a punch from outside the fence
      // leaves no trace.
      const whereabouts = insideFence(group, coord)
      const [day, hm] = [shift.day, timeText(now).slice(11, 16)]
      const [before] = await daysOf(change, emp, day, day)
      const begun = await howBegun(change, emp, day, before)
      // Must come before the check below, or somebody who has finished would be told only that
      // they had clocked in.
      if (before?.went) refuse('今日已完成上下班打卡')
      if (begun && !out) refuse(begun)
      if (!begun && out) refuse('本班次还没有打上班卡')

      // Without hours for this class of shift there is nothing to measure against, so the punch is
      // stored as 正常 and the answer says why.
      const { st, lines } = isJudged
        ? (out ? judgeOut : judgeIn)(group, shift)
        : { st: '正常', lines: ['本班次未设置上下班时间，不记迟到早退'] }
      await (out ? clockOut : clockIn)(change, emp, day, hm, st)
      const head = out
        ? ['下班打卡成功', `时间：${hm}`, `考勤组：${group.name}`]
        : ['上班打卡成功', `时间：${hm}`, `考勤组：${group.name}（${group.in} 上班）`]
      return [...head, ...whereabouts, ...lines].filter(Boolean)
    },
  },

  'POST /att/group/save': {
    right: EDIT,
    body: Saving({ id: Id }, GroupFields),
    // Also serves both new groups and edits. Members are cut down to those who work here, and
    // duplicates go, before the check that at least one is left.
    async run(change, sent) {
      const working = new Set(
        (await employeesOf(change.sql, change.session.company)).filter(isWorking).map(({ no }) => no),
      )
      const stillHere = (users: string[]) => [...new Set(users)].filter((no) => working.has(no))
      const body = isEdit(sent)
        ? await editedGroup(change, sent, stillHere)
        : {
            id: await ATTENDANCE_GROUPS.newKey(change, Number),
            on: true,
            ...declared(GroupFields, sent),
          }
      const name = body.name.trim() || refuse('请填写考勤组名称')
      const users = stillHere(body.users)
      if (!users.length) refuse('请至少选择 1 名考勤人员')
      // Two digits are needed for the hour: 08:30 passes, 8:30 and 24:00 do not.
      if (![body.in, body.out].every((hm) => /^([01]\d|2[0-3]):[0-5]\d$/.test(hm)))
        refuse('请填写上班时间和下班时间')
      // Spaces are dropped first, so coordinates typed with a blank after the comma are accepted.
      // An empty position is allowed and means that the group has no fence.
      const coord = body.coord.replace(/\s/g, '')
      if (coord && !isCoord(coord)) refuse('格式应为「经度,纬度」')
      if (coord && !body.range) refuse('有效范围要大于 0 米，否则没有人能打卡')
      const group = await keepGroup(change, { ...body, name, coord, users })
      // A group that is off takes nobody from the others. Its members leave them when it is
      // switched on.
      if (group.on) await leaveOthers(change, group)
      return group
    },
  },

  'POST /att/group/switch': {
    right: EDIT,
    body: GroupSwitch,
    async run(change, { id, on }) {
      const group = (await ATTENDANCE_GROUPS.get(change, id)) ?? refuse('考勤组不存在')
      await keepGroup(change, { ...group, on })
      if (on) await leaveOthers(change, group)
    },
  },
}

/** Everybody punches by one group: whoever is in this one leaves the others that are on. */
async function leaveOthers(change: InCompany, { id, users }: AttGroup) {
  // Runs after the group itself is stored. Groups that are off or lose nobody are not written
  // again, and `keepGroup` preserves who was in the changed ones on earlier days.
  for (const other of await ATTENDANCE_GROUPS.all(change)) {
    const staying = other.users.filter((no) => !users.includes(no))
    if (other.id !== id && other.on && staying.length < other.users.length)
      await keepGroup(change, { ...other, users: staying })
  }
}

/** The form offers nobody who has left, so they are no part of what stood there. */
async function editedGroup(
  change: InCompany,
  edit: Editing<{ id: number }, GroupFields>,
  stillHere: (users: string[]) => string[],
) {
  const group = (await ATTENDANCE_GROUPS.get(change, edit.id)) ?? refuse('考勤组不存在')
  return edited(GroupFields, { ...group, users: stillHere(group.users) }, edit)
}

/** Refuses a position outside the group's fence. Answers the line that tells the distance, where one was checked. */
function insideFence({ coord, place, range }: Hours, position: string) {
  // A group without a position lets its members punch anywhere, and then no line about distance is
  // shown.
  if (!coord) return []
  const metres = metresBetween(position, coord)
  // A negative distance means that it could not be reckoned, and that is refused like one too
  // great. With a range of 300, a distance of 120.4 metres passes and is told as 120.
  if (metres >= 0 && metres <= range) return [`📍 距打卡点 ${Math.round(metres)} 米（范围内）`]
  return refuse(
    [
      '❌ 不在打卡范围内，无法打卡\n',
      `打卡点：${place}`,
      `允许范围：${range} 米`,
      `当前位置距打卡点：${metres < 0 ? '未知' : `${Math.round(metres)} 米`}\n`,
      '请到打卡点范围内打卡，或使用下方「🛵 外勤打卡」',
    ].join('\n'),
  )
}

/** By what the shift has begun already: a punch, or a field punch or fix card, also while it waits for the supervisor. */
async function howBegun(reading: InCompany, emp: string, day: string, punched?: Day) {
  // The order gives the most definite reason first. A passed field punch needs no test of its own,
  // since passing it has set `vouched_in`; one that waits is looked for among the newest 20.
  if (punched?.came) return `已于 ${punched.came} 打过上班卡`
  if (punched?.vouched_in) return '上班卡已经主管确认'
  const inField = await FIELD_PUNCHES.all(reading, { of: emp, newest: 20 })
  return beganInField(inField, day) ? '外勤上班卡正在等待主管确认' : undefined
}

/**
 * Goes by the shift's `day`, not the calendar date. A rejected punch does not count, so the
 * employee can still clock in.
 */
const beganInField = (punches: FieldPunch[], day: string) =>
  punches.some(
    (punch) => punch.day === day && punch.kind === '上班打卡' && FIELD_PUNCH_STATES[punch.st].waiting,
  )

/** A line for each punch and each passed field punch. */
function logOf(punches: FieldPunch[], days: Day[]): PunchLine[] {
  // Only passed ones get a line. Passing also wrote a row for their day, which is how they find
  // their place among `days`.
  const inField = punches.filter(({ st }) => FIELD_PUNCH_STATES[st].passed).toReversed()
  // What a supervisor has passed is no lateness and no absence any more.
  const judged = (st: string, vouched: number) => (vouched && st !== '正常' ? '已确认' : st)
  // Within a day the field punches come first, then clocking out, then clocking in. Somebody late
  // whose arrival was vouched for is shown as 已确认, and a day with vouched marks but no punched
  // times yields only its field punches.
  return days.flatMap(({ day, came, came_st, went, went_st, vouched_in, vouched_out }) => [
    ...inField
      .filter((punch) => punch.day === day)
      .map(({ kind, hm, type }) => ({
        day,
        in: kind === '上班打卡' ? hm : '',
        out: kind === '下班打卡' ? hm : '',
        st: `外勤·${type}`,
      })),
    ...(went ? [{ day, in: came, out: went, st: judged(went_st, vouched_out) }] : []),
    ...(came ? [{ day, in: came, out: '', st: judged(came_st, vouched_in) }] : []),
  ])
}
