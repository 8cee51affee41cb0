/** The sales orders as the ERP screens and production have them. Every order of the chain gets a row here. */
import { DEMO_CUSTOMERS } from '../../../api/demo'
import { customerId } from '../../../api/sales/customers/party-rules'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { belongsTo, orderedAt } from '../../../api/sales/orders/rules'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import { type InCompany, list } from '../../base/lists'

export const ORDERS = list('orders', {
  read: { module: 'erp' },
  of: ({ st }) => st,
  at: orderedAt,
  open: ({ st }) => ORDER_STATES[st].open === true,
  demo: demoOrders,
})

/** Who ordered, and for how much. */
export const ordered = ORDERS.derived(({ id, party = '', amount = 0 }) => ({ id, party, amount }))

/** A customer's orders, newest first. */
export async function ordersOf(reading: InCompany, customer: { id: string }) {
  const own = (await ordered(reading)).filter(belongsTo(customer)).toReversed()
  const found = await Promise.all(own.map(({ id }) => ORDERS.get(reading, id)))
  return found.filter((order) => order !== undefined)
}

/** How many open orders are in a state that means this. */
export async function countOrders(reading: InCompany, meaning: 'open' | 'undispatched' | 'unaudited') {
  return (await ORDERS.open(reading)).filter(({ st }) => ORDER_STATES[st][meaning]).length
}

const STEPS = ['接单', '报价', '备料', '排产', '生产', '发货']

/** Oldest first: one in production, and one each waiting for its schedule, its material and its quote. */
export function demoOrders(): SalesOrder[] {
  const all = [
    [1, '烫金福字 35cm', '8 万张', '350×350mm', '金卡纸 200g', '印刷 / 烫金 / 包装', 96_000, -8, 6, 4],
    [
      0,
      '大红春联 28cm×100cm',
      '20 万副',
      '280×1000mm',
      '大红联纸 128g',
      '印刷 / 模切 / 包装',
      325_000,
      -6,
      9,
      3,
    ],
    [
      2,
      '礼盒春联套装 40cm',
      '1.5 万套',
      '400×300mm',
      '铜版纸 250g',
      '印刷 / 烫金 / 装订',
      186_000,
      -4,
      14,
      2,
    ],
    [3, '窗花 20cm', '30 万张', '200×200mm', '大红联纸 128g', '印刷 / 模切', 126_000, -1, 20, 1],
  ] as const
  const states = [
    { st: '生产中', pg: 40, note: '烫金面积大，注意套准' },
    { st: '待排产', pg: 0, note: '分两批交货' },
    { st: '待备料', pg: 0, note: '礼盒内衬另行采购' },
    { st: '待报价', pg: 0, note: '客户要求先打样' },
  ] as const
  return all.map(([customer, prod, qty, size, paper, proc, amount, ordered, due, reached], at) => ({
    id: `A${dayText(ordered).replaceAll('-', '')}0${at + 1}`,
    cus: DEMO_CUSTOMERS[customer],
    party: customerId(customer + 1),
    prod,
    qty,
    size,
    paper,
    proc,
    amount,
    del: dayText(due),
    ...states[at]!,
    tl: STEPS.map((step, place) =>
      place < reached
        ? [step, `${dayText(ordered + place)} 09:30`, 'done']
        : place === reached
          ? [step, '进行中', 'cur']
          : [step, '', ''],
    ),
  }))
}
