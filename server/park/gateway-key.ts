/** The key with which a company's door and fire gateways report. The key alone names the company. */
import type { FastifyRequest } from 'fastify'
import { Integration, type IntegrationApi, Provider } from '../../api/park/access/doors'
import { Editing } from '../../api/schemas'
import { hashOf } from '../base/caller'
import type { Sql } from '../base/database'
import { edited } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { decipher, encipher } from '../base/secrets'
import { RUNS_PARK } from './rights'

export const gatewayKeyTables = [
  `create table gateway_keys (
    company bigint primary key, hash text not null unique, secret text not null, enabled bigint not null)`,
]

export const gatewayKey: Endpoints<IntegrationApi> = {
  'GET /park/access/integration': {
    right: RUNS_PARK,
    async run({ sql, session }) {
      const push_key = await keyOf(sql, session.company)
      return push_key === undefined ? [] : [{ provider: 'http', push_key }]
    },
  },

  'POST /park/access/integration/save': {
    right: RUNS_PARK,
    body: Editing(Provider, Integration),
    async run({ sql, session }, body) {
      const stored = { push_key: (await keyOf(sql, session.company)) ?? '' }
      const key = edited(Integration, stored, body).push_key.trim()
      await sql`delete from gateway_keys where company = ${session.company}`
      if (!key) return
      if (!/^[!-~]{24,}$/.test(key) || new Set(key).size < 6)
        refuse('密钥太容易被猜到：至少 24 位字母或数字，建议点「重新生成」')
      const [inUse] = await sql`select company from gateway_keys where hash = ${hashOf(key)}`
      if (inUse) refuse('这个密钥不能使用，请重新生成')
      await sql`insert into gateway_keys (company, hash, secret, enabled)
        values (${session.company}, ${hashOf(key)}, ${encipher(key)}, 1)`
    },
  },
}

async function keyOf(sql: Sql, company: number) {
  const [key] = await sql<{ secret: string }>`select secret from gateway_keys where company = ${company}`
  return key && shownSecret(key.secret)
}

/** The company whose gateway sent the request. The key is looked up by its hash, so timing tells nothing about it. */
export async function gatewayCompany(sql: Sql, { headers }: FastifyRequest) {
  const [key] = await sql<{ company: number }>`
    select company from gateway_keys where hash = ${hashOf(String(headers['x-gw-key'] ?? ''))} and enabled = 1`
  return key?.company ?? refuse('网关密钥未设置或不正确（门禁通行 → 对接设置）', 401)
}

/** A stored secret for the form that edits it. One that can't be read any more is empty, so it can be entered anew. */
export function shownSecret(stored: string) {
  try {
    return decipher(stored)
  } catch {
    return ''
  }
}
