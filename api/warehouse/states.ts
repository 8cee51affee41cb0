/** What the kinds of stock documents mean, and the states of counts and transfers. */

export type DocumentKind =
  '入库' | '出库' | '调拨' | '盘点' | '盘盈' | '盘亏' | '采购申请' | '退货' | '报废' | '移入' | '移出'
export interface KindMeaning {
  /** Goods come in by it. */
  in?: true
  /** Goods leave by it. */
  out?: true
  /** It counts among the movements of the day and of the month. */
  daily: boolean
  /** It tells what a count has found of some goods, and only their own record shows it. */
  counted?: true
  /** Another record tells of it, such as a transfer or a report at the line, so no list shows it. */
  unseen?: 'in' | 'out'
}
export const DOCUMENT_KINDS: Record<DocumentKind, KindMeaning> = {
  入库: { in: true, daily: true },
  出库: { out: true, daily: true },
  调拨: { daily: true },
  盘点: { daily: false },
  盘盈: { in: true, counted: true, daily: false },
  盘亏: { out: true, counted: true, daily: false },
  采购申请: { daily: false },
  /** Most of these goods never came in: their inspector had refused them. */
  退货: { daily: false },
  报废: { out: true, daily: false },
  移入: { unseen: 'in', daily: false },
  移出: { unseen: 'out', daily: false },
}

/**
 * What is written by hand: why its goods move, as `MOVES` has it, whether they may be for an order, and how its text begins. Goods that
 * move by 'hand' may be for anything, so the accountant has to say who bears them.
 */
export const PAPERS = {
  入库: { as: 'hand', forOrder: true, icon: '📥', button: '入库单', rel: '采购入库' },
  出库: { as: 'hand', forOrder: true, icon: '📤', button: '出库单', rel: '领料出库' },
  调拨: { as: 'hand', forOrder: false, icon: '🔁', button: '调拨', rel: '领料出库' },
} as const satisfies Partial<Record<DocumentKind, object>>
export const PAPER_KINDS = Object.keys(PAPERS) as (keyof typeof PAPERS)[]

export type CountState = '待审批' | '已完成' | '已驳回'
export const COUNT_STATES: Record<CountState, { undecided?: true; rejected?: true }> = {
  待审批: { undecided: true },
  已完成: {},
  已驳回: { rejected: true },
}

export type TransferState = '运输中' | '委外加工' | '已入库'
export const TRANSFER_STATES: Record<TransferState, { moving?: true; outside?: true }> = {
  运输中: { moving: true },
  /** Others work on the goods, which come back into their store. */
  委外加工: { moving: true, outside: true },
  已入库: {},
}
