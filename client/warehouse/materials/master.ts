/** The material master: its list, its categories, and one material. */
import { groupBy } from '../../../api/groups'
import { inLargeUnit, round, sum, yuan } from '../../../api/money'
import { ORDERING } from '../../../api/purchasing/duties'
import { shortTime } from '../../../api/times'
import { shortName } from '../../../api/warehouse/vendors'
import type { Material } from '../../../api/warehouse/materials'
import {
  html,
  actions,
  adding,
  button,
  link,
  links,
  ways,
  card,
  panel,
  empty,
  facts,
  notes,
} from '../../kit/page'
import { search } from '../../kit/choices'
import { fmt, kpi, kpis, tag, toned } from '../../kit/records'
import { table } from '../../kit/table'
import { begunBy, may } from '../../shell/session/user'
import { vendorName, vendorNames } from '../vendors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, chosenHere, drawPage, show, to } from '../../shell/routing/routing'
import { amount, documentKindTag, loadDocuments } from '../stock/goods-and-papers'
import { categoryName, lowCodes, WAREHOUSES, whOf, WSTOCK } from '../stock/records'
import { MATERIALS } from './records'
import { isFound } from '../../shell/words/demo-words'

export async function vMaterials() {
  // The result of vendorNames is not kept, but it has to be awaited: the search and the tables
  // below call vendorName without waiting.
  const [scarce] = await ready([MATERIALS, WSTOCK], apiGet('/stock/scarce'), vendorNames())
  // Grouped from the whole master, so the figures at the top stay the same while the user
  // searches. The cards below are grouped again from what was found.
  const categories = [...groupBy(MATERIALS, categoryName)]
  const low = lowCodes(scarce)
  const lacking = countLow(MATERIALS, low)
  // Kept outside the drawing function, so that the text in the search field is still there when
  // the page is drawn again.
  const view = chosenHere({ query: '' })
  // A function and not a list, because each drawing has to filter with the query as it is then.
  // Code, name, specification and vendor are searched.
  const found = () =>
    MATERIALS.filter((each) => isFound(view.query, each.sku, each.name, each.spec, vendorName(each)))
  // drawPage gets a function here, and what stands inside is worked out anew at each drawing.
  // `low`, `lacking` and `categories` stand outside and keep their values until the screen is
  // opened again.
  drawPage(() => [
    {
      back: backTo('返回仓储', 'vWms'),
      title: '📋 原料档案',
      sub: '物料主数据 · 规格 · 供应商 · 库存标准',
    },
    kpis(
      kpi('物料种类', fmt(MATERIALS.length), '种', '在册原料'),
      kpi('物料类别', categories.length, '类', categories.map(([cat]) => cat).join('/')),
      kpi('低库存', fmt(lacking), '项', '低于安全线', lacking ? 'wn' : ''),
      may('prices')
        ? kpi('档案金额', ...inLargeUnit(valueOf(MATERIALS)), '库存估值')
        : kpi('档案金额', '🔒', '', '需授权查看'),
    ),
    may('wms.edit') && adding('＋ 新增原料', to('vMatNew')),
    ways(
      button('🏷 类别管理', () => show('vMatCat')),
      button('⏳ 保质期预警', to('vLotExpiry')),
      button('🧩 BOM 配方', () => show('vBOM')),
      button('📈 原料价格波动趋势', () => show('vPriceTrend')),
      may('prices') && button('🧮 原料成本结构分析', () => show('vCostStruct')),
    ),
    categories.length
      ? [
          search(view.query, '搜索编码 / 名称 / 规格 / 供应商', (text) => (view.query = text)),
          [...groupBy(found(), categoryName)].map(([cat, materials]) =>
            card(html`${cat}（${fmt(materials.length)} 种）`, materialTable(materials, low)),
          ),
          !found().length && panel(empty('没有找到')),
        ]
      : panel(
          empty(
            may('wms.edit') ? '还没有原料，点「＋ 新增原料」建立第一份档案' : '还没有原料',
            begunBy('wms.edit'),
          ),
        ),
  ])
}

/**
 * `low` is passed in, so that the warnings in the rows and the number at the top rest on the same
 * set. A price that is undefined shows as a lock, and 0 as a dash.
 */
function materialTable(materials: Material[], low: Set<string>) {
  return table(materials, [
    ['编码', ({ sku }) => sku],
    ['名称', ({ name }) => name, 'name'],
    ['规格', ({ spec }) => spec],
    ['单位', ({ unit }) => unit],
    ['供应商', (each) => shortName(vendorName(each))],
    ['单价', ({ price }) => priceText(price), 'sum'],
    ['安全库存', ({ sku, min }) => (low.has(sku) ? toned(`${fmt(min)} ⚠`, 'red') : min), 'n'],
    ['库位', ({ loc }) => loc],
    [
      '操作',
      ({ sku }) =>
        links(
          link('详情', () => show('vMatDetail', sku)),
          may('wms.edit') && link('编辑', () => show('vMatEdit', sku)),
        ),
    ],
  ])
}

/**
 * Goes through the materials and not through the set, so that it can count within one category as
 * well as in the whole master.
 */
const countLow = (materials: readonly Material[], low: Set<string>) =>
  materials.filter(({ sku }) => low.has(sku)).length

/** What all warehouses hold of these materials is worth. */
function valueOf(materials: readonly Material[]) {
  // The sum runs over the whole stock, whatever materials were passed. Codes outside them, and
  // materials without a price, count as 0. With A at 2 yuan and 10 in stock, B without a price and
  // 5 in stock, and C not passed, the result is 20. Rounding comes last, so errors don't add up
  // row by row.
  const prices = new Map(materials.map(({ sku, price = 0 }) => [sku, price]))
  return round(sum(WSTOCK, ({ sku, qty }) => qty * (prices.get(sku) ?? 0)))
}

