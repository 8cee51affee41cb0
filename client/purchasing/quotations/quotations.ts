/** Suppliers' quotations, compared by material. */
import { yuan } from '../../../api/money'
import { BUYING } from '../../../api/purchasing/duties'
import type { Quotation } from '../../../api/purchasing/quotations/quotations'
import {
  currentQuotations,
  quotationState,
  standing,
  withTax,
} from '../../../api/purchasing/quotations/rules'
import { shortName } from '../../../api/warehouse/vendors'
import { dayText, shortDay } from '../../../api/times'
import { html, adding, callout, card, panel, spread } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { kpi, kpis, tag, tinted, toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { enteredIn } from '../../shell/words/hints'
import { may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { materialChoices, MATERIALS } from '../../warehouse/materials/records'
import { below, lockPanel, named, supplierField } from '../texts'
import { VENDORS } from '../../warehouse/vendors'

/**
 * The keys are the states that quotationState gives. The lookup by status in the table compiles
 * only while each of them has a colour.
 */
const COLOURS = { 有效: 'green', 即将到期: 'amber', 已过期: 'red' } as const

/**
 * Lives outside the screen's function, so the number asked for and the link to earlier quotations
 * draw on the same reach.
 */
const quotationsReach = reach()

/**
 * Fetches the quotations, gives each its state and its standing against others for the same
 * material, and shows the result twice: once for comparison, once as plain details with the tax
 * rate.
 */
export async function vQuotation() {
  const head = { back: backTo('返回采购订单', 'vPurchases'), sub: '报价 · 有效期 · 自动比价' }
  // Leaves before the request, so no quotation is fetched for somebody without the price right.
  if (!may('prices'))
    return lockPanel(
      { ...head, title: '供应商报价单' },
      '价格数据仅管理层可见',
      '供应商报价、采购单价属于敏感数据。',
    )
  // total covers all quotations on record, while rows may hold fewer. The difference decides
  // whether the link to earlier ones is needed.
  const [{ rows, total }] = await ready([], apiGet(`/pur/quotation/list?newest=${quotationsReach.newest}`))
  // Looked up by sku below, so a quotation is compared only with those for the same material among
  // the rows fetched.
  const current = currentQuotations(rows)
  // The state and standing are worked out once here, so the figures and both tables agree. The
  // rows are copied, and the fetched ones stay unchanged.
  const listed = rows.map((each) => ({
    ...each,
    status: quotationState(each),
    ...standing(each.price, current.get(each.sku)),
  }))
  const count = (wanted: string) => listed.filter(({ status }) => status === wanted).length
  const [valid, ending] = [count('有效'), count('即将到期')]
  // Taken as the remainder, so the figures always add up to the total: of 40 with 25 valid and 5
  // ending, 10 are left. Only this way do rows beyond those fetched enter a figure.
  const expired = total - valid - ending
  // In the comparison column, the lowest row says so, a dearer one shows by how much, and a row
  // with neither gets a dash.
  drawPage(
    { ...head, title: '📄 供应商报价单' },
    kpis(
      kpi('报价单', total, '份', '全部记录'),
      kpi('有效报价', valid, '份', '现行可用'),
      kpi('即将到期', ending, '份', '7 天内', 'wn'),
      kpi('已过期', expired, '份', '需重新询价', expired ? 'dn' : ''),
    ),
    may(BUYING) && adding('＋ 录入报价单', to('vQuoNew')),
    card('按物料比价', [
      table(
        listed,
        [
          ['物料', ({ mat, isLowest }) => named(mat, isLowest)],
          [
            '供应商',
            ({ vendor, isLowest }) =>
              html`<span>${shortName(vendor)}</span> ${isLowest ? tag('最低价', 'green') : ''}`,
          ],
          ['含税单价', ({ price, taxIn }) => [yuan(price), below(`含税 ${yuan(taxIn)}`)], 'sum'],
          ['报价日期', ({ quoteDate }) => shortDay(quoteDate)],
          ['有效期', ({ valid }) => shortDay(valid)],
          ['状态', ({ status }) => tag(status, COLOURS[status])],
          [
            '对比',
            ({ isLowest, above }) =>
              isLowest ? toned('最低', 'green') : above ? tinted(`比最低贵 ${yuan(above)}`, 'red') : '—',
          ],
        ],
        { key: ({ id }) => id },
      ),
      quotationsReach.more('查看更早的报价单', listed.length < total),
    ]),
    card(
      '报价明细',
      table(listed, [
        ['单号', ({ id }) => id],
        ['供应商', ({ vendor }) => shortName(vendor)],
        ['物料', ({ mat }) => named(mat), 'name'],
        ['单价', ({ price }) => yuan(price), 'n'],
        ['税率', ({ taxRate }) => `${taxRate}%`, 'n'],
        ['含税价', ({ taxIn }) => html`<b>${yuan(taxIn)}</b>`, 'sum'],
        ['有效期', ({ valid }) => shortDay(valid)],
      ]),
    ),
  )
}

/**
 * Records one supplier's price for one material. Both lists must be there first, as their first
 * entries are the form's defaults.
 */
export async function vQuoNew() {
  await ready([VENDORS, MATERIALS])
  // The price is entered without tax and the rate apart from it. The taxed price isn't a field; it
  // is worked out from the two.
  const entry = form({
    vid: supplierField(),
    sku: field.select('物料', materialChoices(), {
      value: MATERIALS[0]?.sku,
      required: true,
      none: '暂无原料档案',
      note: enteredIn('原料档案', 'vMaterials', MATERIALS),
    }),
    price: field.number('报出单价（元）', { hint: '不含税' }),
    taxRate: field.number('税率(%)', { value: 13, min: 0, max: 100 }),
    valid: field.date('有效期至', { value: dayText(30), required: true }),
  })
  // Only a price above zero is sent; an empty field counts as 0 and gets the message instead.
  // Supplier, material and last day pass through unchanged in others.
  const view = entry.view(
    '保存报价单',
    ({ price = 0, taxRate = 0, ...others }) =>
      price > 0
        ? saved(apiPost('/pur/quotation/save', { ...others, price, taxRate }), {
            alert: true,
            // The message is built from the reply, since the number, the names and the lowest
            // price aren't in the form.
            done: ({ quotation, lowest }) => entered(quotation, lowest),
            next: () => show('vQuotation'),
          })
        : say('请输入报价'),
    {
      // Reckoned again from the current values, with an emptied field as 0. Only the price and
      // rate are sent, so this line is for the eye.
      live: ({ price = 0, taxRate = 0 }) =>
        callout(spread('含税价', toned(yuan(withTax(price, taxRate)), 'blue'))),
    },
  )
  const head = {
    back: backTo('返回报价单', 'vQuotation'),
    title: '录入报价单',
    sub: '录入供应商报价并自动计算含税价',
  }
  drawPage(head, panel(view))
}

/**
 * Tells how the new quotation stands. Both prices compared are those before tax, so a supplier's
 * tax rate doesn't affect the verdict.
 */
function entered({ id, vendor, mat, price, taxIn }: Quotation, lowest: number) {
  // An equal price also counts as lowest: 49 against 49 earns the star, while 52 against 49 names
  // 49 as the price to beat.
  const verdict = price === lowest ? '⭐ 当前为最低价' : `当前最低价 ${yuan(lowest)}`
  return `报价单已录入\n${id}\n${shortName(vendor)}\n${mat} ${yuan(price)}\n含税 ${yuan(taxIn)}\n\n${verdict}`
}
