/** Who works in the service-provider centre: a provider itself or one of its staff, and the tokens that tell which. */
import { randomInt } from 'node:crypto'
import type { Application } from '../../../api/enterprise/providers'
import { RUNS_COMPANY } from '../../../api/rights'
import { DAY } from '../../../api/times'
import { type Caller, callerOf, hashOf, mayUse, newToken } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { pruning } from '../../base/jobs'
import { decipher, encipher } from '../../base/secrets'

export const providersTables = [
  // A provider begins as its application, and its stage ends at 'open'. Its own account is the one with `boss`.
  `create table providers (
    id bigint primary key, name text not null, phone text not null unique, level text not null,
    stage text not null default 'bd', user_id bigint not null default 0, company bigint not null default 0,
    data text not null, license_img text not null, asked_at bigint not null, opened_at bigint not null default 0);
  create index providers_by_user on providers (user_id);
  create index providers_by_company on providers (company);
  create table provider_accounts (
    id bigint primary key, provider bigint not null, boss bigint not null, name text not null,
    account text not null unique, code text not null unique, password text not null, region text not null,
    status bigint not null default 1);
  create index provider_accounts_by_provider on provider_accounts (provider);
  create table provider_sessions (token text primary key, account bigint not null, expires_at bigint not null)`,
]

export const expiredProviderSessions = pruning(
  (sql, now) => sql`delete from provider_sessions where expires_at < ${now}`,
)

export interface Seller {
  provider: number
  /** The staff account's id; 0 for the provider itself. */
  staff: number
  name: string
  code: string
  level: Application['level']
  openedAt: number
}

export interface Bearing {
  sql: Sql
  bearer: string
}

/** The client signs out of the centre on the words 过期 and 权限 in the answer to `/agent/my`. */
const EXPIRED = '服务商登录已过期，请重新登录'

/** Who sends a request of the centre. Every endpoint of the centre begins with this. */
export async function sellerOf({ sql, bearer }: Bearing): Promise<Seller> {
  const account = bearer.startsWith(LENT)
    ? await lentAccount(sql, bearer)
    : await signedInAccount(sql, bearer)
  const [row] = await sql<Seller & { boss: number }>`
    select a.provider, a.id as staff, a.boss, a.name, a.code, p.level, p.opened_at as "openedAt"
    from provider_accounts a join providers p on p.id = a.provider where a.id = ${account ?? 0} and a.status = 1`
  const { boss, ...seller } = row ?? refuse(EXPIRED)
  return boss ? { ...seller, staff: 0 } : { ...seller, level: 'staff' }
}

/** For what a provider's staff may not do. */
export async function bossOf(request: Bearing) {
  const seller = await sellerOf(request)
  return seller.staff ? refuse('仅服务商本人可以操作') : seller
}

export async function signInSeller(sql: Sql, account: number) {
  const token = newToken()
  await sql`insert into provider_sessions (token, account, expires_at)
    values (${hashOf(token)}, ${account}, ${Date.now() + 30 * DAY})`
  return token
}

export function signOutSeller(sql: Sql, account: number) {
  return sql`delete from provider_sessions where account = ${account}`
}

async function signedInAccount(sql: Sql, token: string) {
  const [session] = await sql<{ account: number }>`
    select account from provider_sessions where token = ${hashOf(token)} and expires_at > ${Date.now()}`
  return session?.account
}

const LENT = 'lent.'

/** A token for somebody whom the platform knows. It names their session, so it ends with that session or its role. */
export function lendToken(caller: Caller) {
  return LENT + encipher(caller.token)
}

async function lentAccount(sql: Sql, token: string) {
  let session: string
  try {
    session = decipher(token.slice(LENT.length))
  } catch {
    return undefined
  }
  const member = await callerOf(sql, session)
  return (member && (await providerOf(sql, member))?.account) ?? undefined
}

/**
 * The provider, or the application, of somebody on the platform: their own, or that of the company that they run.
 * Until a provider is bound to a person, its phone binds it. Only an account with `own_password` counts as that person:
 * any other has a phone or a password that an administrator gave it.
 */
export async function providerOf(sql: Sql, caller: Caller) {
  const { user, company } = caller
  const [row] = await sql<{ id: number; stage: string; account: number | null }>`
    select p.id, p.stage, a.id as account from providers p
    left join provider_accounts a on a.provider = p.id and a.boss = 1
    left join users u on u.id = ${user} and u.own_password = 1
    where p.company = ${mayUse(caller, RUNS_COMPANY) ? company : -1} or p.user_id = u.id or (p.user_id = 0 and p.phone = u.phone)
    order by p.opened_at desc limit 1`
  return row
}

interface NewAccount {
  provider: number
  boss: boolean
  name: string
  account: string
  code: string
  hash: string
  region: string
}

export async function addAccount(
  sql: Sql,
  { provider, boss, name, account, code, hash, region }: NewAccount,
) {
  await sql`insert into provider_accounts (id, provider, boss, name, account, code, password, region)
    values (${newId()}, ${provider}, ${boss}, ${name}, ${account}, ${code}, ${hash}, ${region})`
}

/** Whoever signed in with the old password is signed out. */
export async function setPassword(sql: Sql, account: number, hash: string) {
  await sql`update provider_accounts set password = ${hash} where id = ${account}`
  await signOutSeller(sql, account)
}

/** A referral code: four capitals, without I and O, which are taken for digits. */
export async function unusedCode(sql: Sql): Promise<string> {
  const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ'
  const code = Array.from({ length: 4 }, () => letters[randomInt(letters.length)]).join('')
  const [holder] = await sql`select id from provider_accounts where code = ${code}`
  return holder ? unusedCode(sql) : code
}
