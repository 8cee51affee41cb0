/** Every invoice that paid a purchase or backed a reimbursement, and every reimbursement without one. */
import { invoiceVerdict } from '../../../api/approval/documents/invoices'
import { stateOf } from '../../../api/approval/documents/record'
import type { Ledger, LedgerLine } from '../../../api/finance/expenses/reimbursements'
import { sum, yuan } from '../../../api/money'
import { html, button, callout, card, empty, notes } from '../../kit/page'
import { chips, search } from '../../kit/choices'
import { kpi, kpis, tag, toned, row, rows } from '../../kit/records'
import { photoRow } from '../../kit/pictures'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { leaving, show, to, redraw } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { isDemoCompany, onReload } from '../../shell/storage/lists'
import { PAGE, toHub } from './budget-lines'
import { reachHere } from '../../shell/requests/reach'

/**
 * The same labels serve as chip text, as the `kind` of the request and, apart from 全部, as the keys
 * of `EDGES`, so a label changed here must change in all three.
 */
const TABS = ['全部', '采购发票', '费用发票', '无票报销'] as const
const EDGES = { 采购发票: 'blue', 费用发票: 'green', 无票报销: 'amber' } as const

/**
 * The tab and the search text sit outside the view, so both outlast a visit to another page. The
 * reload hook below puts both back.
 */
let openTab: (typeof TABS)[number] = '全部'
let searched = ''
onReload(() => ([openTab, searched] = ['全部', '']))

export function vInvoiceLedger() {
  const reached = reachHere(PAGE)
  // A pending search timer is cleared on leaving, or its redraw would fire while another page is
  // open.
  let typing: ReturnType<typeof setTimeout>
  leaving(() => clearTimeout(typing))
  // A function, so that each load reads the tab, text and row count of that moment. 全部 is sent as
  // an empty `kind`.
  const query = () =>
    new URLSearchParams({
      most: String(reached.newest),
      kind: openTab === '全部' ? '' : openTab,
      search: searched,
    })

  // A new search starts again from `PAGE` rows, and the redraw that asks the server waits for a
  // pause of 400 ms. Keys struck at 0, 200 and 300 ms lead to one redraw, at 700 ms.
  function find(text: string) {
    ;[searched, reached.newest] = [text, PAGE]
    clearTimeout(typing)
    typing = setTimeout(redraw, 400)
  }

  return service({
    head: { back: toHub(), title: '发票台账', sub: '采购发票 · 费用发票 · 无票报销 统一登记' },
    load: () => apiGet(`/expense/invoices?${query()}`),
    content: (ledger) => [
      figures(ledger),
      !may('prices') && callout('采购发票需要「金额权限」，未列入本台账'),
      search(searched, '搜索发票号 / 销售方 / 单号', find),
      chips(
        TABS.map((tab) => [tab, tab] as const),
        openTab,
        (tab) => (([openTab, reached.newest] = [tab, PAGE]), redraw()),
      ),
      rows(
        ledger.list,
        ledgerRow,
        searched || openTab !== '全部'
          ? '暂无发票记录'
          : empty('暂无发票记录', button('采购付款', to('vPurchase'), 'small main')),
      ),
      reached.more('显示更多', ledger.more),
      card(
        '发票管理规则',
        notes(
          '采购付款：发票验真通过才能生成付款单',
          `费用报销：有票需${isDemoCompany() ? ' OCR 识别 + ' : ''}验真；无票需总经理特批`,
          '工资发放：按工资表与考勤直接发放，无需发票',
          '同一张发票只能使用一次，跨单据自动查重',
          '验真只核对号码格式与是否重复使用，未连接税务查验平台',
        ),
      ),
    ],
  })
}

/**
 * Reimbursements without an invoice are kept out of the first two figures, which add purchases and
 * expenses only: 1 purchase invoice of 0.10 and 1 expense invoice of 0.20 show as 2 and ¥0.30.
 */
function figures({
  totals: { 采购发票: purchases, 费用发票: expenses, 无票报销: without },
  repeats,
}: Ledger) {
  return kpis(
    kpi(
      '发票总数',
      purchases.count + expenses.count,
      '',
      `采购 ${purchases.count} ｜ 费用 ${expenses.count}`,
    ),
    kpi(
      '发票金额',
      yuan(sum([purchases.amt, expenses.amt])),
      '',
      isDemoCompany() ? '已验真入账' : '付款时入账',
    ),
    kpi('无票报销', without.count, '', `${yuan(without.amt)} 需特批`, 'wn'),
    kpi('重复校验', repeats ? `${repeats} 张重复` : '通过', '', '一票一用', repeats ? 'dn' : 'ok'),
  )
}

/**
 * A `reason` marks a line as having no invoice, and title, verdict, warning and click all follow
 * from it. Such a line without a state counts as 待审批.
 */
function ledgerRow({ kind, no, reason, st = '待审批', amt, date, seller, source, imgs }: LedgerLine) {
  // A line with an invoice takes the colour of 已通过 whatever its `st` says; only a line with a
  // reason is coloured by its own state.
  const { waits, colour } = stateOf(reason ? st : '已通过')
  const verdict = reason ? `无票·${waits ? '待特批' : st}` : invoiceVerdict(isDemoCompany())
  return row({
    title: reason ? '无票报销' : no,
    edge: EDGES[kind],
    text: [`${kind} ｜ ${seller} ｜ ${date}`, `关联单据 ${source}`, reason && `⚠ ${reason} ｜ 需总经理特批`],
    end: html`${toned(yuan(amt), colour)}<br />${tag(verdict, colour)}`,
    buttons: imgs.length > 0 && photoRow(imgs),
    open: reason ? () => show('vDocTrace', source) : undefined,
  })
}
