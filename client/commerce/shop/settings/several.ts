/** A company's several shops: opening and deleting them, and copying from one to the others. */
import type { ListedShop, Shop, Synced } from '../../../../api/commerce/shop/shops'
import { html, actions, button, card, dotted, toast } from '../../../kit/page'
import { ask, askText, sheet } from '../../../kit/dialogs'
import { tag, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { resultCard } from '../../merchant-orders'
import { openShopTab } from '../office'
import { shWizard } from '../wizard'
import { redraw } from '../../../shell/routing/routing'

/**
 * Lists the shops of one account and lets those with the shop.edit right switch between them,
 * create, delete and synchronise them. Each action posts to the back end and reports through a
 * message, and the panel itself keeps no state. Synchronising is the longest path: a sheet asks
 * for a source, targets and scope, and the answer becomes a card with one line for each result.
 */
const SCOPES = [
  ['cats', '📂 分类'],
  ['products', '🍴 商品'],
  ['coupons', '🎟 优惠券'],
  ['settings', '⚙️ 店铺设置'],
] as const

/**
 * With no current shop, no row gets the mark, and every row can be opened or deleted by those who
 * may edit. The current shop's own row offers neither.
 */
export function shopsPanel(shops: ListedShop[], current: Shop | null) {
  const shopRow = (shop: ListedShop) =>
    row({
      title: shop.name,
      mark: [shop.id === current?.id && tag('当前', 'blue'), !shop.status && tag('已停用')],
      text: `/shop/${shop.slug} · 商品 ${shop.pcount} · 订单 ${shop.ocount}`,
      open: shop.id !== current?.id && may('shop.edit') ? () => makeCurrent(shop) : undefined,
      end:
        shop.id !== current?.id && may('shop.edit') && button('删除', () => deleteShop(shop), 'small danger'),
    })
  return card(
    `🏬 我的网店（${shops.length}）`,
    html`<div class="stacked">
      ${rows(shops, shopRow)}
      ${
        may('shop.edit') && [
          actions(
            button('🔄 一键同步', () => syncShops(shops, current)),
            button('＋ 新建网店', addShop),
          ),
          button('✨ 开通向导（4 步开店）', shWizard),
        ]
      }
    </div>`,
    '同一账号名下',
  )
}

function makeCurrent({ id, name }: ListedShop) {
  return saved(apiPost('/shop/site/current', { id }), { done: `现在管理的是「${name}」` })
}

async function addShop() {
  // A dismissed prompt ends quietly, while an entry of nothing but spaces is trimmed to an empty
  // name and gets a message.
  const name = (await askText('新建网店 · 请输入店名'))?.trim()
  if (name === undefined) return
  if (!name) return toast('请输入店名', false)
  await saved(apiPost('/shop/site/create', { name }), {
    done: ({ slug }) => `已创建：${name}（/shop/${slug}）`,
  })
}

async function deleteShop({ id, name }: ListedShop) {
  if (await ask(`确定删除网店「${name}」？\n商品、分类、优惠券将一并删除，不可恢复。`))
    await saved(apiPost('/shop/site/del', { id }), { done: '已删除' })
}

function syncShops(shops: ListedShop[], current: Shop | null) {
  if (shops.length < 2) return toast('至少需要 2 个网店才能同步', false)
  // The current shop is the source if it is in the list, otherwise the first one. The check for
  // two shops above guarantees that there is a first.
  let source = (shops.find(({ id }) => id === current?.id) ?? shops[0]!).id
  // This is a function because the source can change while the sheet is open, and the choices must
  // follow it.
  const targets = () => shops.filter(({ id }) => id !== source)
  const sync = form(
    {
      from: field.select(
        '源店铺（从这里复制）',
        shops.map(({ id, name, pcount }) => [id, `${name}（商品${pcount}）`] as const),
        { value: source, required: '请选源店' },
      ),
      to: field.many(
        '同步到（可多选）',
        () => targets().map(({ id, name, pcount }) => [id, `${name} 商品${pcount}`] as const),
        { value: targets().map(({ id }) => id) },
      ),
      scope: field.many('同步内容', SCOPES, {
        value: ['cats', 'products', 'coupons'],
        note: '同名商品会更新价格库存，不重复创建；已有优惠券不覆盖；网址标识与支付配置不同步。',
      }),
    },
    ({ from = source }): void => {
      // Changes that leave the source alone stop here. Otherwise ticking off one target would at
      // once select all of them again.
      if (from === source) return
      source = from
      // A new source selects every other shop: with shops 1, 2 and 3, changing the source from 1
      // to 2 turns the targets from 2 and 3 into 1 and 3.
      sync.set({ to: targets().map(({ id }) => id) })
    },
  )
  const tell = (result: Synced[]) =>
    resultCard(
      '✅ 同步完成',
      result.map((done) => resultLine(done, shops)),
      () => openShopTab('products'),
    )
  sheet(
    '🔄 一键同步网店',
    (box) =>
      html`<div class="stacked">
        <p class="note">把一个店的商品/分类/优惠券/设置同步到其他店</p>
        ${sync.view(
          '开始同步',
          (values) => {
            if (!values.to.length) return toast('请选至少一个目标店', false)
            if (!values.scope.length) return toast('请选同步内容', false)
            toast('同步中...')
            return saved(apiPost('/shop/sync', values), { next: ({ result }) => (tell(result), redraw()) })
          },
          { beside: button('取消', box.close) },
        )}
      </div>`,
    { id: 'shSync' },
  )
}

/**
 * Counts of zero are left out: 2 categories, 0 new and 5 updated products give "分类+2" and "更新5".
 * If nothing is left, the line says that nothing changed. A shop that isn't in the list appears by
 * its number, such as "#7".
 */
function resultLine(
  { site_id, cats, products_new, products_upd, coupons, settings }: Synced,
  shops: ListedShop[],
) {
  const changes = dotted(
    cats && `分类+${cats}`,
    products_new && `新增${products_new}`,
    products_upd && `更新${products_upd}`,
    coupons && `券+${coupons}`,
    settings && '设置',
  )
  return `${shops.find(({ id }) => id === site_id)?.name ?? `#${site_id}`}：${changes || '无变化'}`
}
