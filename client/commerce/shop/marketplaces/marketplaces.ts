/** A merchant's keys for the marketplaces' open platforms. */
import type { MarketplaceAccount } from '../../../../api/commerce/connections'
import { html, button, callout, card, facts, page, type View, toast } from '../../../kit/page'
import { ask, sheet } from '../../../kit/dialogs'
import { tag, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { backTo, redraw } from '../../../shell/routing/routing'
import { saved, service } from '../../../shell/requests/service'
import { MARKETPLACES, CALLBACK, type Guide } from './guides'
import '../../commerce.css'

/**
 * The frame with its instructions stands apart from `content`, which is filled from the loaded
 * accounts.
 */
export function vShopPlat() {
  return service({
    frame: (content) =>
      page(
        { back: backTo('返回网店', 'vShop'), title: '🔌 平台账号', sub: '填自己的 AppKey，接入各大电商平台' },
        callout('本系统目前只保存密钥，还不能向平台授权或自动同步', 'amber'),
        card(
          '怎么用',
          html`<p>① 点平台卡片看「申请指引」，按提示去对应开放平台申请</p>
            <p>② 拿到 AppKey / AppSecret 填进来保存</p>
            <p>③ 在开放平台后台把授权回调地址填为</p>
            <p class="shop-address">${CALLBACK}</p>
            <p>④ 完成商家授权后即可自动同步商品订单</p>
            <p class="note">暂时没申请下来也没关系——先用「批量导入」手动导，一样能卖货。</p>`,
        ),
        content,
      ),
    load: () => apiGet('/shop/platforms'),
    // Goes through the guides, not the accounts, so a marketplace without saved keys still gets
    // its card. Its account is then undefined, which the functions below allow for.
    content: ({ list }) => rows(MARKETPLACES, (guide) => marketplaceRow(guide, list[guide.key])),
  })
}

function marketplaceRow(guide: Guide, account: MarketplaceAccount | undefined) {
  // Both halves are needed. With an AppKey but no secret the card still says 未配置, although its
  // text shows the key and that the secret is missing.
  const isSet = account?.app_key_set && account.app_secret_set
  const configure = () => editAccount(guide, account)
  const keys = account?.app_key_set
    ? [`Key ${account.app_key} · Secret ${account.app_secret_set ? '已设置' : '未设置'}`]
    : []
  // The missing keys are tested first, so a status counts just for a complete pair: 2 and above is
  // shown as authorised, anything lower as waiting.
  return row({
    icon: guide.icon,
    title: guide.name,
    mark: !isSet ? tag('未配置') : account.status >= 2 ? tag('已授权', 'green') : tag('待授权', 'amber'),
    text: [guide.site, `可同步：${guide.sync}`, ...keys],
    buttons: may('shop.edit') && [
      isSet ? button('修改配置', configure, 'small') : button('去配置', configure, 'small main'),
      button('申请指引', () => showGuide(guide, configure), 'small'),
    ],
  })
}

/**
 * Its button closes the guide before it calls `configure`, so the account form doesn't open on top
 * of it.
 */
function showGuide({ icon, name, url, need, days, tip, sync }: Guide, configure: () => void) {
  sheet(
    `${icon} ${name} · 申请指引`,
    (box) =>
      html`<div class="stacked">
        ${facts(['官网', html`<span class="shop-address">${url}</span>`], ['需要准备的材料', need.map((each, at) => html`<p>${at + 1}. ${each}</p>`)], ['预计周期', days], ['注意事项', tip], ['可同步内容', sync])}
        ${callout('以上为公开要求整理，实际以平台官方最新政策为准。申请入口都在上面的官网。')}
        ${button('我已拿到 AppKey，去填写', () => (box.close(), configure()), 'main')}
      </div>`,
    { id: 'shPlatGuide' },
  )
}

function editAccount({ key: platform, icon, name }: Guide, account: MarketplaceAccount | undefined) {
  // The AppKey and the note start with their saved values. The secret starts empty, and its hint
  // tells whether one is stored.
  const keys = form({
    app_key: field.text('AppKey', { value: account?.app_key, hint: '开放平台应用 AppKey' }),
    app_secret: field.password('AppSecret', {
      hint: account?.app_secret_set ? '已设置，留空则不修改' : '开放平台应用 AppSecret',
    }),
    note: field.text('备注（选填）', { value: account?.note, hint: '如：主店账号、负责人' }),
  })
  // Shared by `save` and `check`, so the newest outcome replaces the one before. The sheet's
  // drawing function reads it.
  let message: View
  const tell = (view: View) => (message = view)

  async function save() {
    // Spaces pasted around a secret would become part of it. One made of spaces alone turns into
    // an empty one, which the hint promises leaves the stored secret as it is.
    const edit = keys.edit((values) => ({ ...values, app_secret: values.app_secret.trim() }))
    const reply = await settled(apiPost('/shop/platform/save', { platform, ...edit }))
    if (!reply.ok) return tell(callout(reply.msg || '保存失败', 'red'))
    tell(callout('✅ 已保存', 'green'))
    toast('配置已保存')
    // Leaves the success message readable for 0.7 seconds. `box` is declared further down, which
    // works because saving starts from a button inside that sheet. The redraw meanwhile brings the
    // card behind it up to date.
    setTimeout(box.close, 700)
    await redraw()
  }

  // Sends the platform and nothing from the form, so what is checked is what has been saved, not
  // keys that were just typed.
  async function check() {
    const { ok, data } = await settled(apiPost('/shop/platform/check', { platform }))
    tell(
      !ok
        ? callout('检查失败', 'red')
        : data.ready
          ? callout(`✅ ${data.msg}`, 'green')
          : callout(`⚠️ ${data.msg}`, 'amber'),
    )
  }

  // Offered when an AppKey is stored, even if its secret is missing, so a half-finished entry can
  // be deleted too.
  async function remove() {
    if (await ask('确定删除该平台的 AppKey 配置？'))
      await saved(apiPost('/shop/platform/del', { platform }), { done: '已删除' })
  }

  const callback = () =>
    facts(['授权回调地址（填到平台后台）', html`<span class="shop-address">${CALLBACK}</span>`])
  const box = sheet(
    `${icon} ${name} · 账号配置`,
    () =>
      html`<div class="stacked">
        ${keys.view('保存', save, { live: callback, beside: button('检查', check) })} ${message}
        ${account?.app_key_set && button('删除该平台配置', remove, 'danger')}
      </div>`,
    { id: 'shPlatForm' },
  )
}
