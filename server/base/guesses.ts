/** Tries a password, and keeps strangers from guessing it, whether from one address or from many at once. */
import { hash } from 'node:crypto'
import { countFailure, type Limit } from './attempts'
import type { Database, Sql } from './database'
import { refuse } from './endpoints'
import { pruning } from './jobs'
import { passwordFits } from './passwords'
import { putRow } from './rows'
import { DAY, HOUR } from '../../api/times'

/** Where an account has signed in before, by the random id that each device keeps. */
export const knownDevicesTables = [
  `create table known_devices (
    account bigint not null, device text not null, last_at bigint not null, primary key (account, device))`,
]

export const unusedDevices = pruning(
  (sql, now) => sql`delete from known_devices where last_at < ${now - 183 * DAY}`,
)

/** What to do then with an account of the platform. */
export const TOO_MANY_GUESSES = '该账号密码错误次数过多，请改用短信验证码登录'

/** The kinds of accounts, whose guesses are counted apart. */
type Kind = 'login' | 'provider login'

interface Guess<Account> {
  kind: Kind
  /** What was typed. */
  login: string
  password: string
  device?: string
  /** Whose login it is, if anybody's. An applicant has no id yet. */
  account?: Account
  refusal?: string
  /** What to do once too many have guessed at the account. */
  advice: string
}

/** Refuses a wrong password. After a hundred of them in an hour, only a device that the account knows may try. */
export async function checkPassword<Account extends { id?: number; password: string }>(
  { sql, change, address }: Pick<Database, 'sql' | 'change'> & { address: string },
  { kind, login, password, device = '', account, refusal = '账号或密码错误', advice }: Guess<Account>,
): Promise<Account> {
  // Strangers who guess shut out neither the account's own devices nor a factory that shares their address. A login that
  // nobody has is counted too, or the refusal would tell.
  const isKnown = account?.id && (await knowsDevice(sql, account.id, device))
  const own = `${kind} ${login}${markOf(account?.password)}`
  const few = { most: 10, minutes: 10, forgives: true } as const
  const limits: Limit[] = isKnown
    ? [{ name: `${own} on ${device}`, ...few }]
    : [
        ...((await isFresh(sql, kind, account?.id))
          ? []
          : [{ name: `${kind} ${address}`, most: 300, minutes: 10 }]),
        { name: `${own} ${address}`, ...few },
        {
          name: `${kind} of ${account?.id ?? login}${markOf(account?.password)}`,
          most: 100,
          minutes: 60,
          advice,
        },
      ]
  return countFailure(change, limits, async () => {
    if (!(await passwordFits(password, account?.password)) || !account) return refuse(refusal)
    return account
  })
}

/** Tells one stored password from the next, so that a new one begins without the guesses at the old one. */
export const markOf = (stored?: string) => (stored ? ` ${hash('sha256', stored).slice(0, 12)}` : '')

const freshOf = (kind: Kind, account: number) => `${kind} renewed ${account}`

/**
 * For an hour, the account signs in also where an address has used up its guesses. So a whole factory that forgot its
 * passwords gets in by new ones, however many wrong ones were tried on its Wi-Fi.
 */
export async function welcomeNewPassword(sql: Sql, account: number) {
  const until = Date.now() + HOUR
  await putRow(sql, 'attempts', { name: freshOf('login', account) }, { until }, { count: 0 })
}

async function isFresh(sql: Sql, kind: Kind, account = 0) {
  const [fresh] =
    await sql`select 1 as one from attempts where name = ${freshOf(kind, account)} and until > ${Date.now()}`
  return fresh !== undefined
}

async function knowsDevice(sql: Sql, account: number, device: string) {
  const [known] =
    await sql`select 1 as one from known_devices where account = ${account} and device = ${device}`
  return known !== undefined
}

export async function rememberDevice(sql: Sql, account: number, device = '') {
  if (device) await putRow(sql, 'known_devices', { account, device }, { last_at: Date.now() })
}

/** Forgets every device on which the account isn't signed in now, such as one that was lost. */
export async function forgetDevices(sql: Sql, account: number) {
  await sql`delete from known_devices where account = ${account}
    and device not in (select device_id from sessions where user_id = ${account})`
}
