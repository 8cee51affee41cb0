/** The expense-control hub: the figures of budgets and claims, and the way to every other finance screen. */
import { BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import { stateOf } from '../../../api/approval/documents/record'
import type { BudgetBook, BudgetRequest } from '../../../api/finance/expenses/budgets'
import type { Expenses } from '../../../api/finance/expenses/claims'
import {
  allWaiting,
  budgetAlerts,
  CLAIM_STATES,
  rateOf,
  totalOf,
  yearBudget,
  yearMonths,
} from '../../../api/finance/expenses/rules'
import { yuan } from '../../../api/money'
import { html, adding, button, link, callout, card, empty, spread, type View } from '../../kit/page'
import { chips } from '../../kit/choices'
import { $ } from '../../kit/dom'
import { fmt, kpi, kpis, toned, row, rows, kpiWay, entrances, type Entrance } from '../../kit/records'
import { may, state } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { show, to, redraw } from '../../shell/routing/routing'
import { service, together } from '../../shell/requests/service'
import { onReload } from '../../shell/storage/lists'
import { alertSet, newBudget } from './budget-forms'
import { claimList, newExpense, vStaffCost } from './claims'
import { budgetRow, monthView, yearView } from './periods'
import { changeOf, isOver, PAGE, periodOf, placeName, restOf } from './budget-lines'
import { reachHere, type Reach } from '../../shell/requests/reach'

const BUDGET_TABS = ['预算执行', '年度预算', '月度预算', '预算申请'] as const
const CLAIM_TABS = ['全部', ...CLAIM_STATES] as const
/**
 * Derived from the two lists, so a name added there becomes a tab by itself. `tabBody` treats a
 * name it does not test for as a claim status, so a new budget tab needs a branch of its own
 * there.
 */
type Tab = (typeof BUDGET_TABS | typeof CLAIM_TABS)[number]

/** Chips that open a screen of their own. */
const ELSEWHERE = { 采购付款: 'vPurchase', 发票台账: 'vInvoiceLedger', 工资发放: 'vSalary' } as const
type Chip = Tab | keyof typeof ELSEWHERE

const WAYS: Entrance[] = [
  ['🏢', '固定资产', '台账 · 编号 · 折旧 · 盘点', () => show('vFinAssets')],
  ['🧾', '发票管理', '录入 · 查重 · 查验 · 入账', () => show('vFinInvoices')],
  ['📤', '销售发票', '开票申请 · 开具 · 红冲', () => show('vInvoices')],
  ['🩺', '数据体检', '导入期初 · 检测缺失项', () => show('vFinHealth')],
  ['🧮', '成本核算', 'BOM 展开 · 材料+人工+制造费用', () => show('vCostSheet')],
  ['💰', '应收账款', '账龄分析 · 信用额度 · 回款', () => show('vAR')],
  ['📊', '财务报表', '利润表 · 资产负债表 · 现金流量表 · 费用明细', () => show('vFinReport')],
  ['📑', '合同管理', '销售合同·对接 ERP 订单 ｜ 采购合同·对接仓库采购', () => show('vContractsHub')],
]

/**
 * Kept outside `vCost`, so the chosen tab outlasts a redraw and a visit to another screen.
 */
let shownTab: Tab = '预算执行'
/** The month of the month view, once the user has chosen one. */
let chosenMonth: number | undefined
/** An earlier year, which the views of the year and of the month then show. */
let chosenYear: number | undefined
// The three choices go back together, since a kept year or month would otherwise meet a tab that
// was reset. A further choice kept at this level has to be reset here too.
onReload(() => ([shownTab, chosenMonth, chosenYear] = ['预算执行', undefined, undefined]))

/**
 * What one load yields, together with the two ways to change tabs. It is built anew in each
 * drawing and handed to the panels, so none of them loads anything for itself.
 */
interface Hub {
  /**
   * Loaded without a year. The figures, the alerts and the tab "预算执行" stay with it even while an
   * earlier year is being viewed.
   */
  book: BudgetBook
  /** The book of the year that the views of periods show. */
  viewed: BudgetBook
  claims: Expenses
  /**
   * Already narrowed to those that wait for a decision, so the number on the chip and the preview
   * agree.
   */
  requests: BudgetRequest[]
  /**
   * Changes the tab with the data already loaded, in contrast to `reloadOn`.
   */
  openTab(tab: Tab): void
  /** Loads, then opens the tab that shows what was just added. */
  reloadOn(tab: Tab): unknown
}

export async function vCost(tab?: Tab): Promise<void> {
  // This comes before the shared tab is touched: staff, and whoever lacks `fin.view`, get the page
  // of their own claims, and a tab passed in is ignored.
  if (state.role === 'staff' || !may('fin.view')) return vStaffCost()
  // Called without a tab, the hub stays on the one shown last.
  shownTab = tab ?? shownTab
  const reached = reachHere(PAGE)
  await service({
    head: {
      title: '费控中心',
      sub: '预算 · 报销 · 费用分析',
    },
    load() {
      // The pending request is kept in a variable so that it can stand in both places below.
      // Without an earlier year, `book` and `viewed` then come from one single request.
      const book = apiGet('/expense/book')
      return together(
        book,
        chosenYear ? apiGet(`/expense/book?year=${chosenYear}`) : book,
        apiGet(`/expense/claims?most=${reached.newest}`),
        apiGet('/expense/requests'),
      )
    },
    content:
      ([book, viewed, claims, allRequests]) =>
      () => {
        // The timeout puts the measuring off until the current event is over, because `revealTab`
        // needs the positions of the new content and not of the old.
        const openTab = (next: Tab) => ((shownTab = next), setTimeout(revealTab))
        // The tab is set before the redraw, so the fresh data is drawn on the right one. Scrolling
        // waits until the redraw has ended.
        const reloadOn = (next: Tab) => ((shownTab = next), redraw().then(revealTab))
        const requests = allRequests.filter(({ st }) => stateOf(st).waits)
        const hub = { book, viewed, claims, requests, openTab, reloadOn }
        return [
          may(BUDGETING) && adding('＋ 新增费用报销', () => newExpense(book, () => reloadOn('待审批'))),
          figures(hub),
          alertPanel(hub),
          chipRow(hub),
          entrances(...WAYS),
          tabBody(hub, reached),
        ]
      },
  })
  // Scrolls only for a caller who asked for a certain tab; a plain visit stays at the top.
  if (tab) revealTab()
}

/** On a phone, a tab's content begins below the screen's edge. The page then moves up to the chips. */
function revealTab() {
  const ways = $('.entrances')
  // In a window 800 high the limit is 560. If the entrances end at 700 and begin at 400, the page
  // scrolls by 400 − 120 = 280, so they then begin 120 below the upper edge, with room for the
  // chips that stand right above them.
  if (ways && ways.getBoundingClientRect().bottom > innerHeight * 0.7)
    scrollBy({ top: ways.getBoundingClientRect().top - 120, behavior: 'smooth' })
}

function figures({ book, claims, openTab }: Hub) {
  // What was spent without a budget leaves less of the whole, too.
  const total = book.isDemo ? totalOf(book.budgets) : yearBudget(book)
  // Months count from 1 and the array from 0, so March, month 3, is read at index 2. A demo book
  // takes the whole amount used instead.
  const thisMonth = book.isDemo ? total.used : yearMonths(book)[book.month - 1]!.used
  const { count, amt } = allWaiting(claims)
  const over = book.budgets.filter(isOver)
  // The names are cut to 14 characters to fit the tile. With nothing over budget the text is
  // empty, and the tile says that all is under control.
  const overNames = over.map(({ dept, item }) => dept + item).join('、')
  return kpis(
    kpi('本月费用', yuan(thisMonth), '', `预算执行 ${rateOf(total)}%`),
    kpi('预算总额', yuan(total.budget), '', `余额 ${yuan(total.budget - total.used)}`),
    kpiWay(() => openTab('待审批'), '待审报销', count, '', yuan(amt), 'wn'),
    kpiWay(
      () => openTab('预算执行'),
      '超预算项',
      over.length,
      '',
      overNames.slice(0, 14) || '全部受控',
      over.length ? 'dn' : 'ok',
    ),
  )
}

function alertPanel({ book }: Hub) {
  // The same call decides in `execution` whether the link to the settings is drawn there. Both
  // must ask alike, or the link could appear twice or nowhere.
  const alerts = budgetAlerts(book)
  if (!alerts.length) return false
  // A rate of exactly 100 is a warning but not an overrun. A single rate above 100 turns the whole
  // panel red; otherwise it is amber.
  const over = alerts.filter(({ rate }) => rate > 100).length
  const title = html`<b>⚠ 预算预警 ${alerts.length} 项${over ? `（超支 ${over}）` : ''}</b>`
  const lines = alerts.slice(0, 4).map((each) => {
    const usage = `${each.rate}%（${yuan(each.used)}/${fmt(each.budget)}）`
    return spread(placeName(each), toned(usage, each.rate > 100 ? 'red' : 'amber'))
  })
  // Four alerts are listed and the others just counted: with 6 of them, the last line speaks of 2
  // more.
  const rest = alerts.length > 4 && `还有 ${alerts.length - 4} 项…`
  return callout(
    [spread(title, may(BUDGETING) && link('设置 ›', () => alertSet(book.alert))), lines, rest],
    over ? 'red' : 'amber',
  )
}

function chipRow({ claims, requests, openTab }: Hub) {
  // Zero requests become `undefined`, which leaves the chip without a number. A waiting claim
  // status gets its count even at 0, because the label tests for `undefined` and not for zero.
  const counts: Partial<Record<Chip, number>> = { 预算申请: requests.length || undefined }
  for (const st of CLAIM_STATES) if (stateOf(st).waits) counts[st] = claims.totals[st].count
  const names = [...BUDGET_TABS, ...(Object.keys(ELSEWHERE) as Chip[]), ...CLAIM_TABS]
  return chips<Chip>(
    names.map((name) => [name, counts[name] !== undefined ? `${name} ${counts[name]}` : name]),
    shownTab,
    (name) => (name in ELSEWHERE ? show(ELSEWHERE[name as keyof typeof ELSEWHERE]) : openTab(name as Tab)),
  )
}

function tabBody(hub: Hub, reached: Reach): View {
  const { book, viewed } = hub
  // The current year is stored as `undefined`, so the next load makes do with one book. The redraw
  // is needed because another year's book is not yet loaded.
  const openYear = (year: number) => ((chosenYear = year === book.year ? undefined : year), redraw())
  // Takes 0 and 13 for the months beyond the year. 13 stores 1 and, as 1 differs from 13, opens
  // the next year; 0 stores 12 and opens the year before. For 5 nothing is wrapped, so the month
  // tab opens without a load.
  function openMonth(month: number) {
    // December and January are each other's neighbours.
    chosenMonth = month < 1 ? 12 : month > 12 ? 1 : month
    return chosenMonth === month ? hub.openTab('月度预算') : openYear(viewed.year + (month < 1 ? -1 : 1))
  }
  if (shownTab === '预算执行') return execution(hub)
  if (shownTab === '年度预算') return yearView(viewed, openMonth, openYear)
  // Until a month has been chosen, the view starts with the one the viewed book names.
  if (shownTab === '月度预算') return monthView(viewed, chosenMonth ?? viewed.month, openMonth)
  if (shownTab === '预算申请') return requestPreview(hub.requests)
  // Every tab left at this point is "全部" or a claim status, which `claimList` takes as its filter.
  return claimList(hub.claims, shownTab, reached)
}

function execution({ book, reloadOn }: Hub) {
  // The action and its wording are chosen as a pair: `BUDGET_KEEPING` adds a budget at once, while
  // others are led to the request screen. The links that use it still require `BUDGETING`.
  const [add, words] = may(BUDGET_KEEPING)
    ? [() => newBudget(book, () => reloadOn('预算执行')), '新增预算项']
    : [to('vBudgetReq'), '申请预算']
  // The alert panel holds the way to the settings only while it has something to warn of.
  const settings =
    !budgetAlerts(book).length && may(BUDGETING) && link('预警设置', () => alertSet(book.alert))
  return card(
    '部门预算执行',
    [
      rows(
        book.budgets,
        (each) => budgetRow(each, [`已用 ${yuan(each.used)}`, restOf(each), `预算 ${yuan(each.budget)}`]),
        empty(
          '还没有预算',
          may(BUDGETING) && button(may(BUDGET_KEEPING) ? '设置第一项预算' : '申请第一项预算', add, 'small'),
        ),
      ),
      settings,
    ],
    spread(link('⚙ 科目管理', to('vItems')), may(BUDGETING) && link(`＋ ${words}`, add)),
  )
}

function requestPreview(requests: BudgetRequest[]) {
  // One function serves both the link and the button, so the two lead to the same screen.
  const open = to('vBudgetReq')
  const line = (request: BudgetRequest) =>
    row({
      title: `${periodOf(request)} · ${placeName(request)}`,
      text: [html`${changeOf(request)} ｜ ${request.by}`, request.memo],
    })
  // The title counts all waiting requests although the card lists four at most, so the number may
  // exceed the rows.
  return [
    card(
      `待审批的预算调整（${requests.length}）`,
      rows(requests.slice(0, 4), line, '暂无待审申请'),
      link('查看全部 ›', open),
    ),
    callout(
      '💡 预算的增加与修改都需提交申请，管理层审批通过后自动生效；\n月度预算调整只影响指定月份，年度预算调整影响全年。',
    ),
    button('进入预算申请与审批', open, 'main'),
  ]
}
