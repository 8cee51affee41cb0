/** The steps in which a shop is opened. Each answers what draws it, and keeps what was entered over the others. */
import { UNLIMITED } from '../../../api/commerce/rules'
import { editOf } from '../../../api/edits'
import { html, actions, button, callout, card, notes, type View, toast, stack } from '../../kit/page'
import { field, form } from '../../kit/form'
import { copyText } from '../../kit/links'
import { qrCanvas } from '../../kit/qr'
import { row, rows } from '../../kit/records'
import { apiPost, settled } from '../../shell/requests/rest'
import { screenNow } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { shImportOpen } from './catalogue/import'
import { openShopTab, shopAddress } from './office'

/**
 * Supplies the content of the wizard's four steps: trade, name, first products and sharing. The
 * steps share one Opening, which the trade step and the name step fill and the later ones read, so
 * their order matters. Steps with entries create their form once and return a function that draws
 * it, which keeps the entries when the merchant moves back and forth. They move on only through
 * the Wizard handed to them.
 */
const TRADES = [
  { icon: '🍜', name: '餐饮小吃', theme: 'orange', cat: '招牌菜' },
  { icon: '🥐', name: '烘焙甜品', theme: 'orange', cat: '蛋糕面包' },
  { icon: '🍖', name: '卤味熟食', theme: 'orange', cat: '卤味' },
  { icon: '🥬', name: '生鲜果蔬', theme: 'green', cat: '新鲜蔬菜' },
  { icon: '🛍️', name: '零售百货', theme: 'blue', cat: '热销商品' },
  { icon: '💇', name: '服务预约', theme: 'blue', cat: '服务项目' },
] as const
type Trade = (typeof TRADES)[number]

const MODES = [
  ['import', '📥 批量导入（推荐）', '从淘宝/拼多多/抖店后台导出商品表，粘贴进来。几十个商品一分钟搞定'],
  ['manual', '✏️ 手动加一个', '先加一个商品试试，熟悉一下'],
  ['skip', '⏭️ 先跳过', '先把店建起来，商品待会儿再加'],
] as const

/** What the steps settle for the ones after them. */
export interface Opening {
  /**
   * Set by the first step; its theme goes into the request that creates the shop.
   */
  trade?: Trade
  /**
   * Set once the back end has created the shop. From then on the name step edits this shop, and
   * the later steps rely on it being there.
   */
  shop?: { id: number; slug: string }
}

/** How a step moves the wizard. */
export interface Wizard {
  next: () => void
  backButton: () => View
  /** Shows the last step, over the screen from which the wizard was opened. */
  finish: () => void
  leave: () => Promise<void>
}

export function chooseTrade(opening: Opening, wizard: Wizard, suggestCategory: (cat: string) => void) {
  const pick = (trade: Trade) => {
    opening.trade = trade
    // The trade's category goes straight into the product form of the third step, so picking
    // another trade replaces a category typed there.
    suggestCategory(trade.cat)
  }
  return () => [
    rows(TRADES, (each) =>
      row({ icon: each.icon, title: each.name, ticked: each === opening.trade, open: () => pick(each) }),
    ),
    button(
      '下一步',
      () => (opening.trade ? wizard.next() : toast('先选一个类型', false)),
      opening.trade ? 'main' : '',
    ),
  ]
}

