/** The recipes with their costs, and the pick of all that a work order's recipe needs. */
import { yuan, round, sum } from '../../../../api/money'
import { recipeCost, itemNeed, shortages, withLoss } from '../../../../api/production/materials/recipes/rules'
import type { ListedRecipe, PickNeed, Recipe } from '../../../../api/production/materials/recipes/recipes'
import { html, button, callout, card, link, panel, empty, notes } from '../../../kit/page'
import { ask, say } from '../../../kit/dialogs'
import { fmt, kpi, kpis } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { manyCards } from '../../../kit/long-list'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, here, redraw, show } from '../../../shell/routing/routing'
import { MATERIALS } from '../../../warehouse/materials/records'
import { askStoreOf, storesOf } from '../../../warehouse/stock/from-store'
import { amount, named } from '../../../warehouse/stock/goods-and-papers'
import { WAREHOUSES, whOf, WSTOCK } from '../../../warehouse/stock/records'
import { firstOf, toList } from '../../orders/fields-and-marks'
import {
  costText,
  headed,
  lacking,
  masterPrice,
  money,
  nameCell,
  noRecipes,
  priced,
  stacked,
  toMaster,
} from '../figures-and-marks'
import { pickInstead } from './substitutes'

/**
 * Inside this arrow the parameter hides the imported yuan formatter, so here it is an amount and
 * not a function.
 */
const pricedCost = (yuan: number) => priced(costText(yuan))

/**
 * The page is drawn through a function rather than from finished parts. Each drawing reads the
 * calculator's draft anew, so another recipe or quantity runs through needsTable again without a
 * new request for the recipes.
 */
export async function vBOM() {
  const [recipes] = await ready([MATERIALS], apiGet('/bom/recipes'))
  const head = { back: toMaster(), title: '🧩 BOM 配方', sub: '成品用料结构 · 成本测算' }
  // This has to come before the figures: the average divides by the number of recipes, and the
  // calculator needs at least one recipe to work on.
  if (!recipes.length) return drawPage(head, noRecipes())
  // A material counts once however many recipes use it: two recipes with 3 and 4 items that share
  // one material give 6.
  const codes = new Set(recipes.flatMap(({ items }) => items.map(({ sku }) => sku)))
  const order = form({
    code: firstOf(
      '选择成品配方',
      recipes.map(({ code, prod }) => [code, prod] as const),
    ),
    qty: field.number('生产数量', { value: 50_000 }),
  })
  drawPage(() => {
    // A missing quantity counts as 0, and Math.max below lifts a negative one to 0. The recipe
    // found by its code is taken as present, because needsTable reads its items at once; the code
    // in the draft therefore has to be one of the loaded recipes.
    const { code = '', qty = 0 } = order.draft
    return [
      head,
      kpis(
        kpi('配方数', recipes.length, '个', '成品 BOM'),
        kpi('涉及物料', codes.size, '种', '原料种类'),
        kpi(
          '平均成本',
          pricedCost(sum(recipes, (each) => recipeCost(each, masterPrice)) / recipes.length),
          '',
          '单配方材料成本',
        ),
        kpi('含损耗率', '已计入', '', '按物料设置'),
      ),
      manyCards(recipes, recipeCard, { line: 330 }),
      section(
        '按订单算料',
        order.fields(),
        needsTable(
          recipes.find((each) => each.code === code)!,
          Math.max(qty, 0),
        ),
      ),
    ]
  })
}

/**
 * The recipe's cost is taken as that of its whole base quantity, so dividing by the base gives the
 * cost of one unit: a cost of 500 for a base of 10,000 is 0.05 each.
 */
function recipeCard(recipe: Recipe) {
  const { code, prod, base, unit, items } = recipe
  const cost = recipeCost(recipe, masterPrice)
  // Rounding to six places only cuts floating-point tails from the usage shown, as 0.1 × 1.1 gives
  // 0.11000000000000001. The cost column multiplies the unrounded usage, so rounding doesn't creep
  // into the money.
  return card(prod, [
    stacked(
      `${code} · 基准 ${fmt(base)} ${unit}`,
      `材料成本 ${pricedCost(cost)} · 单位 ${priced(money(cost / base, 3))}/${unit}`,
    ),
    table(items, [
      ['物料', nameCell],
      ['用量', amount, 'n'],
      ['损耗率', ({ loss }) => `${loss}%`, 'n'],
      ['实耗', (item) => `${fmt(round(withLoss(item), 6))} ${item.unit}`, 'n'],
      ['单价', ({ sku }) => priced(yuan(masterPrice(sku))), 'n'],
      ['成本', (item) => pricedCost(withLoss(item) * masterPrice(item.sku)), 'sum'],
    ]),
  ])
}

function needsTable(recipe: ListedRecipe, qty: number) {
  // The cost is kept on each row beside the need, so that the column and the total at the foot
  // come from the same unrounded number.
  const needs = recipe.items.map((item) => {
    const need = itemNeed(recipe, item, qty)
    return { ...item, need, cost: need * masterPrice(item.sku) }
  })
  // The gap is need minus stock and may be negative: 120 needed with 200 in stock hands -80 to
  // lacking, which therefore has to cope with a surplus as well as a shortage.
  return [
    html`<b>生产 ${fmt(qty)} ${recipe.unit} · 需料与库存对比</b>`,
    table(
      needs,
      [
        ['物料', nameCell],
        ['需用量', ({ need, unit }) => `${fmt(round(need, 6))} ${unit}`, 'n'],
        ['现有库存', ({ stock, unit }) => `${fmt(stock)} ${unit}`, 'n'],
        ['缺口', ({ need, stock }) => lacking(round(need - stock, 6)), 'n'],
        ['金额', ({ cost }) => pricedCost(cost), 'sum'],
      ],
      { total: ['材料成本合计', '', '', '', pricedCost(sum(needs, ({ cost }) => cost))] },
    ),
  ]
}

