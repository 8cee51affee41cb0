/** The shift roster. */
import { CREW_OF_DEPT } from '../../api/hr/choices'
import { type RosterApi, ShiftEdit, ShiftGone } from '../../api/hr/roster'
import { dayText } from '../../api/times'
import { mayUse } from '../base/caller'
import { checkedDay } from '../base/days'
import { type Endpoints, refuse } from '../base/endpoints'
import { list } from '../base/lists'
import { employeesOf, enrolMembers, ownRecord } from '../org/employees'
import { checkedName, onlyOneNamed } from '../org/people'
import { demoShifts } from './demo'
import { EDIT, isWorking, READ } from './staff'

export const ROSTER = list('shifts', {
  key: 'id',
  read: READ,
  of: ({ emp }) => emp,
  at: ({ date }) => date,
  demo: demoShifts,
})

export const roster: Endpoints<RosterApi> = {
  'GET /hr/shifts': {
    right: 'member',
    async run(reading) {
      const all = (await ROSTER.all(reading)).map((shift) => ({ ...shift, no: shift.id }))
      if (mayUse(reading.session, READ)) return all
      const own = await ownRecord(reading)
      const crews = new Set(all.filter(({ emp }) => emp === own?.no).map(({ bz }) => bz))
      const usual = CREW_OF_DEPT.get(own?.dept ?? '')
      return all.filter(({ bz }) => (crews.size ? crews.has(bz) : bz === usual))
    },
  },

  'GET /hr/shift/today': {
    right: 'member',
    async run(reading) {
      const own = await ownRecord(reading)
      return (own && (await ROSTER.all(reading, { of: own.no, during: dayText() }))[0]) ?? null
    },
  },

  'POST /hr/shift/save': {
    right: EDIT,
    body: ShiftEdit,
    async run(change) {
      const { body } = change
      const date = checkedDay(body.date, '日期') || refuse('请填日期')
      const who = checkedName(body.who.trim() || refuse('请填人员'))
      if (body.id && !(await ROSTER.get(change, body.id))) refuse('该排班已被删除')
      const id = body.id || (await ROSTER.newKey(change, Number))
      await enrolMembers(change)
      const working = (await employeesOf(change.sql, change.session.company)).filter(isWorking)
      await ROSTER.put(change, {
        id,
        date,
        bz: body.bz,
        who,
        emp: onlyOneNamed(working, who)?.no ?? '',
        cls: body.cls,
      })
      return { id }
    },
  },

  'POST /hr/shift/del': {
    right: EDIT,
    body: ShiftGone,
    async run(change) {
      await ROSTER.remove(change, change.body.id)
      return null
    },
  },
}
