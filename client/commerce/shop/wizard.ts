/** Opens a shop in four steps: its trade, its name, its first products, its address. */
import { html, nothing } from 'lit-html'
import { UNLIMITED } from '../../../api/commerce/rules'
import { editOf } from '../../../api/edits'
import { actions, button } from '../../kit/buttons'
import { ask, layer } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { copyText } from '../../kit/links'
import { callout, card, notes, type View } from '../../kit/page'
import { qrCanvas } from '../../kit/qr'
import { row, rows } from '../../kit/rows'
import { toast } from '../../kit/toast'
import { apiPost, settled } from '../../shell/rest'
import { redraw, screenNow } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { shImportOpen } from './catalogue/import'
import { shopAddress, openShopTab } from './office'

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

export async function shWizard(): Promise<void> {
  let step = 0
  let trade: Trade | undefined
  let mode: (typeof MODES)[number][0] | undefined
  let shop: { id: number; slug: string } | undefined
  /** What was last saved of the shop, for a merchant who goes a step back and changes it. */
  let held: { name: string; phone: string; slug: string; theme: Trade['theme'] } | undefined
  let message: View = nothing

  const naming = form({
    name: field.text('店名 *', { hint: '如：老王卤味', max: 60 }),
    phone: field.text('联系电话（选填）', { as: 'tel', hint: '客户下单后联系你', max: 30 }),
    slug: field.text('店铺网址（可留空自动生成）', {
      hint: '英文或数字，如 laowang',
      max: 40,
      note: '接在 /shop/ 后面',
    }),
  })
  const product = form({
    name: field.text('商品名 *', { hint: '如：秘制卤鸡爪', max: 200 }),
    price: field.number('价格 *', { hint: '0.00' }),
    cat_name: field.text('分类', { max: 60 }),
  })

  const goTo = (next: number) => ((step = next), box.redraw())
  const back = () => button('上一步', () => goTo(step - 1))

  function chooseTrade() {
    const pick = (each: Trade) => {
      trade = each
      product.set({ cat_name: each.cat })
      box.redraw()
    }
    return [
      rows(TRADES, (each) =>
        row({ icon: each.icon, title: each.name, ticked: each === trade, open: () => pick(each) }),
      ),
      button('下一步', () => (trade ? goTo(1) : toast('先选一个类型', false)), trade ? 'main' : ''),
    ]
  }

  function nameShop() {
    return naming.view(
      '创建店铺',
      (typed) => {
        if (!typed.name) return toast('请填写店名', false)
        const { theme } = trade!
        const request =
          shop && held
            ? apiPost('/shop/save', { id: shop.id, ...editOf(held, { ...typed, theme }) })
            : apiPost('/shop/site/create', { ...typed, theme })
        return saved(request, {
          failed: '创建失败',
          next(made) {
            shop = made
            held = { ...typed, theme, slug: made.slug }
            goTo(2)
          },
        })
      },
      { beside: back() },
    )
  }

  function firstProducts() {
    const goOn = async () => {
      if (!mode) return toast('选一个上架方式', false)
      if (mode === 'skip') return finish()
      await leave()
      await shImportOpen(shop!.id)
    }
    return [
      rows(MODES, ([key, title, text]) =>
        row({ title, text, ticked: key === mode, open: () => ((mode = key), box.redraw()) }),
      ),
      mode === 'manual'
        ? product.view('保存这个商品并继续', addProduct, { beside: back() })
        : actions(back(), button('继续', goOn, mode ? 'main' : '')),
      mode === 'manual' ? message : nothing,
    ]
  }

  async function addProduct({ name, price = 0, cat_name }: typeof product.draft) {
    const tell = (view: View) => ((message = view), box.redraw())
    if (!name) return tell(callout('请填写商品名', 'red'))
    if (price <= 0) return tell(callout('请填写价格', 'red'))
    tell(callout('保存中…'))
    const stillShown = screenNow()
    const reply = await settled(
      apiPost('/shop/product/save', {
        site_id: shop!.id,
        name,
        price,
        cat_name,
        stock: UNLIMITED,
        status: 1,
      }),
    )
    if (!reply.ok) return tell(callout(reply.msg || '保存失败', 'red'))
    toast('商品已添加')
    if (stillShown()) finish()
  }

  function share() {
    const address = shopAddress(shop!.slug)
    return [
      html`<div class="stacked shop-middle">
        ${qrCanvas(address, 150)}
        <p class="shop-address">${address}</p>
      </div>`,
      button('📋 复制店铺链接', () => copyText(address, '链接已复制', '请长按链接手动复制')),
      card(
        '接下来可以做',
        notes(
          '在「店铺」里补全地址、营业时间、配送费',
          '在「营销」里建优惠券拉新',
          '有淘宝/拼多多账号的，去「🔌 平台账号」配置自动同步',
        ),
      ),
      button('进入我的网店', () => (box.close(), openShopTab('site')), 'main'),
    ]
  }

  /** The screen below may still say that there is no shop. */
  async function leave() {
    box.close()
    if (shop) await redraw()
  }

  /** Nothing can be lost any more, so the last step stands on a sheet that a tap outside closes. */
  function finish() {
    void leave()
    step = 3
    box = layer(view, { id: 'shWizard' })
  }

  const steps = [
    ['你是做什么的？', '选一个最接近的，我们会配好店铺风格和默认分类', chooseTrade],
    ['给你的店起个名字', '这个名字会显示在店铺首页和分享链接上', nameShop],
    ['上第一批商品', '三种方式，选一个就行', firstProducts],
    ['🎉 店铺开好了', '把链接发给客户，或者让他扫码进店', share],
  ] as const

  function view() {
    const [title, sub, body] = steps[step]!
    const close = async () =>
      step === 3 ? box.close() : (await ask('退出向导？已填写的内容不保存')) && leave()
    return html`<div class="stacked">
      <div class="wizard-steps" role="img" aria-label="第 ${step + 1} 步，共 4 步">
        ${steps.map((_, at) => html`<i class=${at <= step ? 'on' : ''}></i>`)}
      </div>
      <div>
        <div class="sheet-head">
          <h2>${title}</h2>
          <button class="icon" aria-label="关闭" @click=${close}>×</button>
        </div>
        <p class="shop-hint">${sub}</p>
      </div>
      ${body()}
    </div>`
  }

  let box = layer(view, { id: 'shWizard', firm: true })
}
