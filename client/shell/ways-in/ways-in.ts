/** The other ways in, below the password on the sign-in card. Each loads when it is tapped. */
import { render } from 'lit-html'
import { html, toast } from '../../kit/page'
import { device } from '../storage/device'
import './ways-in.css'

export type WayIn = readonly [text: string, open: () => Promise<unknown>]

/** `more` are the subsystems' own. */
export function drawWaysIn(place: HTMLElement, more: readonly WayIn[]) {
  keepReferral()
  render(
    html`<button id="bioBtn" type="button" class="btn" hidden>👆 指纹 / 人脸解锁</button>
      ${way('📱 手机验证码登录', async () => (await import('./phone-sign-in')).showPhoneLogin())}
      ${way('📷 App 扫码登录', async () => (await import('./qr-sign-in')).showQrLogin())}
      ${way('🏢 企业注册（开通新企业）', async () => (await import('./company-registration')).showCompanyRegistration())}
      <p class="note">企业账号请用手机号 + 密码登录</p>
      <div class="small-ways">
        ${way('忘记密码？点此找回', async () => (await import('./password-reset')).showForgot(), 'link')}
        ${more.map(([text, open]) => way(text, open, 'link'))}
      </div>`,
    place,
  )
}

function way(text: string, open: () => Promise<unknown>, look = 'btn') {
  return html`<button type="button" class=${look} @click=${() => open().catch(notLoaded)}>${text}</button>`
}

function notLoaded(error: unknown) {
  console.error(error)
  toast('网络错误，请重试', false)
}

/** A service provider's link carries the code under which a company registers. */
function keepReferral() {
  const code = new URLSearchParams(location.search).get('agent')
  if (code) device.set('ly_agent_code', code.toUpperCase())
}
