/** Sales, purchase and labour contracts on one screen. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import { yuan } from '../../../../api/money'
import { contractState } from '../../../../api/org/employee-rules'
import type { Employee } from '../../../../api/org/people'
import { byDaysLeft, isDueSoon, isExpired, isSale } from '../../../../api/sales/customers/contract-rules'
import type { ListedContract, NodeSummary } from '../../../../api/sales/customers/contracts'
import type { PartyKind } from '../../../../api/sales/customers/parties'
import { html, adding, button, ways, callout, card, notes, spread, dotted } from '../../../kit/page'
import { search, tabs } from '../../../kit/choices'
import { say, sheet } from '../../../kit/dialogs'
import { kpis, tinted, row, rows, kpiWay } from '../../../kit/records'
import { loadEmployees } from '../../../org/people/choices'
import { workingEmployees } from '../../../org/people/employees'
import { may } from '../../../shell/session/user'
import { reach } from '../../../shell/requests/reach'
import { ready } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, here, redraw, show } from '../../../shell/routing/routing'
import { KIND_WORD } from '../party-details'
import { partiesOf, loadDirectory } from '../records'
import { TEAL } from './nodes'
import { loadContracts, showContract, termText, worthText } from './contracts'
import { isFound } from '../../../shell/words/demo-words'

/**
 * The order of the keys is the order of the tabs. `behind` is the remark on the card that holds
 * the tab's list.
 */
const TABS = {
  sale: { title: '销售合同', behind: '点开可看关联订单' },
  buy: { title: '采购合同', behind: '点开可看关联采购单' },
  labor: { title: '劳动合同', behind: '点开可看员工档案' },
}
type Tab = keyof typeof TABS
/**
 * Kept outside the screen, so that coming back from a contract opens the tab that was left.
 */
let tab: Tab = 'sale'
const contractsReach = reach()

/**
 * Draws in two steps: first the totals, the list and the employees, then the node summaries of the
 * contracts listed. Sales and supply contracts come from the server, while the labour contracts
 * are worked out here from the employees.
 */
export async function vContractsHub() {
  // The labour contracts stand with the employees. Their tab needs only the others' totals.
  const filter = tab === 'buy' ? '供应合同' : '销售合同'
  // The list holds one kind, but the totals cover both, so all tiles have their numbers whichever
  // tab is open.
  const [{ totals, list, more }] = await ready(
    [],
    loadContracts(filter, contractsReach.newest),
    loadEmployees(),
  )
  const own = { sale: totals.销售合同, buy: totals.供应合同 }
  // A number, a start or an end is enough to count as a labour contract. Employees with none of
  // the three are left out of the list and its count, but not out of the number of people
  // employed.
  const known = workingEmployees().filter(({ cno, cs, ce }) => cno || cs || ce)
  // byDaysLeft goes by a field called `to`, so the end of the labour contract is copied under that
  // name. The `left` of each result feeds the counts below and the rows.
  const labour = byDaysLeft(known.map((employee) => ({ ...employee, to: employee.ce })))
  const labourDue = labour.filter(({ left }) => isDueSoon(left)).length
  // The server counts sales and supply, this screen the labour contracts. With 3 from there and 2
  // from here the tile says 5, and its small print says that 2 of them are labour.
  const due = totals.即将到期.count + labourDue
  // The warning names the first three at most: with five expired it gives the count 5, three names
  // and 等.
  const expired = labour.filter(({ left }) => isExpired(left)).map(({ name }) => name)
  // The tab has to be set before redrawing, because both the request and the drawing read it.
  const choose = (key: Tab) => ((tab = key), redraw())
  // Keyed by the contract's id. The drawing below reads this variable each time it runs, so it
  // finds the summaries once they have been assigned.
  let summaries: Record<number, NodeSummary> = {}
  drawPage(() => {
    const { title, behind } = TABS[tab]
    return [
      {
        back: backTo('返回 费控中心', 'vCost'),
        title: '📑 合同管理',
        sub: '销售↔ERP 订单 · 采购↔仓库采购 · 劳动↔员工档案',
      },
      kpis(
        kpiWay(() => choose('sale'), '销售合同', own.sale.count, '份', yuan(own.sale.amount)),
        kpiWay(() => choose('buy'), '采购合同', own.buy.count, '份', yuan(own.buy.amount)),
        kpiWay(
          () => choose('labor'),
          '劳动合同',
          labour.length,
          '份',
          `在职 ${workingEmployees().length} 人`,
        ),
        kpiWay(
          () => say(`即将到期：${due} 份`),
          '30天内到期',
          due,
          '份',
          `含劳动 ${labourDue}`,
          due ? 'dn' : 'ok',
        ),
      ),
      expired.length > 0 &&
        callout(
          `⚠ ${expired.length} 份劳动合同已过期\n${expired.slice(0, 3).join('、')}${expired.length > 3 ? ' 等' : ''}`,
          'red',
        ),
      tabs(
        (Object.keys(TABS) as Tab[]).map((key) => [key, TABS[key].title]),
        tab,
        choose,
      ),
      tab !== 'labor' && adding('＋ 新建', () => hubNew(tab === 'sale' ? 'customer' : 'supplier')),
      ways(button('🔍 合同审查', () => show('vCtrReview'))),
      tab === 'labor'
        ? card(`${title}（${labour.length}）`, rows(labour, labourRow, '暂无合同'), behind)
        : [
            contractsReach.more('查看更早到期的合同', more),
            card(
              `${title}（${own[tab].count}） · 合计 ${yuan(own[tab].amount)}`,
              rows(list, (each) => contractRow(each, summaries[each.id]), '暂无合同'),
              behind,
            ),
          ],
      notes(
        '销售合同与 ERP 客户档案、订单联动，同一份数据不重复录入',
        '采购合同与仓库采购单联动，点开可直接查看到货进度',
        '劳动合同与智能人事员工档案同步',
        '合同审查支持要素检测、合规风险提示，可配置法务/领导两级审核，到期提醒自动汇总',
      ),
    ]
  })
  // Labour contracts have no nodes, and an empty list leaves nothing to ask about.
  if (tab === 'labor' || !list.length) return
  // One request for the whole list, sent after the page is drawn, so that the contracts needn't
  // wait for it.
  const reply = await here(apiPost('/ctr/node/summary', { ids: list.map(({ id }) => id) }))
  // Without data the rows keep their blank line, and the rest of the screen goes on working.
  summaries = reply.data ?? {}
}

