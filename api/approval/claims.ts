/** Expense claims: their limits, and the chain of people who approve them. */
import { round, yuan } from '../money'
import type { ApprovalDocument, DocumentNode } from './documents/record'
import type { FlowNode } from './model'
import { isPayout, nodeOf, stopsAt } from './flows'
import type { Who } from '../org/who'

type Values = Record<string, string>

export const CLAIM_LIMITS: Record<string, number> = {
  业务招待: 500,
  办公用品: 1000,
  差旅费: 2000,
  交通费: 1000,
  通讯费: 500,
  其他: 500,
}

const limitOf = (type = '') => (Object.hasOwn(CLAIM_LIMITS, type) ? CLAIM_LIMITS[type]! : 500)

/** Whether a claim is above the limit of its kind of expense. Then it needs a proof. */
export function isOverLimit(vals: Values) {
  return (Number(vals['报销金额']) || 0) > limitOf(vals['报销类型'])
}

export function claimAmount(vals: Values) {
  return Number(vals['报销金额'] || vals['金额'] || vals['无票金额']) || 0
}

/** What a document asks to be paid. A payroll's total is written as "¥38,098", and what earlier ones have paid of it is left out. */
export const amountToPay = (vals: Values) =>
  claimAmount(vals) || Number(String(vals['本次转账'] ?? vals['实发合计']).replace(/[¥,]/g, '')) || 0

/** Whether whoever agrees at the node pays there, and so needs a proof. A corrected payroll may leave nothing to transfer. */
export const paysAt = (node: DocumentNode, vals: Values) =>
  isPayout(node) && !node.agreed?.length && !(vals['本次转账'] && amountToPay(vals) <= 0)

type Paid = Pick<ApprovalDocument, 'vals' | 'payProof' | 'nodes'>

/** What is still to be paid where the payout was too little, for whoever pays it. */
export function unpaidRest({ vals, payProof, nodes }: Paid, user: number) {
  const pays = nodes.some(
    (node) => isPayout(node) && (node.agreed?.includes(user) || node.users.some(({ id }) => id === user)),
  )
  return pays && payProof ? Math.max(0, round(amountToPay(vals) - payProof.amt)) : 0
}

/** A claim that names an amount claims more than nothing. */
export function claimFault(vals: Values) {
  const amount = Number(vals['报销金额'] ?? vals['金额'] ?? vals['无票金额'])
  return amount <= 0 ? '报销金额要大于 0' : undefined
}

export function claimTip(vals: Values) {
  const [type, amount] = [vals['报销类型'] ?? '—', Number(vals['报销金额']) || 0]
  const figures = `${type} 限额 ${yuan(limitOf(type))}，本次 ${yuan(amount)}`
  return isOverLimit(vals) ? `⚠ ${figures} 超限 → 须附发票/凭证` : `✓ ${figures} 未超限`
}

/** Above these amounts, a claim needs the consent of the 厂长, and of the 总经理. */
const [ASKS_DIRECTOR, ASKS_BOSS] = [500, 10_000]
export const CLAIM_TIERS = [ASKS_DIRECTOR, ASKS_BOSS]

export function claimRuleText(amount: number, noInvoice: boolean) {
  if (noInvoice) return '无票报销 · 需总经理特批'
  if (amount > ASKS_BOSS) return '>¥1万 主管+厂长+总经理审批'
  return amount > ASKS_DIRECTOR ? '¥500-1万 主管+厂长审批' : '≤¥500 主管审批'
}

const payoutBy = (who: Who) => nodeOf('财务打款', who, { pays: true })

/** The nodes with which the flow of claims begins. Changing their people in a designer sets the approvers of the chain. */
export function claimNodes(supervisor: Who, director: Who, accountant: Who, boss: Who) {
  return [
    nodeOf('主管审核', supervisor),
    nodeOf('车间主任审核', director),
    nodeOf('会计审核', accountant),
    nodeOf('总经理审批', boss),
    payoutBy(accountant),
  ]
}

/**
 * The chain of one claim. The director is asked above 500 and the general manager above 10,000, unless their nodes have
 * conditions of their own. A claim without an invoice always goes to the general manager, and every claim is paid in the
 * end, whatever the flow's nodes are called. Other nodes run as drawn.
 */
export function claimFlow<Node extends FlowNode>(vals: Values, drawn: readonly Node[], owner: Who) {
  // A claim without an amount is treated as the largest, so that it skips no approver.
  const amount = claimAmount(vals) || Infinity
  const noInv = vals['无票报销'] === '是'
  const nodes: readonly (Node | FlowNode)[] = drawn.length ? drawn : claimNodes(owner, owner, owner, owner)
  const isPlain = (node: FlowNode) => !node.conds?.length && !node.lanes?.length
  const whoIsAt = (place: RegExp) =>
    nodes.find((node) => stopsAt(node) && place.test(node.name))?.users[0] ?? owner
  // `from` is a node's place among those drawn, by which branches name their targets.
  const chain = nodes.flatMap((node, from) => {
    if (isPlain(node) && ['车间主任审核', '厂长审核'].includes(node.name))
      return amount > ASKS_DIRECTOR ? { from, node: { ...node, name: '厂长审核' } } : []
    if (isPlain(node) && node.name === '总经理审批')
      return noInv || amount > ASKS_BOSS
        ? { from, node: { ...node, name: noInv ? '总经理特批' : node.name } }
        : []
    return { from, node }
  })
  if (!chain.some(({ node }) => isPayout(node)))
    chain.push({ from: nodes.length, node: payoutBy(whoIsAt(/财务|会计|出纳/)) })
  if (noInv && !chain.some(({ node }) => node.name === '总经理特批')) {
    const payout = chain.findIndex(({ node }) => isPayout(node))
    chain.splice(payout, 0, { from: chain[payout]!.from, node: nodeOf('总经理特批', whoIsAt(/总经理/)) })
  }
  return chain.map(({ node }) => {
    const target = node.branch?.target
    return target === undefined
      ? node
      : { ...node, branch: { target: chain.findIndex(({ from }) => from >= target) } }
  })
}

/** Why a claim comes without an invoice. Each form adds its own last choice for other reasons. */
export const NO_INVOICE_REASONS = [
  '对方为个人/小商户，无法开票',
  '发票遗失，已取得对方证明',
  '紧急采购，票据后续补开',
  '员工垫付，对方拒开发票',
]
