/** A product's recipe: what one sold unit takes from the store's stock. */
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { Product, RecipeLine } from '../../../../api/commerce/shop/catalogue'
import type { Reply } from '../../../../api/contract'
import { actions, button } from '../../../kit/buttons'
import { search } from '../../../kit/choices'
import { type Layer, sheet } from '../../../kit/dialogs'
import { typed } from '../../../kit/drawing'
import { Editor } from '../../../kit/edits'
import { empty } from '../../../kit/page'
import { row, rows } from '../../../kit/rows'
import { typedNumber } from '../../../../api/numbers'
import { toast } from '../../../kit/toast'
import { ifMay } from '../../../shell/may'
import { apiGet, apiPost } from '../../../shell/rest'
import { here, show } from '../../../shell/routing'
import { saved } from '../../../shell/saving'

/** A line with its quantity as it is typed. */
type Line = Omit<RecipeLine, 'qty'> & { qty: string }

export async function editRecipe({ id, name }: Product) {
  const reply = await here(apiGet(`/shop/bom?product_id=${id}`))
  // One that couldn't be loaded would look empty, so it isn't offered for editing.
  if (!reply.ok) return toast(`配方加载失败：${reply.msg}`, false)
  const opened = reply.data.list.map(({ item_id, qty }) => ({ item_id, qty }))
  const lines = reply.data.list.map((line): Line => ({ ...line, qty: String(line.qty) }))
  const editor = new Editor()
  const save = (items: typeof opened) =>
    apiPost('/shop/bom/save', { product_id: id, ...editor.edit({ items: opened }, { items }) })
  sheet(
    `配方 · ${name}`,
    (box) =>
      html`<div class="stacked">
        <p class="shop-hint">每卖 1 份，自动从库存扣掉下列原料。订单标记「已完成」时才扣，取消不扣。</p>
        ${
          lines.length
            ? repeat(
                lines,
                ({ item_id }) => item_id,
                (line, at) => lineView(line, () => (lines.splice(at, 1), box.redraw())),
              )
            : empty('还没配原料，点下面「加原料」')
        }
        ${actions(
          ifMay('shop.edit', [
            button('＋ 加原料', () => addMaterial(lines, box)),
            button('保存配方', () => saveRecipe(lines, save, box), 'main'),
          ]),
        )}
      </div>`,
    { id: 'shBom' },
  )
}

function lineView(line: Line, remove: () => unknown) {
  const { name, unit, stock } = line
  return html`<div class="recipe-line">
    <div>
      <b>${name}${unit && ` /${unit}`}</b>
      <p class="shop-hint">现有 ${stock}</p>
    </div>
    <input
      class="search"
      inputmode="decimal"
      placeholder="用量"
      aria-label="${name}用量"
      .value=${typed(line.qty)}
      @input=${(event: Event) => (line.qty = (event.target as HTMLInputElement).value)}
    />
    <button class="icon" aria-label="去掉${name}" @click=${remove}>✕</button>
  </div>`
}

async function addMaterial(lines: Line[], recipe: Layer) {
  const reply = await here(apiGet('/store/stock/list'))
  if (!reply.ok) return toast(`读不到「门店版」的库存：${reply.msg}`, false)
  const { list } = reply.data
  if (!list.length) {
    toast('库存里没有原料，先去库存页添加', false)
    recipe.close()
    return show('vStoreStock')
  }
  let query = ''
  const pick = ({ id, name, unit, qty }: (typeof list)[number]) => {
    if (lines.some(({ item_id }) => item_id === id)) return toast('已添加', false)
    lines.push({ item_id: id, name, unit, stock: qty, qty: '' })
    picker.close()
    recipe.redraw()
  }
  const picker = sheet(
    '选择原料',
    (box) =>
      html`<div class="stacked">
        ${search(query, '搜索', (text) => ((query = text), box.redraw()))}
        ${rows(
          list.filter(({ name }) => name.includes(query.trim())),
          (item) => row({ title: item.name, end: `${item.qty}${item.unit}`, open: () => pick(item) }),
        )}
      </div>`,
    { id: 'bomPick' },
  )
}

type Items = Pick<RecipeLine, 'item_id' | 'qty'>[]

function saveRecipe(lines: Line[], save: (items: Items) => Promise<Reply<null>>, box: Layer) {
  const wrong = lines.find(({ qty }) => !Number.isFinite(typedNumber(qty)))
  if (wrong) return toast(`「${wrong.name}」的用量请填数字`, false)
  const items = lines
    .map(({ item_id, qty }) => ({ item_id, qty: typedNumber(qty) }))
    .filter(({ qty }) => qty > 0)
  if (!items.length) return toast('请至少填一个原料用量', false)
  return saved(save(items), { done: '配方已保存', next: box.close })
}
