/** The people who may pass the doors. A report finds them by card number, a time clock by staff number. */
import { type Person, PersonEdit, type PersonsApi } from '../../../api/park/access/doors'
import { ById } from '../../../api/park/fields'
import { dayText } from '../../../api/times'
import type { Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { checkedName } from '../../org/people'
import { RUNS_PARK, SEES_PARK } from '../rights'

/** `since` is the day from which the person is expected at work. */
export const personsTables = [
  `create table access_persons (
    company bigint not null, id bigint not null, name text not null, dept text not null, job_no text not null,
    card_no text not null, phone text not null, person_type text not null, status bigint not null, since text not null,
    demo bigint not null default 0, primary key (company, id));
  create index access_persons_by_card on access_persons (company, card_no);
  create index access_persons_by_job on access_persons (company, job_no)`,
]

export const persons: Endpoints<PersonsApi> = {
  'GET /park/access/persons': {
    right: SEES_PARK,
    run: ({ json, session }) => json<Person>`
      select id, name, dept, job_no, card_no, phone, person_type, status, demo from access_persons
      where company = ${session.company} order by id`,
  },

  'POST /park/access/person/save': {
    right: RUNS_PARK,
    body: PersonEdit,
    async run({ sql, session: { company }, body }) {
      const { id = newId(), dept, phone, person_type, status } = body
      const [name, card, job] = [checkedName(body.name), body.card_no.trim(), body.job_no.trim()]
      const demo = body.id ? (await personOf(sql, company, id)).demo : 0
      const [holder] = await sql<Person>`select name from access_persons
        where company = ${company} and card_no = ${card} and status = 1 and demo = ${demo} and id <> ${id}`
      if (card && status && holder) refuse(`卡号 ${card} 已授权给${holder.name}，请先停用那条授权`)
      await sql`
        insert into access_persons (company, id, name, dept, job_no, card_no, phone, person_type, status, since)
        values (${company}, ${id}, ${name}, ${dept}, ${job}, ${card}, ${phone}, ${person_type}, ${status}, ${dayText()})
        on conflict (company, id) do update set name = excluded.name, dept = excluded.dept, job_no = excluded.job_no,
          card_no = excluded.card_no, phone = excluded.phone, person_type = excluded.person_type, status = excluded.status`
      return null
    },
  },

  'POST /park/access/person/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session: { company }, body: { id } }) {
      await personOf(sql, company, id)
      await sql`delete from access_persons where company = ${company} and id = ${id}`
      return null
    },
  },
}

async function personOf(sql: Sql, company: number, id: number) {
  const [person] = await sql<Person>`select * from access_persons where company = ${company} and id = ${id}`
  return person ?? refuse('该人员授权不存在')
}