/**
 * The server matches the work order with a recipe, and the answer leads one of three ways: a
 * message when the product has no recipe, an empty panel when there is no match at all, or the
 * pick list with the buttons that fit its state.
 */
export async function vPickBOM(no: string) {
  const reply = await here(apiGet(`/bom/match?${new URLSearchParams({ no })}`))
  // Data without a recipe means the order was found but its product has no BOM, so a message is
  // enough and no page is drawn. A reply without data goes on to ready below.
  if (reply.data && !reply.data.recipe)
    return say('该产品未配置 BOM 配方\n请先在「成本核算 → BOM 维护」录入用料，或在本页逐项领料')
  // The reply is already here; wrapping it in a promise lets ready treat it like a request,
  // together with the two stock lists, without asking the server twice.
  const [match] = await ready([WSTOCK, WAREHOUSES], Promise.resolve(reply))
  const head = { back: toList(), title: '📦 按 BOM 领料' }
  if (!match?.recipe) return drawPage(head, panel(empty('工单不存在')))

  const { workOrder: order, recipe, needs } = match
  // The shortage text doubles as the switch further down: if there is any, the full pick isn't
  // offered.
  const gaps = shortages(needs)
  // A need of 0 marks a line with nothing left to pick, so this counts the open lines; at 0, and
  // with no shortage, the page says that everything has been picked.
  const left = needs.filter(({ need }) => need).length
  // Lines that are open and have at least some stock. A line that needs 100 and has 30 is among
  // them, so a partial pick can also cover part of a line.
  const there = needs.filter(({ need, stock }) => need && stock)
  const byHand = may('mes.edit') && button('改为手工单项领料', () => show('vPickNew', no))
  // Shortages are looked at first and offer only what is there, plus the pick by hand. Without
  // shortages the full pick appears while lines are open, and after that the notice that all is
  // done. Users without the mes.edit right see the same list, but no buttons that book anything.
  drawPage(
    { ...head, sub: html`${no} · ${order.prod}` },
    callout(
      headed(
        `匹配配方 ${recipe.code} · 基准 ${fmt(recipe.base)} ${recipe.unit} · 本工单 ${amount(order)}`,
        '领料路径：原料仓 → 线边仓（生产主管领料，线边仓投料生产）',
      ),
    ),
    card(
      '需料清单（含损耗）',
      table(needs, [
        ['物料', nameCell],
        ['库位', ({ loc = '原料仓无货' }) => loc],
        [
          '需用量',
          ({ need, picked, unit }) => named(`${fmt(need)} ${unit}`, picked ? `已领 ${fmt(picked)}` : ''),
          'n',
        ],
        ['现有', ({ stock, unit }) => `${fmt(stock)} ${unit}`, 'n'],
        [
          '缺口',
          (need) => (need.short ? shortCell(need, () => pickInstead(no, need, redraw)) : lacking(0)),
          'state',
        ],
      ]),
    ),
    gaps
      ? [
          callout(headed('⚠ 部分物料库存不足，无法一键领料', `缺口：${gaps}`), 'red'),
          there.length > 0 &&
            may('mes.edit') &&
            button(`先领现有的（${there.length} 项）`, () => pickAll(no, there, true), 'main'),
          byHand,
        ]
      : left
        ? may('mes.edit') && button(`一键领料（${left} 项）`, () => pickAll(no, needs), 'main')
        : [callout('✓ 该工单所需的物料已领齐', 'green'), byHand],
    notes(
      '需用量 = BOM 用量 × (工单数量 / 基准数量) × (1 + 损耗率)',
      '本工单已领过的不再重复带出',
      '供应商送货入原料仓，生产主管从原料仓领料到线边仓',
      '领料即扣原料仓、同时增加线边仓库存，生成领料单',
      '线边仓库存用于车间投料生产',
    ),
  )
}

/**
 * The replacement is passed in as a function and runs on a click; building the cell starts
 * nothing.
 */
const shortCell = ({ short }: PickNeed, replace: () => void) =>
  html`${lacking(short)} ${may('mes.edit') && link('领替代料', replace)}`

/**
 * The needs serve the question put to the user: how many lines, and which stores. The request
 * itself carries only the order, the store and the partial mark, so the quantities booked are not
 * the ones shown on this page.
 */
async function pickAll(no: string, needs: readonly PickNeed[], part?: true) {
  // The full pick hands over every line, including those already covered, so lines with a need of
  // 0 are dropped here before they are counted.
  const open = needs.filter(({ need }) => need)
  const skus = open.map(({ sku }) => sku)
  const wh = await askStoreOf(skus)
  // Undefined ends the pick. Another empty answer goes on without one chosen store, and the
  // question then names all the stores that storesOf finds for these materials.
  if (wh === undefined) return
  const stores = (wh ? [wh] : storesOf(skus)).map((id) => whOf(id).name).join('、')
  if (!(await ask(`按 BOM 领料 ${open.length} 项？\n将扣减${stores}库存并生成领料单`))) return
  await saved(apiPost('/bom/pick', { no, wh, part }), {
    alert: true,
    // The message is built from the pick in the reply, so it lists what was booked, which may be
    // less than the page showed as needed.
    done({ pick, st }) {
      const lines = pick.items.map(({ name, qty, unit }) => `${name} ${qty}${unit}`)
      return `领料成功\n单号：${pick.no}\n${lines.length} 项物料\n\n${lines.join('\n')}\n\n工单状态：${st}`
    },
    next: () => show('vWorkOrders'),
    refused: redraw,
  })
}
