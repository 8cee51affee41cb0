/**
 * Input that no endpoint could use is refused here, so that no endpoint has to think of it. It is stopped at three
 * points: when the request arrives, when a number goes into a query, and when the database rejects a value.
 */
import type { TSchema } from '@sinclair/typebox'
import type { FastifyRequest } from 'fastify'
import type { Value } from './database'
import { refuse } from './refusal'

/** Far more than any record needs, and far less than would overflow the stack when it is written as JSON. */
const DEEPEST = 100

export const BAD_VALUE = '数值或内容不正确，请检查后重试'

/** Checks the path, the query and the body, before the body's schema does. */
export function checkInput(request: FastifyRequest, schema?: TSchema) {
  for (const texts of [request.params, request.query] as Record<string, unknown>[])
    for (const name in texts) {
      if (Array.isArray(texts[name])) refuse('请求格式有误：参数重复', 400)
      texts[name] = checked(texts[name], 0)
    }
  request.body = checked(request.body, 0, schema)
}

function checked(value: unknown, depth: number, schema?: TSchema): unknown {
  if (typeof value === 'string') return checkedText(value, schema?.maxLength >= PROSE)
  if (typeof value === 'number' && !isUsable(value)) refuse('数字过大，无法保存', 400)
  if (typeof value !== 'object' || value === null) return value
  if (depth >= DEEPEST) refuse('内容层级过深，无法保存', 400)
  if (Array.isArray(value)) return value.map((each) => checked(each, depth + 1, schema?.items))
  const fields = value as Record<string, unknown>
  // The body of an edit, or of a new record.
  const { properties } = schema?.if ? ('now' in fields ? schema.then : schema.else) : (schema ?? {})
  for (const name in fields) {
    if (checkedText(name) !== name) refuse('请求格式有误', 400)
    fields[name] = checked(fields[name], depth + 1, properties?.[name])
  }
  return fields
}

const BUILT_IN = new Set(Object.getOwnPropertyNames(Object.prototype))

/** A field that takes this many characters holds prose, such as a chat message, and is never a key to look up. */
const PROSE = 1000

function checkedText(text: string, isProse = false) {
  // PostgreSQL can't store this character.
  if (text.includes('\0')) refuse('内容含有不可见字符，请重新输入', 400)
  // `PRICES[text]` would find "constructor" or "__proto__" in every object.
  if (!isProse && text.length <= 20 && BUILT_IN.has(text)) refuse(`不能使用「${text}」，请换一个写法`, 400)
  // A device that shortens a text may cut an emoji in half. The half becomes "�", and the rest is kept.
  return text.replace(/\p{Surrogate}/gu, '\uFFFD')
}

/** False for NaN, and for numbers too large to be exact. */
function isUsable(number: number) {
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER
}

/** Makes `sql` or `json` refuse a number such as `Number('abc')`, which each engine would treat in its own way. */
export function checkingNumbers<Query extends (text: TemplateStringsArray, ...values: Value[]) => unknown>(
  query: Query,
) {
  return ((text, ...values) => {
    for (const value of values) if (typeof value === 'number' && !isUsable(value)) refuse(BAD_VALUE, 400)
    return query(text, ...values)
  }) as Query
}

/**
 * PostgreSQL's class 22 (1.5 for a whole number, a negative limit, an overflow), a key too long for its index, and a
 * failed `check`; then SQLite's names for such errors.
 */
const REJECTED = /^(22...|54000|23514|SQLITE_(MISMATCH|TOOBIG|CONSTRAINT_CHECK))$/

/** Whether the error says that a value doesn't fit its column, or is no date. */
export function isBadValue(error: Error & { code?: unknown }) {
  return (
    REJECTED.test(String(error.code)) || (error instanceof RangeError && /time value/.test(error.message))
  )
}

/** How many rows a query's `limit` asks for, within bounds; `usual` when it names no number. */
export function limitOf(asked: string | undefined, most: number, usual = most) {
  return Math.min(most, Math.max(0, Math.trunc(Number(asked))) || usual)
}
