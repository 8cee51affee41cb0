/** Toll work on material that customers bring: what came in, what was made of it, what was lost. */
import { html, nothing } from 'lit-html'
import { TOLL_STATES, type TollStatus } from '../../api/commerce/rules'
import type { TollOrder, TollStats } from '../../api/commerce/toll-work'
import { editOf } from '../../api/edits'
import { foldedName } from '../../api/names'
import { dayText } from '../../api/times'
import { adding, button, link, ways, card, dotted, toast } from '../kit/page'
import type { Colour } from '../kit/colours'
import { askText, askWhich } from '../kit/dialogs'
import { kpi, kpisInLine, tag, row, rows } from '../kit/records'
import { SAMPLE_MATERIAL } from '../shell/words/industry-words'
import { ifMay, may } from '../shell/session/user'
import { reach } from '../shell/requests/reach'
import { loaded, saved, service, together } from '../shell/requests/service'
import { apiGet, apiPost } from '../shell/requests/rest'
import { here, redraw } from '../shell/routing/routing'
import { askDay, askNumber, deleteAfter, saveAndShow, statusTag } from './merchant-orders'

const COLOURS: Record<TollStatus, Colour> = {
  待加工: 'amber',
  加工中: 'blue',
  已完成: 'green',
  已结算: 'gray',
}
const MEANINGS: Partial<Record<TollStatus, string>> = {
  已完成: '已完成（加工费待登记应收）',
  已结算: '已结算（加工费已另外收取或记账）',
}
/** Per cent. A higher loss rate is shown in red. */
const USUAL_LOSS = 3
const shown = reach()
const tollOrders = () => apiGet(`/oem/orders?limit=${shown.newest}`)

export function vOEM() {
  return service({
    head: { title: '🏭 OEM 来料加工', sub: '客户来料 · 加工收费 · 损耗管控' },
    load: () => together(apiGet('/oem/stats'), tollOrders()),
    content: ([stats, orders]) => [
      figures(stats),
      ifMay('oem.edit', adding('+ 新来料登记', addOrder)),
      ways(button('刷新', redraw)),
      card(
        '加工单',
        rows(orders, orderRow, may('oem.edit') ? '暂无加工单，点上方「新来料登记」创建' : '暂无加工单'),
        shown.more('更早的加工单', orders.length >= shown.newest),
      ),
    ],
  })
}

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
      kpi('加工费', `¥${fee}`),
      kpi('损耗率', `${lossRate}%`, '', '', lossRate > USUAL_LOSS ? 'dn' : ''),
    ),
    stock.length ? card('客户料库存', held) : nothing,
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
  const loss = tag(`${lossRate}%`, lossRate > USUAL_LOSS ? 'red' : 'green')
  return row({
    title: customer,
    mark: statusTag(status, COLOURS),
    text: [
      order_no,
      `材料：${material || '—'}`,
      html`来料 ${in_qty}${unit} · 已领 ${used_qty} · 产出 ${out_qty} · 损耗 ${loss_qty}<span
          class="toll-loss"
          >（${loss}）</span
        >`,
      [
        may('oem.edit') ? link(`加工费 ¥${fee}`, () => correctPrice(order)) : `加工费 ¥${fee}`,
        due_date && ` · 交期 ${due_date}`,
      ],
    ],
    buttons: may('oem.edit') && [
      button('登记加工', () => noteProgress(order), done && !unbilled ? 'small' : 'small main'),
      button(
        '删除',
        () => deleteAfter('删除该加工单？', () => apiPost('/oem/orders/del', { id })),
        'small danger',
      ),
    ],
  })
}

async function addOrder() {
  const typed = (await askText('客户名称'))?.trim()
  const of = typed && (await customerMeant(typed))
  if (of) await enterMaterial(of)
}

const MOST_OFFERED = 20

/** The customer's record: a short name would make a second debtor beside it. Nothing when the user cancels. */
async function customerMeant(typed: string): Promise<Pick<TollOrder, 'customer' | 'party'> | undefined> {
  const { data = [] } = await here(apiGet('/archive/directory?kind=customer'))
  const wanted = foldedName(typed)
  const named = data.filter(({ name }) => foldedName(name) === wanted)
  const alike = data.filter(({ name }) => {
    const held = foldedName(name)
    return held.includes(wanted) || wanted.includes(held)
  })
  if (!alike.length) return { customer: typed }
  if (named.length === 1) return { customer: named[0]!.name, party: named[0]!.id }
  const offered = (named.length ? named : alike.slice(0, MOST_OFFERED)).map(
    ({ id, name, label = name }) => [id, label] as const,
  )
  const party = await askWhich(
    named.length
      ? `有 ${named.length} 家客户叫「${typed}」，是哪一家？`
      : `客户档案里没有「${typed}」，是下面的哪一家？`,
    named.length ? offered : [...offered, ['', `都不是，按「${typed}」登记`] as const],
  )
  if (party === undefined) return undefined
  return party ? { customer: data.find(({ id }) => id === party)!.name, party } : { customer: typed }
}

async function enterMaterial(of: Pick<TollOrder, 'customer' | 'party'>) {
  const material = await askText(`来料名称（如 ${SAMPLE_MATERIAL}）`)
  if (material === null) return
  const in_qty = await askNumber('来料数量')
  if (in_qty === null) return
  const unit = await askText('来料单位（如 件、张、公斤）', '件')
  if (unit === null) return
  if (!unit.trim()) return toast('请填写来料单位', false)
  const price = await askNumber('加工单价（元/件）')
  if (price === null) return
  const due = await askDay('交期（YYYY-MM-DD，可空）')
  if (due === null) return
  const order = { ...of, material, in_qty, unit, price, in_date: dayText(), due_date: due || null }
  await saved(apiPost('/oem/orders', order), {
    alert: true,
    done: ({ order_no }) => `已创建：${order_no}`,
    next: redraw,
  })
}

async function correctPrice({ id, price: was }: TollOrder) {
  const price = await askNumber('加工单价录错了？请输入正确的单价（元/件）', was)
  if (price === null) return
  await saveAndShow(apiPost('/oem/orders/update', { id, ...editOf({ price: was }, { price }) }))
}

/** The answers replace the order's totals, so they are asked beside those that stand there now. */
async function noteProgress({ id }: TollOrder) {
  const data = await loaded(tollOrders())
  if (!data) return
  const order = data.find((each) => each.id === id)
  if (!order) return redraw()
  const used_qty = await askNumber(`累计领料数量（已领 ${order.used_qty}）`, order.used_qty)
  if (used_qty === null) return
  const out_qty = await askNumber(`累计产出数量（已产 ${order.out_qty}）`, order.out_qty)
  if (out_qty === null) return
  const loss_qty = await askNumber(`累计损耗数量（已损 ${order.loss_qty}）`, order.loss_qty)
  if (loss_qty === null) return
  const { done, unbilled } = TOLL_STATES[order.status]
  const more = done && !unbilled && out_qty > order.out_qty ? '\n结算后又做完一批的，请选「已完成」' : ''
  const status = await askWhich(
    `状态（现在是「${order.status}」）${more}`,
    (Object.keys(TOLL_STATES) as TollStatus[]).map((each) => [each, MEANINGS[each] ?? each] as const),
  )
  if (status === undefined) return
  const progress = { used_qty, out_qty, loss_qty, status }
  await saveAndShow(apiPost('/oem/orders/update', { id, ...editOf(order, progress) }), {
    alert: true,
    failed: '更新失败',
  })
}
