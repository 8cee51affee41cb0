/** Warning rules: each watches the readings of one type of device. */
import { ById } from '../../../api/park/fields'
import { type FireRule, FireRuleEdit, type FireRulesApi } from '../../../api/park/fire'
import type { Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { checkedName } from '../../org/people'
import { RUNS_PARK, SEES_PARK } from '../rights'

export const rulesTables = [
  `create table fire_rules (
    company bigint not null, id bigint not null, name text not null, dev_type text not null, op text not null,
    threshold double precision not null, level text not null, enabled bigint not null, primary key (company, id))`,
]

export const rules: Endpoints<FireRulesApi> = {
  'GET /park/fire/rules': {
    right: SEES_PARK,
    run: async ({ sql, session }) => ({ list: await rulesOf(sql, session.company) }),
  },

  'POST /park/fire/rule/save': {
    right: RUNS_PARK,
    body: FireRuleEdit,
    async run({ sql, session, body }) {
      const name = checkedName(body.name, '规则名称')
      if (body.id) await removeRule(sql, session.company, body.id)
      await addRule(sql, session.company, { ...body, name, id: body.id ?? newId() })
      return null
    },
  },

  'POST /park/fire/rule/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session, body }) {
      await removeRule(sql, session.company, body.id)
      return null
    },
  },
}

export function rulesOf(sql: Sql, company: number) {
  return sql<FireRule>`
    select id, name, dev_type, op, threshold, level, enabled from fire_rules where company = ${company} order by id`
}

export function isBroken({ enabled, dev_type, op, threshold }: FireRule, type: string, reading: number) {
  return enabled === 1 && dev_type === type && (op === 'gt' ? reading > threshold : reading < threshold)
}

export async function addRule(
  sql: Sql,
  company: number,
  { id, name, dev_type, op, threshold, level, enabled }: FireRule,
) {
  await sql`insert into fire_rules (company, id, name, dev_type, op, threshold, level, enabled)
    values (${company}, ${id}, ${name}, ${dev_type}, ${op}, ${threshold}, ${level}, ${enabled})`
}

async function removeRule(sql: Sql, company: number, id: number) {
  const [gone] = await sql`delete from fire_rules where company = ${company} and id = ${id} returning id`
  if (!gone) refuse('该规则不存在，可能已被删除')
}
