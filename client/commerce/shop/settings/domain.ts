/** A shop's own domain: saving it, checking where it points, and having its certificate served. */
import { html, actions, button, link, callout, card, facts, notes, type View } from '../../../kit/page'
import { ask, say } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { type Around, type Body, office, shopAddress } from '../office'

/**
 * The entry form and the last result live in this closure and outlast a redraw. A shop without a
 * domain gets the form, one with a domain the DNS records with their buttons. Calling `open`
 * without an argument returns to the tab's own body.
 */
export function domainPage({ open }: Around): Body<{ ip: string }> {
  const entry = form({
    domain: field.text('域名', { required: '请输入域名', hint: '输入你的域名，如 example.com' }),
  })
  let result: View
  const tell = (view: View) => (result = view)

  const save = (typed: { domain: string }) =>
    saved(apiPost('/shop/domain/set', { ...typed, site_id: office.shop?.id }), {
      alert: true,
      done: '已保存，请按下方说明配置 DNS',
    })

  async function check() {
    // Shown before the request, as the answer may take a while and would otherwise leave an old
    // result standing.
    tell(callout('检查中…'))
    const reply = await settled(apiPost('/shop/domain/check'))
    if (!reply.ok) return tell(callout(reply.msg || '检查失败', 'red'))
    // The reply holds results by domain and names the one that was checked. If there is no entry
    // for it, the empty object leads to the red message, which then ends in 无.
    const { ok, ips = [], msg } = reply.data.result[reply.data.domain] ?? {}
    if (ok) return tell(callout(`✅ 解析正确（${ips.join(', ')}）\n可以点「一键配置」签发证书了`, 'green'))
    tell(
      callout(
        `❌ 解析未生效\n当前解析：${ips.join(', ') || msg || '无'}\n请等待 DNS 生效（通常 10 分钟~24 小时）`,
        'red',
      ),
    )
  }

  async function apply() {
    if (!(await ask('将自动申请 SSL 证书并配置，约需 1-2 分钟，继续？'))) return
    tell(callout('正在签发证书，请稍候（约 1-2 分钟）…'))
    const reply = await settled(apiPost('/shop/domain/apply'))
    // The running message is cleared because the outcome is unknown: the connection may have been
    // lost while the certificate was still being issued.
    if (!reply.ok && reply.offline) return (tell(''), say('网络错误（可能超时，请稍后刷新看结果）'))
    if (!reply.ok) return tell(callout(reply.msg || '配置失败', 'red'))
    tell(
      callout(
        `✅ 配置完成！\n你的独立网址：https://${reply.data.domain}\n${reply.data.log.join(' · ')}`,
        'green',
      ),
    )
    // Gives two seconds to read the new address before the page is replaced.
    setTimeout(() => open(), 2000)
  }

  async function remove() {
    // `new URL` needs an absolute address and throws on a bare path, so `shopAddress` has to
    // return one with its host.
    if (await ask(`解绑域名？网站将只能用 ${new URL(shopAddress()).host}/shop/xxx 访问`))
      await saved(apiPost('/shop/domain/remove', { site_id: office.shop?.id }), {
        alert: true,
        failed: '解绑失败',
        // `saved` hands `next` the reply's data. Passing `open` itself would make it take that
        // data for the body to show.
        next: () => open(),
      })
  }

  // A user who may not edit still sees the records to set, but neither the buttons nor a result.
  const pointing = (ip: string) =>
    card(
      '第一步：去域名商配置解析',
      html`<div class="stacked">
        ${facts(['类型：', 'A 记录'], ['主机记录：', '@ 和 www'], ['记录值：', ip || '平台尚未设置服务器地址'])}
        <p class="note">在阿里云/腾讯云/新网等域名后台设置</p>
        ${
          may('shop.edit') && [
            actions(button('检查解析', check), button('一键配置', apply, 'main')),
            result,
            link('解绑域名', remove),
          ]
        }
      </div>`,
    )

  return {
    load: () => apiGet('/shop/domain/server'),
    content:
      ({ ip }, shop) =>
      () => [
        card(
          '🌐 绑定独立域名',
          html`<div class="stacked">
            <p class="note">用自己的域名（如 example.com），客户直接访问你的网站，更像正经生意</p>
            ${shop?.domain ? callout(`已绑定\n${shop.domain}`) : may('shop.edit') && entry.view('保存域名', save)}
          </div>`,
        ),
        shop?.domain && pointing(ip),
        card(
          '说明',
          notes(
            '域名需自己购买（阿里云/腾讯云约 30-60 元/年）',
            '配置好解析后点「一键配置」，系统自动申请免费 SSL 证书',
            '证书 90 天有效，到期前需重新配置',
            `不绑域名也能用：${shopAddress(shop?.slug)}`,
          ),
        ),
      ],
  }
}
