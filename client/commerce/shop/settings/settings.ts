/** The shop's own settings, and the ways to its links, domain and payment providers. */
import type { ListedShop, Shop } from '../../../../api/commerce/shop/shops'
import { backendAddress } from '../../../kit/backend'
import { html, actions, button, card } from '../../../kit/page'
import { field, form } from '../../../kit/form'
import { row, rows } from '../../../kit/records'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { to } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { handOut } from '../../merchant-orders'
import { domainPage } from './domain'
import { type Around, type Body, pictureField, shopAddress } from '../office'
import { alipayPage, weChatPage } from './payments'
import { shopsPanel } from './several'

/**
 * Draws the shop tab: the list of shops if there are any, a form that creates or edits the current
 * shop, and, once a shop exists, the ways to its link, domain and payment pages. The list is
 * loaded, while the current shop is handed to the content. The form lives in the closure of
 * siteTab between drawings, and a successful save opens the tab again.
 */
const THEMES = [
  ['orange', '橙色（餐饮/零售）'],
  ['blue', '蓝色（服务/维修）'],
  ['green', '绿色（生鲜/健康）'],
] as const

export function siteTab(around: Around): Body<{ list: ListedShop[] }> {
  // Both variables outlive a single drawing. A form made afresh on each drawing would lose what
  // the merchant has typed.
  let fields: ReturnType<typeof shopForm> | undefined
  let filledFrom: number | undefined
  return {
    load: () => apiGet('/shop/sites'),
    content({ list }, shop) {
      // The form is rebuilt when another shop becomes current, say id 5 after id 3, or when the
      // first shop appears. The test for a missing form is needed too: without a shop both ids are
      // undefined and count as equal.
      if (!fields || filledFrom !== shop?.id) [fields, filledFrom] = [shopForm(shop ?? {}), shop?.id]
      const entry = fields
      // An existing shop sends its id along, and a new one goes to the same address without it.
      // Amounts left empty are sent as 0, and a missing theme as orange.
      const body = () =>
        entry.body(shop ? { id: shop.id } : undefined, ({ delivery_fee = 0, min_order = 0, ...typed }) => ({
          ...typed,
          theme: typed.theme ?? 'orange',
          delivery_fee,
          min_order,
          status: 1,
        }))
      const saving = entry.view(shop ? '保存店铺信息' : '创建店铺', () =>
        saved(apiPost('/shop/save', body()), {
          alert: true,
          // The link is built from the slug in the answer, since the merchant may have left that
          // field empty to have one generated.
          done: ({ slug }) => `已保存，店铺链接：${shopAddress(slug)}`,
          next: () => around.open(),
        }),
      )
      return [
        list.length > 0 && shopsPanel(list, shop),
        may('shop.edit') && card(shop ? '店铺信息' : '创建我的网店', saving),
        shop && ways(shop, around),
      ]
    },
  }
}

/**
 * An empty object gives the blank form for a new shop. The slug may stay empty only there; a shop
 * that already has one must keep the field filled.
 */
function shopForm(shop: Partial<Shop>) {
  return form({
    name: field.text('店名', { value: shop.name, required: true, max: 60 }),
    slug: field.text('网址标识（英文/数字）', {
      value: shop.slug,
      required: shop.slug !== undefined,
      note: shop.slug ? '/shop/标识' : '/shop/标识，不填则自动生成',
      max: 40,
    }),
    logo: pictureField('Logo 地址', shop.logo),
    cover: pictureField('封面大图地址', shop.cover),
    intro: field.text('店铺简介', { value: shop.intro, lines: 2, max: 500 }),
    phone: field.text('联系电话', { value: shop.phone, as: 'tel', max: 30 }),
    hours: field.text('营业时间', { value: shop.hours, hint: '如 9:00-21:00', max: 100 }),
    address: field.text('门店地址', { value: shop.address, max: 200 }),
    delivery_fee: field.amount('配送费', { value: shop.delivery_fee, min: 0 }),
    min_order: field.amount('起送价', { value: shop.min_order, min: 0 }),
    delivery_range: field.text('配送范围', { value: shop.delivery_range, hint: '如 3公里内', max: 100 }),
    theme: field.select('店铺风格', THEMES, { value: shop.theme ?? 'orange', required: true }),
  })
}

function ways({ slug }: Shop, { open }: Around) {
  const address = shopAddress(slug)
  const showLink = () =>
    handOut(address, `店铺链接已复制：\n${address}\n\n发给客户，他收藏后就能直接点单`, '复制链接：')
  // The void drops the window that open returns, so the button's handler yields nothing.
  const openPage = () => void window.open(backendAddress(`/shop.html?slug=${slug}`), '_blank', 'noopener')
  return [
    actions(button('📋 复制店铺链接', showLink), button('👁 预览', openPage)),
    rows([
      row({ title: '🔌 平台账号（对接淘宝/拼多多/抖店）', open: to('vShopPlat') }),
      row({ title: '🌐 绑定独立域名', open: () => open(domainPage) }),
      row({ title: '💰 开通在线收款', open: () => open(alipayPage) }),
      row({ title: '💚 微信收款', open: () => open(weChatPage) }),
    ]),
    card(
      '你的店铺网址',
      html`<p class="shop-address">${address}</p>
        <p class="note">客户打开这个网址就能浏览商品、下单。收藏后下次直接进入，不用再去美团找。</p>`,
    ),
  ]
}
