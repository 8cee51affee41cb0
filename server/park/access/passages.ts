/** The one way into the access records, whichever device tells of a passage. */
import type { Passage, Person } from '../../../api/park/access/doors'
import { HOUR, instantOf, timeText } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import { madeIn } from '../../base/made-in'
import { asToday, type Joined } from './holders'
import { tellGate } from './visits'

export const passagesTables = madeIn(
  2,
  `create table access_passages (
    company bigint not null, id bigint not null, door_id bigint not null, door_name text not null, event text not null,
    at text not null, person_id bigint not null, person_name text not null, person_type text not null,
    dept text not null, card_no text not null, direction text not null, result text not null, demo bigint not null,
    stopped bigint not null default 0, primary key (company, id), unique (company, door_id, event));
  create index access_passages_by_time on access_passages (company, at, id)`,
)

export interface DoorAt {
  company: number
  id: number
  name: string
  demo: number
}

/** A passage as a device tells it. */
export interface ReportedPassage extends Pick<Passage, 'at' | 'direction' | 'result'> {
  /** Names the passage at its door: one that is told again counts once. */
  event?: string
  card_no?: string
  job_no?: string
  /** The authorisation had ended. */
  stopped?: boolean
}

type Who = Pick<Person, 'id' | 'name' | 'dept' | 'card_no'> & { person_type: string }

/**
 * Keeps what the controller says that it did. Only it decides who gets through, so it may still let in a card whose
 * authorisation has ended here: the gate hears of that. Answers whether the passage was new.
 */
export async function recordPassage(sql: Sql, door: DoorAt, passage: ReportedPassage) {
  const { card_no = '', job_no = '' } = passage
  // Real doors know only real people, and demonstration doors only theirs.
  const [found] = await sql<Who & Joined>`
    select p.id, p.name, p.dept, p.card_no, p.person_type, p.status, e.data as record, d.name as dept_today
    from access_persons p left join employees e on e.company = p.company and e.no = p.emp
    left join departments d on d.company = p.company and d.id = p.dept_id
    where p.company = ${door.company} and p.demo = ${door.demo}
      and (p.card_no = ${card_no || null} or p.job_no = ${job_no || null})
    order by p.status desc, case when p.job_no = ${job_no || null} then 0 else 1 end, p.id desc limit 1`
  const person = found && asToday(found)
  const stranger = { id: 0, name: '', dept: '', person_type: '', card_no: card_no || job_no }
  const stopped = person?.status === 0
  const id = await storePassage(sql, door, person ?? stranger, { ...passage, stopped })
  if (id && stopped && passage.result === 'pass') await warnGate(sql, door, person, { id, at: passage.at })
  return id !== undefined
}

/** Once a day for each card, and not of what a controller tells late. */
async function warnGate(
  sql: Sql,
  door: DoorAt,
  { id: person, name, card_no }: Who,
  { id, at }: { id: number; at: string },
) {
  if (at < timeText(Date.now() - HOUR)) return
  const [{ passes } = { passes: 0 }] = await sql<{ passes: number }>`
    select count(*) as passes from access_passages where company = ${door.company} and at >= ${at.slice(0, 10)}
      and person_id = ${person} and stopped = 1 and result = 'pass'`
  if (passes > 1) return
  const text = `${name}${card_no && `（卡号 ${card_no}）`}于 ${at.slice(11, 16)} 通过${door.name}，其授权已停用。请在门禁控制器上删除该卡`
  await tellGate(sql, { company: door.company, registered_by: 0, id }, '⚠️ 已停用的卡仍能开门', text, '门禁')
}

export async function storePassage(sql: Sql, door: DoorAt, who: Who, passage: ReportedPassage) {
  const id = newId()
  const [added] = await sql<{ id: number }>`
    insert into access_passages (company, id, door_id, door_name, event, at, person_id, person_name, person_type, dept,
      card_no, direction, result, stopped, demo)
    values (${door.company}, ${id}, ${door.id}, ${door.name}, ${passage.event ?? `own ${id}`}, ${passage.at}, ${who.id},
      ${who.name}, ${who.person_type}, ${who.dept}, ${who.card_no}, ${passage.direction}, ${passage.result},
      ${passage.stopped ?? false}, ${door.demo})
    on conflict (company, door_id, event) do nothing returning id`
  return added?.id
}

/** Notes that the door's controller has just been heard. */
export async function doorHeard(sql: Sql, { company, id }: DoorAt) {
  await sql`update access_doors set heard_at = ${Date.now()} where company = ${company} and id = ${id}`
}

/**
 * When each member first came in by a door to something that begins at `start`, by user id. All of them are instants.
 * Whoever has left again by then hadn't come to stay.
 */
export async function firstArrivals(
  sql: Sql,
  company: number,
  door: number,
  { from, start, to }: Record<'from' | 'start' | 'to', number>,
) {
  const arrivals = await sql<{ user: number; at: string }>`
    select e.user_id as "user", min(l.at) as at from access_passages l
    join access_persons p on p.company = l.company and p.id = l.person_id
    join employees e on e.company = p.company and e.no = p.emp
    where l.company = ${company} and l.at >= ${timeText(from)} and l.at <= ${timeText(to)} and l.door_id = ${door} and l.result = 'pass'
      and l.stopped = 0 and l.direction = 'in'
      and not exists (select 1 from access_passages o where o.company = l.company and o.door_id = l.door_id
        and o.person_id = l.person_id and o.direction = 'out' and o.result = 'pass' and o.at > l.at and o.at < ${timeText(start)})
      and e.user_id is not null group by e.user_id`
  return new Map(arrivals.map(({ user, at }) => [user, instantOf(at)]))
}
