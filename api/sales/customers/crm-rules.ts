/** The stages of an opportunity, and the funnel that they add up to. */
import { percent, round, sum } from '../../money'

/** In their order. `rate` is the chance of winning, in percent. */
export const CRM_STAGES = {
  contact: { name: '初步接洽', colour: '#94a3b8', rate: 10, open: true },
  need: { name: '需求确认', colour: '#60a5fa', rate: 30, open: true },
  quote: { name: '方案报价', colour: '#3b82f6', rate: 50, open: true },
  nego: { name: '商务谈判', colour: '#8b5cf6', rate: 80, open: true },
  win: { name: '赢单', colour: '#16a34a', rate: 100, open: false },
  lose: { name: '输单', colour: '#dc2626', rate: 0, open: false },
} as const
export type Stage = keyof typeof CRM_STAGES
export const STAGE_KEYS = Object.keys(CRM_STAGES) as Stage[]

export const isOpen = ({ stage }: { stage: Stage }) => CRM_STAGES[stage].open

/** The ways of a follow-up: as the sheet offers each, and as the history names it. */
export const FOLLOW_WAYS = {
  visit: ['上门拜访', '拜访'],
  call: ['电话', '电话'],
  wechat: ['微信', '微信'],
  email: ['邮件', '邮件'],
  other: ['其他', '其他'],
} as const
export type FollowWay = keyof typeof FOLLOW_WAYS

type Counted = Record<'amount' | 'win_rate' | 'owner_id', number> & { stage: Stage; owner: string }

export const amountOf = (opps: readonly { amount: number }[]) => sum(opps, ({ amount }) => amount)
const weightedOf = (opps: Counted[]) => round(sum(opps, ({ amount, win_rate }) => (amount * win_rate) / 100))

/**
 * The funnel lists every stage but "输单". A stage's `rate` is its share of the listed opportunities, and `pct` its
 * amount beside the largest stage's. Only open opportunities are still expected.
 */
export function funnelOf(opps: readonly Counted[]) {
  const at = (stage: Stage) => opps.filter((each) => each.stage === stage)
  const stages = STAGE_KEYS.filter((stage) => stage !== 'lose').map((stage) => [stage, at(stage)] as const)
  const largest = Math.max(...stages.map(([, own]) => amountOf(own)))
  const [won, lost] = [at('win'), at('lose')]
  return {
    funnel: stages.map(([stage, own]) => ({
      stage,
      name: CRM_STAGES[stage].name,
      count: own.length,
      rate: percent(own.length, opps.length - lost.length),
      amount: amountOf(own),
      pct: percent(amountOf(own), largest),
      weighted: weightedOf(own),
    })),
    conversion: percent(won.length, won.length + lost.length),
    won: won.length,
    lose: lost.length,
    weighted_amount: weightedOf(opps.filter(isOpen)),
    rank: [...new Set(won.map(({ owner_id }) => owner_id))]
      .map((id) => won.filter(({ owner_id }) => owner_id === id))
      .map((own) => ({ owner: own.at(-1)!.owner, amount: amountOf(own), count: own.length }))
      .sort((a, b) => b.amount - a.amount),
  }
}
export type Funnel = ReturnType<typeof funnelOf>
