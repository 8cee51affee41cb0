/** What to buy, and how fast the stock turns over. */
import { html, nothing } from 'lit-html'
import { DEMO_SUPPLIERS } from '../../../api/demo'
import { inWan, sum } from '../../../api/money'
import { isLow, isNear, needOf, turnover } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { button } from '../../kit/buttons'
import { ask } from '../../kit/dialogs'
import { barRow, fmt, kpi, kpis, tag, tinted } from '../../kit/figures'
import { callout, card, empty, notes, page } from '../../kit/page'
import { table } from '../../kit/table'
import { ifMay, may } from '../../shell/may'
import { ready } from '../../shell/ready'
import { apiGet, apiPost } from '../../shell/rest'
import { backTo, c, show } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state } from '../../shell/state'
import { isDemoCo } from '../../shell/storage/lists'
import { _indT } from '../../shell/industry-words'
import { vendorName, vendorNames } from '../../purchasing/vendors'
import { MATERIALS } from '../materials/records'
import { named } from './pieces'
import { WAREHOUSES, whOf, WSTOCK } from './records'

export async function vReplenish() {
  state.v = 'whs'
  // supplierOf and the place column read vendors, materials and warehouses while the page is
  // drawn, so all of them are awaited first.
  await ready([WSTOCK, WAREHOUSES, MATERIALS], vendorNames())
  // These are rows of stock, not materials: one that is short in two warehouses gives two lines
  // and counts twice.
  const low = WSTOCK.filter(isLow)
  const near = WSTOCK.filter((each) => isNear(each, 1.3))
  // This column and the next are used by both tables. `as const` keeps them tuples of heading and
  // function, as the table expects.
  const place = ['仓库', ({ wh }: StockRow) => whOf(wh).name] as const
  const need = ['建议采购', (each: StockRow) => `${fmt(needOf(each))} ${each.unit}`, 'n'] as const
  c(
    page(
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
          new Set(low.map(supplierOf)).size,
          '家',
          isDemoCo() ? '按类别匹配' : '按默认供应商',
        ),
      ),
      low.length
        ? [
            card(
              '需立即补货',
              table(low, [
                ['物料', ({ name, sku }) => named(name, sku)],
                place,
                [
                  '库存 / 安全线',
                  ({ qty, min, unit }) => html`<b class="toned red">${fmt(qty)}</b> / ${fmt(min)} ${unit}`,
                  'n',
                ],
                need,
                ['建议供应商', supplierOf],
              ]),
            ),
            ifMay(
              'wms.edit',
              button(`📝 生成采购申请（${low.length} 项）`, () => vReplenishApply(low.length), 'main'),
            ),
          ]
        : callout('✅ 所有物料库存充足，暂无补货需求', 'green'),
      near.length
        ? card(
            '接近安全线（建议关注）',
            table(near, [
              ['物料', ({ name }) => name],
              place,
              ['库存 / 安全线', ({ qty, min, unit }) => `${fmt(qty)} / ${fmt(min)} ${unit}`, 'n'],
              need,
            ]),
          )
        : nothing,
    ),
  )
}

/** The demonstration reckons with 80 yuan for any unit, a real company with the prices of its master. */
function estimate(low: StockRow[]) {
  // The lock is for real companies only, since the demonstration's 80 yuan gives no real price
  // away.
  if (!isDemoCo() && !may('prices')) return kpi('建议采购额', '🔒', '', '需授权查看')
  // A material without a price, or one missing from the master, adds nothing to the estimate.
  const priceOf = (sku: string) => (isDemoCo() ? 80 : (MATERIALS.by('sku').get(sku)?.price ?? 0))
  // In the demonstration, needs of 5 and 10 make 15 × 80 = 1200 yuan, which inWan then turns into
  // 万元.
  const yuan = sum(low, (each) => needOf(each) * priceOf(each.sku))
  return kpi('建议采购额', inWan(yuan), '万元', isDemoCo() ? '按均价估算' : '按参考单价估算')
}

/**
 * Picked by position, and the gap skips the second supplier. A change in the order of
 * DEMO_SUPPLIERS would give the categories other suppliers.
 */
