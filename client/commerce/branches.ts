/** Orders taken at the counters of several stores, the stores themselves, and how each of them does. */
import type { Branch, BranchOrder, BranchStats } from '../../api/commerce/branches'
import { BRANCH_STATES, BRANCH_STEPS, type BranchStatus } from '../../api/commerce/rules'
import { editOf } from '../../api/edits'
import { yuan, round } from '../../api/money'
import { dayText } from '../../api/times'
import { adding, button, card, page, type View, dotted } from '../kit/page'
import { chips, tabs } from '../kit/choices'
import type { Colour } from '../kit/colours'
import { barRow, columns, kpi, kpis, row, rows } from '../kit/records'
import { field, form } from '../kit/form'
import { may } from '../shell/session/user'
import { apiGet, apiPost } from '../shell/requests/rest'
import { reach } from '../shell/requests/reach'
import { redraw } from '../shell/routing/routing'
import { saved, service, together } from '../shell/requests/service'
import { askWhatCameBack, sendAfterAsking, placeMark, statusButtons, statusTag } from './merchant-orders'

const TABS = [
  ['orders', '接单'],
  ['stores', '门店'],
  ['stats', '业绩'],
] as const
/**
 * Shared by the tags of the orders and the bars of the statistics, so a status has the same colour
 * in both.
 */
const COLOURS: Record<BranchStatus, Colour> = {
  待确认: 'amber',
  已下单: 'blue',
  生产中: 'blue',
  待提货: 'amber',
  已完成: 'green',
  已取消: 'gray',
}

/**
 * Kept by the module like the variables below, so the user comes back to the tab that was open
 * last.
 */
let openTab: (typeof TABS)[number][0] = 'orders'
/** The store whose orders are listed, 0 for all. */
let chosenStore = 0
/** The new order's form while it is open. It keeps what was typed when the user looks at another store or tab. */
let newOrder: ReturnType<typeof orderForm> | undefined
/**
 * Filled by the orders tab alone, for its chips and the select of the new order. The stores tab
 * draws from its own reply.
 */
let stores: Branch[] = []
/**
 * How many of the newest orders are asked for; the link below the list belongs to it.
 */
const ordersReach = reach()

/**
 * Asks just for what the open tab shows. The orders tab needs the stores as well, and waits for
 * both replies.
 */
export function vStore(): Promise<void> {
  if (openTab === 'stats') return service({ frame, load: () => apiGet('/store/stats'), content: statsTab })
  if (openTab === 'stores') return service({ frame, load: () => apiGet('/store/list'), content: storesTab })
  return service({
    frame,
    load: () =>
      together(
        apiGet('/store/list'),
        apiGet(`/store/orders?store_id=${chosenStore}&limit=${ordersReach.newest}`),
      ),
    content([list, orders]) {
      // Has to be set before the returned function runs, because `ordersTab` builds its chips from
      // it.
      stores = list
      return () => ordersTab(orders)
    },
  })
}

/**
 * On a tap the tab is stored before `vStore` is called, which reads it to decide what to load; the
 * other way round the old tab would load again.
 */
function frame(content: View) {
  return page(
    { title: '🏬 门店版', sub: '门店接单 · 订单跟踪 · 业绩排行' },
    tabs(TABS, openTab, (tab) => ((openTab = tab), vStore())),
    content,
  )
}

/**
 * 0 comes first, in words that the caller gives: an order without a store in the form, no filter
 * above the list. With one store 3 the filter gets 0 for 全部 and then 3 with its name.
 */
const storeChoices = (none: string) => [
  [0, none] as const,
  ...stores.map(({ id, name }) => [id, name] as const),
]

/**
 * The stores are given as a function and not as a list, so that a form that stays open isn't bound
 * to the stores known when it was made.
 */
function orderForm() {
  return form({
    store_id: field.select('门店', () => storeChoices('不指定门店'), { value: 0, none: false }),
    customer: field.text('客户名称', { required: '请填写客户', max: 100 }),
    phone: field.text('电话', { as: 'tel', max: 30 }),
    product: field.text('产品', { required: '请填写产品', hint: '客户要的东西', max: 100 }),
    spec: field.text('规格要求', { max: 500 }),
    qty: field.number('数量', { min: 0 }),
    price: field.number('单价', { min: 0 }),
    need_date: field.date('交期', { value: dayText() }),
    remark: field.text('备注', { max: 500 }),
  })
}

function ordersTab(orders: BranchOrder[]) {
  // One function opens and closes. Closing throws the form away with all that was typed, and the
  // next opening starts a new one.
  const toggleForm = () => (newOrder = newOrder ? undefined : orderForm())
  const entering = newOrder?.view(
    '保存订单',
    async ({ store_id = 0, qty = 0, price = 0, need_date, ...texts }) => {
      // Numbers left empty are sent as 0, and an empty date as null rather than as empty text.
      const order = { ...texts, store_id, qty, price, need_date: need_date || null }
      // The form is dropped even when the user has left meanwhile, so that the order isn't saved twice.
      if (
        await saved(apiPost('/store/orders/save', order), {
          alert: true,
          next: () => (toggleForm(), redraw()),
        })
      )
        newOrder = undefined
    },
    { beside: button('取消', toggleForm) },
  )
  // Older orders are offered when as many came as were asked for: if 100 were asked for, 100
  // orders show the link and 99 don't, since then there are no more.
  return [
    entering && card('新接单', entering),
    may('store.edit') && adding(newOrder ? '收起表单' : '+ 新接单', toggleForm),
    chips<number>(storeChoices('全部'), chosenStore, (id) => ((chosenStore = id), redraw())),
    rows(orders, orderRow, may('store.edit') ? '暂无订单，点上面「+ 新接单」' : '暂无订单'),
    ordersReach.more('更早的订单', orders.length >= ordersReach.newest),
  ]
}

