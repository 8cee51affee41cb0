/** What each customer owes, by its age. */
import { inLargeUnit, roundedYuan, sum } from '../../../../api/money'
import type { Account } from '../../../../api/sales/orders/desk'
import { type Bands, marketOf } from '../../../../api/sales/orders/rules'
import { button, card, empty, notes, twoLines } from '../../../kit/page'
import { today } from '../../../kit/dates'
import { barRow, kpi, kpis, tinted } from '../../../kit/records'
import { table } from '../../../kit/table'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show, to, backTo } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'

/**
 * Label, column heading and colour of each band. The order matters: the position of an entry is
 * the index into an account's bands, into the totals and into bandCell.
 */
const BANDS = [
  ['0-30 天', '0-30', 'green'],
  ['31-60 天', '31-60', 'blue'],
  ['61-90 天', '61-90', 'amber'],
  ['90 天以上', '90+', 'red'],
] as const

/**
 * Takes the accounts from the server on each visit and derives every figure from them, so the key
 * figures, the bars and the table's total row agree. The table sorts a copy by the largest debt
 * first.
 */
export async function vAging() {
  const [accounts] = await ready([], apiGet('/sales/accounts'))
  // Adds up each band over all accounts by position. The cast is needed because map gives a plain
  // array of numbers rather than the fixed tuple.
  const totals = BANDS.map((_, at) => sum(accounts, ({ bands }) => bands[at]!)) as Bands
  // When nobody owes anything this is 0, and the bars get 1 as their whole instead.
  const due = sum(accounts, (each) => each.due)
  drawPage(
    { back: backTo('返回成品销售', 'vSales'), title: '📅 应收账款账龄', sub: `${today()} · 按未收天数分档` },
    kpis(
      kpi('应收总额', ...inLargeUnit(due), `${accounts.length} 家客户`),
      kpi('30 天内', ...inLargeUnit(totals[0]), '正常账期'),
      kpi('31-90 天', ...inLargeUnit(totals[1] + totals[2]), '需跟进催收', 'wn'),
      kpi('90 天以上', ...inLargeUnit(totals[3]), totals[3] ? '高风险' : '无', 'dn'),
    ),
    card(
      '账龄分布',
      BANDS.map(([name, , colour], at) => barRow(name, totals[at]!, due || 1, colour)),
    ),
    card(
      '按客户明细',
      table(
        accounts.toSorted((a, b) => b.due - a.due),
        [
          ['客户', ({ name, label = marketOf(name), term }) => twoLines(label, term)],
          ['应收', (each) => roundedYuan(each.due), 'sum'],
          ...BANDS.map(
            ([, heading], at) => [heading, ({ bands }: Account) => bandCell(bands[at]!, at), 'n'] as const,
          ),
        ],
        {
          key: ({ id }) => id,
          open: ({ id }) => show('vCustomerDetail', id),
          // Not every account listed here may be opened by the user. Those rows still count in the
          // totals.
          opens: ({ isOpen }) => isOpen,
          total: ['合计', roundedYuan(due), ...totals.map(bandCell)],
          none: empty('暂无客户', button('客户档案', to('openCustomers'), 'small main')),
        },
      ),
    ),
    notes(
      '90 天以上标红，建议暂停新单并催收',
      isDemoCompany() ? '账龄按未收金额的账期天数推算，接财务系统后取实际账期' : '账龄按各笔应收的开单日计算',
    ),
  )
}

/**
 * An empty band shows a dash, and only index 3, over 90 days, is red. The parameters follow the
 * order of map's callback, so the total row can pass this function directly.
 */
const bandCell = (amount: number, band: number) =>
  !amount ? '—' : band === 3 ? tinted(roundedYuan(amount), 'red') : roundedYuan(amount)
