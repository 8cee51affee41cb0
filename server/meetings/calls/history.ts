/** What a call between two people leaves behind: a line in their chat, and a record in the history of each. */
import type { CallHistoryApi, CallMode, CallRecord } from '../../../api/meetings/calls'
import { directKey } from '../../../api/messaging/chat-keys'
import { ById } from '../../../api/schemas'
import { clockText, DAY, timeText } from '../../../api/times'
import { type Change, newId } from '../../base/database'
import type { Endpoints } from '../../base/endpoints'
import { pruning } from '../../base/jobs'
import type { Acting, InCompany } from '../../base/lists'
import { GONE, postMessage } from '../../messaging/chats'
import { nameFormer } from '../../org/employees'
import { memberById } from '../../org/people'
import { SILENCE } from './switchboard'

/** `seen_at` is when the pages of both sides were last known to be connected. */
export const callHistoryTables = [
  `create table running_calls (
    company bigint not null, caller bigint not null, callee bigint not null, call_id text not null, mode text not null,
    answered_at bigint not null default 0, seen_at bigint not null, primary key (company, caller, call_id));
  create table call_records (
    company bigint not null, user_id bigint not null, id bigint not null, peer bigint not null, mode text not null,
    dur bigint not null, ended_at bigint not null, missed bigint not null, primary key (company, user_id, id))`,
]

const KEPT = 180 * DAY
const MOST_SHOWN = 100

export const callHistory: Endpoints<CallHistoryApi> = {
  'GET /call/records': {
    right: 'member',
    async run({ sql, session: { company, user } }) {
      type Row = Omit<CallRecord, 'at' | 'missed' | 'peer' | 'name'>
      const rows = await sql<
        Row & { user_id: number; name: string | null; ended_at: number; missed: number }
      >`select r.id, r.peer as user_id, m.name, r.mode, r.dur, r.ended_at, r.missed
        from call_records r left join members m on m.company = r.company and m.user_id = r.peer
        where r.company = ${company} and r.user_id = ${user} order by r.id desc limit ${MOST_SHOWN}`
      await nameFormer({ sql, session: { company } }, rows)
      return rows.map(({ user_id: peer, name, ended_at, missed, ...record }) => ({
        ...record,
        peer,
        name: name || GONE,
        missed: missed === 1,
        at: timeText(ended_at).slice(0, 16),
      }))
    },
  },

  'POST /call/records/del': {
    right: 'member',
    body: ById,
    async run({ sql, session }, body) {
      await sql`delete from call_records
        where company = ${session.company} and user_id = ${session.user} and id = ${body.id}`
    },
  },
}

export const oldCallRecords = pruning(
  (sql, now) => sql`delete from call_records where ended_at < ${now - KEPT}`,
)

interface Running {
  company: number
  caller: number
  callee: number
  call_id: string
  mode: CallMode
  answered_at: number
  seen_at: number
}

/** The caller rings a colleague. A stranger's number leaves nothing. */
export async function noteCall(
  change: Acting,
  callee: number,
  { callId, mode }: { callId: string; mode: CallMode },
) {
  const { company, user } = change.session
  if (user === callee || !(await memberById(change, callee))) return
  await change.sql`insert into running_calls (company, caller, callee, call_id, mode, seen_at)
    values (${company}, ${user}, ${callee}, ${callId}, ${mode === 'video' ? 'video' : 'audio'}, ${Date.now()})
    on conflict (company, caller, call_id) do nothing`
}

export async function noteAnswer(
  { sql, session }: InCompany,
  caller: number,
  callee: number,
  callId: string,
) {
  await sql`update running_calls set answered_at = ${Date.now()}
    where company = ${session.company} and caller = ${caller} and callee = ${callee} and call_id = ${callId}
      and answered_at = 0`
}

/** Either side ends a call, and only its first end counts. */
export async function noteEnd({ sql, session }: InCompany, one: number, other: number, callId: string) {
  const [call] = await sql<Running>`delete from running_calls
    where company = ${session.company} and call_id = ${callId}
      and ((caller = ${one} and callee = ${other}) or (caller = ${other} and callee = ${one})) returning *`
  if (call) await record({ sql, session }, call, Date.now())
}

/** A page that crashed or lost its network never says that its call has ended. */
export async function endLostCalls({ sql }: Change, now: number) {
  await sql`update running_calls set seen_at = ${now} where not exists (
    select 1 from call_sides s where s.company = running_calls.company and s.call_id = running_calls.call_id
      and s.user_id in (running_calls.caller, running_calls.callee) and not exists (
        select 1 from call_lines l where l.company = s.company and l.user_id = s.user_id and l.page = s.page))`
  const lost = await sql<Running>`delete from running_calls where seen_at < ${now - 2 * SILENCE} returning *`
  for (const call of lost) await record({ sql, session: call }, call, call.seen_at)
}

async function record(change: InCompany, call: Running, end: number) {
  const { sql, session } = change
  const { company } = session
  const { caller, callee, mode, answered_at } = call
  const missed = !answered_at
  const seconds = missed ? 0 : Math.max(0, Math.round((end - answered_at) / 1000))
  for (const [user, peer] of [
    [caller, callee],
    [callee, caller],
  ] as const)
    await sql`insert into call_records (company, user_id, id, peer, mode, dur, ended_at, missed)
      values (${company}, ${user}, ${newId()}, ${peer}, ${mode}, ${seconds}, ${end}, ${missed})`

  if (!(await memberById(change, caller)) || !(await memberById(change, callee))) return
  const ckey = directKey(caller, callee)
  const kind = mode === 'video' ? '视频通话' : '语音通话'
  const content = missed
    ? `📵 ${kind} · 未接通`
    : `${mode === 'video' ? '📹' : '📞'} ${kind} · ${clockText(seconds)}`
  const { id } = await postMessage(sql, { company, user: caller }, { ckey, content })
  // Who has talked needn't be told of it. A missed call waits as an unread message.
  if (!missed)
    await sql`update chat_people set seen = ${id} where company = ${company} and user_id = ${callee}
      and ckey = ${ckey} and not exists (
        select 1 from chat_messages m where m.company = ${company} and m.ckey = ${ckey} and m.user_id = ${caller}
          and m.id > chat_people.seen and m.id < ${id} and m.content <> '')`
}
