/** Codes sent by SMS. Who types one in holds the phone: it lives for minutes, works once, and guesses are counted. */
import { randomInt } from 'node:crypto'
import { countFailure, passedLimit, takeBack } from './attempts'
import type { Database, Sql } from './database'
import { refuse } from './endpoints'
import { pruning } from './jobs'
import { hashPassword, passwordFits } from './passwords'
import { hasSmsGateway, sendSms } from '../outside/sms'

const LIFE = 5 * 60_000
const PAUSE = 60_000
const TRIES = 5

export const codeTables = [
  `create table sms_codes (
    phone text primary key, code text not null, tries bigint not null default 0, sent_at bigint not null,
    expires_at bigint not null)`,
]

export const expiredCodes = pruning((sql, now) => sql`delete from sms_codes where expires_at < ${now}`)

interface Asked {
  change: Database['change']
  address: string
}

/** Only codes that were sent are counted, so that nobody can shut a phone out by asking again and again. */
export async function sendCode({ change, address }: Asked, phone: string) {
  const now = Date.now()
  const limits = [
    // Enough for a large factory whose people all come from one address.
    { name: `codes from ${address}`, most: 1000, minutes: 60 },
    { name: `codes to ${phone}`, most: 10, minutes: 60 },
  ]
  await change(async ({ sql }) => {
    const [last] = await sql<{ sent_at: number }>`select sent_at from sms_codes where phone = ${phone}`
    const wait = last ? last.sent_at + PAUSE - now : 0
    // A longer one comes from a clock that ran ahead.
    if (wait > 0 && wait <= PAUSE) refuse(`验证码已发送，请 ${Math.ceil(wait / 1000)} 秒后再获取`)
    const refusal = await passedLimit(sql, limits)
    if (refusal) refuse(refusal, 429)
    // Takes the phone's turn. Nothing that anybody types fits an empty code.
    await sql`insert into sms_codes (phone, code, sent_at, expires_at) values (${phone}, '', ${now}, ${now + LIFE})
      on conflict (phone) do update set code = '', tries = 0, sent_at = excluded.sent_at, expires_at = excluded.expires_at`
  })
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  // Kept like a password: whoever reads the database can't work it out while it lives.
  const hash = await hashPassword(code)
  await change(
    ({ sql }) => sql`update sms_codes set code = ${hash} where phone = ${phone} and sent_at = ${now}`,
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

/** Counts the try, then compares. The change that the code allows spends it, so a refused one costs no code. */
export async function proveCode({ change, address }: Asked, phone: string, code: string): Promise<Proof> {
  return countFailure(change, [{ name: `code ${address}`, most: 300, minutes: 10 }], async () => {
    const [known] = await change(
      ({ sql }) => sql<{ code: string }>`
        update sms_codes set tries = tries + 1
        where phone = ${phone} and tries < ${TRIES} and expires_at >= ${Date.now()} returning code`,
    )
    if (!(await passwordFits(code, known?.code)) || !known) return wrongCode()
    return { phone, hash: known.code }
  })
}

export async function spendCode(sql: Sql, { phone, hash }: Proof) {
  const [spent] = await sql`delete from sms_codes where phone = ${phone} and code = ${hash} returning phone`
  if (!spent) wrongCode()
}

function wrongCode(): never {
  return refuse('短信验证码错误或已过期')
}
