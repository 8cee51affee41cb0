/** The company that operates the platform. Its administrators decide on what people and companies hand in. */
import type { Sql } from '../base/database'
import type { InCompany } from '../base/lists'
import { notifyAdmins } from '../messaging/notices'

const operatorOf = async (sql: Sql) =>
  (await sql<{ id: number }>`select id from companies where platform = 1 limit 1`)[0]?.id

/** Without an operator nobody would decide, so nothing is taken in. */
export const hasOperator = async (sql: Sql) => (await operatorOf(sql)) !== undefined

/** Tells the operator's administrators that a case waits for them. */
export async function tellOperator({ sql }: Pick<InCompany, 'sql'>, title: string, text: string) {
  const company = await operatorOf(sql)
  if (company) await notifyAdmins({ sql, session: { company } }, title, text, '平台审核')
}