const [paper, , ink, packaging, consumables] = DEMO_SUPPLIERS
/**
 * Category and name both pass through _indT, because supplierOf looks up the category as it stands
 * in the stock rows. The map is built once, when the module loads.
 */
const DEMO_SOURCES = new Map(
  Object.entries({ 纸张: paper, 油墨: ink, 包装: packaging, 耗材: consumables }).map(([cat, name]) => [
    _indT(cat),
    _indT(name),
  ]),
)

/**
 * The demonstration goes by category, a real company by the vendor of the material. The `||` also
 * catches an empty name, so a category outside the map, an unknown material and a material without
 * a vendor's name all end in the same text.
 */
function supplierOf({ sku, cat }: StockRow) {
  const material = MATERIALS.by('sku').get(sku)
  return (isDemoCo() ? DEMO_SOURCES.get(cat) : material && vendorName(material)) || '待指定供应商'
}

/**
 * `items` serves only the question. The request carries no list, so what gets ordered is settled
 * by the server.
 */
async function vReplenishApply(items: number) {
  if (!(await ask(`生成采购申请？\n共 ${items} 项物料，将推送采购负责人`))) return
  await saved(apiPost('/wms/doc/replenish'), {
    alert: true,
    // Number and count come from the reply, because the stock may have changed since the page was
    // drawn.
    done: (request) => `采购申请已生成：${request.no}\n${request.items} 项物料\n已推送审批`,
    next: () => show('vWarehouses'),
  })
}

export async function vStockTurn() {
  state.v = 'whs'
  const [moved] = await ready([WSTOCK], apiGet('/wms/docs/month'))
  // Sets the stock held now against this month's movements, which gives one entry per category for
  // the figures, the bars and the table.
  const categories = turnover(WSTOCK, moved)
  // The full length of the bars. The 0.01 keeps it above zero when nothing has moved, and without
  // categories Math.max would otherwise give -Infinity.
  const fastest = Math.max(0.01, ...categories.map(({ turn }) => turn))
  // The limit of 60 days stands in the figure at the top, the bars, the tags and the notes, so a
  // change must reach all of them. The tags are red from 61 days, amber from 31 and green up to
  // 30. Above 900 the table shows a dash, but the category still counts as slow and its bar is
  // red.
  c(
    page(
      {
        back: backTo('返回多仓库', 'vWarehouses'),
        title: '📈 库存周转分析',
        sub: '按类别 · 出库量 / 平均库存',
      },
      kpis(
        kpi('库存类别', categories.length, '类', `${fmt(WSTOCK.length)} 项物料`),
        kpi('本月出库', fmt(sum(moved, (each) => each.out)), '单位', '含发货与领料'),
        kpi('本月入库', fmt(sum(moved, (each) => each.in)), '单位', '采购与退料'),
        kpi('呆滞类别', categories.filter(({ days }) => days > 60).length, '类', '周转 > 60 天', 'wn'),
      ),
      card(
        '周转率（越高越好）',
        categories.length
          ? categories.map(({ cat, turn, days }) =>
              barRow(cat, turn, fastest, days > 60 ? 'red' : 'blue', `${turn} 次`),
            )
          : empty('暂无库存'),
      ),
      card(
        '类别明细',
        table(categories, [
          ['类别', ({ cat }) => cat],
          ['物料数', (each) => each.rows, 'n'],
          ['库存', ({ stock }) => stock, 'n'],
          ['入库', (each) => tinted(`+${fmt(each.in)}`, 'green'), 'n'],
          ['出库', ({ out }) => tinted(`-${fmt(out)}`, 'red'), 'n'],
          ['周转率', ({ turn }) => `${turn} 次`, 'n'],
          [
            '周转天数',
            ({ days }) =>
              days > 900 ? '—' : tag(`${days} 天`, days > 60 ? 'red' : days > 30 ? 'amber' : 'green'),
            'n',
          ],
        ]),
      ),
      notes(
        '周转率 = 本月出库量 / 平均库存（(期初+入库)/2）',
        '周转天数 > 60 天视为呆滞，建议促销或减少采购',
      ),
    ),
  )
}
