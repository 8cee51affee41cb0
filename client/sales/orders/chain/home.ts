/** The business chain: four tabs over the back end's orders and work orders. */
import { tabs } from '../../../kit/choices'
import { notes, page, type View } from '../../../kit/page'
import { may } from '../../../shell/session/user'
import { reach } from '../../../shell/requests/reach'
import { apiGet } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { service } from '../../../shell/requests/service'
import { orderTab } from './orders'
import { overviewTab } from './overview'
import { boardTab, workTab } from './work-orders'

const TABS = [
  ['so', '销售订单'],
  ['wo', '生产工单'],
  ['board', '排产看板'],
  ['ov', '全链路'],
] as const
/**
 * Taken from TABS, so a new tab there also needs its case in the switch of `vChain`.
 */
type Tab = (typeof TABS)[number][0]

/**
 * Kept outside the function, so the last tab is still known when the screen is opened again
 * without one.
 */
let openTab: Tab = 'so'
/**
 * Two reaches, so that asking for older orders doesn't lengthen the list of work orders.
 */
const [ordersReach, workReach] = [reach(), reach()]

/** Production has the work orders here, and whoever sells everything. */
const shownTabs = () => (may('chain.view') ? TABS : TABS.filter(([tab]) => tab === 'wo' || tab === 'board'))

/** With a tab it opens there; otherwise as it was left. */
export function vChain(wanted = openTab): Promise<void> {
  // A tab that the user may not see gives way to 'wo', which both lists of tabs contain. Without
  // chain.view, the initial 'so' thus opens the work orders, and that is what is remembered.
  const tab = shownTabs().some(([shown]) => shown === wanted) ? wanted : 'wo'
  openTab = tab
  const frame = (content: View) =>
    page(
      {
        title: '🔗 业务全链路',
        sub: '销售订单 · 生产工单 · 排产 · 总览',
      },
      tabs(shownTabs(), tab, showTab),
      content,
    )
  switch (tab) {
    case 'so':
      return service({
        frame,
        load: () => apiGet(`/so/list?newest=${ordersReach.newest}`),
        content: ({ list, more }) => [orderTab(list), ordersReach.more('查看更早的订单', more)],
      })
    case 'wo':
      return service({
        frame,
        load: () => apiGet(`/wo/list?newest=${workReach.newest}`),
        // Whatever the answer holds besides `list` and `more` goes to the tab as its counts.
        content: ({ list, more, ...counts }) => [
          workTab(list, counts),
          workReach.more('查看更早的工单', more),
        ],
      })
    case 'board':
      return service({ frame, load: () => apiGet('/wo/board'), content: boardTab })
    case 'ov':
      return service({
        frame,
        load: () => apiGet('/chain/overview'),
        content: (overview) => [
          overviewTab(overview),
          notes('库存金额按参考单价估算；财务报表的「存货」是实际成本，两者不必相等'),
        ],
      })
  }
}

/**
 * Goes through `show` and leaves `openTab` alone; `vChain` checks the tab and then remembers it.
 */
const showTab = (tab: Tab) => show('vChain', tab)
