/** The products tab: the product form, the categories, the list, and the export for marketplaces. */
import { yuan } from '../../../../api/money'
import { type ExportTarget, UNLIMITED } from '../../../../api/commerce/rules'
import type { Catalogue, Category, Product } from '../../../../api/commerce/shop/catalogue'
import type { Shop } from '../../../../api/commerce/shop/shops'
import { html, actions, button, link, card, fold, empty, dotted, toast } from '../../../kit/page'
import { askText, type Layer, sheet } from '../../../kit/dialogs'
import { saveFile } from '../../../kit/files'
import { field, form } from '../../../kit/form'
import { pictureUrl } from '../../../kit/links'
import { recordKey } from '../../../kit/record-key'
import { row, rows } from '../../../kit/records'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost, send } from '../../../shell/requests/rest'
import { to, redraw } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { sendAfterAsking } from '../../merchant-orders'
import { shImportOpen } from './import'
import { type Body, office, pictureField } from '../office'
import { editRecipe } from './recipes'

/** The product in the form, which is filled from it whenever the tab opens. 0 stands for a new one. */
let editedId = 0

/**
 * What the form, the rows and the loaded data share. Each call of productsTab makes its own.
 */
interface Tab {
  /**
   * Replaced at each load. The form reads it through a function, so a kept form can still offer a
   * new category.
   */
  categories: Category[]
  /** The form as it was begun, so that it keeps what was typed. */
  editor?: { product?: Product; fields: ReturnType<typeof productForm> }
}

export function productsTab(): Body<Catalogue> {
  const tab: Tab = { categories: [] }
  return {
    load: () => apiGet('/shop/products'),
    content({ categories, products }, shop) {
      if (!shop)
        return empty('请先在「店铺」里创建店铺', button('创建店铺', to('vShop', 'site'), 'small main'))
      // Set before the form is made, since the form's choices are read from here.
      tab.categories = categories
      // Undefined for a new product, and also when the edited one is no longer in the list.
      const edited = products.find(({ id }) => id === editedId)
      // The form is made anew only when it belongs to another product. If product 7 was being
      // edited and is gone, 7 differs from undefined and an empty form takes its place. For a new
      // product both sides are undefined, and the typed text stays.
      if (!tab.editor || tab.editor.product?.id !== edited?.id) edit(tab, edited)
      // Names the shop on the screen, as without an id the products would go to whichever shop is
      // current.
      const importHere = () => shImportOpen(shop.id)
      // As a function it reads `tab.editor` at each call, so that the 编辑 button of a row can swap
      // the form without another load.
      return () => [
        actions(
          may('shop.edit') && button('📥 批量导入', importHere),
          button('⬇ 导到平台', () => chooseExport(shop)),
          may('store.view') && button('📦 原料库存', to('vStoreStock')),
        ),
        may('shop.edit') && productCard(tab, shop.id, !products.length),
        card(
          '分类',
          html`<div class="buttons">
            ${categories.map(categoryChip)}${!categories.length && '还没有分类'}
          </div>`,
          may('shop.edit') && link('+ 新增分类', addCategory),
        ),
        card(
          `商品列表（${products.length}）`,
          rows(products, (product) => productRow(tab, product), '还没有商品'),
        ),
      ]
    },
  }
}

/**
 * Sets the remembered id and the form together, because `content` compares the two. Without a
 * product it begins an empty form.
 */
function edit(tab: Tab, product?: Product) {
  editedId = product?.id ?? 0
  tab.editor = { product, fields: productForm(() => tab.categories, product) }
}

function productCard(tab: Tab, shop: number, isFirst: boolean) {
  // The editor is there by now: `content` makes one before it returns the function that calls
  // this.
  const { product, fields } = tab.editor!
  const view = fields.view(product ? '保存修改' : '添加商品', () =>
    saved(apiPost('/shop/product/save', productBody(fields, shop, product)), {
      alert: true,
      // `edit` comes before `redraw`, as it sets `editedId` to 0. Otherwise the reloaded list
      // would lead back to the product just saved.
      next: () => (edit(tab), redraw()),
    }),
  )
  // Folded, the form leaves the first view to the products.
  const title = product ? '编辑商品' : '新增商品'
  return html`<div data-record=${recordKey(product?.id)}>${fold(title, view, !!product || isFirst)}</div>`
}

function productBody(fields: ReturnType<typeof productForm>, shop: number, product?: Product) {
  // Undefined for a new product, which has no id yet.
  const key = product && { id: product.id }
  // An emptied original price is sent as 0 and an emptied stock as UNLIMITED. `price` gets no
  // default here, because undefined and 0 differ: a new product without a price is sent with price
  // 0 and status 0, one priced at 0 with status 1. For a product whose status is 0, no status is
  // sent, even with a price of 12.
  return fields.body(key, ({ cat_id = 0, price, orig_price = 0, stock = UNLIMITED, ...texts }) => ({
    ...texts,
    // Its user may have gone on to another shop, on another device.
    site_id: shop,
    cat_id,
    price: price ?? 0,
    orig_price,
    stock,
    // Without a price, a product isn't on sale. One that is off the shelf returns when the back end finds a price.
    ...(product?.status === 0 ? {} : { status: Number(price !== undefined) }),
  }))
}

