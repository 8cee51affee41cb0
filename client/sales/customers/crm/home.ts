/** The CRM: its five tabs, and the first of them, the customers. */
import type { Reply } from '../../../../api/contract'
import { yuan } from '../../../../api/money'
import type { CrmDashboard, CrmRow } from '../../../../api/sales/customers/crm'
import { html, adding, page, spread, type View, dotted } from '../../../kit/page'
import { search, tabs } from '../../../kit/choices'
import { fmt, kpi, kpis, tag, tinted, row, rows } from '../../../kit/records'
import { may } from '../../../shell/session/user'
import { apiGet } from '../../../shell/requests/rest'
import { chosenHere, redraw } from '../../../shell/routing/routing'
import { service, together } from '../../../shell/requests/service'
import { creditTab } from './credit'
import { editCustomer } from './customer-sheet'
import { openCustomer } from './detail'
import { leadsTab } from './leads'
import { funnelTab, loadOpportunities, opportunitiesTab } from './opportunities'
import { customerPages, levelColour } from './customer-lists'

/**
 * The order here is the order of the tabs. The `Tab` type is derived from the keys, so a new tab
 * also needs a case in the switch of `vCRM`.
 */
const TABS = [
  ['cust', '客户'],
  ['lead', '线索'],
  ['opp', '商机'],
  ['funnel', '漏斗'],
  ['credit', '信用'],
] as const
type Tab = (typeof TABS)[number][0]

/** It outlives the screen. */
let tab: Tab = 'cust'

/**
 * Draws the tab that was asked for, or else the last one used, since `tab` is kept by the module.
 * Each case chooses what to load and how to draw it within the same frame, so a tab's own code
 * only has to turn its data into content.
 */
export function vCRM(wanted?: Tab): Promise<void> {
  tab = wanted ?? tab
  const customers = customerPages()
  const view = chosenHere({ query: '' })
  // A click on a tab sets the new tab and clears the search before calling `vCRM` again. The order
  // matters: called without an argument, `vCRM` draws whatever `tab` holds by then.
  const frame = (content: View) =>
    page(
      { title: '👥 客户管理', sub: '线索 · 客户 · 商机 · 跟进 · 漏斗' },
      tabs(TABS, tab, (key) => (([tab, view.query] = [key, '']), vCRM())),
      content,
    )
  // Puts the CRM's totals above a tab's own content. The type parameter ties the two functions
  // together, so `content` must accept just what `load` replies with.
  const withTotals = <Data>(load: () => Promise<Reply<Data>>, content: (data: Data) => View) =>
    service({
      frame,
      // Both replies are awaited as a pair in this order, which is the order in which `content`
      // takes them apart.
      load: () => together(apiGet('/crm/dashboard'), load()),
      content: ([figures, data]) => [totals(figures), content(data)],
    })
  switch (tab) {
    case 'cust':
      return withTotals(
        () => customers.load(view.query),
        (found) => [
          may('crm.edit') && adding('+ 新增', editCustomer),
          searchLine(view),
          customerRows(found.list, view.query),
          customers.more(found),
        ],
      )
    case 'lead':
      return withTotals(() => apiGet('/crm/lead/list'), leadsTab)
    case 'opp':
      return withTotals(loadOpportunities, opportunitiesTab)
    case 'funnel':
      return withTotals(() => apiGet('/crm/funnel'), funnelTab)
    case 'credit':
      // This tab goes round `withTotals`, because `creditTab` begins with totals of its own, and
      // so the dashboard isn't requested. Its customers are loaded without a search text.
      return service({
        frame,
        load: () => customers.load(),
        content: (found) => [creditTab(found), customers.more(found)],
      })
  }
}

/**
 * Typing only stores the text; the search runs when the form is submitted. Clearing the box is the
 * exception: an empty text is falsy, so `||` goes on to `redraw` and the full list returns at
 * once. Without `preventDefault` the browser would submit the form itself and load the page anew.
 */
const searchLine = (view: { query: string }) =>
  html`<form
    role="search"
    class="search-line"
    @submit=${(event: Event) => (event.preventDefault(), redraw())}
  >
    ${search(view.query, '搜索客户/联系人/电话', (text) => (view.query = text) || redraw())}
    <button class="btn">搜索</button>
  </form>`

/**
 * Only the last figure changes its look with its value: it stands out as soon as one customer is
 * due, and is shown as fine at 0.
 */
function totals(figures: CrmDashboard) {
  return kpis(
    kpi('客户总数', fmt(figures.customers), '', `本月 +${figures.customers_new}`),
    kpi('跟进中商机', yuan(figures.opps_amount), '', `${figures.opps} 个`),
    kpi('本月赢单', yuan(figures.won_amount), '', `${figures.won_count} 单`, 'ok'),
    kpi('待跟进', figures.follow_todo, '', '今天到期', figures.follow_todo ? 'dn' : 'ok'),
  )
}

/**
 * `need_follow` comes with the row and sets both the tag and the red edge; the date of the next
 * contact is only shown, not compared with today. An empty level is drawn as B.
 */
function customerRows(list: CrmRow[], query: string) {
  const draw = (each: CrmRow) =>
    row({
      title: each.name,
      mark: [tag(each.level || 'B', levelColour(each.level)), each.need_follow && tag('待跟进', 'red')],
      edge: each.need_follow ? 'red' : undefined,
      text: [
        dotted(each.contact, each.phone, each.industry),
        spread(
          `商机 ${each.opp_count}`,
          `商机额 ${yuan(each.opp_amount)}`,
          html`应收 ${tinted(yuan(each.ar_balance), each.ar_balance > 0 ? 'red' : 'green')}`,
          each.next_follow && `下次 ${each.next_follow}`,
        ),
      ],
      open: () => openCustomer(each.id),
    })
  // An empty list after a search says that nothing matched. Without a search it says that there
  // are no customers, and mentions the button for adding one only to those who have it.
  const none = may('crm.edit') ? '还没有客户，点「+ 新增」建档案' : '还没有客户'
  return rows(list, draw, query ? '没有匹配的客户' : none)
}
