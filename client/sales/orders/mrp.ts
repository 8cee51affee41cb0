/** Material requirements: reckoned from the sales orders, or from a typed plan. */
import type { DataOf } from '../../../api/contract'
import { unreadText } from '../../../api/csv'
import { roundedYuan } from '../../../api/money'
import { MRP_EDIT, ORDERING } from '../../../api/purchasing/duties'
import type { MaterialRow, Plan, PlanLine, Reckoning } from '../../../api/sales/orders/mrp'
import { isShort, ORDERS_LACK, planLinesOf } from '../../../api/sales/orders/rules'
import {
  html,
  actions,
  adding,
  button,
  callout,
  card,
  panel,
  empty,
  facts,
  note,
  page,
  minuteOf,
  toast,
  type View,
  twoLines,
} from '../../kit/page'
import { toggle } from '../../kit/choices'
import { ask, type Layer, say, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { begunBy, may } from '../../shell/session/user'
import { loaded, saved, service } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, goBack, redraw } from '../../shell/routing/routing'
import { companyKey } from '../../shell/storage/device'
import './sales.css'

/**
 * The reckoned figures stay together with the plan they came from, because saving sends the plan
 * and not the figures.
 */
interface Calculation extends Reckoning {
  plan: { title: string; items: PlanLine[]; include_safe: boolean }
}

/** Each company's calculation that isn't saved yet. It outlives leaving the screen. */
const unsaved = new Map<string, Calculation>()
/**
 * Worked out at each use, so that the map is read under the key of the company in use at that
 * moment.
 */
const thisCompany = () => companyKey('mrp')

export function vMRP() {
  return service({
    frame: (content) =>
      page(
        {
          back: may('mes.view') ? backTo('返回', 'vMes') : ['返回', goBack],
          title: '🎯 物料需求计划',
          sub: '销售订单 → BOM 展开 → 净需求 → 采购建议',
        },
        // Whoever hears that the orders lack something is led to where it is bought.
        html`<div data-record=${ORDERS_LACK}>
          ${actions(
            may(MRP_EDIT) &&
              button(
                '📥 从销售订单推算',
                planFromOrders,
                unsaved.has(thisCompany()) ? '' : 'main',
                '正在推算…',
              ),
            button('刷新', redraw),
          )}
        </div>`,
        content,
      ),
    load: () => apiGet('/mrp/list'),
    content:
      ({ list }) =>
      () => {
        // This runs inside the inner function, so each call looks up the calculation afresh, not
        // just once when the list was loaded. The empty notice needs both to be missing: no
        // calculation and no saved plan.
        const calculation = unsaved.get(thisCompany())
        return [
          may(MRP_EDIT) && adding('+ 新建生产计划', newPlan),
          calculation && calculated(calculation),
          !calculation &&
            !list.length &&
            empty(`还没有生产计划${may(MRP_EDIT) ? '，可从销售订单推算或新建' : ''}`, begunBy(MRP_EDIT)),
          list.length > 0 && card('历史计划', rows(list, planRow)),
        ]
      },
  })
}

function calculated({ rows: materials, need_amount, plan }: Calculation) {
  const clear = () => unsaved.delete(thisCompany())
  // Posts only the plan. The message takes its number, count and amount from the answer, not from
  // the figures on the screen.
  const savePlan = () =>
    saved(apiPost('/mrp/save', plan), {
      done: (kept) => `已保存 ${kept.plan_no}，需采购 ${kept.need_count} 项 ${roundedYuan(kept.need_amount)}`,
      // The calculation is dropped before the redraw. In the other order the page would show it
      // once more beside the plan just saved.
      next: () => (clear(), redraw()),
    })
  // The stock column compares stock with gross need alone, so it can be green while something is
  // still needed. With gross 100, stock 110 and safety stock 20, stock is green, yet the net need
  // is 100 − 110 + 20 = 10 and red.
  return [
    kpis(
      kpi('物料项', materials.length, '种'),
      kpi('需采购', materials.filter(isShort).length, '种'),
      kpi('采购金额', roundedYuan(need_amount), '', '估算'),
    ),
    panel(
      table(materials, [
        ['物料', ({ mat_name, sku, safe_qty }) => twoLines(mat_name, `${sku} · 安全 ${safe_qty}`)],
        ['毛需求', ({ gross_qty }) => fmt(gross_qty), 'n'],
        [
          '库存',
          ({ stock_qty, gross_qty }) => tinted(fmt(stock_qty), stock_qty < gross_qty ? 'red' : 'green'),
          'n',
        ],
        ['净需求', ({ net_qty }) => tinted(fmt(net_qty), net_qty > 0 ? 'red' : 'gray'), 'n'],
        [
          '建议采购',
          (each) => html`<span class=${isShort(each) ? 'sales-short' : ''}>${suggestion(each)}</span>`,
          'n',
        ],
      ]),
    ),
    actions(may(MRP_EDIT) && button('保存计划', savePlan, 'main'), button('清空', clear)),
  ]
}

