/** The vouchers of the shops' months, and the receivables of toll work. */
import type { DataOf } from '../../../api/contract'
import type { ShopMonth } from '../../../api/finance/ledger/shop-books'
import { BOOKED_ELSEWHERE, SUBJECTS } from '../../../api/finance/ledger/subjects'
import { yuan } from '../../../api/money'
import { COST_KINDS } from '../../../api/park/store/rules'
import { actions, button, callout, facts, notes } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { seenOf } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'

/** The money accounts, by the words in which people pay. */
const MONEY = [
  ['1012', '微信/支付宝'],
  ['1001', '现金'],
  ['1002', '银行转账、刷卡'],
] as const
/**
 * Joins the way of paying with the name of its subject. All three codes must exist in SUBJECTS,
 * because a missing one would throw as soon as the module loads.
 */
const named = MONEY.map(([code, way]) => [code, `${way}（${SUBJECTS.get(code)!.name}）`] as const)

/**
 * Loads what is still unbooked, lets the user choose how it was paid, and posts the choices
 * together with the figures that were on show.
 */
export async function settleShops(): Promise<unknown> {
  const shown = await loaded(apiGet('/fin/shops/gap'))
  if (!shown) return
  const { months, takings, costs, way = '1012', taxRate, paid } = shown
  // A colleague has settled it meanwhile.
  if (!months.length) return redraw()
  // Each flag decides which fields are asked. If the months hold no takings but one cost, only the
  // payment of purchases appears, and the way of paying and the tax rate stay away.
  const [hasSold, hasSpent] = [months.some((each) => each.takings), months.some((each) => each.costs.length)]
  const chosen = form({
    way: field.select('收款方式', named, { value: way, required: true, when: () => hasSold }),
    taxRate: field.number('税率(%)', {
      value: taxRate,
      required: true,
      min: 0,
      max: 100,
      hint: '一般纳税人 13，小规模纳税人 1，免税 0',
      when: () => hasSold,
    }),
    paid: field.select(
      '采购和支出的付款',
      [...named, [BOOKED_ELSEWHERE, '已另外记账（发票、报销）'] as const],
      {
        value: paid,
        required: true,
        when: () => hasSpent,
      },
    ),
  })
  return sheet('门店和网店记账', (box) => [
    callout(
      [hasSold && `收入 ${yuan(takings)}`, hasSpent && `采购和支出 ${yuan(costs)}`]
        .filter(Boolean)
        .join('，') + ' 还没有记账：',
    ),
    facts(...months.flatMap(linesOf)),
    chosen.view('生成凭证', (values) =>
      saved(apiPost('/fin/shops/settle', { ...values, seen: seenOf(shown, 'takings', 'costs') }), {
        // Success can come without a voucher, so an empty `vnos` gets a message of its own instead
        // of a list with nothing in it.
        done: ({ vnos }) => (vnos.length ? `已生成凭证 ${vnos.join('、')}` : '已另外记账，无需凭证'),
        // Closes this sheet first, then loads again, so the user decides on fresh figures and not
        // on those just refused.
        refused: () => (box.close(), settleShops()),
      }),
    ),
    notes(
      '以前月份的凭证记在那个月的最后一天，本月的记在今天',
      '从仓库拿去卖的货，出库后随「库存成本」结转；工资随工资条记账',
    ),
  ])
}

/**
 * Gives a month one line for its income and one for each cost. Takings of 500 with two costs make
 * three lines; takings of 0 drop the income line, and with it the remark on what was booked by
 * hand.
 */
const linesOf = ({ month, takings, byHand, costs }: ShopMonth) => [
  ...(takings
    ? [[`${month} 收入`, yuan(takings) + (byHand ? `（另有 ${yuan(byHand)} 已手工记账）` : '')] as const]
    : []),
  ...costs.map(({ category, amount }) => [`${month} ${COST_KINDS[category]}`, yuan(amount)] as const),
]

/**
 * Runs the same cycle as settleShops, but there is nothing to choose here, so a plain button posts
 * instead of a form.
 */
export async function billTollWork(): Promise<unknown> {
  const shown = await loaded(apiGet('/oem/unbilled'))
  if (!shown) return
  if (!shown.orders.length) return redraw()
  // Takes `close` as an argument because the sheet that owns it is opened further down. Success
  // closes and redraws the page; a refusal closes and begins again with a new list.
  const bill = (close: () => void) =>
    saved(apiPost('/oem/bill', { seen: seenOf(shown, 'fee') }), {
      done: ({ billed }) => `已登记 ${billed} 笔应收`,
      next: () => (close(), redraw()),
      refused: () => (close(), billTollWork()),
    })
  return sheet('来料加工费', (box) => [
    facts(...shown.orders.map(feeLine)),
    actions(button('登记应收', () => bill(box.close), 'main')),
    notes('记入完工那个月的主营业务收入，税额在开票时记账'),
  ])
}

const feeLine = ({ customer, order_no, fee }: DataOf<'GET /oem/unbilled'>['orders'][number]) =>
  [`${customer} ${order_no}`, yuan(fee)] as const
