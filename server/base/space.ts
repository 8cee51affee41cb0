/** The quota that bounds what a company stores. */
import type { Sql } from './database'
import { refuse } from './refusal'
import { readSettings } from './settings'

const MB = 1_048_576

/**
 * Adds to the bytes that a company has stored, or frees them if negative, and refuses growth beyond the quota. Call it
 * for blobs in a table of your own; `keepFile` and `dropFile` do it themselves.
 */
export async function countSpace(sql: Sql, company: number, bytes: number) {
  const [used] = await sql<{ bytes: number }>`
    insert into used_space (company, bytes) values (${company}, ${bytes})
    on conflict (company) do update set bytes = used_space.bytes + excluded.bytes returning bytes`
  const { fileQuotaMb } = readSettings(process.env)
  if (bytes > 0 && used!.bytes > fileQuotaMb * MB) {
    refuse(`企业存储空间已满（上限 ${fileQuotaMb} MB），请删除不用的文件或云备份，或联系管理员扩容`)
  }
}