/**
 * Expired is asked before due soon, in the same order as the wording in the rows, so that text and
 * colour agree.
 */
const colourOf = (left: number) => (isExpired(left) ? 'gray' : isDueSoon(left) ? 'red' : 'green')

/**
 * Also drawn while the summary isn't there yet. The remark at the end names what is linked: a sale
 * with 3 orders says 订单 3 条, and one with none points to the customer's file instead.
 */
function contractRow(contract: ListedContract, summary?: NodeSummary) {
  const { no, name, partyName, amount, linked, left } = contract
  const sale = isSale(contract)
  const status = isExpired(left) ? '已到期' : isDueSoon(left) ? `剩 ${left} 天` : '履行中'
  const behind = linked ? `${sale ? '订单' : '采购单'} ${linked} 条` : sale ? '客户档案' : '供应商档案'
  return row({
    edge: sale ? 'blue' : 'pur',
    title: name,
    text: [
      `${no} · ${partyName}`,
      spread(html`<b>${worthText(amount)}</b>`, tinted(status, colourOf(left))),
      spread(`📅 ${termText(contract)}`, behind),
      // The line keeps its room until the summary is there, so that nothing moves under a finger.
      summary ? summaryLine(summary) : '\u00a0',
    ],
    // This origin makes the contract's page lead back to this screen.
    open: () => showContract(contract, 'costctr'),
  })
}

/**
 * With 4 nodes, 2 of them done and 1 overdue, the line says 2/4 and 逾期 1, then the next node if
 * there is one. Zero nodes get a hint on how to add some.
 */
function summaryLine({ n, done, overdue, next, nextDate }: NodeSummary) {
  if (!n) return '尚未设置履约节点 · 点开合同可添加'
  const text = dotted(
    `✅ 履约节点 ${done}/${n}`,
    overdue > 0 && `逾期 ${overdue}`,
    next && `下一节点 ${next}（${nextDate}）`,
  )
  // Overdue wins over the rest; green needs all nodes done, and what is merely under way has the
  // nodes' own colour.
  return tinted(text, overdue ? 'red' : done === n ? 'green' : TEAL)
}

/**
 * A state written down for the employee goes before one worked out from the dates. The colour
 * follows the days left in either case.
 */
function labourRow({ no, name, dept, pos, cno, cs, ce, cst, left }: Employee & { left: number }) {
  return row({
    edge: 'amber',
    title: dotted(name, dept, pos),
    text: [
      spread(
        cno || '—',
        tinted(cst || (isExpired(left) ? '已过期' : contractState({ cno, cs, ce })), colourOf(left)),
      ),
      spread(`📅 ${termText({ from: cs, to: ce })}`, '员工档案'),
    ],
    open: () => show('openEmp', no),
  })
}

/**
 * Offers the parties for a new contract and hands the chosen one to the entry form. The entries
 * come from the directory in both cases; without one of these rights it is narrowed to the ids
 * among the user's own records.
 */
async function hubNew(kind: PartyKind) {
  // Who doesn't keep all contracts makes them only with customers and suppliers of their own.
  const keepsAll = may(ASSIGNING) || may('erp.edit') || may('fin.edit')
  const records = partiesOf(kind)
  const [directory] = await ready(keepsAll ? [] : [records], loadDirectory(kind))
  // Built after the wait, from the records as they stand then. A set keeps the test for each entry
  // of a long directory quick.
  const own = new Set(records.map(({ id }) => id))
  const offered = keepsAll ? directory : directory.filter(({ id }) => own.has(id))
  // Lives as long as the sheet: opening it again starts with an empty search. The search field
  // itself appears from 21 entries on.
  let query = ''
  sheet(`选择${KIND_WORD[kind]}`, (box) => [
    html`<p class="note">选定后进入合同录入</p>`,
    offered.length > 20 && search(query, '搜索名称', (text) => (query = text)),
    rows(
      offered.filter(({ name }) => isFound(query, name)),
      ({ id, name, label = name }) =>
        row({ title: label, end: id, open: () => (box.close(), show('vContractNew', id, 'erp')) }),
      query ? '没有匹配的档案' : `暂无${KIND_WORD[kind]}，请先在 ERP 中新建`,
    ),
  ])
}
