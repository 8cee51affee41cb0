/** The people who may pass the doors. A report finds them by card number, a time clock by staff number. */
import { isEdit } from '../../../api/edits'
import { PersonFields, type PersonsApi } from '../../../api/park/access/doors'
import { ById, Saving } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { type Sql, newId } from '../../base/database'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
import { departmentId } from '../../org/department-ids'
import { checkedName } from '../../org/people'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { employeeMeant, holdersOf } from './holders'

/** `since` is the day from which the person is expected at work. */
export const personsTables = madeIn(
  2,
  // The names beside `emp` and `dept_id` are those of the day on which the row was saved.
  `create table access_persons (
    company bigint not null, id bigint not null, name text not null, dept text not null, job_no text not null,
    card_no text not null, phone text not null, person_type text not null, status bigint not null, since text not null,
    demo bigint not null default 0, emp text not null default '', dept_id bigint not null default 0,
    primary key (company, id));
  create index access_persons_by_card on access_persons (company, card_no);
  create index access_persons_by_job on access_persons (company, job_no)`,
)

export const movePersons: Hears['departmentsJoined'] = ({ sql, session }, gone, into) =>
  sql`update access_persons set dept_id = ${into} where company = ${session.company} and dept_id = ${gone}`

export const persons: Endpoints<PersonsApi> = {
  'GET /park/access/persons': {
    right: SEES_PARK,
    run: ({ sql, session }) => holdersOf(sql, session.company),
  },

  'POST /park/access/person/save': {
    right: RUNS_PARK,
    body: Saving(ById.properties, PersonFields),
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      const old = isEdit(body) ? await personOf(sql, company, body.id) : undefined
      const person = isEdit(body)
        ? edited(PersonFields, declared(PersonFields, old!), body, EMPLOYEE_READS_AS)
        : body
      const { id = newId(), demo = 0 } = old ?? {}
      const { dept, phone, person_type, status } = person
      const [name, card, job] = [checkedName(person.name), person.card_no.trim(), person.job_no.trim()]
      const isSame = old?.name === name && old.emp === person.emp && old.person_type === person_type
      // Where only the name was changed, it tells who is meant.
      const chosen = person.emp === old?.emp ? '' : person.emp
      const emp = isSame ? old.emp : await employeeMeant(change, { ...person, emp: chosen })

      const others = (await holdersOf(sql, company)).filter(
        (each) => status && each.status && each.demo === demo && each.id !== id,
      )
      const holder = others.find(({ card_no }) => card && card_no === card)
      if (holder) refuse(`卡号 ${card} 已授权给${holder.name}，请先停用那条授权`)
      // One person may have several cards. A time clock knows people by this number alone.
      const bearer = others.find(
        (each) => job && each.job_no === job && (each.emp && emp ? each.emp !== emp : each.name !== name),
      )
      if (bearer) refuse(`工号 ${job} 已授权给${bearer.name}，请核对工号`)

      // What the card's holder before has passed stays theirs.
      if (old?.emp && old.emp !== emp)
        await sql`update access_passages set person_id = ${newId()} where company = ${company} and person_id = ${id}`
      const since = old && (old.emp === emp || !old.emp) ? old.since : dayText()
      const place = { dept, dept_id: await departmentId(sql, company, dept) }
      const columns = { name, emp, ...place, job_no: job, card_no: card, phone, person_type, status, since }
      await putRow(sql, 'access_persons', { company, id }, columns)
      return { id }
    },
  },

  'POST /park/access/person/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session: { company } }, { id }) {
      await personOf(sql, company, id)
      await sql`delete from access_persons where company = ${company} and id = ${id}`
    },
  },
}

async function personOf(sql: Sql, company: number, id: number) {
  return (await holdersOf(sql, company)).find((each) => each.id === id) ?? refuse('该人员授权不存在')
}

/** A colleague's other choice shows in the name; the number alone says nothing. */
const EMPLOYEE_READS_AS = { emp: () => undefined }
