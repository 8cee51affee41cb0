/** Toll work on material that customers bring: what came in, what was made of it, what was lost. */
import { yuan } from '../../api/money'
import { TOLL_STATES, type TollStatus } from '../../api/commerce/rules'
import type { TollOrder, TollStats } from '../../api/commerce/toll-work'
import { editOf } from '../../api/edits'
import { foldedName } from '../../api/names'
import { dayText } from '../../api/times'
import { html, adding, button, ways, card, dotted, callout } from '../kit/page'
import type { Colour } from '../kit/colours'
import { kpi, kpisInLine, tag, row, rows } from '../kit/records'
import { SAMPLE_MATERIAL } from '../shell/words/industry-words'
import { may } from '../shell/session/user'
import { reach } from '../shell/requests/reach'
import { saved, service, together } from '../shell/requests/service'
import { apiGet, apiPost } from '../shell/requests/rest'
import { here, redraw } from '../shell/routing/routing'
import { sendAfterAsking, statusTag } from './merchant-orders'
import { loadDirectory } from '../sales/customers/records'
import { field, form } from '../kit/form'

/**
 * Shows toll orders with their totals and the customers' remaining material, and lets those with
 * the oem.edit right add, update and delete orders. One service loads the figures and the orders
 * together and draws both. New orders and progress are entered on sheets whose forms post to the
 * back end, and each sheet can show a live hint that doesn't stop the entry. Loss rates above one
 * shared limit are marked in the totals and on each order.
 */
const COLOURS: Record<TollStatus, Colour> = {
  待加工: 'amber',
  加工中: 'blue',
  已完成: 'green',
  已结算: 'gray',
}
/**
 * Only the two finished states need words about the fee; the others are shown by their own name.
 */
const MEANINGS: Partial<Record<TollStatus, string>> = {
  已完成: '已完成（加工费待登记应收）',
  已结算: '已结算（加工费已另外收取或记账）',
}
/** Per cent. A higher loss rate is shown in red. */
const USUAL_LOSS = 3
/**
 * The same number limits the request and judges its answer: as many orders as were asked for means
 * that there may be older ones, fewer means that the list is complete.
 */
const shown = reach()

export function vOEM() {
  return service({
    head: { title: '🏭 OEM 来料加工', sub: '客户来料 · 加工收费 · 损耗管控' },
    load: () => together(apiGet('/oem/stats'), apiGet(`/oem/orders?limit=${shown.newest}`)),
    content: ([stats, orders]) => [
      figures(stats),
      may('oem.edit') && adding('+ 新来料登记', addOrder),
      ways(button('刷新', redraw)),
      card(
        '加工单',
        rows(orders, orderRow, may('oem.edit') ? '暂无加工单，点上方「新来料登记」创建' : '暂无加工单'),
        shown.more('更早的加工单', orders.length >= shown.newest),
      ),
    ],
  })
}

/**
 * A remainder below zero, such as 100 brought in and 120 drawn, is shown in red, otherwise in
 * green. The stock card is left out when there is no stock to list.
 */
function figures({ total: { n, fee, lossRate }, stock }: TollStats) {
  const held = rows(stock, ({ customer, material, unit, inq, used, left }) =>
    row({
      title: dotted(customer, material),
      text: html`来料 ${inq}${unit} · 已领 ${used}${unit} ·
      ${tag(`余 ${left}${unit}`, left < 0 ? 'red' : 'green')}`,
    }),
  )
  return [
    kpisInLine(
      kpi('加工单', n),
      kpi('加工费', yuan(fee)),
      kpi('损耗率', `${lossRate}%`, '', '', lossRate > USUAL_LOSS ? 'dn' : ''),
    ),
    stock.length > 0 && card('客户料库存', held),
  ]
}

function orderRow(order: TollOrder) {
  const {
    id,
    customer,
    order_no,
    status,
    material,
    in_qty,
    unit,
    used_qty,
    out_qty,
    loss_qty,
    lossRate,
    fee,
    due_date,
  } = order
  const { done, unbilled } = TOLL_STATES[status]
  // The limit itself still counts as usual: 3% is green, 3.1% red.
  const loss = tag(`${lossRate}%`, lossRate > USUAL_LOSS ? 'red' : 'green')
  return row({
    title: customer,
    mark: statusTag(status, COLOURS),
    text: [
      order_no,
      `材料：${material || '—'}`,
      html`来料 ${in_qty}${unit} · 已领 ${used_qty} · 产出 ${out_qty} · 损耗 ${loss_qty}<span class="whole"
          >（${loss}）</span
        >`,
      dotted(`加工费 ${yuan(fee)}`, due_date && `交期 ${due_date}`),
    ],
    buttons: may('oem.edit') && [
      button('登记加工', () => noteProgress(order), done && !unbilled ? 'small' : 'small main'),
      button(
        '删除',
        () => sendAfterAsking('删除该加工单？', () => apiPost('/oem/orders/del', { id })),
        'small danger',
      ),
    ],
  })
}

