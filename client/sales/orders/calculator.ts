/** The quote calculator. The back end prices the job; without it, the device estimates from its copy of the coefficients. */
import { round, roundedYuan } from '../../../api/money'
import { marginText, type Price, priceOf, PROCESSES } from '../../../api/sales/orders/quote-rules'
import type { PrintJob } from '../../../api/sales/orders/quotes'
import {
  html,
  actionBar,
  button,
  callout,
  card,
  panel,
  facts,
  loading,
  note,
  notes,
  stack,
  type View,
} from '../../kit/page'
import { say } from '../../kit/dialogs'
import { fmt, tinted, kpi, kpis } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { inTrade, worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { apiPost, settled } from '../../shell/requests/rest'
import { backTo, drawPage, newest } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { quoteParams } from './quote-params'

/** The usual sheets of paper, and those of steel. */
const SHEETS = inTrade<Record<string, { pw: number; ph: number }>>(
  { 正度: { pw: 787, ph: 1092 }, 大度: { pw: 889, ph: 1194 } },
  { 小板: { pw: 1000, ph: 2000 }, 大板: { pw: 1220, ph: 2440 } },
)
const INCOMPLETE = '请输入完整参数'

/**
 * The page is drawn from `result`, which starts as the loading view and is replaced by
 * `calcQuote`. The drawing function reads it on each draw, so it has to stay a variable of this
 * closure.
 */
export function vQuote() {
  let result: View = loading()
  // The key of SHEETS is the value of each choice, and `jobNow` looks the size up by it. The
  // second sheet is chosen at first, so each trade's table needs at least two.
  const sizes = Object.entries(SHEETS).map(
    ([name, { pw, ph }]) => [name, `${pw} × ${ph}（${name}）`] as const,
  )
  const inputs = form(
    {
      w: field.number('成品宽度 (mm)', { value: 280, min: 0 }),
      h: field.number('成品高度 (mm)', { value: 1000, min: 0 }),
      n: field.number(inTrade('数量（份）', '数量（件）'), { value: 200_000, min: 0 }),
      sheet: field.select(worded('纸张规格'), sizes, { value: sizes[1]![0], none: false }),
      g: field.number(inTrade('克重 (g/m²)', '单位面积重量 (g/m²)'), { value: inTrade(128, 11_775), min: 0 }),
      price: field.number(inTrade('纸价 (元/吨)', '材料价 (元/吨)'), { value: 6200, min: 0 }),
      procs: field.many(
        '后道工艺',
        Object.entries(PROCESSES).map(([key, name]) => [key, worded(name)] as const),
      ),
      real: field.number('实际报价（人工填写 · 留空按建议价）', {
        hint: '输入实际报价金额（元）',
        min: 0,
      }),
    },
    () => calcQuote(),
  )

  // Gives undefined while the job can't be priced: width, height, count and weight must be above
  // 0, and an empty field counts as 0. A material price of 0 is accepted, a negative one is not.
  function jobNow(): PrintJob | undefined {
    const { w = 0, h = 0, n = 0, g = 0, price = 0, sheet, procs } = inputs.draft
    if (Math.min(w, h, n, g) <= 0 || price < 0) return undefined
    // Filtering the keys of PROCESSES, and not the ticked ones, puts them in the table's order
    // however the user ticked them.
    const chosen = Object.keys(PROCESSES).filter((key) => procs.includes(key))
    // The size of the sheet is spread into the job: 大度 adds pw 889 and ph 1194.
    return { w, h, n, g, price, procs: chosen, ...SHEETS[sheet!]! }
  }

  async function calcQuote(): Promise<void> {
    // The job and the typed price are read before the wait begins, so a result belongs to the
    // inputs as they were at this call.
    result = await newest('quote', resultOf(jobNow(), inputs.draft.real))
  }

  function confirmQuote({ real }: { real?: number }) {
    // An empty field is no fault while the price is being worked out.
    if (real === undefined) return say('请先填写实际报价金额，再确认')
    // The fields let a 0 pass, as their minimum is 0, but a job with one is incomplete. So it is
    // checked again before saving.
    const job = jobNow()
    if (!job) return say(INCOMPLETE)
    // Only the job and the typed price are sent. The calculated price is not, so an estimate made
    // on the device doesn't get into the request.
    return saved(apiPost('/quote/save', { job, real }), {
      alert: true,
      // `real` is here the amount in the answer, not the one typed.
      done: ({ no, real }) => `报价已提交审批\n单号：${no}\n实际报价：${roundedYuan(real)}\n等待管理层审批`,
      stays: true,
    })
  }
  drawPage(() => [
    {
      back: backTo('返回', 'vErp'),
      title: inTrade('智能报价 · 拼版算料', '智能报价 · 排样算料'),
      sub: '输入参数，自动算料出价',
    },
    html`<div class="two">${section('', inputs.fields())} ${panel(result)}</div>`,
    card(
      '算料说明',
      notes(
        inTrade('开数按大版最优排布自动计算（含旋转）', '每张可出件数按最优排布自动计算（含旋转）'),
        inTrade('用纸量含 8% 印刷损耗', '用料量含 8% 加工损耗'),
        '报价 = 综合成本 × 1.35（毛利 35%）',
        '成本与建议价仅管理层可见；实际报价由业务人员手动填写并确认',
      ),
    ),
    may('erp.edit') && actionBar(button('确认报价', () => inputs.submit(confirmQuote), 'main')),
  ])
  return calcQuote()
}

/**
 * Tries the back end first, and asks for the coefficients only when no data came. With neither
 * there is no price, and the red callout says so. An incomplete job ends before any request.
 */
async function resultOf(job: PrintJob | undefined, typed: number | undefined) {
  if (!job) return callout(INCOMPLETE, 'amber')
  const { data } = await settled(apiPost('/quote/calc', job))
  const params = data ? undefined : await quoteParams()
  const price = data ?? (params && priceOf(job, params))
  if (!price)
    return callout(
      '⚠ 无法连接报价服务，且本机尚未缓存计价参数\n请联网登录一次后再使用（首次需在线获取计价参数）',
      'red',
    )
  // Until somebody types a price, the suggested one is shown as the actual one. With `??` a typed
  // 0 still counts as typed.
  const real = typed ?? price.quote
  // Dividing by `job.n` is possible because `jobNow` lets no count of 0 through. The unit price
  // keeps four decimals, as it may be tiny: 5,000 for 200,000 pieces is ¥0.0250.
  return stack(
    note([
      `报价单 · ${new Date().toLocaleDateString('zh-CN')}`,
      !data && html` · ${tinted('离线估算', 'amber')}`,
    ]),
    kpis(kpi('实际报价', roundedYuan(round(real, 0)))),
    facts(
      ['折合单价', `¥${round(real / job.n, 4).toFixed(4)} / ${inTrade('份', '件')}`],
      ...costs(price, real),
    ),
  )
}

/**
 * There are three answers: a user without the right to prices sees only two fixed lines, a price
 * that holds nothing but the quote gives one line, and a full price gives all the costs.
 */
function costs(price: Price | Pick<Price, 'quote'>, real: number): [string, View][] {
  if (!may('prices'))
    return [
      ['成本明细', '仅管理层可见'],
      ['计价方式', '按实际报价执行'],
    ]
  // Also tells the compiler that the price is a full one, which taking it apart below depends on.
  if (!('open' in price)) return [['成本明细', '暂无权限']]
  const { open, sheets, paperCost, printCost, procCost, procs, total, quote } = price
  // The profit is measured on the actual quote, not on the suggested one. At a total of 10,000, a
  // quote of 13,500 gives 3,500 in green and one of 9,000 gives a loss of 1,000 in red; breaking
  // even is green.
  const profit = `${roundedYuan(round(real - total, 0))}（${marginText(real, total)}）`
  return [
    inTrade(['开数（每张大纸可开）', `${open} 开`], ['每张板材可出', `${open} 件`]),
    [inTrade('用纸量', '用料量'), `${fmt(sheets)} 张`],
    [worded('纸张成本'), roundedYuan(paperCost)],
    [worded('印刷费'), roundedYuan(printCost)],
    [procs.length ? worded(`工艺费（${procs.join(' / ')}）`) : '工艺费', roundedYuan(procCost)],
    ['综合成本价', html`<b>${tinted(roundedYuan(total), 'red')}</b>`],
    ['系统建议报价', roundedYuan(quote)],
    ['实际报价毛利', tinted(profit, real < total ? 'red' : 'green')],
  ]
}
