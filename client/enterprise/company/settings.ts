/** The company as its administrators keep it: its name, its logo and its DingTalk app. */
import { RUNS_COMPANY } from '../../../api/rights'
import { html, actions, button, buttons, link, card, facts, locked, note, stack } from '../../kit/page'
import { Editor } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { pictureUrl } from '../../kit/links'
import { choosePicture } from '../../kit/pictures'
import { may, myCompany } from '../../shell/session/user'
import { saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, show, to } from '../../shell/routing/routing'
import { takeProfile } from '../../shell/session/session'
import { syncApprovals, syncAttendance, syncPeople } from '../dingtalk/sync'
import '../enterprise.css'

/**
 * The form, the logo editor and the progress line are made once per visit, outside the function
 * given to drawPage. Running that function again therefore reads their current state and does not
 * start them afresh.
 */
export function vCompanySet() {
  const head = {
    back: ['返回', () => show('vMine')],
    title: '🏢 企业设置',
    sub: '云端多租户 · 钉钉同步',
  } as const
  // Everyone without the right gets the locked page here, before a form or an editor exists.
  if (!may(RUNS_COMPANY)) return drawPage(head, locked('企业设置仅管理员可用'))
  const app = dingTalkForm()
  const logos = new Editor()
  // The secret is taken apart from the other two keys because a blank has to mean "unchanged", as
  // its label promises. A value of spaces only is trimmed to an empty string and becomes
  // undefined, so it is never sent as an empty secret.
  const saveDingTalkKeys = ({ appsecret, ...keys }: Record<'corpId' | 'appkey' | 'appsecret', string>) =>
    saved(apiPost('/ding/config', { ...keys, appsecret: appsecret.trim() || undefined }), {
      alert: true,
      done: '✅ 钉钉配置已保存',
      next: app.reset,
    })

  // Shared by the three sync buttons of this visit. Each run writes to it twice: the "running"
  // text first, then "同步完成", or an empty text if the run failed.
  let syncTip = ''
  const tip = (text: string) => (syncTip = text)
  const pickLogo = () => changeLogo(logos)
  drawPage(() => {
    // Read inside the drawing function, so a drawing after takeProfile can show the new logo. An
    // empty name counts as no cloud company, while the id falls back only when it is null or
    // undefined.
    const { name, id, logo } = myCompany()
    return [
      head,
      card('企业信息', facts(['企业名称', name || '未登录云端企业'], ['企业ID', id ?? '-'])),
      card(
        '企业 Logo',
        stack(
          buttons(
            html`<button
              id="coLogoBox"
              class="lead face-button"
              aria-label="更换企业 Logo"
              @click=${pickLogo}
            >
              ${logo ? html`<img src=${pictureUrl(logo)} alt="" />` : '🏢'}
            </button>`,
            link('点击更换企业 Logo', pickLogo),
          ),
          note('建议正方形图片，自动压缩为 256×256'),
        ),
      ),
      card('钉钉应用配置', app.view('保存钉钉配置', saveDingTalkKeys)),
      card(
        '一键同步',
        stack(
          actions(
            button('🔄 同步通讯录', () => syncPeople(tip)),
            button('📋 同步审批', () => syncApprovals(tip)),
          ),
          actions(
            button('⏰ 同步考勤', () => syncAttendance(tip)),
            button('📊 查看考勤', to('vDingAttendance')),
          ),
          html`<p id="syncTip" class="note" role="status">${syncTip}</p>`,
        ),
        link('查看审批 ›', to('vDingApproval')),
      ),
    ]
  })
}

/**
 * Only AppKey is required. The fields start without the stored configuration, and a blank secret
 * has to pass the form, since saveDingTalkKeys gives it its meaning.
 */
const dingTalkForm = () =>
  form({
    corpId: field.text('CorpId（企业ID）', {
      hint: 'dingxxxx',
      note: '钉钉开放平台 → 企业内部应用 → 凭证与基础信息 获取',
    }),
    appkey: field.text('AppKey', { hint: 'dingxxxx', required: '请填写 AppKey' }),
    appsecret: field.password('AppSecret（留空则不修改）', { hint: 'AppSecret' }),
  })

async function changeLogo(logos: Editor) {
  // The side of 256 is also promised in the note on the logo card, so the two have to change
  // together.
  const logo = await here(choosePicture({ square: 256, type: 'image/png', megabytes: 8 }))
  // Without a chosen picture nothing is sent and the old logo stays.
  if (!logo) return
  // The edit sets the company's present logo against the new one, and that present value is read
  // after the picking, not when the page opened.
  await saved(apiPost('/company/profile', logos.edit({ logo: myCompany().logo }, { logo })), {
    done: '企业 Logo 已更新',
    next: takeProfile,
  })
}
