/** The workbench of a small merchant: the web shop with today's figures, and the store's everyday functions. */
import { yuan } from '../../api/money'
import type { Shop } from '../../api/commerce/shop/shops'
import type { ShopStats } from '../../api/commerce/shop/orders'
import { html, button, buttons, card, panel, empty, page, stack } from '../kit/page'
import { today } from '../kit/dates'
import { fmt, kpi, kpisInLine, row, rows, tag, tiles } from '../kit/records'
import { myName, may } from '../shell/session/user'
import { apiGet } from '../shell/requests/rest'
import { type PlainScreen, show, to } from '../shell/routing/routing'
import { service, together } from '../shell/requests/service'
import { countTodos } from '../messaging/notices/badges'

/**
 * Without a module the field stays undefined, as for 巡检 and 考勤.
 */
const tile = (icon: string, label: string, screen: PlainScreen, module?: string) => ({
  icon,
  label,
  module,
  open: () => show(screen),
})

/**
 * Labels tell these tiles apart, screens do not: 订单, 商品 and 优惠券 all open vShop, 成本 and 采购 both
 * vStoreCost. A lookup by screen, as on the staff's workbench, would mix them up.
 */
const FUNCTIONS = [
  tile('🧾', '订单', 'vShop', 'shop'),
  tile('📦', '商品', 'vShop', 'shop'),
  tile('🎟', '优惠券', 'vShop', 'shop'),
  tile('🔄', '批量导入', 'shImportOpen', 'shop'),
  tile('🔌', '平台账号', 'vShopPlat', 'shop'),
  tile('📋', '巡检', 'vInspect'),
  { icon: '👥', label: '通讯录', open: to('vNewChat') },
  tile('🕐', '考勤', 'vAtt'),
  tile('💡', '店面设备', 'vStoreDev'),
  tile('📹', '监控', 'vStoreCam', 'park'),
  tile('💰', '成本', 'vStoreCost', 'store'),
  tile('🛒', '采购', 'vStoreCost', 'store'),
  tile('📦', '库存', 'vStoreStock', 'store'),
  tile('🏬', '门店版', 'vStore', 'store'),
  tile('📒', '费控中心', 'vCost', 'fin'),
]

export function vStoreDash(): Promise<void> {
  // Not awaited, so the page doesn't wait for the count.
  void countTodos()
  // The frame has one slot, which `content` fills from what `load` brings. The functions and the
  // staff buttons belong to the frame and need neither answer.
  return service({
    frame: (shop) =>
      page(
        { title: '🏪 门店工作台', sub: `${today()} · ${myName()}` },
        html`<div data-perm="shop">${shop}</div>`,
        card('常用功能', tiles(FUNCTIONS)),
        card(
          '员工管理',
          buttons(
            button('🕐 考勤打卡', () => show('vAtt')),
            button('📝 请假', () => show('vLeave')),
            may('hr.view') && button('👤 人员档案', to('vHr')),
          ),
        ),
      ),
    // The order of the two requests is the order in which `content` takes them apart.
    load: () => together(apiGet('/shop/my'), apiGet('/shop/stats')),
    // Without a shop the figures go unused and the invitation takes the panel's place.
    content: ([shop, stats]) => (shop ? shopPanel(shop, stats) : invitation()),
  })
}

function invitation() {
  const text = html`<b>开通你的网店</b>
    <p>免费入驻 · 三分钟开店 · 客户扫码下单</p>`
  return panel(
    empty(
      text,
      button('✨ 立即开通', () => show('shWizard'), 'main'),
      '🏪',
    ),
  )
}

/**
 * The parameter `today` hides the imported function of that name: in here it is the day's figures,
 * and the date can't be had by calling it.
 */
function shopPanel({ name, slug }: Shop, { today, pending, month }: ShopStats) {
  // No tag appears when nothing is pending, and a shop without a name gets a general title.
  return stack(
    rows([
      row({
        title: name || '我的网店',
        text: `/shop/${slug}`,
        end: pending ? tag(`${pending} 单待处理`, 'red') : undefined,
        open: to('vShop'),
      }),
    ]),
    kpisInLine(
      kpi('今日订单', fmt(today.n)),
      kpi('今日营业额', yuan(today.amt)),
      kpi('本月订单', fmt(month.n)),
    ),
  )
}
