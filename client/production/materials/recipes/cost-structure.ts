/** Which raw materials the cost of the recipes goes into. */
import { inLargeUnit, round } from '../../../../api/money'
import { costAdvice, costStructure } from '../../../../api/production/materials/recipes/rules'
import { type Colour, hue, hueStyle } from '../../../kit/colours'
import { kpi, kpis, progress, row, rows, toned } from '../../../kit/records'
import { html, card, notes } from '../../../kit/page'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { MATERIALS } from '../../../warehouse/materials/records'
import { costsLocked } from '../../orders/fields-and-marks'
import { costText, fixed, masterPrice, nameCell, noRecipes, toMaster } from '../figures-and-marks'

type Share = ReturnType<typeof costStructure>['materials'][number]

const COLOURS: Colour[] = ['blue', '#0ea5e9', 'amber', 'green', 'pur', 'red']
/**
 * Six colours are set; from the seventh material on, everything is gray. Ranking and legend both
 * use this, so a material has the same colour in each.
 */
const colourAt = (at: number) => COLOURS[at] ?? 'gray'
const shareText = ({ share }: Share) => `${fixed(share, 1)}%`
/**
 * Strictly above 30, so a share of exactly 30 is neither counted nor shown in red.
 */
const isLarge = ({ share }: Share) => share > 30

export async function vCostStruct() {
  const [recipes] = await ready([MATERIALS], apiGet('/bom/recipes'))
  const head = { back: toMaster(), title: '🧮 原料成本结构分析', sub: '跨配方原料成本占比 · 优化建议' }
  const { total, materials } = costStructure(recipes, masterPrice)
  // The first entry is taken as the largest, so this relies on costStructure giving the materials
  // in falling order of cost. The bars and the ring depend on it too.
  const [top] = materials
  if (!top) return drawPage(head, noRecipes())
  // Comes after the check for recipes, so a user without the right to prices still learns that
  // there are none yet.
  if (!may('prices')) return drawPage(head, costsLocked())

  // The bar is measured against the largest cost, not the total. With costs of 400 and 100 the
  // first is full and the second a quarter, while the percentage beside it remains the share of
  // all costs.
  const ranked = (each: Share, at: number) =>
    row({
      title: each.name,
      text: progress(each.cost, top.cost, colourAt(at)),
      end: `${costText(each.cost)}（${shareText(each)}）`,
    })
  drawPage(
    head,
    kpis(
      kpi('涉及原料', materials.length, '种', '跨 BOM 去重'),
      kpi('最大占比', shareText(top), '', top.name),
      kpi('材料总成本', ...inLargeUnit(total), '各配方合计'),
      kpi('可优化原料', materials.filter(isLarge).length, '种', '占比 >30%', 'wn'),
    ),
    card('成本构成', ring(materials, total)),
    card('按原料占比排名', rows(materials, ranked)),
    card(
      '优化建议',
      table(materials, [
        ['原料', nameCell],
        ['占比', (each) => toned(shareText(each), isLarge(each) && 'red'), 'n'],
        ['建议', ({ share }) => nameCell({ name: costAdvice(share) })],
      ]),
    ),
    notes('成本按各 BOM 用量 × (1+损耗率) × 最新采购价累计', '重点关注占比 >30% 的原料，优先做降本'),
  )
}

function ring(materials: Share[], total: number) {
  // The ring marks just the two largest shares, and the second mark is cumulative: shares of 40
  // and 25 give 40% and 65%. With a single material the second counts as 0, so both marks fall
  // together.
  const [first = 0, second = 0] = materials.map(({ share }) => share)
  // Only the first five are listed, to keep the legend short beside the ring; the ranking shows
  // them all.
  const legend = materials
    .slice(0, 5)
    .map(
      (each, at) =>
        html`<li class=${hue(colourAt(at))} .style=${hueStyle(colourAt(at))}>
          <i></i>${each.name}<b>${shareText(each)}</b>
        </li>`,
    )
  const [amount, unit] = inLargeUnit(round(total, 0)) // cents don't fit into the ring
  return html`<div class="mat-shares">
    <p
      class="mat-ring ${String(amount).length > 5 ? 'long' : ''}"
      .style=${`--first: ${first}%; --second: ${first + second}%`}
    >
      <b>${amount}</b>${unit}
    </p>
    <ol>
      ${legend}
    </ol>
  </div>`
}
