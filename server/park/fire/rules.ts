/** Warning rules: each watches the readings of one type of device. */
import { isEdit } from '../../../api/edits'
import { ByStoredId, StoredId } from '../../../api/park/fields'
import { type FireRule, FireRuleFields, type FireRulesApi } from '../../../api/park/fire'
import { Saving } from '../../../api/schemas'
import type { Sql } from '../../base/database'
import { edited } from '../../base/edits'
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
    body: Saving({ id: StoredId }, FireRuleFields),
    async run({ sql, session: { company }, body }) {
      const rule = isEdit(body)
        ? edited(FireRuleFields, await ruleOf(sql, company, body.id), body)
        : { ...body, id: newId() }
      await putRule(sql, company, { ...rule, name: checkedName(rule.name, '规则名称') })
      return { id: rule.id }
    },
  },

  'POST /park/fire/rule/del': {
    right: RUNS_PARK,
    body: ByStoredId,
    async run({ sql, session, body }) {
      const { id } = await ruleOf(sql, session.company, body.id)
      await sql`delete from fire_rules where company = ${session.company} and id = ${id}`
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

export async function putRule(
  sql: Sql,
  company: number,
  { id, name, dev_type, op, threshold, level, enabled }: FireRule,
) {
  await sql`insert into fire_rules (company, id, name, dev_type, op, threshold, level, enabled)
    values (${company}, ${id}, ${name}, ${dev_type}, ${op}, ${threshold}, ${level}, ${enabled})
    on conflict (company, id) do update set name = excluded.name, dev_type = excluded.dev_type, op = excluded.op,
      threshold = excluded.threshold, level = excluded.level, enabled = excluded.enabled`
}

async function ruleOf(sql: Sql, company: number, id: number) {
  return (await rulesOf(sql, company)).find((each) => each.id === id) ?? refuse('该规则不存在，可能已被删除')
}
