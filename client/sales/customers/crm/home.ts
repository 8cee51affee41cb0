/** The CRM: its five tabs, and the first of them, the customers. */
import { html, nothing } from 'lit-html'
import type { Reply } from '../../../../api/contract'
import { yuan } from '../../../../api/money'
import type { CrmDashboard, CrmRow } from '../../../../api/sales/customers/crm'
import { adding, loading, page, spread, type View, dotted, toast } from '../../../kit/page'
import { search, tabs } from '../../../kit/choices'
import { fmt, kpi, kpis, tag, tinted, row, rows } from '../../../kit/records'
import { ifMay, may } from '../../../shell/session/user'
import { apiGet } from '../../../shell/requests/rest'
import { chosenHere, redraw } from '../../../shell/routing/routing'
import { service, together } from '../../../shell/requests/service'
import { creditTab } from './credit'
import { editCustomer } from './customer-sheet'
import { openCustomer } from './detail'
import { leadsTab } from './leads'
import { funnelTab, loadOpportunities, opportunitiesTab } from './opportunities'
import { customerPages, levelColour } from './customer-lists'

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

export function vCRM(wanted?: Tab) {
  tab = wanted ?? tab
  const customers = customerPages()
  const view = chosenHere({ query: '' })
  let shown: readonly [Tab, CrmDashboard, () => View] | undefined

  async function load() {
    const asked = tab
    const reply = await together(apiGet('/crm/dashboard'), loadTab())
    if (reply.ok) return { ...reply, data: (shown = [asked, ...reply.data] as const) }
    if (!reply.offline || shown?.[0] !== asked) return reply
    toast('网络错误，显示的是此前的数据', false)
    return { ok: true as const, data: shown }
  }

  /** Answers how to draw the tab with what it has asked for. */
  function loadTab() {
    switch (tab) {
      case 'cust':
        return drawn(customers.load(view.query), (found) => [
          customerRows(found.list, view.query),
          customers.more(found),
        ])
      case 'lead':
        return drawn(apiGet('/crm/lead/list'), leadsTab)
      case 'opp':
        return drawn(loadOpportunities(), opportunitiesTab)
      case 'funnel':
        return drawn(apiGet('/crm/funnel'), funnelTab)
      case 'credit':
        return drawn(customers.load(), (found) => [creditTab(found), customers.more(found)])
    }
  }

  return service({
    frame: (content, { draw }) =>
      page(
        {
          title: '👥 客户管理',
          sub: '线索 · 客户 · 商机 · 跟进 · 漏斗',
        },
        tabs(TABS, tab, (key) => (([tab, view.query] = [key, '']), draw(), redraw())),
        content,
      ),
    load,
    content([loaded, figures, draw]) {
      return [
        tab === 'credit' ? nothing : totals(figures),
        tab === 'cust' ? ifMay('crm.edit', adding('+ 新增', editCustomer)) : nothing,
        tab === 'cust'
          ? html`<form
              role="search"
              class="search-line"
              @submit=${(event: Event) => (event.preventDefault(), redraw())}
            >
              ${search(view.query, '搜索客户/联系人/电话', (text) => (view.query = text) || redraw())}
              <button class="btn">搜索</button>
            </form>`
          : nothing,
        loaded === tab ? draw() : loading(),
      ]
    },
  })
}

async function drawn<Data>(
  request: Promise<Reply<Data>>,
  draw: (data: Data) => View,
): Promise<Reply<() => View>> {
  const reply = await request
  return reply.ok ? { ok: true, data: () => draw(reply.data) } : reply
}

function totals(figures: CrmDashboard) {
  return kpis(
    kpi('客户总数', fmt(figures.customers), '', `本月 +${figures.customers_new}`),
    kpi('跟进中商机', yuan(figures.opps_amount), '', `${figures.opps} 个`),
    kpi('本月赢单', yuan(figures.won_amount), '', `${figures.won_count} 单`, 'ok'),
    kpi('待跟进', figures.follow_todo, '', '今天到期', figures.follow_todo ? 'dn' : 'ok'),
  )
}

function customerRows(list: CrmRow[], query: string) {
  const draw = (each: CrmRow) =>
    row({
      title: each.name,
      mark: [
        tag(each.level || 'B', levelColour(each.level)),
        each.need_follow ? tag('待跟进', 'red') : nothing,
      ],
      edge: each.need_follow ? 'red' : undefined,
      text: [
        dotted(each.contact, each.phone, each.industry),
        spread(
          `商机 ${each.opp_count}`,
          `商机额 ${fmt(each.opp_amount)}`,
          html`应收 ${tinted(fmt(each.ar_balance), each.ar_balance > 0 ? 'red' : 'green')}`,
          each.next_follow && `下次 ${each.next_follow}`,
        ),
      ],
      open: () => openCustomer(each.id),
    })
  const none = may('crm.edit') ? '还没有客户，点「+ 新增」建档案' : '还没有客户'
  return rows(list, draw, query ? '没有匹配的客户' : none)
}
