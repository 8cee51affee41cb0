/** What the assistant learns, and the figures that it answers with. */
import { type Static, Type } from '@sinclair/typebox'
import { Filled, OneOf, Text } from '../../schemas'
import type { Amount } from '../../warehouse/units'
import { type Intent, INTENTS } from './intents'

/** 120 characters, each of which may count twice. */
const Sentence = Filled('这句话', 240)

export const Phrase = Type.Object({ q: Sentence, intent: OneOf('用途', INTENTS) })
export type Phrase = Static<typeof Phrase>

export interface Vocabulary {
  /** The phrases that the company has taught, newest first. */
  list: Phrase[]
  /** The words of the company's industry. They are tried first. */
  terms: Record<string, Intent>
}

export const Asked = Type.Object({
  q: Sentence,
  /** The name of the operation that ran, if any. */
  intent: Text('操作', 40),
  ok: Type.Boolean({ title: '是否听懂' }),
})

export interface Often {
  q: string
  n: number
}

export interface Learning {
  total: number
  /** How many of them the assistant didn't understand. */
  bad: number
  /** Without the sentences that have been taught or ignored since. */
  unmatched: Often[]
  hot: Often[]
  byRole: { role: string; dept: string; n: number }[]
}

/** Today's figures of a worker, a manager's department or the company. What the caller may not see is left out. */
export interface DayFigures {
  scope: 'mine' | 'dept' | 'company'
  dept?: string
  /** `firstIn` (HH:MM), `lateMin` and `absent` tell of the caller's own punch. */
  att?: {
    came: number
    total: number
    late: number
    /** Whose shift has begun. On a day off, that is nobody. */
    due?: number
    lateMin?: number
    /** It came so late that the month counts the day as an absence. */
    absent?: boolean
    firstIn?: string
  }
  prod?: {
    cnt: number
    /** For the company, the products that were finished. Otherwise the pieces of every operation. */
    good: Amount[]
    bad: Amount[]
    /** In per cent, over all operations; missing while nothing has been reported. */
    rate?: number
    people: number
    /** Yesterday's. */
    prevGood: Amount[]
    pending: number
    monthGood: Amount[]
    monthBad: Amount[]
    monthRate?: number
  }
  /** The requests that wait, and the people who are on leave today. */
  leave?: { pending: number; away: number }
  ops?: Record<'pick' | 'in' | 'out', { cnt: number }> & { pending: number }
  stock: { cnt: number; low: number }
  /** The documents that wait for the caller. */
  appr: { pending: number }
}

export type Ranking = 'machine' | 'worker' | 'op'

export interface Ranked {
  k: string
  good: Amount[]
  bad: Amount[]
}

/** Something in stock, as a sentence may name it. */
export interface Goods {
  sku: string
  name: string
  spec: string
  /** What may be used of it, in all warehouses. */
  qty: number
  unit: string
}

export interface LearningApi {
  'GET /ai/alias/list': { data: Vocabulary }
  'POST /ai/alias/save': { body: Phrase; data: null }
  'POST /ai/learn': { body: Static<typeof Asked>; data: null }
  'GET /ai/learn/list': { data: Learning }
  /** The sentences that the caller uses most, each of which has been understood three times. */
  'GET /ai/profile': { data: { hot: string[] } }
}

export interface AnswersApi {
  'GET /ai/dash': { data: DayFigures }
  /** `?type=` is a `Ranking`: the eight best workers of today, or machines or operations of the last 30 days. */
  'GET /ai/agg': { data: { list: Ranked[] } }
  'GET /ai/counts': { data: { employees: number; contractsDue?: number } }
  'GET /ai/goods': { data: Goods[] }
}

export interface AssistantApi extends LearningApi, AnswersApi {}