/**
 * `word` goes before the quantity only for a short material: with `采` and a suggestion of 40 it
 * reads `采40` in red. Anything else gets a green tick, whatever the word.
 */
const suggestion = (material: MaterialRow, word = '') =>
  isShort(material) ? tinted(`${word}${fmt(material.suggest_qty)}`, 'red') : tinted('✓', 'green')

function planRow({ id, title, plan_no, at, need_count, need_amount }: Plan) {
  return row({
    key: plan_no,
    title,
    text: `${plan_no} · ${minuteOf(at)}`,
    end: twoLines(tinted(`${need_count} 项`, 'red'), roundedYuan(need_amount)),
    open: () => showPlan(id),
  })
}

function newPlan() {
  // `getMonth` counts from 0, so December gives 11 + 1 = 12 in the proposed title.
  const entry = form({
    title: field.text('计划名称', { value: `${new Date().getMonth() + 1}月生产计划`, max: 100 }),
    text: field.text('生产计划', {
      lines: 6,
      hint: 'P001\t500\t2026-12-20\nP002\t200',
      note: '每行一个产品：产品编码 | 数量 | 交期（可选），用逗号或 Tab 分隔',
    }),
    include_safe: field.toggle('考虑安全库存（净需求 = 毛需求 − 库存 + 安全库存）', { value: true }),
  })
  entry.sheet('新建生产计划', '开始运算', ({ title, text, include_safe }) => {
    const { items, unread } = planLinesOf(text)
    // One unreadable line stops the whole plan, so that nobody gets a reckoning that silently
    // lacks a product.
    if (unread.length) return say(`${unreadText(unread)}\n每行请写产品编码和数量，数量请填数字`)
    if (!items.length) return toast('请填写生产计划', false)
    // This only reckons. The result lives in `unsaved` until `savePlan` posts the plan.
    return saved(apiPost('/mrp/calc', { items, include_safe }), {
      failed: '运算失败',
      next(reckoning) {
        // The request has no title, so it is added here for the later save. A new result replaces
        // the company's earlier unsaved one.
        unsaved.set(thisCompany(), { ...reckoning, plan: { title, items, include_safe } })
        // A missing BOM is only a warning: the calculation is kept with the rows that could be
        // reckoned.
        if (reckoning.miss.length) toast(`缺少 BOM：${reckoning.miss.join('、')}`, false)
      },
    })
  })
}

/**
 * Unlike `newPlan`, this goes nowhere near `unsaved`: the answer brings its own `plan_id`, which
 * the purchase request then refers to.
 */
const planFromOrders = () => saved(apiPost('/mrp/from-so', {}), { failed: '推算失败', next: shortageSheet })

