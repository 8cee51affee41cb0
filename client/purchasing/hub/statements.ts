/** What each supplier has delivered, was paid and is still owed. */
import { inLargeUnit, sum, yuan } from '../../../api/money'
import { toldApart } from '../../../api/namesakes'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { REQUESTING } from '../../../api/purchasing/duties'
import { balanceOf } from '../../../api/purchasing/hub/figures'
import type {
  Account,
  StatementOrder,
  StatementPayment,
  StatementPrepayment,
} from '../../../api/purchasing/hub/hub'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { html, button, card, panel, empty, facts } from '../../kit/page'
import { kpi, kpis, shares, tag, toned, countedRows, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { barred } from '../texts'
import { beginPayment } from './payments'
import { hubLock, warehouseNote } from './forms-and-figures'
import { hub, showHub } from './records'

/**
 * Stands for an empty supplier name both in the list and as the title of the detail page.
 */
const NAMELESS = '未指定供应商'

/**
 * Adds up all suppliers' accounts for the figures at the top and lists each account below, from
 * where the user reaches that supplier's statement.
 */
export async function vSupAccount() {
  if (!may('prices')) return hubLock()
  // This page draws itself without going through `showHub`, so it has to record its tab here for
  // the hub to remember it.
  hub.tab = '供应商对账'
  const [accounts, owed] = await ready([], apiGet('/pur/accounts'), apiGet('/pur/receipt/owed'))
  // The type leaves out the two text fields of an account, so only names of figures can be passed
  // and summed.
  const total = (figure: Exclude<keyof Account, 'supId' | 'sup'>) =>
    sum(accounts, (account) => account[figure])
  // What is owed after the money already paid ahead: 8000 payable with 3000 prepaid leaves 5000,
  // in red. With 2000 payable it is -1000, in green, because the suppliers hold more than they are
  // owed.
  const net = sum([total('payable'), -total('preBal')])
  // Suppliers that share a name, or have none, are told apart by their id. The result is looked up
  // by the account object itself, so the rows must be drawn from this same array.
  const names = toldApart(
    accounts,
    ({ sup }) => sup || NAMELESS,
    ({ supId }) => supId,
  )
  drawPage(
    {
      back: ['返回采购付款', () => showHub('采购单')],
      title: '供应商往来对账',
      sub: `${accounts.length} 家供应商 · 应付/预付/在途汇总`,
    },
    kpis(
      kpi('应付未付', ...inLargeUnit(total('payable')), '已验收未付款'),
      kpi('预付款余额', ...inLargeUnit(total('preBal')), '可冲抵货款'),
      kpi('在途金额', ...inLargeUnit(total('transit')), '已发货未到货'),
      kpi('累计付款', ...inLargeUnit(total('paid')), '历史已付'),
    ),
    panel(
      facts(
        ['采购总额', yuan(total('amt'))],
        ['已验收金额', yuan(total('recv'))],
        ['净应付', [toned(yuan(net), net > 0 ? 'red' : 'green'), '（应付−预付余额）']],
      ),
    ),
    warehouseNote(owed),
    card(
      '按供应商明细',
      rows(
        accounts,
        (account) => accountRow(account, names.get(account)!),
        empty(
          '暂无供应商往来',
          button('采购付款管理', () => showHub('采购单'), 'small main'),
        ),
      ),
    ),
  )
}

function accountRow({ supId, n, amt, recv, paid, transit, preBal, payable }: Account, title: string) {
  // Percentages for the bar, measured against the accepted amount: with 2000 accepted, 1500 paid
  // and 500 payable give 75 and 25. With nothing accepted the share is 0, which avoids dividing by
  // zero, and a payment beyond the accepted amount is capped at 100.
  const share = (part: number) => (recv ? Math.min(100, (part / recv) * 100) : 0)
  return row({
    title,
    end: `${n} 单`,
    text: [
      html`${tag(`采购 ${yuan(amt)}`)} ${tag(`已验收 ${yuan(recv)}`, 'blue')}
      ${tag(`应付 ${yuan(payable)}`, payable ? 'red' : 'green')}
      ${exceeds(preBal, 0) && tag(`预付余额 ${yuan(preBal)}`, 'green')}
      ${exceeds(transit, 0) && tag(`在途 ${yuan(transit)}`, 'pur')}`,
      shares([share(paid), 'green'], [share(payable), 'amber']),
      `已付 ${yuan(paid)} ｜ 未付 ${yuan(payable)}`,
    ],
    open: () => show('vSupDetail', supId),
  })
}

/**
 * Checks the price right itself, because the page is opened by name and not only from the list. A
 * single request brings the account with its orders, prepayments and payments.
 */
export async function vSupDetail(supId: string) {
  if (!may('prices')) return hubLock()
  const [{ account, orders, prepayments, payments }] = await ready(
    [],
    apiGet(`/pur/statement?supId=${encodeURIComponent(supId)}`),
  )
  drawPage(
    {
      back: ['返回对账', () => show('vSupAccount')],
      title: account.sup || NAMELESS,
      sub: `往来明细 · ${orders.length} 张采购单`,
    },
    kpis(
      kpi('应付未付', ...inLargeUnit(account.payable), '待付款'),
      kpi('预付余额', ...inLargeUnit(account.preBal), '可冲抵'),
      kpi('在途', ...inLargeUnit(account.transit), '未到货'),
    ),
    countedRows('采购单', orders, orderRow, '无采购单'),
    countedRows('预付款', prepayments, prepaymentRow, '无预付款'),
    countedRows('付款单', payments, paymentRow, '无付款单'),
  )
}

/**
 * Two measures of payment meet here. The text reckons what is unpaid from `settled`, while the
 * button weighs `paid`, as `beginPayment` does. With 5000 accepted, 5000 `paid` and 3000
 * `settled`, the row shows 2000 unpaid but offers no new payment order.
 */
function orderRow({ no, st, date, expectDate, amount, payable, paid, settled }: StatementOrder) {
  return row({
    title: no,
    end: st,
    text: [
      barred(`下单 ${date}`, `预计到货 ${expectDate}`, `金额 ${yuan(amount)}`),
      barred(`已验收 ${yuan(payable)}`, `已付 ${yuan(settled)}`, `未付 ${yuan(rest(payable, settled))}`),
    ],
    open: () => show('vPoDetail', no),
    buttons:
      exceeds(payable, paid) &&
      may(REQUESTING) &&
      button('💳 生成付款单', () => beginPayment(no), 'small main'),
  })
}

function prepaymentRow(prepayment: StatementPrepayment) {
  const { no, date, amt, used } = prepayment
  // Worked out from the whole entry by the same function that the refund form uses, so both show
  // the same balance. A used-up prepayment turns gray.
  const balance = balanceOf(prepayment)
  return row({
    title: no,
    end: toned(`余额 ${yuan(balance)}`, exceeds(balance, 0) ? 'blue' : 'gray'),
    text: barred(date, `预付 ${yuan(amt)}`, `已冲抵 ${yuan(used)}`),
  })
}

/**
 * Green marks a state that counts as paid and amber one that doesn't, so open payments stand out
 * in the list.
 */
function paymentRow({ no, amt, st, po, planDate, offset }: StatementPayment) {
  return row({
    title: no,
    end: toned(yuan(amt), PAYMENT_STATES[st].paid ? 'green' : 'amber'),
    text: barred(po, `计划 ${planDate}`, st, offset && `冲抵 ${yuan(offset)}`),
  })
}