/** The price of one unit; 0 means that nobody has entered one. */
const priceText = (price?: number, unit = '') =>
  price === undefined ? '🔒' : price ? `${yuan(price)}${unit && `/${unit}`}` : '—'

/**
 * The categories come from the materials themselves, so one without a material has no line. Each
 * line takes its value and its low count from the same helpers as the list, which keeps the two
 * pages in agreement.
 */
export async function vMatCat() {
  const [scarce] = await ready([MATERIALS, WSTOCK], apiGet('/stock/scarce'))
  const low = lowCodes(scarce)
  drawPage(
    { back: backTo('返回原料档案', 'vMaterials'), title: '🏷 物料类别', sub: '按类别统计' },
    panel(
      table(
        [...groupBy(MATERIALS, categoryName)],
        [
          ['类别', ([cat]) => cat],
          ['物料数', ([, materials]) => `${fmt(materials.length)} 种`, 'n'],
          ['库存金额', ([, materials]) => (may('prices') ? yuan(valueOf(materials)) : '🔒'), 'n'],
          [
            '低库存',
            ([, materials]) => {
              // Zero becomes a dash, so that the red numbers stand out.
              const lacking = countLow(materials, low)
              return lacking ? toned(lacking, 'red') : '—'
            },
            'n',
          ],
        ],
        {
          none: empty('暂无数据', begunBy('wms.edit', button('＋ 新增原料', to('vMatNew'), 'small main'))),
        },
      ),
    ),
    notes('库存金额按参考单价估算'),
  )
}

export async function vMatDetail(sku: string) {
  // Stock, warehouses and vendor names are awaited along with the material, because the tables
  // read them while drawing. Of the documents, 8 at most are asked for.
  const [scarce, documents] = await ready(
    [MATERIALS, WSTOCK, WAREHOUSES],
    apiGet('/stock/scarce'),
    loadDocuments({ sku, limit: 8 }),
    vendorNames(),
  )
  const back = backTo('返回原料档案', 'vMaterials')
  const material = MATERIALS.by('sku').get(sku)
  // vMatEdit sends unknown codes here too, so this page must cope with a material that isn't in
  // the master.
  if (!material) return drawPage({ back }, empty('没有这种物料'))
  const { name, spec, unit, price, min, shelf, std, use, loc } = material
  const cat = categoryName(material)
  // One row for each place that holds the material. The location in that table is the row's own,
  // while `loc` from the master is only the default.
  const stock = WSTOCK.filter((each) => each.sku === sku)
  // One verdict for the material as a whole, taken from the server's answer. So each warehouse in
  // the stock table bears the same tag, whatever its own quantity is.
  const isLow = lowCodes(scarce).has(sku)
  // The basic facts are written as an object for the sake of its type: a new field of Material is
  // an error until it gets a line here or is excluded like `vid`. Object.values then drops the
  // keys and keeps the order as written. In the table of documents, a line without a unit takes
  // the material's.
  return drawPage(
    { back, title: name, sub: html`${sku} · ${cat}` },
    kpis(
      kpi('当前库存', fmt(sum(stock, ({ qty }) => qty)), unit, `共 ${stock.length} 个仓库`),
      kpi('安全库存', fmt(min), unit, '各仓合计低于则预警'),
      kpi('单价', priceText(price), price ? `/${unit}` : '', '最新采购价'),
      kpi('保质期', shelf, '月', '储存要求'),
    ),
    card(
      '基本档案',
      facts(
        ...Object.values({
          sku: ['物料编码', sku],
          name: ['物料名称', name],
          cat: ['物料类别', cat],
          spec: ['规格型号', spec],
          unit: ['计量单位', unit],
          vendor: ['默认供应商', vendorName(material)],
          supplied: ['客户供料', material.supplied ? '是' : '否'],
          price: ['参考单价', priceText(price, unit)],
          min: ['安全库存', `${fmt(min)} ${unit}`],
          shelf: ['保质期', `${shelf} 个月`],
          std: ['执行标准', std],
          use: ['主要用途', use],
          loc: ['默认库位', loc],
        } satisfies Record<Exclude<keyof Material, 'vid' | 'pricedBy'>, [string, unknown]>),
      ),
    ),
    card(
      '各仓库库存',
      table(
        stock,
        [
          ['仓库', ({ wh }) => whOf(wh).name],
          ['库位', (each) => each.loc],
          ['数量', amount, 'sum'],
          ['安全线', () => min, 'n'],
          ['状态', () => (isLow ? tag('低库存', 'red') : tag('正常', 'green'))],
        ],
        { none: '暂无库存' },
      ),
    ),
    card(
      '出入库记录',
      table(
        documents.list,
        [
          ['单号', ({ no }) => no],
          ['类型', ({ kind }) => documentKindTag(kind), 'state'],
          ['数量', (each) => amount({ qty: each.qty, unit: each.unit || unit }), 'sum'],
          ['关联', ({ rel }) => rel],
          ['日期', ({ at }) => shortTime(at)],
        ],
        { none: '暂无记录' },
      ),
    ),
    actions(
      may('wms.edit') && button('✏ 编辑档案', () => show('vMatEdit', sku)),
      may(ORDERING) && button('📑 发起采购', to('vPoNew')),
    ),
  )
}
