/** The pages of the two payment providers. */
import { isMerchantNumber } from '../../../../api/commerce/rules'
import type { DataOf } from '../../../../api/contract'
import { html, button, callout, card, notes } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { safeUrl } from '../../../kit/links'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { type Around, type Body, office } from '../office'
import { redraw } from '../../../shell/routing/routing'

/**
 * Builds the bodies of two settings pages, one for Alipay and one for WeChat Pay. Each loads a
 * status and draws its content from the answer: a notice that customers can't pay online yet, a
 * status card and two help cards. The Alipay page sends the merchant to another site and shows the
 * result only once its status is refreshed, while the WeChat page posts a merchant number for the
 * current shop. The buttons that change something need the shop.edit right.
 */
const NO_ONLINE_PAYMENT = '本系统暂不支持在线付款，客户到店付或货到付款'
const WECHAT_CONSOLE = 'pay.weixin.qq.com'

export function alipayPage(): Body<DataOf<'GET /shop/pay/status'>> {
  return {
    load: () => apiGet('/shop/pay/status'),
    content: ({ enabled, auth_app_id, at }) => [
      callout(NO_ONLINE_PAYMENT, 'amber'),
      card(
        '💰 在线收款',
        html`<div class="stacked">
          <p class="note">开通后客户下单可直接支付宝付款，钱实时进你的账户，不用等收银</p>
          ${enabled ? callout(`✅ 在线收款已开通\n商户应用ID：${auth_app_id}\n开通时间：${at}`, 'green') : callout('⚠️ 尚未开通\n客户只能「到店付/货到付款」', 'amber')}
          ${may('shop.edit') && button('🔵 去支付宝开通收款', openAuthorisation, 'main')}
          ${button('刷新状态', redraw)}
        </div>`,
      ),
      help(
        '怎么开通',
        [
          '点上面按钮，用【商户自己的支付宝账号】登录',
          '在支付宝页面确认授权（代收款）',
          '授权成功后回到这里点「刷新状态」',
        ],
        [
          '收款直接进商户支付宝，平台不碰钱',
          '平台作为服务商收取技术服务费（已含在费率中）',
          '商户需先签约「当面付」产品',
        ],
      ),
    ],
  }
}

/**
 * Nothing here learns how the authorisation ends, because the new tab gets no link back to this
 * one. That is why the closing message asks the merchant to come back and refresh.
 */
async function openAuthorisation() {
  const reply = await settled(apiGet('/shop/pay/authurl'))
  if (!reply.ok) return say(reply.msg || '获取授权链接失败')
  window.open(safeUrl(reply.data.url), '_blank', 'noopener')
  await say('已打开支付宝授权页面\n\n请用【商户的支付宝账号】登录并授权\n授权完成后回到这里刷新')
}

export function weChatPage({ open }: Around): Body<{ configured: boolean }> {
  const wrong = '请输入 8-12 位微信商户号'
  // The form is made outside content, so drawing the content again shows the same form with what
  // was typed.
  const entry = form({
    sub_mchid: field.text('微信商户号', {
      value: office.shop?.wx_sub_mchid,
      hint: '输入你的微信支付商户号（8-12位）',
      keys: 'numeric',
      required: wrong,
      // The check answers false for a good number and the message for a bad one.
      check: (text) => !isMerchantNumber(text) && wrong,
    }),
  })
  // The shop's id is read when the merchant submits, not when the page is built.
  const bind = (typed: { sub_mchid: string }) =>
    saved(apiPost('/wxpay/sub/set', { ...typed, site_id: office.shop?.id }), {
      alert: true,
      done: `已绑定微信商户号\n${NO_ONLINE_PAYMENT}`,
      failed: '绑定失败',
      next: () => open(),
    })
  return {
    load: () => apiGet('/wxpay/status'),
    content: ({ configured }) => [
      callout(NO_ONLINE_PAYMENT, 'amber'),
      card(
        '💚 微信收款',
        html`<div class="stacked">
          <p class="note">绑定微信商户号后，客户可微信扫码付款，钱直接进你的微信商户账户</p>
          ${configured ? callout('✅ 平台微信支付已就绪\n填入你的微信商户号即可开通', 'green') : callout('⚠️ 平台尚未开通微信支付服务商\n请联系平台管理员配置', 'red')}
          ${may('shop.edit') && entry.view('绑定微信商户号', bind)}
        </div>`,
      ),
      help(
        '怎么拿到商户号',
        [
          `打开 ${WECHAT_CONSOLE} 注册商户`,
          '提交营业执照（个体户也行）',
          '审核通过后在「账户中心」看到商户号',
          '把商户号填到上面，联系平台完成关联',
        ],
        [
          '平台是微信支付服务商，帮你走服务商通道',
          '费率通常 0.6%，比官方直连更低',
          '钱直接进你的微信商户账户',
        ],
      ),
    ],
  }
}

/**
 * Steps are numbered from their index plus one, so the first, at index 0, reads "1.".
 */
function help(title: string, steps: string[], points: string[]) {
  return [
    card(
      title,
      steps.map((step, at) => html`<p>${at + 1}. ${step}</p>`),
    ),
    card('说明', notes(...points)),
  ]
}
