/** What each state of orders, shipments and sales invoices means. */
import type { Work } from '../../production/states'

type Tone = 'amber' | 'blue' | 'gray' | 'green' | 'pur' | 'red'

export type OrderState = '待报价' | '待审核' | '待排产' | '待备料' | '生产中' | '已完成' | '已关闭'
interface Order {
  tone: Tone
  /** It counts among the orders in hand. */
  open?: true
  /** Production is to dispatch work for it. */
  undispatched?: true
  /** Somebody is to check it before anything is done for it. */
  unaudited?: true
  /** What it lacks before work can be dispatched. */
  awaits?: 'quote' | 'materials'
}
export const ORDER_STATES: Record<OrderState, Order> = {
  待报价: { tone: 'amber', open: true, awaits: 'quote' },
  待审核: { tone: 'amber', open: true, unaudited: true },
  待排产: { tone: 'blue', open: true, undispatched: true },
  待备料: { tone: 'pur', open: true, awaits: 'materials' },
  生产中: { tone: 'blue', open: true },
  已完成: { tone: 'green' },
  已关闭: { tone: 'gray' },
}

/** The numbers by which an order of the chain tells how far it is. */
export const SO = { taken: 0, making: 1, made: 2, sent: 3, closed: 4 } as const
export type ChainOrderStatus = (typeof SO)[keyof typeof SO]
interface ChainOrderState {
  name: string
  tone: Tone
  /** The state of its row among all orders. */
  st: OrderState
  /** The customer still waits for it. */
  open?: true
  /** Products are still to be made for it. */
  unmade?: true
  /** The last step of its timeline that it has done. Without one, the timeline stays where it was. */
  step?: 0 | 1 | 2 | 3
}
export const SO_STATES: Record<ChainOrderStatus, ChainOrderState> = {
  [SO.taken]: { name: '待生产', tone: 'amber', st: '待排产', open: true, unmade: true, step: 0 },
  [SO.making]: { name: '生产中', tone: 'blue', st: '生产中', open: true, unmade: true, step: 1 },
  [SO.made]: { name: '已完工', tone: 'green', st: '生产中', open: true, step: 2 },
  [SO.sent]: { name: '已发货', tone: 'green', st: '已完成', step: 3 },
  [SO.closed]: { name: '已关闭', tone: 'gray', st: '已关闭' },
}

/** The same for the chain's work orders. */
export const WO = { waiting: 0, making: 1, made: 2, closed: 3 } as const
export type ChainWorkStatus = (typeof WO)[keyof typeof WO]
export const WO_STATES: Record<ChainWorkStatus, { name: string } & Work<ChainWorkStatus>> = {
  [WO.waiting]: { name: '待产', tone: 'amber', open: true, begins: WO.making, ends: WO.made },
  [WO.making]: { name: '生产中', tone: 'blue', open: true, begun: true, unbegun: WO.waiting, ends: WO.made },
  [WO.made]: { name: '已完工', tone: 'green', begun: true, reopens: WO.making },
  // It ended with its sales order, and stays so.
  [WO.closed]: { name: '已关闭', tone: 'gray', begun: true, reopens: WO.closed },
}

export type ShipmentState = '待发货' | '已发货'
export const SHIPMENT_STATES: Record<ShipmentState, { tone: Tone; gone?: true }> = {
  待发货: { tone: 'amber' },
  已发货: { tone: 'green', gone: true },
}

export type InvoiceState = '待开票' | '已开票' | '已红冲'
interface Invoice {
  tone: Tone
  /** It still has to be issued. */
  waiting?: true
  /** It holds, and may be reversed. */
  issued?: true
}
export const INVOICE_STATES: Record<InvoiceState, Invoice> = {
  待开票: { tone: 'amber', waiting: true },
  已开票: { tone: 'green', issued: true },
  已红冲: { tone: 'amber' },
}

/** What keeps goods where they lie, and what is to be done about it. */
export const HELD_BACK = {
  待检: '还没有检验',
  不合格: '检验不合格',
  /** Neither in 成品仓 nor where the order's goods came in: a dealer's store, or that of recalled goods. */
  别仓: '要从那里发货，请先选择该仓',
  在途: '到货后再发',
  待入库: '入库后再发',
  /** They came into the store before their last operation. */
  未做完: '还有工序没做完，做完后再发',
  /** Others have its material. */
  外加工: '正在加工。如果做的就是这张订单的货，不用再生产',
  非成品仓:
    '销售只能从成品仓出货。请在「出入库管理」撤回入错的入库单，重新入到成品仓；不能撤回的，先出库，再入库到成品仓',
} as const
export type HeldBack = keyof typeof HELD_BACK
