/** The shift roster. */
import { isWorking } from '../../api/org/employee-rules'
import { isEdit } from '../../api/edits'
import { type RosterApi, type Shift, ShiftFields, ShiftGone } from '../../api/hr/roster'
import { Id, Saving } from '../../api/schemas'
import { dayText, shortDay } from '../../api/times'
import { mayUse } from '../base/caller'
import { checkedDay } from '../base/days'
import { typedRow } from '../base/plain-lists'
import { type Endpoints, refuse } from '../base/endpoints'
import { type Acting, list } from '../base/lists'
import { notify, readNoticesOf } from '../messaging/notices'
import { dutyOfDepartment } from '../org/department-ids'
import { employeeByNo, employeesOf, enrolMembers, ownRecord } from '../org/employees'
import { checkedName } from '../org/people'
import { theOneCalled } from '../org/typed-names'
import { demoShifts } from './demo'
import { ATTENDANCE_GROUPS } from './attendance/groups'
import { EDIT, READ } from './staff'

export const ROSTER = list('shifts', {
  read: READ,
  // These two let the roster be read by employee and by time. The time asked for may be one day,
  // as below, or a whole month, as the tallies do.
  of: ({ emp }) => emp,
  at: ({ date }) => date,
  demo: demoShifts,
})

export const roster: Endpoints<RosterApi> = {
  'GET /hr/shifts': {
    right: 'member',
    async run(reading) {
      const all = await ROSTER.all(reading)
      // Whoever may read personnel data gets the whole roster, with the crews that occur in it.
      if (mayUse(reading.session, READ)) return { crews: crewsOf(all), shifts: all }
      const me = await ownRecord(reading)
      const planned = crewsOf(all.filter(({ emp }) => emp === me?.no))
      // A worker's crews come from their own shifts, and from their department only if they have
      // none. They then see all shifts of those crews, their colleagues' included.
      const crews = planned.length ? planned : crewsOfDept(await dutyOfDepartment(reading, me?.deptId))
      return { crews, shifts: all.filter(({ bz }) => crews.includes(bz)) }
    },
  },

  'GET /hr/shift/today': {
    right: 'member',
    async run(reading) {
      const me = await ownRecord(reading)
      // Saving keeps one shift per person and day, so the first is the only one. Without a record
      // or a shift the answer is null.
      return (me && (await ROSTER.all(reading, { of: me.no, during: dayText() }))[0]) ?? null
    },
  },

  'POST /hr/shift/save': {
    right: EDIT,
    body: Saving({ id: Id }, ShiftFields),
    async run(change, body) {
      const before = isEdit(body) ? await ROSTER.get(change, body.id) : undefined
      const fresh = async () => ({ id: await ROSTER.newKey(change, Number), emp: '' })
      const shift = await typedRow(change, ROSTER, ShiftFields, fresh)
      shift.date = checkedDay(shift.date, '日期') || refuse('请填日期')
      const who = checkedName(shift.who.trim() || refuse('请填人员'))
      // Members without an employee record get one first, or the search below couldn't find them.
      await enrolMembers(change)
      const working = (await employeesOf(change.sql, change.session.company)).filter(isWorking)
      // Whoever is chosen from the list brings their number along. A new name alone was typed.
      const isTyped = shift.who !== before?.who && shift.emp === (before?.emp ?? '')
      // If only the date of a shift is edited, the name is unchanged and the number decides. If
      // the name is changed and the number stays, the old number is ignored and the name is looked
      // up. Either way someone who has left isn't found, and the shift is refused.
      const found = isTyped ? theOneCalled(working, who) : working.find(({ no }) => no === shift.emp)
      const { no: emp, name } = found ?? refuse(`没有叫「${who}」的在职员工，请从列表中选择`)
      if (shift.group && !(await ATTENDANCE_GROUPS.get(change, shift.group))) refuse('考勤组不存在')
      // Nobody works two shifts on one day, so the newer one takes the place of the older.
      for (const { id } of await ROSTER.all(change, { of: emp, during: shift.date }))
        if (id !== shift.id) await ROSTER.remove(change, id)
      // A typed name stays as it was entered; otherwise the name in the employee's record is
      // written.
      await ROSTER.put(change, { ...shift, who: isTyped ? who : name, emp })
      // Both notices come after the roster is stored, since tellShifts reads it anew. If the shift
      // went from one person to another, the former one is told too, with the day they had.
      await tellShifts(change, emp, shift.date)
      if (before?.emp && before.emp !== emp) await tellShifts(change, before.emp, before.date)
      return { id: shift.id }
    },
  },

  'POST /hr/shift/del': {
    right: EDIT,
    body: ShiftGone,
    async run(change, { id }) {
      const shift = await ROSTER.get(change, id)
      // A shift that is already gone is no error, and nobody is told twice.
      if (!shift) return
      await ROSTER.remove(change, shift.id)
      await tellShifts(change, shift.emp, shift.date)
    },
  },
}

/** Whoever is put on a shift to come hears of it. A month's roster, entered day by day, is one notice. */
async function tellShifts(change: Acting, emp: string, day: string) {
  const { userId } = (await employeeByNo(change, emp)) ?? {}
  // No notice goes to people without an account, to callers who changed their own shift, or about
  // days gone by.
  if (!userId || userId === change.session.user || day < dayText()) return
  const coming = (await ROSTER.all(change, { of: emp }))
    .filter(({ date }) => date >= dayText())
    .sort((a, b) => a.date.localeCompare(b.date))
  // Nine coming shifts show as the first seven and 等. If none is left, the text is empty and the
  // notice says that the given day's shift is cancelled.
  const days = coming.slice(0, 7).map(({ date, cls }) => `${shortDay(date)} ${cls}`)
  const text = days.join('、') + (coming.length > 7 ? ' 等' : '')
  // Earlier roster notices about this employee are marked as read before the new one goes out, so
  // that it alone stands unread.
  await readNoticesOf(change, '排班', emp, userId)
  await notify(change, userId, '🗓 你的排班有更新', text || `${shortDay(day)} 的排班已取消`, '排班', emp)
}

const crewsOf = (shifts: readonly Shift[]) => [...new Set(shifts.map(({ bz }) => bz))]

/** The crews of whoever isn't on the roster yet, by what their department does. */
function crewsOfDept(duty: string) {
  // Any other duty gives no crew, and so an empty roster.
  if (['印刷车间', '生产一部'].includes(duty)) return ['印刷组']
  if (['装订车间', '生产二部'].includes(duty)) return ['装订组']
  return duty === '包装车间' ? ['包装组'] : []
}