function productRow(tab: Tab, product: Product) {
  const { id, name, img, cat_id, price, status } = product
  // A `cat_id` of 0, or one whose category has been deleted, finds nothing and shows as 未分类.
  const category = tab.categories.find(({ id }) => id === cat_id)?.name ?? '未分类'
  const remove = () => apiPost('/shop/product/del', { id })
  // Without a usable picture, a blank holds the icon's place. 编辑 scrolls to the top because the
  // form stands above the list.
  return row({
    icon: pictureUrl(img) ? html`<img src=${pictureUrl(img)} alt="" loading="lazy" />` : ' ',
    title: name,
    text: dotted(category, yuan(price), !status && '已下架'),
    buttons: [
      button('配方', () => editRecipe(product), 'small'),
      may('shop.edit') && [
        button('编辑', () => (edit(tab, product), scrollTo(0, 0)), 'small'),
        button('删', () => sendAfterAsking('删除该商品？', remove), 'small danger'),
      ],
    ],
  })
}

function categoryChip({ id, name }: Category) {
  const removeCategory = () =>
    sendAfterAsking('删除该分类？商品会变为未分类', () => apiPost('/shop/cat/del', { id }))
  // The button shows nothing but a ×, so the label tells a screen reader which category it
  // deletes.
  const remove = html`<button class="icon" aria-label="删除分类${name}" @click=${removeCategory}>×</button>`
  return html`<span class="shop-category">${name}${may('shop.edit') && remove}</span>`
}

async function addCategory() {
  // A dismissed question gives no name and one of blanks is trimmed to nothing. Neither sends a
  // request.
  const name = (await askText('分类名称（如 热销、主食、饮品）'))?.trim()
  if (name) await saved(apiPost('/shop/cat/save', { name, site_id: office.shop?.id }), { alert: true })
}

function productForm(categories: () => Category[], product?: Product) {
  // A function, so that the choices follow the categories as they are now. The 0 in front matches
  // the default of `cat_id`, so a product without a category has a choice to show.
  const choices = () => [[0, '未分类'] as const, ...categories().map(({ id, name }) => [id, name] as const)]
  // An empty price means that there is none, which productBody relies on. A product on sale at 0
  // therefore shows 0, one off the shelf at 0 shows an empty field, and one off the shelf at 12
  // shows 12. An original price of 0 shows as empty and goes back as 0.
  return form({
    cat_id: field.select('分类', choices, { value: product?.cat_id ?? 0, none: false }),
    name: field.text('商品名', { value: product?.name, required: true, max: 200 }),
    price: field.amount('售价', {
      value: product?.status ? product.price : product?.price || undefined,
      min: 0,
    }),
    orig_price: field.amount('原价(可选)', { value: product?.orig_price || undefined, min: 0 }),
    stock: field.number('库存(-1无限)', { value: product?.stock, min: UNLIMITED, whole: true }),
    img: pictureField('图片地址', product?.img),
    descr: field.text('描述', { value: product?.descr, max: 2000 }),
  })
}

/**
 * The key goes into both the request and the name of the saved file, the title only onto the
 * screen.
 */
const TARGETS: [ExportTarget, string][] = [
  ['meituan', '美团外卖'],
  ['eleme', '饿了么'],
  ['douyin', '抖音团购'],
  ['taobao', '淘宝/拼多多'],
  ['jd', '京东'],
  ['weidian', '微店'],
]

/**
 * Each row hands the sheet on to exportProducts, which closes it once the file is saved.
 */
function chooseExport(shop: Shop) {
  sheet(
    '⬇ 导出到平台',
    (box) =>
      html`<div class="stacked">
        <p>
          导出成各平台后台「批量导入」能直接认的表格。<br />下载后到美团/饿了么商家后台 → 商品管理 →
          批量导入，选这个文件即可。
        </p>
        ${rows(TARGETS, ([key, title]) => row({ title, end: '下载 CSV', open: () => exportProducts(shop, key, box) }))}
        <p class="note">
          说明：平台字段各家不同，这里按常见格式生成。若平台提示列名不匹配，用平台自己的模板改表头即可，数据都在。
        </p>
      </div>`,
    { id: 'shExport' },
  )
}

async function exportProducts({ id, name }: Shop, key: ExportTarget, box: Layer) {
  toast('生成中...')
  try {
    // The answer is a file and not a record, so it is taken as a raw response: first its status is
    // checked, then its body is read as a blob.
    const response = await send('GET', `/shop/export/platform?platform=${key}&site_id=${id}`)
    // The sheet stays open after a failure, so that the export can be tried again or another
    // platform chosen.
    if (!response.ok) return toast(`导出失败：HTTP ${response.status}`, false)
    saveFile(`${name}-${key}.csv`, await response.blob())
    box.close()
    toast(`已下载 ${name}-${key}.csv`)
  } catch {
    // Reached when the request throws, and also when the connection breaks while the body is being
    // read.
    toast('导出失败：网络错误', false)
  }
}