function shortageSheet(plan: DataOf<'POST /mrp/from-so'>) {
  const { plan_id, plan_no, so_count, items, miss, need_amount } = plan
  const short = plan.rows.filter(isShort)
  // Lists the materials of one source that have a net need, such as `外盒 20个`. The empty array
  // makes `flatMap` drop the others. If none remain the result is an empty string, which also
  // keeps its callout away.
  const lacking = (from: MaterialRow['from']) =>
    plan.rows
      .flatMap((each) =>
        each.from === from && each.net_qty ? `${each.mat_name} ${fmt(each.net_qty)}${each.unit}` : [],
      )
      .join('、')
  const [toMake, toCome] = [lacking('自制'), lacking('客户')]
  /** What the user doesn't want to buy now. */
  const left = new Set<string>()
  // `delete` tells whether the code was there, so one expression turns it both ways: the first tap
  // finds nothing and adds it, the second removes it.
  const turn = (sku: string) => left.delete(sku) || left.add(sku)
  // Everything short is chosen at first, since `left` holds the exceptions. With A, B and C short
  // and B in `left`, A and C are ordered.
  const chosen = () => short.flatMap(({ sku }) => (left.has(sku) ? [] : sku))
  const orderShortages = (box: Layer) =>
    saved(apiPost('/mrp/to-po', { plan_id, skus: chosen() }), {
      done: ({ po_no, waits }) => `已生成采购单 ${po_no}${waits ? '，待审批' : ''}`,
      // The sheet closes first, then the page beneath it is drawn anew.
      next: () => (box.close(), redraw()),
    })
  // The parts come from a function, so the count on the button follows `left` whenever it runs
  // again. With nothing chosen the button is gone, and no empty order can be sent from here. If
  // nothing is short, the text tells apart a missing BOM, goods in transit and plain sufficient
  // stock, in that order.
  sheet('物料需求推算', (box) => [
    html`<p class="note">${plan_no} · ${so_count} 张销售订单</p>`,
    panel(facts(...items.map(({ product_name, qty }) => [product_name || '—', `×${fmt(qty)}`] as const))),
    miss.length > 0 && callout(html`缺 BOM：${miss.join('、')}`, 'red'),
    toMake && callout(`自制件还缺：${toMake}。不用采购，订单「转生产」时生成工单`),
    toCome && callout(`客户供料还缺：${toCome}。请客户送来`, 'amber'),
    card(
      `缺料清单（${short.length} 项 · 建议采购 ${roundedYuan(need_amount)}）`,
      rows(
        short,
        (each) =>
          shortageRow(
            each,
            may(ORDERING) && toggle(`采购 ${each.mat_name}`, !left.has(each.sku), () => turn(each.sku)),
          ),
        miss.length && !plan.rows.length
          ? '没有 BOM，无法推算用料'
          : plan.rows.some(({ in_transit }) => in_transit)
            ? '库存加上已申请、已订的货已够，无需另外采购'
            : '库存充足，无需采购',
      ),
    ),
    chosen().length > 0 &&
      may(ORDERING) &&
      actions(button(`一键生成采购单（${chosen().length} 项）`, () => orderShortages(box), 'main')),
  ])
}

function shortageRow(material: MaterialRow, choice: View) {
  const { mat_name, unit, gross_qty, stock_qty, in_transit, unconverted, safe_qty } = material
  const { net_qty, suggest_qty, amount } = material
  // The part in transit appears only when there is some. Gross 100, stock 30, transit 20 and
  // safety 10 read as 100 − 30 − 20 + 10 = 60.
  const transit = in_transit ? ` − 在途 ${in_transit}` : ''
  // An amount of 0 is shown as not priced. Goods on the way in another unit can't enter the sum,
  // so they get a line of their own.
  return row({
    title: mat_name,
    text: [
      `毛需求 ${gross_qty} − 库存 ${stock_qty}${transit} + 安全 ${safe_qty} = 净需求 ${net_qty}`,
      `预估金额 ${amount ? roundedYuan(amount) : '—（未定价）'}`,
      ...(unconverted ? [tinted(`另有在途 ${unconverted.join('、')}，单位不同，未计入`, 'amber')] : []),
    ],
    end: twoLines(tinted(`采购 ${suggest_qty} ${unit}`, 'red'), choice),
  })
}

async function showPlan(id: number) {
  const detail = await loaded(apiGet(`/mrp/detail?id=${id}`))
  // Without a detail there is nothing to show, so no sheet opens.
  if (!detail) return
  async function deletePlan(box: Layer) {
    // Nothing is sent until the user confirms. The sheet shows the deleted plan, so it closes
    // before the list is redrawn.
    if (await ask('删除该计划？'))
      await saved(apiPost('/mrp/del', { id }), { done: '已删除', next: () => (box.close(), redraw()) })
  }
  const products = rows(detail.items, ({ product_name, qty, due_date }) =>
    row({ title: product_name || '—', end: `${fmt(qty)} · ${due_date || '—'}` }),
  )
  // Uses the same `isShort` test for the amber edge as `suggestion` does for its text, so the two
  // can't disagree.
  const materials = rows(detail.rows, (each) =>
    row({
      title: each.mat_name,
      text: `毛${fmt(each.gross_qty)} · 存${fmt(each.stock_qty)}`,
      end: suggestion(each, '采'),
      edge: isShort(each) ? 'amber' : undefined,
    }),
  )
  sheet(detail.plan.title, (box) => [
    note(detail.plan.plan_no),
    card('生产计划', products),
    card('物料需求', materials),
    may(MRP_EDIT) && actions(button('删除计划', () => deletePlan(box), 'danger')),
  ])
}