export function nameShop(opening: Opening, wizard: Wizard) {
  /** What was last saved of the shop, for a merchant who goes a step back and changes it. */
  let held: { name: string; phone: string; slug: string; theme: Trade['theme'] } | undefined
  const naming = form({
    name: field.text('店名 *', { hint: '如：老王卤味', max: 60 }),
    phone: field.text('联系电话（选填）', { as: 'tel', hint: '客户下单后联系你', max: 30 }),
    slug: field.text('店铺网址（可留空自动生成）', {
      hint: '英文或数字，如 laowang',
      max: 40,
      note: '接在 /shop/ 后面',
    }),
  })

  function save(typed: typeof naming.draft) {
    if (!typed.name) return toast('请填写店名', false)
    // There is a trade by now, because the first step doesn't move on without one.
    const { theme } = opening.trade!
    // Only the first save creates a shop. Coming back and saving again edits the same one, where a
    // second creation would leave the merchant with two. The theme is part of the edit, so a trade
    // changed in the first step reaches the shop as well.
    const request =
      opening.shop && held
        ? apiPost('/shop/save', { id: opening.shop.id, ...editOf(held, { ...typed, theme }) })
        : apiPost('/shop/site/create', { ...typed, theme })
    return saved(request, {
      stays: true,
      next(shop) {
        opening.shop = shop
        // The slug comes from the answer, which has one even if the field was left empty.
        held = { ...typed, theme, slug: shop.slug }
        wizard.next()
      },
    })
  }
  return () => naming.view('创建店铺', save, { beside: wizard.backButton() })
}

export function firstProducts(opening: Opening, wizard: Wizard) {
  let mode: (typeof MODES)[number][0] | undefined
  // Held outside the form, so the next drawing shows it beneath the fields.
  let message: View
  const product = form({
    name: field.text('商品名 *', { hint: '如：秘制卤鸡爪', max: 200 }),
    price: field.amount('价格 *', { hint: '0.00' }),
    cat_name: field.text('分类', { max: 60 }),
  })

  async function goOn() {
    if (!mode) return toast('选一个上架方式', false)
    if (mode === 'skip') return wizard.finish()
    // The wizard is closed and the screen below redrawn before the import opens, so the import
    // doesn't end up beneath the wizard.
    await wizard.leave()
    await shImportOpen(opening.shop!.id)
  }

  // A missing price becomes 0 and is turned down by the same test as a price of zero. Each failure
  // leaves the form in place with a message under it.
  async function add({ name, price = 0, cat_name }: typeof product.draft) {
    const tell = (view: View) => (message = view)
    if (!name) return tell(callout('请填写商品名', 'red'))
    if (price <= 0) return tell(callout('请填写价格', 'red'))
    tell(callout('保存中…'))
    // Taken before the request, to tell afterwards whether the merchant has gone to another
    // screen. The product is saved either way, but the last step opens only if they stayed.
    const stillShown = screenNow()
    const site_id = opening.shop!.id
    // The form doesn't ask for a stock, so the product is entered as unlimited.
    const body = { site_id, name, price, cat_name, stock: UNLIMITED, status: 1 } as const
    const reply = await settled(apiPost('/shop/product/save', body))
    if (!reply.ok) return tell(callout(reply.msg || '保存失败', 'red'))
    toast('商品已添加')
    if (stillShown()) wizard.finish()
  }

  return {
    suggestCategory: (cat_name: string) => product.set({ cat_name }),
    view: () => [
      rows(MODES, ([key, title, text]) =>
        row({ title, text, ticked: key === mode, open: () => (mode = key) }),
      ),
      mode === 'manual'
        ? [product.view('保存这个商品并继续', add, { beside: wizard.backButton() }), message]
        : actions(wizard.backButton(), button('继续', goOn, mode ? 'main' : '')),
    ],
  }
}

/**
 * The shop is certain here, since the steps before this one can't be passed until it has been
 * created.
 */
export function share({ shop }: Opening, close: () => void) {
  const address = shopAddress(shop!.slug)
  return [
    stack(qrCanvas(address, 150), html`<p class="shop-address">${address}</p>`),
    button('📋 复制店铺链接', () => copyText(address, '链接已复制', '请长按链接手动复制')),
    card(
      '接下来可以做',
      notes(
        '在「店铺」里补全地址、营业时间、配送费',
        '在「营销」里建优惠券拉新',
        '有淘宝/拼多多账号的，去「🔌 平台账号」配置自动同步',
      ),
    ),
    button('进入我的网店', () => (close(), openShopTab('site')), 'main'),
  ]
}
