/** A product's recipe: what one sold unit takes from the store's stock. */
import { repeat } from 'lit-html/directives/repeat.js'
import type { Product, RecipeLine } from '../../../../api/commerce/shop/catalogue'
import { html, actions, button, empty, toast } from '../../../kit/page'
import { search } from '../../../kit/choices'
import { type Layer, sheet } from '../../../kit/dialogs'
import { typed } from '../../../kit/drawing'
import type { Field } from '../../../kit/fieldset'
import { field, type Form, form } from '../../../kit/form'
import { row, rows } from '../../../kit/records'
import { typedNumber } from '../../../../api/money'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { here, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { isFound } from '../../../shell/words/demo-words'

/** A line with its quantity as it is typed. */
type Line = Omit<RecipeLine, 'qty'> & { qty: string }

/**
 * Loads the recipe before opening anything, so the sheet is built from a reply that succeeded. The
 * draft inside `recipe` is then shared with `addMaterial` and `saveRecipe`, and `box` lets them
 * leave or close the sheet.
 */
export async function editRecipe({ id, name }: Product) {
  const reply = await here(apiGet(`/shop/bom?product_id=${id}`))
  // One that couldn't be loaded would look empty, so it isn't offered for editing.
  if (!reply.ok) return toast(`配方加载失败：${reply.msg}`, false)
  // Quantities are turned into text, so that half-typed input such as `0.` stays as it is. They
  // become numbers again in `itemsOf`, when the recipe is saved.
  const recipe = form({
    lines: field.custom(
      '每卖 1 份，自动从库存扣掉下列原料。订单标记「已完成」时才扣，取消不扣。',
      reply.data.list.map((line): Line => ({ ...line, qty: String(line.qty) })),
      recipeLines,
    ),
  })
  sheet(
    `配方 · ${name}`,
    (box) => [
      recipe.fields(),
      actions(
        may('shop.edit') && [
          button('＋ 加原料', () => addMaterial(recipe, box)),
          button('保存配方', () => saveRecipe(id, recipe, box), 'main'),
        ],
      ),
    ],
    { id: 'shBom' },
  )
}

/**
 * Lines are keyed by `item_id`, so an input stays with its material when a line above it is
 * removed. That needs ids without duplicates, which `pick` sees to. Splicing in `next` replaces
 * the line at `at` when one is given and drops it when none is.
 */
const recipeLines = (lines: Line[], change: (next: Line[]) => void) =>
  lines.length
    ? html`<div class="stacked">
        ${repeat(
          lines,
          ({ item_id }) => item_id,
          (line, at) => lineView(line, (...next) => change(lines.toSpliced(at, 1, ...next))),
        )}
      </div>`
    : empty('还没配原料，点下面「加原料」')

/** `change` puts another line, or none, in its place. */
function lineView(line: Line, change: (...next: Line[]) => void) {
  const { name, unit, stock } = line
  return html`<div class="search-line">
    <div>
      <b>${name}${unit && ` /${unit}`}</b>
      <p class="note">现有 ${stock}</p>
    </div>
    <input
      class="search"
      inputmode="decimal"
      placeholder="用量"
      aria-label="${name}用量"
      .value=${typed(line.qty)}
      @input=${(event: Event) => change({ ...line, qty: (event.target as HTMLInputElement).value })}
    />
    <button class="icon" aria-label="去掉${name}" @click=${() => change()}>✕</button>
  </div>`
}

type Recipe = Form<{ lines: Field<Line[]> }>

/**
 * Reads the stock anew each time it is opened. With nothing in stock there is nothing to pick, so
 * it leaves the recipe sheet and goes to the stock page instead.
 */
async function addMaterial(recipe: Recipe, box: Layer) {
  const reply = await here(apiGet('/store/stock/list'))
  if (!reply.ok) return toast(`读不到「门店版」的库存：${reply.msg}`, false)
  const { list } = reply.data
  if (!list.length) {
    toast('库存里没有原料，先去库存页添加', false)
    box.leave()
    return show('vStoreStock')
  }
  // Kept outside the drawing function, which reads it each time it runs; inside, the search would
  // start empty on every draw.
  let query = ''
  const pick = ({ id, name, unit, qty }: (typeof list)[number]) => {
    const { lines } = recipe.draft
    // A second line for the same material would clash with the key in `recipeLines`.
    if (lines.some(({ item_id }) => item_id === id)) return toast('已添加', false)
    recipe.enter({ lines: [...lines, { item_id: id, name, unit, stock: qty, qty: '' }] })
    picker.close()
  }
  const picker = sheet(
    '选择原料',
    () =>
      html`<div class="stacked">
        ${search(query, '搜索', (text) => (query = text))}
        ${rows(
          list.filter(({ name }) => isFound(query, name)),
          (item) => row({ title: item.name, end: `${item.qty}${item.unit}`, open: () => pick(item) }),
        )}
      </div>`,
    { id: 'bomPick' },
  )
}

/**
 * Drops lines at zero or below, an emptied quantity among them. `NaN > 0` is false too, so text
 * that is no number would vanish silently here: `saveRecipe` has to look for it first.
 */
const itemsOf = ({ lines }: { lines: Line[] }) => ({
  items: lines.map(({ item_id, qty }) => ({ item_id, qty: typedNumber(qty) })).filter(({ qty }) => qty > 0),
})

/**
 * The order of the checks matters: first a quantity that is no number, then a recipe with nothing
 * left in it. With 茶叶 at `1` and 牛奶 empty, both pass and just 茶叶 is sent.
 */
function saveRecipe(product_id: number, recipe: Recipe, box: Layer) {
  const wrong = recipe.draft.lines.find(({ qty }) => !Number.isFinite(typedNumber(qty)))
  if (wrong) return toast(`「${wrong.name}」的用量请填数字`, false)
  if (!itemsOf(recipe.draft).items.length) return toast('请至少填一个原料用量', false)
  // `edit` runs `itemsOf` over the loaded lines as well as the draft, so `was` and `now` have the
  // same shape and can be compared.
  const request = apiPost('/shop/bom/save', { product_id, ...recipe.edit(itemsOf) })
  return saved(request, { done: '配方已保存', next: box.close })
}