/**
 * The sum is compared with quantity times price, rounded. 3 at 20 with an amount of 60 reads as an
 * equation; with 55 the amount is shown as what was actually received. Goods can be returned while
 * a quantity is left and the order isn't cancelled.
 */
function orderRow(order: BranchOrder) {
  const { id, customer, phone, order_no, store_name, status, product, spec } = order
  const { qty, price, amount, need_date, remark } = order
  return row({
    title: customer,
    mark: statusTag(status, COLOURS),
    text: [
      dotted(order_no, store_name),
      dotted(product, spec),
      dotted(
        `${qty} × ${yuan(price)} ${amount === round(qty * price) ? '=' : '，实收'} ${yuan(amount)}`,
        need_date && `交期 ${need_date}`,
      ),
      phone && `📞 ${phone}`,
      remark && `备注：${remark}`,
    ].filter(Boolean),
    buttons: may('store.edit') && [
      statusButtons(BRANCH_STEPS, status, BRANCH_STATES[status].open, (next) =>
        saved(apiPost('/store/orders/update', { id, ...editOf({ status }, { status: next }) })),
      ),
      qty > 0 && !BRANCH_STATES[status].cancelled && button('退货', () => takeBack(order), 'small'),
      button(
        '删',
        () => sendAfterAsking('删除该订单？', () => apiPost('/store/orders/del', { id })),
        'small danger',
      ),
    ],
  })
}

/**
 * An order here holds a single product, while the dialog works with lines, so the order becomes
 * one line under its own id and the answer is read from the first line. The amount the user saw
 * goes along in `seen`, beside the refund.
 */
const takeBack = ({ id, order_no, product: name, price, qty, amount: total }: BranchOrder) =>
  askWhatCameBack({ order_no, lines: [{ id, name, price, qty }], total }, ({ lines, refund }) =>
    apiPost('/store/orders/return', { id, qty: lines[0]!.qty, refund, seen: { amount: total } }),
  )

function storesTab(list: Branch[]) {
  const remove = ({ id }: Branch) =>
    sendAfterAsking('删除该门店？（不影响已有订单）', () => apiPost('/store/del', { id }))
  const storeRow = (store: Branch) =>
    row({
      title: store.name,
      text: [
        dotted(store.manager && `店长 ${store.manager}`, store.phone && `电话 ${store.phone}`),
        store.address || '—',
      ],
      buttons: may('store.edit') && [
        button('编辑', () => editStore(store), 'small'),
        button('删除', () => remove(store), 'small danger'),
      ],
    })
  return [
    may('store.edit') && adding('+ 新增门店', editStore),
    rows(list, storeRow, may('store.edit') ? '还没有门店，点上面新增' : '还没有门店'),
  ]
}

/**
 * One sheet for both cases. A store that is passed in fills the inputs and adds its id to the
 * request; without one the request has no id.
 */
function editStore(held?: Branch) {
  const store = form({
    name: field.text('门店名称', { value: held?.name, required: true, max: 60 }),
    address: field.text('门店地址', { value: held?.address, max: 200 }),
    manager: field.text('店长', { value: held?.manager, max: 60 }),
    phone: field.text('门店电话', { value: held?.phone, as: 'tel', max: 30 }),
  })
  store.sheet(held ? '编辑门店' : '新增门店', '保存', () =>
    saved(apiPost('/store/save', store.body(held && { id: held.id })), { done: '已保存' }),
  )
}

/**
 * `stores` is the ranking from the reply here and hides the module's list of the same name. The
 * statuses are taken from BRANCH_STATES and not from the counts, so one without orders still gets
 * its bar, with 0.
 */
function statsTab({ month, trend, stores, byStatus }: BranchStats) {
  // Keeps the labels of the columns short: 999 stays, 1000 becomes 1k and 12600 becomes 13k.
  const short = (amt: number) => (amt >= 1000 ? `${Math.round(amt / 1000)}k` : amt)
  // At least 1, so that a company without orders doesn't measure its bars against 0.
  const most = Math.max(1, ...Object.values(byStatus))
  return [
    kpis(kpi('本月营业额', yuan(month.amt)), kpi('本月订单', month.n)),
    card(
      '近 14 天营业额',
      columns(
        trend.map(({ d, amt }) => [d, amt]),
        short,
      ),
    ),
    card(
      '门店排行（本月）',
      rows(
        stores,
        ({ name, amt, n }, at) => row({ icon: placeMark(at), title: name, end: `${yuan(amt)} · ${n} 单` }),
        '暂无门店',
      ),
    ),
    card(
      '订单状态分布',
      (Object.keys(BRANCH_STATES) as BranchStatus[])
        .filter((status) => !BRANCH_STATES[status].cancelled)
        .map((status) => barRow(status, byStatus[status] ?? 0, most, COLOURS[status])),
    ),
  ]
}
