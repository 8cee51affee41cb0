/** Warning rules: each watches the readings of one type of device. */
import { isEdit } from '../../../api/edits'
import { type FireRule, FireRuleFields, type FireRulesApi } from '../../../api/park/fire'
import type { FireType } from '../../../api/park/fire/labels'
import { ById, Saving } from '../../../api/schemas'
import { type Sql, newId } from '../../base/database'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { putRow } from '../../base/rows'
import { checkedName } from '../../org/people'
import { RUNS_PARK } from '../rights'

/**
 * A rule is identified by company and id together, so the queries and writes below name the
 * company as well as the id.
 */
export const rulesTables = [
  `create table fire_rules (
    company bigint not null, id bigint not null, name text not null, dev_type text not null, op text not null,
    threshold double precision not null, level text not null, enabled bigint not null, primary key (company, id))`,
]

/** What is watched for in the readings of one type of device. */
export type Watch = Omit<FireRule, 'dev_type'> & { dev_type: FireType }

/** Somebody has pressed the button on the wall: no company need make a rule for that, and none can switch it off. */
export const CALL_POINT = {
  id: 0,
  name: '有人报警',
  dev_type: 'manual',
  op: 'gt',
  threshold: 0,
  level: 'critical',
  enabled: 1,
} as const satisfies Watch

export const rules: Endpoints<FireRulesApi> = {
  'GET /park/fire/rules': {
    right: 'member',
    run: async ({ sql, session }) => ({ list: await rulesOf(sql, session.company) }),
  },

  'POST /park/fire/rule/save': {
    right: RUNS_PARK,
    body: Saving(ById.properties, FireRuleFields),
    async run({ sql, session: { company } }, body) {
      // An edit starts from the stored rule, and `ruleOf` refuses when there is none, so saving a
      // form left open can't bring a deleted rule back under its old id.
      const rule = isEdit(body)
        ? edited(FireRuleFields, await ruleOf(sql, company, body.id), body)
        : { ...body, id: newId() }
      await putRule(sql, company, { ...rule, name: checkedName(rule.name, '规则名称') })
      return { id: rule.id }
    },
  },

  'POST /park/fire/rule/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session }, body) {
      // Looking the rule up first turns a second deletion into a refusal; the delete alone would
      // match no row and pass silently.
      const { id } = await ruleOf(sql, session.company, body.id)
      await sql`delete from fire_rules where company = ${session.company} and id = ${id}`
    },
  },
}

export function rulesOf(sql: Sql, company: number) {
  return sql<FireRule>`
    select id, name, dev_type, op, threshold, level, enabled from fire_rules where company = ${company} order by id`
}

/**
 * Both comparisons are strict: with `gt` and a threshold of 60, a reading of 60 breaks nothing and
 * 60.1 does. `CALL_POINT` relies on this, as its threshold is 0: a reading of 0 is quiet and 1
 * raises it. Whatever `op` isn't `gt` counts as "less than".
 */
export function isBroken({ enabled, dev_type, op, threshold }: Watch, type: string, reading: number) {
  return enabled === 1 && dev_type === type && (op === 'gt' ? reading > threshold : reading < threshold)
}

export const putRule = (sql: Sql, company: number, { id, ...rule }: FireRule) =>
  putRow(sql, 'fire_rules', { company, id }, declared(FireRuleFields, rule))

/**
 * Searches only the company's own list, so another company's id is refused just like one that
 * doesn't exist.
 */
async function ruleOf(sql: Sql, company: number, id: number) {
  return (await rulesOf(sql, company)).find((each) => each.id === id) ?? refuse('该规则不存在，可能已被删除')
}
