/** The paper calculator, which reckons while the user types. */
import { groupBy } from '../../../../api/groups'
import { yuan, sum } from '../../../../api/money'
import { orderFigures, paperOf, sheetFigures } from '../../../../api/production/structure/paper-calculators'
import { html, stack, button, link, card, empty, sideBySide, toast } from '../../../kit/page'
import { fmt, tag, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { leading } from '../../../shell/words/hints'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { MATERIALS } from '../../../warehouse/materials/records'
import { lowCodes, WSTOCK, usableStock } from '../../../warehouse/stock/records'
import { LOCAL_MATERIALS } from '../../orders/schedule/records'
import type { LocalMaterial } from '../../orders/schedule/types'
import { resultPanel } from './result'

/**
 * The forms are made here, so each opening begins with the example figures. Nothing is sent for
 * the reckoning: the two result panels are worked out from the drafts whenever the page is drawn.
 */
export async function vPaperCalc() {
  // In the demo a stock equal to the warning line already counts as low: 50 with a line of 50 is
  // marked. Other companies get the mark from the back end's list of scarce goods.
  const papers = isDemoCompany()
    ? LOCAL_MATERIALS.filter(({ cat }) => cat.includes('纸')).map((each) => ({
        ...each,
        isLow: each.stock <= each.warn,
      }))
    : await papersInStock()
  const figure = (label: string, value: number) => field.number(label, { value })
  const paper = form({
    gsm: figure('克重 g/m²', 157),
    price: figure('纸价 元/吨', 6800),
    sl: figure('大纸长 mm', 1092),
    sw: figure('大纸宽 mm', 787),
  })
  const order = form({
    fl: figure('成品长 mm', 285),
    fw: figure('成品宽 mm', 210),
    qty: figure('份数', 10_000),
    add: figure('加放率 %', 3),
  })

  function pcUse(stocked: StockedPaper) {
    // A blank unit is reckoned as "令", the same unit `paperRow` shows for it. An empty answer
    // means that weight and size are not recorded; then the typed figures stay untouched and the
    // user is told.
    const found = paperOf({ ...stocked, unit: stocked.unit || '令' })
    if (!Object.keys(found).length) return toast(`${stocked.name} 没有登记克重和尺寸，请直接填写`, false)
    paper.set(found)
    return toast(`已带入 ${stocked.name}${found.price ? `（折算 ${yuan(found.price)}/吨）` : ''}`)
  }
  // Passed as a function so that the figures follow the typing. The second panel reads both
  // drafts, as the cost of an order depends on the paper's weight and price too.
  drawPage(() => [
    {
      title: '📐 纸张核算',
      sub: '克重换算 · 用纸量 · 成本估算',
    },
    html`<div class="two">
      ${card('① 单张纸重与单价', stack(sideBySide(paper.fields()), resultPanel(sheetFigures(paper.draft))))}
      ${card('② 用纸量与纸费', stack(sideBySide(order.fields()), resultPanel(orderFigures(paper.draft, order.draft))))}
    </div>`,
    card(
      '③ 当前纸张库存',
      rows(
        papers,
        (each) => paperRow(each, () => pcUse(each)),
        empty(html`<b>还没有纸张类物料</b>${leading('到「物料库存」里添加，这里会自动列出', 'vMatHome')}`),
      ),
      link('全部物料库存 ›', () => show(isDemoCompany() ? 'vMatHome' : 'vStock')),
    ),
  ])
}

interface StockedPaper extends Pick<LocalMaterial, 'name' | 'spec' | 'unit' | 'price' | 'stock' | 'warn'> {
  isLow: boolean
}

/** The company's paper, with what all its warehouses hold of it. */
async function papersInStock(): Promise<StockedPaper[]> {
  // Both lists must be there before the lines below read them; only the scarce goods come back as
  // an answer.
  const [scarce] = await ready([MATERIALS, WSTOCK], apiGet('/stock/scarce'))
  const low = lowCodes(scarce)
  // Grouped once, so that each material finds its stock directly instead of going through all of
  // it.
  const held = groupBy(usableStock(), ({ sku }) => sku)
  // Category and name are searched together, so paper filed under another category is found by its
  // name. The word sought is a single character, so joining the two texts cannot make a false
  // match.
  return MATERIALS.filter(({ cat, name }) => (cat + name).includes('纸')).map(
    ({ sku, name, spec, unit, price = 0, min }) => {
      // Stock of 200 and 300 in two warehouses makes 500. A material without stock gets an empty
      // list and is still shown.
      const stock = sum(held.get(sku) ?? [], ({ qty }) => qty)
      return { name, spec, unit, price, stock, warn: min, isLow: low.has(sku) }
    },
  )
}

/**
 * `isLow` decides both tags, so the colour of the amount and the warning cannot disagree. A price
 * of 0 counts as unknown and only the specification is shown.
 */
function paperRow({ name, spec, price, unit: given, stock, warn, isLow }: StockedPaper, use: () => unknown) {
  const unit = given || '令'
  return row({
    title: name,
    mark: [
      tag(`${fmt(stock)} ${unit}`, isLow ? 'red' : 'blue'),
      isLow ? tag('低于安全库存', 'red') : tag(`安全线 ${warn}`),
    ],
    text: price ? `${spec || '-'} · ${yuan(price)}/${unit}` : spec || '-',
    end: button('用它算', use, 'small'),
  })
}
