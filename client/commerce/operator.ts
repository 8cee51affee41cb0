/** The platform operator's back office: its merchants, what was paid online, and its commission. */
import type { Merchant, OperatorOverview, PaidOrder } from '../../api/commerce/operator'
import { round } from '../../api/money'
import { tabs } from '../kit/choices'
import { kpi, kpis, tag, row, rows } from '../kit/records'
import { field, form } from '../kit/form'
import { html, callout, card, facts, dotted } from '../kit/page'
import { apiGet, apiPost } from '../shell/requests/rest'
import { saved, service, together } from '../shell/requests/service'

/**
 * The first of each pair is also a key of `contents` in vISV, so a tab added here needs an entry
 * there.
 */
const TABS = [
  ['merch', '商户'],
  ['orders', '流水'],
  ['cfg', '设置'],
] as const
/**
 * Kept outside vISV, so the tab last chosen is still open when the screen is entered again.
 */
let openTab: (typeof TABS)[number][0] = 'merch'

/**
 * An undefined amount counts as 0 and shows as ¥0.00. toFixed keeps both decimals, so 5 shows as
 * ¥5.00.
 */
const isvMoney = (yuan = 0) => `¥${round(yuan).toFixed(2)}`

export function vISV() {
  // Held here and not in `content`, so one form lasts for the whole visit.
  let commission: ReturnType<typeof rateForm> | undefined
  return service({
    head: { title: '🏦 服务商后台', sub: '商户收款 · 交易流水 · 分润' },
    // The payments are asked for up to 100, while the figures above the tabs come from the
    // overview, so the two needn't add up to the same.
    load: () => together(apiGet('/isv/overview'), apiGet('/isv/merchants'), apiGet('/isv/orders?limit=100')),
    content([overview, merchants, orders]) {
      // The loaded rate fills the form the first time only. Were the form made anew whenever
      // `content` runs, a rate typed but not saved would be lost.
      commission ??= rateForm(overview.rate)
      // An emptied field is sent as a rate of 0.
      const saving = commission.view('保存', ({ rate = 0 }) =>
        saved(apiPost('/isv/config', { rate }), { alert: true, done: '已保存' }),
      )
      const contents = {
        merch: rows(merchants.list, merchantRow, '还没有商户'),
        orders: rows(orders.list, paymentRow, '还没有已支付订单'),
        cfg: [card('分润比例', saving), card('微信支付', weChatSettings())],
      }
      // Returned as a function so that each call reads `openTab` anew. A plain array would hold
      // the tab that was open when the data came.
      return () => [
        figures(overview),
        callout('本系统不经手在线付款，客户到店付或货到付款，所以交易额与分润为 0', 'amber'),
        tabs(TABS, openTab, (tab) => (openTab = tab)),
        contents[openTab],
      ]
    },
  })
}

function figures({ paid_shops, shops, amount_month, orders_month, commission_month }: OperatorOverview) {
  return kpis(
    kpi('开通商户', `${paid_shops} / ${shops}`),
    kpi('本月交易额', isvMoney(amount_month)),
    kpi('本月笔数', `${orders_month} 笔`),
    kpi('预估分润', isvMoney(commission_month)),
  )
}

function merchantRow({
  name,
  pay_enabled,
  slug,
  domain,
  auth_app_id,
  auth_at,
  paid_orders,
  paid_amount,
  all_orders,
}: Merchant) {
  // Without an `auth_app_id`, both the id and the opening time are left out, so no label stands
  // without its value.
  return row({
    title: name,
    mark: pay_enabled ? tag('已开通收款', 'green') : tag('未开通'),
    text: [
      dotted(`网址标识：${slug}`, domain && `域名：${domain}`),
      ...(auth_app_id ? [`商户应用ID：${auth_app_id}`, `开通时间：${auth_at}`] : []),
      `已支付 ${paid_orders} 笔 · 交易额 ${isvMoney(paid_amount)} · 总订单 ${all_orders} 笔`,
    ],
  })
}

function paymentRow({ shop, customer, tel, order_no, paid_at, total, status }: PaidOrder) {
  return row({
    title: shop,
    text: [dotted(customer || '匿名', tel), dotted(order_no, paid_at)],
    end: html`${isvMoney(total)}<br />${status}`,
  })
}

function rateForm(value: number) {
  return form({
    rate: field.number('比例（%）', {
      value,
      note: '按交易额计提，用于估算平台收益。实际分润以支付宝服务商后台配置为准。',
    }),
  })
}

function weChatSettings() {
  return html`<p>未配置。需要在服务器 .env 添加：</p>
    ${facts(['WXPAY_MCHID', '服务商商户号'], ['WXPAY_APIV3_KEY', 'APIv3密钥'], ['WXPAY_SERIAL', '证书序列号'])}
    <p>并上传 apiclient_key.pem 到 /home/soft/saas/cert/</p>`
}
