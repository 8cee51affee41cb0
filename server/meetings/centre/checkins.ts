/** Checking in to a meeting: on the page behind its QR code, or by passing the door that is linked to it. */
import {
  type CheckinsApi,
  type CheckinSheet,
  CheckinSwitch,
  DoorLink,
} from '../../../api/meetings/attendance'
import { SESSION } from '../../../api/meetings/states'
import { ById } from '../../../api/schemas'
import { instantOf, MINUTE, timeText } from '../../../api/times'
import type { Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { firstArrivals } from '../../park/access/passages'
import { doorsOf } from './park'
import { attendeesOf, detailsOf, mustFindSession, mustHost, type SessionRow } from './session-records'

/**
 * Lets people check in to a meeting and shows who has. Signed-in members read the list, and pass
 * mustHost to switch check-in on or link a door; the token routes are open to everyone and go
 * through mustBeOpen first. Both sides build their lists with arrivalsAt, which merges scans
 * stored in meet_attendees with passages at the linked door. Door arrivals are worked out anew on
 * each read and not stored here, so linking another door changes who counts as present.
 */
export const checkins: Endpoints<CheckinsApi> = {
  'GET /meet/session/checkins': {
    right: 'member',
    async run(reading, { session_id }) {
      const row = await mustFindSession(reading, Number(session_id ?? 0))
      const is_host = row.host_id === reading.session.user
      const checkin_on = row.checkin_on === 1
      const door = (await doorsOf(reading)).find(({ id }) => id === row.door_id)
      // While check-in is off, only the host gets names; others receive an empty list and 0 of 0.
      const arrivals = is_host || checkin_on ? await arrivalsAt(reading.sql, row) : []
      const list = arrivals.map(({ name, at, way }) => ({ name, done: at !== '', at, way }))
      return {
        is_host,
        checkin_on,
        url: is_host && checkin_on ? `/factory/checkin.html#${row.checkin_token}` : '',
        door_id: door?.id ?? 0,
        door_name: door?.name ?? '',
        stats: { done: list.filter(({ done }) => done).length, total: list.length },
        list,
      }
    },
  },

  'POST /meet/session/checkin/open': {
    right: 'member',
    body: CheckinSwitch,
    async run(change, { session_id, on }) {
      const { company, id } = await mustHost(change, session_id)
      await change.sql`update meet_sessions set checkin_on = ${on} where company = ${company} and id = ${id}`
    },
  },

  'POST /meet/session/door': {
    right: 'member',
    body: DoorLink,
    async run(change, { session_id, door_id }) {
      const { company, id } = await mustHost(change, session_id)
      // A door_id of 0 skips this check and unlinks the door, since arrivalsAt looks up passages
      // only for a non-zero id.
      if (door_id && !(await doorsOf(change)).some((door) => door.id === door_id))
        refuse('门禁点不存在或已删除')
      await change.sql`update meet_sessions set door_id = ${door_id} where company = ${company} and id = ${id}`
    },
  },

  'GET /meet/doors': { right: 'member', run: async (reading) => ({ list: await doorsOf(reading) }) },

  'GET /meet/checkin/:token': {
    right: 'everyone',
    run: async ({ sql, params }) => sheetOf(sql, await mustBeOpen(sql, params.token)),
  },

  'POST /meet/checkin/:token': {
    right: 'everyone',
    body: ById,
    async run({ sql, params }, body) {
      const row = await mustBeOpen(sql, params.token)
      const person =
        (await arrivalsAt(sql, row)).find(({ id }) => id === body.id) ?? refuse('你不在参会名单中')
      // Whoever has already scanned or come in by the door keeps that first time, so repeating the
      // request changes nothing.
      if (!person.at) {
        await sql`update meet_attendees set scanned_at = ${Date.now()}
          where company = ${row.company} and session_id = ${row.id} and user_id = ${person.id}`
      }
      // The arrivals are read again here, so the answer includes the scan just stored.
      return sheetOf(sql, row)
    },
  },
}

async function mustBeOpen(sql: Sql, token: string) {
  const [row] = await sql<SessionRow>`select * from meet_sessions where checkin_token = ${token}`
  // An unknown token finds no row and gets the same answer as a meeting whose check-in is off.
  if (!row?.checkin_on) refuse('签到未开启或已关闭')
  return row.status === SESSION.open
    ? row
    : refuse(row.status === SESSION.cancelled ? '会议已取消' : '会议已结束')
}

const HALF_HOUR = 30 * MINUTE

/**
 * Each attendee with the time and the way of their first check-in. Coming in by the door counts from half an hour before
 * the meeting to its end; for a meeting without an end, to half an hour after its start.
 */
async function arrivalsAt(sql: Sql, row: SessionRow) {
  const start = instantOf(row.start_at)
  // Equal start and end mark a meeting without an end. Starting at 09:00, it counts passages from
  // 08:30 to 09:30.
  const end = row.over_at === row.start_at ? start + HALF_HOUR : instantOf(row.over_at)
  const passes = row.door_id
    ? await firstArrivals(sql, row.company, row.door_id, { from: start - HALF_HOUR, start, to: end })
    : undefined
  return (await attendeesOf(sql, row)).map(({ id, name, scanned_at }) => {
    const passed = passes?.get(id) ?? Infinity
    // Infinity stands for no arrival, so the smaller value wins: a scan at 09:02 and a passage at
    // 08:55 give 08:55 by 'face'. A tie also counts as 'face'.
    const first = Math.min(scanned_at || Infinity, passed)
    // Callers recognise an absent attendee by the empty time; the way means nothing then.
    if (first === Infinity) return { id, name, at: '', way: 'scan' as const }
    return {
      id,
      name,
      at: timeText(first).slice(11, 16),
      way: first === passed ? ('face' as const) : ('scan' as const),
    }
  })
}

async function sheetOf(sql: Sql, row: SessionRow): Promise<CheckinSheet> {
  const { title, location, agenda_items } = detailsOf(row)
  // Seats are keyed by user id within each agenda item. Items without a seat for this person are
  // left out, and an untitled item is named by its number.
  const seatsOf = (id: number) =>
    agenda_items.flatMap(({ seq, title, seats }) =>
      seats[id] ? [{ item: title || `第${seq}项`, label: seats[id] }] : [],
    )
  const list = (await arrivalsAt(sql, row)).map(({ id, name, at }) => ({ id, name, at, seats: seatsOf(id) }))
  return { title, location, start_at: row.start_at, list }
}
