/** The back office of a web shop, and its tabs. */
import { alertBar } from '../../kit/alert-bar'
import { button, page } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { apiGet } from '../../shell/requests/rest'
import { service, together } from '../../shell/requests/service'
import { here, leaving, redraw, screenNow } from '../../shell/routing/routing'
import { marketTab, reviewsTab } from './marketing'
import { type Around, type Body, office, openShopTab, type Tab } from './office'
import { ordersTab } from './orders'
import { productsTab } from './catalogue/products'
import { siteTab } from './settings/settings'

const TABS = [
  ['orders', '订单'],
  ['products', '商品'],
  ['market', '营销'],
  ['reviews', '评价'],
  ['site', '店铺'],
] as const

export function vShop(tab?: Tab) {
  office.tab = tab ?? office.tab
  const isOpen = screenNow()
  let shown: Around

  const openTab = (tab: Tab) => ((office.tab = tab), open())
  const open: Around['open'] = (make) => {
    // A body that has been replaced opens nothing any more.
    const around: Around = {
      open: async (make) => void (isOpen() && shown === around && (await open(make))),
    }
    shown = around
    const bodies = {
      orders: () => ordersTab(openTab),
      products: productsTab,
      market: marketTab,
      reviews: reviewsTab,
      site: siteTab,
    }
    const body: Body<any> = (make ?? bodies[office.tab])(around)
    return service({
      frame: (content) =>
        page(
          {
            title: '🏪 我的网店',
            sub: '独立官网 · 在线点单 · 外卖',
            // What is entered below goes to this one of the company's shops.
            tools: office.shop && button(`🏬 ${office.shop.name}`, () => openTab('site'), 'small'),
          },
          tabs(TABS, office.tab, openTab),
          content,
        ),
      load: () => together(apiGet('/shop/my'), body.load()),
      content: ([shop, data]) => body.content(data, (office.shop = shop)),
    })
  }

  watchForOrders({
    heard: () => office.tab === 'orders' && redraw(),
    look: () => (isOpen() ? openTab('orders') : openShopTab('orders')),
  })
  return open()
}

const POLL_EVERY = 20_000
const BAR_STAYS = 12_000

/** Tells of new orders. `heard` runs when some have come in, `look` when the merchant asks to see them. */
function watchForOrders({ heard, look }: Record<'heard' | 'look', () => unknown>) {
  let known: number | undefined
  const poll = async () => {
    const reply = await here(apiGet('/shop/stats'))
    if (!reply.ok) return
    const { received } = reply.data
    const fresh = received - (known ??= received)
    if (fresh <= 0) return
    known = received
    alertBar(`🔔 有 ${fresh} 个新订单！`, '去看 ›', look, { stays: BAR_STAYS })
    heard()
  }
  // The first answer only tells how many there are already.
  void poll()
  const timer = setInterval(poll, POLL_EVERY)
  leaving(() => clearInterval(timer))
}