async function addOrder() {
  // The customers are fetched before the form is built, because the name field takes them as
  // suggestions. Without data the list is empty and the form still opens.
  const { data = [] } = await here(loadDirectory('customer'))
  const customers = data.map(({ name, label = name }) => label)
  const order = form({
    customer: field.text('客户名称', { required: true, max: 100, suggest: customers }),
    material: field.text(`来料名称（如 ${SAMPLE_MATERIAL}）`, { max: 100 }),
    in_qty: field.number('来料数量', { min: 0 }),
    unit: field.text('来料单位（如 件、张、公斤）', { value: '件', required: true, max: 10 }),
    price: field.number('加工单价（元/件）', { min: 0 }),
    due_date: field.date('交期'),
  })
  // Empty amounts are sent as 0 and an empty due date as null. The day of entry is taken as the
  // day the material came in.
  const save = ({ in_qty = 0, price = 0, due_date, ...texts }: typeof order.draft) => {
    const body = { ...texts, in_qty, price, in_date: dayText(), due_date: due_date || null }
    return saved(apiPost('/oem/orders', body), { alert: true, done: ({ order_no }) => `已创建：${order_no}` })
  }
  order.sheet('新来料登记', '登记', save, {
    // A short name makes a second debtor beside the customer's record.
    live({ customer }) {
      // Names are compared in folded form. With "青禾包装有限公司" on record, typing "青禾" asks whether
      // that customer is meant, the full name gives no hint, and an unknown name is announced as
      // it will be registered. The test for an empty entry is needed because every name contains
      // the empty text.
      const typed = foldedName(customer)
      const alike = customers.filter((name) => foldedName(name).includes(typed))
      if (!typed || alike.some((name) => foldedName(name) === typed)) return false
      const meant = alike.length ? `是不是「${alike[0]}」？` : '将按这个名称登记'
      return callout(`客户档案里没有「${customer}」，${meant}`, 'amber')
    },
  })
}

/** The totals replace the order's own. */
function noteProgress(order: TollOrder) {
  const { id, order_no, used_qty, out_qty, loss_qty, price, status } = order
  const { done, unbilled } = TOLL_STATES[status]
  // The choices appear in the order in which TOLL_STATES declares them.
  const states = Object.keys(TOLL_STATES) as TollStatus[]
  // The fields start from the present totals and take new totals, not additions: with 40 drawn so
  // far and 10 more today, the entry is 50. An order that isn't done yet opens with "加工中"
  // selected, so saving moves a waiting order on unless another state is chosen.
  const progress = form({
    used_qty: field.number(`累计领料数量（已领 ${used_qty}）`, { value: used_qty, min: 0, required: true }),
    out_qty: field.number(`累计产出数量（已产 ${out_qty}）`, { value: out_qty, min: 0, required: true }),
    loss_qty: field.number(`累计损耗数量（已损 ${loss_qty}）`, { value: loss_qty, min: 0, required: true }),
    status: field.select(
      '状态',
      states.map((each) => [each, MEANINGS[each] ?? each] as const),
      { value: done ? status : '加工中', required: true },
    ),
    price: field.number('加工单价（元/件）', {
      value: price,
      min: 0,
      required: true,
      note: '录错了，在这里更正',
    }),
  })
  progress.sheet(
    `登记加工 · ${order_no}`,
    '保存',
    (values, box) =>
      saved(apiPost('/oem/orders/update', { id, ...editOf(order, values) }), {
        failed: '更新失败',
        // After a refusal the sheet is left and the list redrawn, so the next attempt doesn't
        // start from this order's old figures.
        refused: () => (box.leave(), redraw()),
      }),
    {
      // The hint appears only for a settled order whose output has grown, say from 100 to 120. It
      // leaves the state as it is; the user has to choose it.
      live: (draft) =>
        done && !unbilled && (draft.out_qty ?? 0) > out_qty && callout('结算后又做完一批的，请选「已完成」'),
    },
  )
}
