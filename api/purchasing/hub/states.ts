/** What each state of the hub's purchase orders and of their payment orders means. */

export type HubOrderState = '待验收' | '部分验收' | '已验收' | '不再到货'
interface HubOrder {
  tone: 'amber' | 'blue' | 'gray'
  /**
   * What the order's card says. A state of `arrivals` follows them by itself, in `saveOrder`; any other lasts until an action
   * sets the next one.
   */
  says: 'arrivals' | 'state'
  /** Its supplier has it: goods may be shipped, received and paid. */
  placed?: true
  /** What hasn't arrived of it is no longer awaited. What was accepted is still paid. */
  over?: true
}
export const HUB_ORDER_STATES: Record<HubOrderState, HubOrder> = {
  待验收: { tone: 'amber', says: 'arrivals', placed: true },
  部分验收: { tone: 'amber', says: 'arrivals', placed: true },
  已验收: { tone: 'blue', says: 'arrivals', placed: true },
  不再到货: { tone: 'gray', says: 'state', placed: true, over: true },
}

export type PaymentState = '待付款' | '已付款'
export const PAYMENT_STATES: Record<PaymentState, { paid?: true }> = { 待付款: {}, 已付款: { paid: true } }
