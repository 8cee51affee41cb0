/** What lies below its safety line, and what to buy of it. */
import { DEMO_SUPPLIERS } from '../../../api/demo'
import { inLargeUnit, sum } from '../../../api/money'
import { MRP_EDIT, ORDERING } from '../../../api/purchasing/duties'
import { isLow, isNear, needOf } from '../../../api/warehouse/rules'
import type { StockLevel } from '../../../api/warehouse/stock'
import { html, button, link, ways, callout, card, panel, empty } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { fmt, kpi, kpis } from '../../kit/records'
import { table } from '../../kit/table'
import { begunBy, may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { vendorName, vendorNames } from '../vendors'
import { MATERIALS } from '../materials/records'
import { named } from './goods-and-papers'
import { WAREHOUSES, whOf, WSTOCK } from './records'

/**
 * Draws the page of goods that are low or nearly so, with the quantity to buy, the supplier and an
 * estimate of the cost, and sends the purchase request for them. One fetched list of levels is
 * split into both tables, and the low part also feeds the figures. What the request would cover
 * comes as a list of its own, which decides about the button and fills its question. Suppliers and
 * prices have two sources, one for the demonstration company and one for real ones.
 */
export async function vReplenish() {
  // The results come in the order of the requests, after the mirrors named first. The fourth is
  // awaited but not taken: `vendorOf` asks for the names while the page is drawn.
  const [scarce, coming, missing] = await ready(
    [WSTOCK, WAREHOUSES, MATERIALS],
    apiGet('/stock/scarce'),
    apiGet('/pur/coming'),
    apiGet('/wms/doc/replenish'),
    vendorNames(),
  )
  const low = scarce.filter(isLow)
  const near = scarce.filter((each) => isNear(each, 1.3))
  // Shared by both tables. `as const` keeps it a tuple; otherwise its type would widen to an array
  // of strings and functions.
  const place = ['仓库', ({ sku }: StockLevel) => storesOf(sku)] as const
  // Only decides whether the table has the column of what is already requested or ordered; with
  // none it is left out.
  const ordered = low.filter(({ sku }) => coming[sku])
  const need = ['建议采购', (each: StockLevel) => `${fmt(needOf(each))} ${each.unit}`, 'n'] as const
  drawPage(
    {
      back: backTo('返回多仓库', 'vWarehouses'),
      title: '🛒 补货建议',
      sub: '低于安全库存自动生成采购建议',
    },
    kpis(
      kpi('需立即补货', fmt(low.length), '项', '低于安全线', low.length ? 'dn' : ''),
      kpi('接近安全线', fmt(near.length), '项', '建议关注', 'wn'),
      estimate(low),
      kpi(
        '涉及供应商',
        new Set(low.map(vendorOf).filter((name) => name !== NO_VENDOR)).size,
        '家',
        isDemoCompany() ? '按类别匹配' : '按默认供应商',
      ),
    ),
    low.length
      ? [
          !missing.length &&
            callout(
              html`缺的物料都已生成采购申请或订货，还没有到 ${link('查看采购订单', to('vPurchases'))}`,
              'green',
            ),
          card(
            '需立即补货',
            table(
              low,
              [
                ['物料', ({ name, sku }) => named(name, sku)],
                place,
                [
                  '库存 / 安全线',
                  ({ qty, min, unit }) => html`<b class="toned red">${fmt(qty)}</b> / ${fmt(min)} ${unit}`,
                  'n',
                ],
                need,
                ordered.length > 0 && ['已申请或已订', ({ sku }) => coming[sku] ?? '—', 'n'],
                ['建议供应商', vendorOf],
              ],
              { key: ({ sku }) => sku },
            ),
            '',
            'low',
          ),
          may('wms.edit') &&
            missing.length > 0 &&
            button(`📝 生成采购申请（${missing.length} 项）`, () => vReplenishApply(missing), 'main'),
        ]
      : MATERIALS.length
        ? callout('✅ 所有物料库存充足，暂无补货需求', 'green')
        : panel(empty('还没有物料', begunBy('wms.edit', button('＋ 新增原料', to('vMatNew'), 'small main')))),
    near.length > 0 &&
      card(
        '接近安全线（建议关注）',
        table(near, [
          ['物料', ({ name }) => name],
          place,
          ['库存 / 安全线', ({ qty, min, unit }) => `${fmt(qty)} / ${fmt(min)} ${unit}`, 'n'],
          need,
        ]),
      ),
    // Who buys needn't see production, from where the plan is opened too.
    may(MRP_EDIT) &&
      ways(may(ORDERING) && button('📑 新建采购单', to('vPoNew')), button('🎯 按销售订单算料', to('vMRP'))),
  )
}

/** Where some of it lies; where all of it has gone, where it lay. */
function storesOf(sku: string) {
  const rows = WSTOCK.filter((row) => row.sku === sku)
  // With 0 in one store and 40 in another, only the second is named; with 0 in both, both are.
  const held = rows.filter(({ qty }) => qty > 0)
  return (held.length ? held : rows).map(({ wh }) => whOf(wh).name).join('、')
}

/** The demonstration reckons with 80 yuan for any unit, a real company with the prices of its master. */
function estimate(low: StockLevel[]) {
  // Must come before the sum, so that a user of a real company without the right to prices gets a
  // lock and no amount.
  if (!isDemoCompany() && !may('prices')) return kpi('建议采购额', '🔒', '', '需授权查看')
  // A material without a price, or one that the master lacks, adds 0 to the estimate. In the
  // demonstration, needs of 10 and 5 make 15 × 80 = 1200 yuan.
  const priceOf = (sku: string) => (isDemoCompany() ? 80 : (MATERIALS.by('sku').get(sku)?.price ?? 0))
  const yuan = sum(low, (each) => needOf(each) * priceOf(each.sku))
  return kpi('建议采购额', ...inLargeUnit(yuan), isDemoCompany() ? '按均价估算' : '按参考单价估算')
}

/**
 * Taken by position, with the second supplier skipped, so the order of that list matters here.
 */
const [paper, , ink, packaging, consumables] = DEMO_SUPPLIERS
const DEMO_SOURCES: Record<string, string | undefined> = {
  纸张: paper,
  油墨: ink,
  包装: packaging,
  耗材: consumables,
}

/**
 * Also left out when the page counts the suppliers, so both places must use this same text.
 */
const NO_VENDOR = '待指定供应商'

function vendorOf(row: StockLevel) {
  const material = MATERIALS.by('sku').get(row.sku)
  // `||` also catches an empty name, a material that isn't in the master and a category that the
  // demonstration has no supplier for.
  return (isDemoCompany() ? DEMO_SOURCES[row.cat] : material && vendorName(material)) || NO_VENDOR
}

async function vReplenishApply(missing: readonly { name: string; need: number; unit: string }[]) {
  // The question names at most ten goods. With 12 it lists ten and adds 等, while the count before
  // them still says 12.
  const goods = missing.slice(0, 10).map(({ name, need, unit }) => `${name} ${fmt(need)} ${unit}`)
  const others = missing.length > 10 ? ' 等' : ''
  const question = `生成采购申请？\n共 ${missing.length} 项物料，将推送采购负责人\n${goods.join('、')}${others}`
  if (!(await ask(question))) return
  // The request carries no goods; the list above serves only the question.
  await saved(apiPost('/wms/doc/replenish'), {
    alert: true,
    done: (request) => `采购申请已生成：${request.no}\n${request.items} 项物料\n已推送审批`,
    next: () => show('vWarehouses'),
  })
}
