/** What each state of the warehouse's purchase orders and their returns means. */
import { rest } from '../amounts'

export type PurchaseState = '待审批' | '已下单' | '部分到货' | '已入库' | '已驳回'

/** A state that means none of these is over: nobody waits for anything, and it sinks among the older ones. */
interface Meaning {
  /** A manager decides first. */
  undecided?: true
  /** The supplier has the order. */
  placed?: true
  /** Goods may arrive for it. */
  awaited?: true
}

export const PURCHASE_STATES: Record<PurchaseState, Meaning> = {
  待审批: { undecided: true },
  已下单: { placed: true, awaited: true },
  部分到货: { placed: true, awaited: true },
  已入库: { placed: true },
  已驳回: {},
}

/** What a line will still bring. One that waits for its approval counts too, or the next plan would order the same again. */
export function stillToCome({ st, qty, got }: { st: PurchaseState; qty: number; got: number }) {
  const { undecided, awaited } = PURCHASE_STATES[st]
  return undecided || awaited ? rest(qty, got) : 0
}

export type ReturnState = '待退货' | '已完成'
export const RETURN_STATES: Record<ReturnState, { open?: true }> = { 待退货: { open: true }, 已完成: {} }
