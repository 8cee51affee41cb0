/** What each state of customers, their contracts and their leads means. */
type Tone = 'amber' | 'blue' | 'gray' | 'green' | 'red'

interface Customer {
  active?: true
  paused?: true
  /** Whoever still sells to them is told so first. */
  stopped?: string
}
const CUSTOMER_STATES = {
  合作中: { active: true },
  暂停: { paused: true, stopped: '已暂停合作' },
  已终止: { stopped: '已终止合作' },
} satisfies Record<string, Customer>
export type CustomerState = keyof typeof CUSTOMER_STATES
export const CUSTOMER_CHOICES = Object.keys(CUSTOMER_STATES) as CustomerState[]

/** The archive takes any other text as well, which means nothing more. */
export function customerState({ st }: { st: string }): Customer & { tone: Tone } {
  const meaning: Customer = Object.hasOwn(CUSTOMER_STATES, st) ? CUSTOMER_STATES[st as CustomerState] : {}
  return { ...meaning, tone: meaning.active ? 'green' : 'red' }
}

/** An empty text where nothing speaks against selling to them. */
export function stoppedNote(customer?: { name: string; st: string }) {
  const stopped = customer && customerState(customer).stopped
  return stopped ? `客户「${customer.name}」${stopped}` : ''
}

export type ContractState = '履行中' | '已到期' | '已续签'
export const CONTRACT_STATES: Record<ContractState, { tone: Tone; running?: true; renewed?: true }> = {
  履行中: { tone: 'green', running: true },
  已到期: { tone: 'gray' },
  已续签: { tone: 'gray', renewed: true },
}
export const CONTRACT_CHOICES = Object.keys(CONTRACT_STATES) as ContractState[]

export type NodeState = '待完成' | '已完成'
export const NODE_STATES: Record<NodeState, { done?: true }> = { 待完成: {}, 已完成: { done: true } }

export type ReviewState = '草稿' | '待审核' | '已完成' | '已退回'
interface Review {
  tone: Tone
  /** Its submitter hasn't handed it in yet. */
  draft?: true
  /** Somebody is to decide. */
  waits?: true
  /** It is to be put right and handed in again. */
  returned?: true
}
export const REVIEW_STATES: Record<ReviewState, Review> = {
  草稿: { tone: 'gray', draft: true },
  待审核: { tone: 'amber', waits: true },
  已完成: { tone: 'green' },
  已退回: { tone: 'red', returned: true },
}

/** By the number that a lead has. */
export const LEAD_STATES = {
  0: { name: '待跟进', tone: 'amber', open: true },
  1: { name: '已转化', tone: 'green', open: false },
} as const satisfies Record<number, { name: string; tone: Tone; open: boolean }>
export type LeadStatus = keyof typeof LEAD_STATES
