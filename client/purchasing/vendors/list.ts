/** The supplier master: its cards, and one supplier's page. */
import { inLargeUnit, roughYuan, sum, yuan } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { BUYING } from '../../../api/purchasing/duties'
import { shortTime } from '../../../api/times'
import { type Vendor, VENDOR_STATES, type VendorDetails } from '../../../api/warehouse/vendors'
import { DOCUMENT_KINDS } from '../../../api/warehouse/states'
import type { DocumentPage } from '../../../api/warehouse/stock'
import { html, adding, button, link, card, panel, facts, notes, dotted, stack, spread } from '../../kit/page'
import { asOptions, chips, search } from '../../kit/choices'
import { say } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, tinted, toned, row, rows } from '../../kit/records'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawGone, drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { amount, loadDocuments, documentKindTag } from '../../warehouse/stock/goods-and-papers'
import { WAREHOUSES, WSTOCK } from '../../warehouse/stock/records'
import { hint, lockPanel, named } from '../texts'
import { VENDORS } from '../../warehouse/vendors'
import { suppliedMaterials, suppliedName } from './supplied'
import { isFound } from '../../shell/words/demo-words'
import { older } from '../../shell/requests/reach'

/** Without the price right, these screens are locked. */
type FullVendor = Vendor & VendorDetails
/**
 * The cast adds the fields of `VendorDetails`, which the compiler cannot check. Both screens test
 * the price right before they read the suppliers through this.
 */
const vendors = () => VENDORS as readonly FullVendor[]

function lock() {
  const head = { back: backTo('返回仓储管理', 'vWms'), title: '供应商', sub: '合作供应商名录' }
  lockPanel(head, '供应商数据仅管理层可见', '供应商名录与结算信息属于敏感数据。')
}

/**
 * Draws the supplier list with its search and category filter. The right is tested first, so
 * without it nothing is requested.
 */
export async function vVendors() {
  if (!may('prices')) return lock()
  const [{ month }, accepted] = await ready(
    [VENDORS, WSTOCK],
    apiGet('/pur/order/figures'),
    apiGet('/pur/receipt/accepted'),
  )
  const count = (fits: (vendor: FullVendor) => boolean) => vendors().filter(fits).length
  // These tiles are worked out once, over all suppliers, and stay the same while the user searches
  // or filters. The third shows debts for the demonstration, and accepted goods for a real
  // company.
  const figures = kpis(
    kpi(
      '供应商总数',
      VENDORS.length,
      '家',
      `合作中 ${count(({ st }) => VENDOR_STATES[st].active === true)} 家`,
    ),
    kpi('累计采购', ...inLargeUnit(sum(vendors(), ({ amt }) => amt)), `本月新增 ${roughYuan(month)}`),
    isDemoCompany()
      ? kpi('待付款', ...inLargeUnit(sum(vendors(), ({ amt, paid }) => amt - paid)), '账期内结算', 'wn')
      : kpi('已验收', ...inLargeUnit(sum(Object.values(accepted))), '付款见会计凭证'),
    kpi(
      '高信用',
      count(({ credit }) => credit === 'A'),
      '家',
      '信用等级 A',
    ),
  )
  // The set drops repeated categories and keeps the order of their first appearance, with the
  // choice for all in front. Suppliers without a category would add an empty chip, which the
  // filter removes.
  const cats = asOptions([...new Set(['全部', ...VENDORS.map(({ cat }) => cat)])].filter(Boolean))
  // What the user searches for and has chosen lives in these two variables for as long as the
  // screen does. The page is handed over as a function, so that drawing it again reads their
  // present values.
  let [query, chosen] = ['', '全部']

  // Category and search must both fit. The search covers name, contact and phone.
  const fits = ({ cat, name, contact, phone }: FullVendor) =>
    (chosen === '全部' || cat === chosen) && isFound(query, name, contact, phone)
  drawPage(() => [
    {
      back: backTo('返回仓储管理', 'vWms'),
      title: '🏭 供应商档案',
      sub: `${VENDORS.length} 家供应商 · 采购对账`,
    },
    figures,
    search(query, '搜索供应商 / 联系人 / 手机号', (text) => (query = text)),
    may(BUYING) && adding('＋ 新增供应商', to('vVendorNew')),
    chips(cats, chosen, (cat) => (chosen = cat)),
    rows(
      vendors().filter(fits),
      (vendor) => vendorCard(vendor, accepted[vendor.id]),
      '未找到符合条件的供应商',
    ),
    owedNote(),
  ])
}

/**
 * `accepted` is the worth of goods accepted from this supplier. One without an entry in the
 * figures comes in as undefined and counts as 0.
 */
function vendorCard(vendor: FullVendor, accepted = 0) {
  const { id, name, cat, contact, phone, term, amt, paid, mats } = vendor
  // Red while more was ordered than paid, green once both are equal. It is shown for the
  // demonstration only.
  const owed = toned(yuan(rest(amt, paid)), amt > paid ? 'red' : 'green')
  return row({
    title: name,
    mark: stateTag(vendor),
    text: [
      dotted(id, cat, `${contact} ${phone}`.trim()),
      spread(html`信用 ${grade(vendor)}${term && ` · 账期 ${term}`}`, stars(vendor)),
      isDemoCompany()
        ? html`累计 ${yuan(amt)} · 待付 ${owed}`
        : `累计下单 ${yuan(amt)} · 已验收 ${yuan(accepted)}`,
      html`供应
      ${mats.length ? mats.map((material) => html`${tag(suppliedName(material), 'blue')} `) : '未关联'}`,
    ],
    open: () => show('vVendorDetail', id),
  })
}

