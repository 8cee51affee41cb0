/** The chain's sales orders as they are listed and entered. */
import { groupBy } from '../../../../api/groups'
import { round, roundedYuan, sum } from '../../../../api/money'
import { customerId } from '../../../../api/sales/customers/party-rules'
import { stoppedNote } from '../../../../api/sales/customers/states'
import {
  type ChainOrder,
  type ChainOrdersApi,
  type ChainWorkOrder,
  type ListedOrder,
  NewOrder,
  type OrderLine,
  type OrderSummary,
} from '../../../../api/sales/orders/chain'
import { sentText } from '../../../../api/sales/orders/goods'
import { isDispatched, unmadeOf } from '../../../../api/sales/orders/rules'
import { SO, SO_STATES, WO_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import { unitHint } from '../../../../api/warehouse/units'
import { checkedDay } from '../../../base/days'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { InCompany } from '../../../base/lists'
import { monthly } from '../../../base/numbers'
import { dispatchedFor } from '../../../production/orders/chained'
import { asChained } from '../../../production/orders/running'
import { codesNamed, stockRowOf } from '../../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { CUSTOMERS, customersOf, namesOfCustomers } from '../../customers/parties'
import { customerNamed } from '../../customers/typed-names'
import { PRODUCTS } from '../../customers/records'
import { stockedOrders } from '../materials/demand'
import { missingParts } from '../materials/own-parts'
import { billOf, billsNamed, billsOf } from '../materials/product-bills'
import { ORDERS } from '../orders'
import { overCredit } from '../receivables/credit'
import {
  addToTotals,
  CHAIN,
  CHAIN_EDIT,
  CHAIN_ORDERS,
  CHAIN_WORK,
  customerOf,
  newestAndOpen,
  workSummary,
} from '../records'
import { earnedBy, inUnitsOf, orderOf, storeOrder, toReplace } from './store'
import { unplanned } from './making'
import { isToBill, unbilledOf } from './deliver-order'
import { goodsFor, readyOrders } from './goods-for'

/** Through so many orders one looks for how a product was ordered. */
const LATELY = 200

export const chainOrders: Endpoints<
  Pick<ChainOrdersApi, 'GET /so/list' | 'GET /so/detail' | 'POST /so/save'>
> = {
  'GET /so/list': {
    right: CHAIN,
    async run(reading, { newest }) {
      const { rows, more } = await newestAndOpen(reading, CHAIN_ORDERS, newest)
      const work = groupBy(await CHAIN_WORK.open(reading), ({ order_id }) => order_id)
      const names = await namesOfCustomers(reading, await customersOf(reading, rows))
      const lackedBy = await missingParts(reading)
      const found = { stocked: await stockedOrders(reading), ready: await readyOrders(reading, rows) }
      const list = rows.map((order) => {
        const listed = listedOrder(order, found, work.get(order.id))
        listed.makeable ||= order.status === SO.making && lackedBy(order).length > 0
        const own = names.get(order.party)
        // An order keeps the name of its day; only a namesake needs telling apart.
        return own?.startsWith(`${order.customer_name}（`) ? { ...listed, customer_name: own } : listed
      })
      return { list, more }
    },
  },

  'GET /so/detail': {
    right: CHAIN,
    async run(reading, { id, wh }) {
      const order = await orderOf(reading, Number(id))
      const wos = isDispatched(order)
        ? await dispatchedWork(reading, order)
        : (await CHAIN_WORK.all(reading, { of: order.id })).map(workSummary)
      const stopped = stoppedNote(await CUSTOMERS.get(reading, order.party))
      const goods = await goodsFor(reading, order, wh || undefined)
      return {
        order: orderSummary(order),
        items: order.items,
        wos,
        stopped,
        goods,
        unbilled: unbilledOf(order),
      }
    },
  },

  'POST /so/save': {
    right: CHAIN_EDIT,
    body: NewOrder,
    stands: (change) =>
      CHAIN_ORDERS.sameSince(change, ({ order_no, party, customer_name, own, items }) => {
        const { customer_id, customer_name: typed, own: isOwn, items: asked } = change.body
        const isTheirs = customer_id
          ? party === customerId(customer_id)
          : isOwn
            ? own
            : customer_name === typed.trim()
        const isAlike = items.every(
          ({ qty, price }, at) => qty === asked[at]?.qty && price === asked[at].price,
        )
        return isTheirs && isAlike && `${customer_name} 刚下了相同的订单 ${order_no}`
      }),
    async run(change, body) {
      const found = body.customer_id
        ? await customerOf(change, customerId(body.customer_id))
        : await customerNamed(change, body.customer_name)
      const company = await companyName(change)
      const own = body.own || (found?.name ?? body.customer_name.trim()) === company || undefined
      const customer = own ? undefined : found
      const agreed = customer ? await PRODUCTS.all(change, { of: customer.id }) : []
      const items: OrderLine[] = []
      const unclear: string[] = []
      for (const { price, ...line } of body.items) {
        const qty = round(line.qty, 6)
        const amount = own && qty ? 0 : round(qty * price) || refuse('请填写数量和单价')
        const { stocked, codes, ...product } = await productMeant(change, line)
        const { product_code, product_name } = product
        if (codes.length)
          unclear.push(
            `「${product_name}」有多个产品编码（${codes.join('、')}），不填产品编码就找不到它的 BOM 和库存`,
          )
        const agreedUnit = agreed.find(({ name }) => name.trim() === product_name)?.unit
        // Its goods may have been made or entered under another code.
        const names = stocked ? [] : [`成品·${product_name}`, product_name]
        const [alike] = (await Promise.all(names.map((name) => codesNamed(change, name)))).flat()
        const before = await lastOrderedAs(change, product)
        const inWork = await lastOrderedAs(change, product, ({ status }) => SO_STATES[status].open)
        const usual =
          stocked?.unit ||
          alike?.unit ||
          agreedUnit ||
          (await unitNamed(change, product_name)) ||
          before?.unit
        const unit = line.unit.trim() || usual || refuse('请填写单位（如 件、张、箱）')
        // Otherwise it could be made, but neither stored nor delivered.
        const kept =
          stocked ?? (product_code && inWork && { ...inWork, name: product_name, sku: product_code })
        if (kept) await inStockUnit(change, { qty, unit }, kept)
        if (alike && (await inStockUnitIfKnown(change, { qty, unit }, alike)) === undefined)
          unclear.push(
            `「${alike.name}」的库存按「${alike.unit}」计量，按「${unit}」下单就用不上\n${unitHint(unit, alike.unit)}`.trim(),
          )
        if (!stocked && !before && ['箱', '托'].includes(unit) && (await billsOf(change)).has(product_code))
          unclear.push(
            `「${product_name}」的 BOM 会按 1 ${unit}用料。BOM 按瓶、盒等单件录入的，单位请写明每${unit}的数量，如「${unit}(24瓶)」`,
          )
        const made = { produced_qty: 0, delivered_qty: 0 }
        items.push({ product_code, product_name, unit, qty, price: own ? 0 : price, amount, ...made })
      }
      const amount = sum(items, (line) => line.amount)
      if (amount > 1e9) refuse('订单金额不能大于 10 亿')
      const overLimit = customer && (await overCredit(change, customer, amount))
      const doubts = [...unclear, stoppedNote(customer), overLimit].filter(Boolean).join('\n')
      if (doubts && !body.confirmed) {
        const question = `${doubts}\n\n是否继续${overLimit ? '（记为超额下单）' : ''}？`
        return { id: 0, order_no: '', question }
      }

      const id = await CHAIN_ORDERS.newKey(change, Number)
      const order = {
        id,
        order_no: monthly('SO')(id),
        party: customer?.id ?? '',
        customer_name: own ? company : (customer?.name ?? body.customer_name.trim()),
        own,
        byId: change.session.user,
        od: checkedDay(body.order_date, '下单日') || dayText(),
        dd: checkedDay(body.deliver_date, '交货日'),
        amount,
        status: SO.taken,
        items,
      }
      await storeOrder(change, order)
      await addToTotals(change, order.party, { amt: amount, cnt: 1 })
      const label = `${order.order_no} ${order.customer_name} ${roundedYuan(amount)}`
      await audit(change, '新建销售订单', `${label}${overLimit ? '（超额下单）' : ''}`)
      return { id, order_no: order.order_no }
    },
  },
}

async function companyName({ sql, session }: InCompany) {
  const [company] = await sql<{ name: string }>`select name from companies where id = ${session.company}`
  return company!.name
}

/** A typed product as it is known: by its code, or without one by its name, where only one bill or one kind of goods has that. */
async function productMeant(change: InCompany, typed: Pick<OrderLine, 'product_code' | 'product_name'>) {
  const [code, name] = [typed.product_code.trim(), typed.product_name.trim()]
  const bills = await billsOf(change)
  const [bill] = billOf(bills, { product_code: code, product_name: name }) ?? []
  const goods = code || bill ? [] : await goodsNamed(change, name)
  const product_code = code || bill?.product_code || (goods.length === 1 ? goods[0]! : '')
  const stocked = await stockRowOf(change, product_code)
  const billed = product_code ? [] : billsNamed(bills, name).map(([line]) => line!.product_code)
  return {
    product_code,
    product_name: name || stocked?.name || bill?.product_name || '',
    stocked,
    /** The codes of that name, where nobody can tell which is meant. */
    codes: product_code ? [] : [...new Set([...billed, ...goods])],
  }
}

/** The codes of the goods that have this name. Those that are kept under an order's number were made for that order alone. */
async function goodsNamed(reading: InCompany, name: string) {
  const found = name ? await codesNamed(reading, name) : []
  const orders = await Promise.all(found.map(({ sku }) => ORDERS.get(reading, sku.replace(/-\d+$/, ''))))
  return found.flatMap(({ sku }, at) => (orders[at] ? [] : sku))
}

/** How the product was ordered last. */
async function lastOrderedAs(
  reading: InCompany,
  { product_code, product_name }: Pick<OrderLine, 'product_code' | 'product_name'>,
  isMeant: (order: ChainOrder) => unknown = () => true,
) {
  const orders = await CHAIN_ORDERS.all(reading, { newest: LATELY })
  return orders
    .filter(isMeant)
    .flatMap(({ items }) => items)
    .findLast((line) =>
      product_code ? line.product_code === product_code : line.product_name === product_name,
    )
}

/** The unit in which the stock keeps whatever is called so; nothing where several of that name differ. */
async function unitNamed(reading: InCompany, name: string) {
  const [unit, ...others] = new Set((await codesNamed(reading, name)).map((row) => row.unit))
  return others.length ? undefined : unit
}

export function listedOrder(
  order: ChainOrder,
  { stocked, ready }: Record<'stocked' | 'ready', ReadonlySet<number>>,
  work: readonly ChainWorkOrder[] = [],
): ListedOrder {
  const { open, unmade } = SO_STATES[order.status]
  return {
    ...orderSummary(order),
    dispatched: isDispatched(order),
    makeable: Boolean(unmade && !isDispatched(order) && unplanned(order, work).some(Boolean)),
    making: work.some(({ status }) => WO_STATES[status].open),
    stocked: stocked.has(order.id),
    ready: ready.has(order.id),
    unbilled: Boolean(open) && isToBill(order),
    missing: inUnitsOf(order, order.items.map(unmadeOf)),
    sent: sentText(order.items),
    back: inUnitsOf(order, toReplace(order)),
  }
}

export function orderSummary(order: ChainOrder): OrderSummary {
  const { id, order_no, party, customer_name, own, od, dd, status, items } = order
  const amount = earnedBy(order)
  return { id, order_no, party, customer_name, own, od, dd, amount, status, item_count: items.length }
}

/** Production's work orders of an order, in the chain's terms. */
const dispatchedWork = async (reading: InCompany, { order_no }: ChainOrder) =>
  (await dispatchedFor(reading, order_no)).map((own) => asChained(own))
