/** Codes sent by SMS. Who types one in holds the phone: it lives for minutes, works once, and guesses are counted. */
import { randomInt } from 'node:crypto'
import { countFailure, passedLimit, takeBack } from './attempts'
import type { Database, Sql } from './database'
import { refuse } from './endpoints'
import { pruning } from './jobs'
import { madeIn } from './made-in'
import { hashPassword, passwordFits } from './passwords'
import { hasSmsGateway, sendSms } from '../outside/sms'

const LIFE = 5 * 60_000
const PAUSE = 60_000
const TRIES = 5

export const codeTables = madeIn(
  2,
  // Each network has a code and tries of its own.
  `create table sms_codes (
    phone text not null, network text not null, code text not null, tries bigint not null, sent_at bigint not null,
    expires_at bigint not null, primary key (phone, network));
  create index sms_codes_by_end on sms_codes (expires_at)`,
)

export const expiredCodes = pruning((sql, now) => sql`delete from sms_codes where expires_at < ${now}`)

interface Asked {
  change: Database['change']
  address: string
}

/** One connection may choose among many IPv6 networks. Towards one phone they count together. */
const connectionOf = (network: string) => network.replace(/^(\w+:\w+:\w+):\w+$/, '$1')

/**
 * Only codes that were sent are counted, so that nobody can shut a phone out by asking again and again. A stranger who
 * knows the number uses up what their own network has, and leaves the holder's alone.
 */
export async function sendCode({ change, address }: Asked, phone: string) {
  const now = Date.now()
  const limits = [
    // Enough for a large factory whose people all come from one address.
    { name: `codes from ${address}`, most: 1000, minutes: 60 },
    { name: `codes to ${phone} from ${connectionOf(address)}`, most: 10, minutes: 60 },
    { name: `codes to ${phone}`, most: 40, minutes: 60 },
  ]
  await change(async ({ sql }) => {
    const [last] = await sql<{ sent_at: number }>`
      select sent_at from sms_codes where phone = ${phone} and network = ${address}`
    const wait = last ? last.sent_at + PAUSE - now : 0
    // A longer one comes from a clock that ran ahead.
    if (wait > 0 && wait <= PAUSE) refuse(`验证码已发送，请 ${Math.ceil(wait / 1000)} 秒后再获取`)
    const refusal = await passedLimit(sql, limits)
    if (refusal) refuse(refusal, 429)
    // Takes the network's turn. Nothing that anybody types fits an empty code.
    await sql`insert into sms_codes (phone, network, code, tries, sent_at, expires_at)
      values (${phone}, ${address}, '', 0, ${now}, ${now + LIFE})
      on conflict (phone, network) do update set
        code = '', tries = 0, sent_at = excluded.sent_at, expires_at = excluded.expires_at`
  })
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  // Kept like a password: whoever reads the database can't work it out while it lives.
  const hash = await hashPassword(code)
  await change(
    ({ sql }) => sql`
      update sms_codes set code = ${hash} where phone = ${phone} and network = ${address} and sent_at = ${now}`,
  )
  const text = `【岚峪】验证码 ${code}，5 分钟内有效，请勿告诉他人。`
  if (!hasSmsGateway()) return console.log(`📱 ${phone}：${text}（未配置短信网关，仅在此显示）`)
  try {
    await sendSms(phone, text, { code })
  } catch (error) {
    await change(async ({ sql }) => {
      await sql`delete from sms_codes where phone = ${phone} and code = ${hash}`
      await takeBack(sql, limits)
    })
    throw error
  }
}

/** A code that was right, and waits to be spent. */
export interface Proof {
  phone: string
  hash: string
}

/**
 * Counts the try, then compares. The change that the code allows spends it, so a refused one costs no code. Who has left
 * the network from which the code was asked for types the phone's newest one.
 */
export async function proveCode({ change, address }: Asked, phone: string, code: string): Promise<Proof> {
  const limits = [
    { name: `code ${address}`, most: 300, minutes: 10 },
    // What one network guesses, however fast, stays far below what ends the phone's codes everywhere.
    { name: `code of ${phone} from ${connectionOf(address)}`, most: 25, minutes: 60 },
    { name: `code of ${phone}`, most: 100, minutes: 60 },
  ]
  return countFailure(change, limits, async () => {
    const now = Date.now()
    const sent = await change(async ({ sql }) => {
      const [tried] = await sql`insert into sms_codes (phone, network, code, tries, sent_at, expires_at)
        values (${phone}, ${address}, '', 1, 0, ${now + LIFE})
        on conflict (phone, network) do update set
          code = case when sms_codes.expires_at < ${now} then '' else sms_codes.code end,
          tries = case when sms_codes.expires_at < ${now} then 1 else sms_codes.tries + 1 end,
          expires_at = case when sms_codes.expires_at < ${now} then excluded.expires_at else sms_codes.expires_at end
        where sms_codes.tries < ${TRIES} or sms_codes.expires_at < ${now} returning tries`
      if (!tried) return []
      return sql<{ network: string; code: string }>`
        select network, code from sms_codes where phone = ${phone} and code <> '' and expires_at >= ${now}
        order by sent_at desc`
    })
    const own = sent.find(({ network }) => network === address)
    for (const known of new Set([own, sent[0]]))
      if (known && (await passwordFits(code, known.code))) return { phone, hash: known.code }
    // A phone without a code takes as long to refuse.
    if (!sent.length) await passwordFits(code, undefined)
    return wrongCode()
  })
}

/** The phone has been proved, so its other codes end too. */
export async function spendCode(sql: Sql, { phone, hash }: Proof) {
  const [spent] = await sql`delete from sms_codes where phone = ${phone} and code = ${hash} returning phone`
  if (!spent) wrongCode()
  await sql`delete from sms_codes where phone = ${phone}`
}

function wrongCode(): never {
  return refuse('短信验证码错误或已过期')
}
