/** The company that operates the platform. Its administrators decide on what people and companies hand in. */
import type { Case } from '../../api/enterprise/decisions'
import { RUNS_COMPANY } from '../../api/rights'
import type { Sql } from '../base/database'
import type { InCompany } from '../base/lists'
import { notifyThoseWho } from '../messaging/notices'

const operatorOf = async (sql: Sql) =>
  (await sql<{ id: number }>`select id from companies where platform = 1 limit 1`)[0]?.id

/** Without an operator nobody would decide, so nothing is taken in. */
export const hasOperator = async (sql: Sql) => (await operatorOf(sql)) !== undefined

export const KINDS = { person: '实名认证', company: '企业认证', provider: '服务商申请' }

/** What a notice of a case carries as its record. */
export const caseKey = ({ kind, id }: Pick<Case, 'kind' | 'id'>) => `${kind} ${id}`

/** Tells the operator's administrators that a case waits for them. */
export async function tellOperator(
  { sql }: Pick<InCompany, 'sql'>,
  asked: Pick<Case, 'kind' | 'id' | 'name'>,
) {
  const company = await operatorOf(sql)
  const title = `有${KINDS[asked.kind]}待审核`
  if (company)
    await notifyThoseWho(
      { sql, session: { company } },
      RUNS_COMPANY,
      title,
      asked.name,
      '平台审核',
      caseKey(asked),
    )
}