/**
 * Draws one supplier's page in two rounds of loading. The documents and accepted sums are
 * requested after the supplier was found, so an unknown id ends without asking for them.
 */
export async function vVendorDetail(id: string) {
  if (!may('prices')) return lock()
  await ready([VENDORS, WSTOCK, WAREHOUSES])
  const vendor = vendors().find((each) => each.id === id)
  if (!vendor) return drawGone('供应商')
  // Used again for the older documents further down, so that these keep to the same supplier and
  // the same page size.
  const query = { vid: id, limit: 1000 }
  const [documents, accepted] = await ready([], loadDocuments(query), apiGet('/pur/receipt/accepted'))
  const { name, cat, term, contact, phone, addr, note, amt, paid, orders } = vendor
  const owed = rest(amt, paid)
  drawPage(() => [
    { back: backTo('返回供应商档案', 'vVendors'), title: html`🏭 ${name} ${stateTag(vendor)}` },
    html`<div class="two">
      ${panel(facts(['编码', id], ['类别', cat], ['账期', term], ['信用等级', grade(vendor)]))}
      ${card(
        '基本信息',
        facts(
          ['联系人', contact],
          ['联系电话', phone && html`${phone} ${dial(phone)}`],
          ['地址', addr],
          ['评级', stars(vendor)],
          ['备注', note],
        ),
      )}
    </div>`,
    card('供应物料', supplies(vendor)),
    card(
      '采购与账务',
      kpis(
        kpi('累计采购额', ...inLargeUnit(amt), `${orders} 笔订单`),
        ...(isDemoCompany()
          ? [
              kpi('累计已付', ...inLargeUnit(paid), '账期结算'),
              kpi('待付款', ...inLargeUnit(owed), owed ? '待结算' : '已结清', 'wn'),
            ]
          : [kpi('已验收', ...inLargeUnit(accepted[id] ?? 0), '付款见会计凭证')]),
        kpi(
          '本月入库',
          documents.list.filter(({ kind }) => DOCUMENT_KINDS[kind].in).length,
          '笔',
          '最近入库记录',
        ),
      ),
    ),
    card('采购记录', [
      documentTable(documents),
      older(documents, (before) => loadDocuments({ ...query, before })),
    ]),
    may(BUYING) && button('编辑供应商', () => show('vVendorEdit', id)),
    owedNote(),
  ])
}

/**
 * Lists the supplier's materials with their stock. `mats` holds codes or, for materials only the
 * schedule's store has, names, and `suppliedMaterials` is keyed in the same way.
 */
function supplies({ mats }: FullVendor) {
  if (!mats.length) return hint('未关联供应物料，可在编辑中添加')
  const known = suppliedMaterials()
  return stack(
    mats.map((material) => {
      // The two lookups can differ: a material may still have a name in the stock records and yet
      // be missing from `known`, which leaves out finished goods, for example. It then gets the
      // gray remark instead of a level.
      const [name, held] = [suppliedName(material), known.get(material)]
      if (!held) return spread(name, tinted('未建库存档案', 'gray'))
      const level = `库存 ${fmt(held.stock)}${held.unit}${held.isLow ? ' ⚠ 预警' : ''}`
      return spread(`${name} ${held.spec ?? ''}`, tinted(level, held.isLow ? 'red' : 'green'))
    }),
  )
}

/**
 * Quantities of outgoing kinds get a minus sign in front, so 5 pieces sent out read as -5.
 */
function documentTable({ list }: DocumentPage) {
  return table(
    list,
    [
      ['单号', ({ no }) => no],
      ['类型', ({ kind }) => documentKindTag(kind), 'state'],
      ['物料', ({ mat }) => named(mat), 'name'],
      ['数量', (document) => `${DOCUMENT_KINDS[document.kind].out ? '-' : ''}${amount(document)}`, 'sum'],
      ['时间', ({ at }) => shortTime(at)],
    ],
    { none: '暂无关联单据' },
  )
}

/** The demonstration's numbers are masked, so nothing is dialled there. */
function dial(phone: string) {
  // A `tel:` link takes the number without its spaces and dashes, so everything but digits and
  // plus signs is dropped: `12-34 56` becomes `123456`.
  return isDemoCompany()
    ? link('📞 拨打', () => say(`拨打 ${phone}（演示）`))
    : html`<a class="link" href="tel:${phone.replace(/[^\d+]/g, '')}">📞 拨打</a>`
}

/**
 * Gives false for the demonstration, whose cards show paid and owed sums instead of the accepted
 * goods that this note explains.
 */
function owedNote() {
  return (
    !isDemoCompany() &&
    notes(
      '累计采购按已下单的采购订单统计。已验收按合格入库计价。仓储采购订单的付款由财务记入会计凭证（借：应付账款），「采购付款管理」只管它自己的采购单',
    )
  )
}

const stateTag = ({ st }: FullVendor) => tag(st, VENDOR_STATES[st].active ? 'green' : 'gray')
/**
 * A is green and B amber. Whatever else stands there is red.
 */
const grade = ({ credit }: FullVendor) =>
  toned(`${credit}级`, credit === 'A' ? 'green' : credit === 'B' ? 'amber' : 'red')

/**
 * Fills up to five signs: 4 gives four full stars and one hollow. `star` must lie between 0 and 5,
 * as `repeat` throws on a negative count. The label tells screen readers the number in place of
 * the signs.
 */
function stars({ star }: FullVendor) {
  return html`<span role="img" aria-label="${star} 星"
    >${tinted('★'.repeat(star), 'amber')}${tinted('☆'.repeat(5 - star), 'gray')}</span
  >`
}
