/** Leads a new device through the welcome, the consent and the choice of an industry, each once. */
import { html } from '../../kit/page'
import './first-launch.css'
import { type Layer, layer, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { device } from '../storage/device'
import { isNativeApp } from './native-app'
import { backend } from '../../kit/backend'
import { BRAND } from '../session/user'

const PUBLISHER = '岚峪数字工业'

/** The steps in their order. One that shows something goes on by itself when the user has answered. */
export function firstLaunch() {
  // Each step answers false when it has nothing to ask, and the next one follows at once. When it
  // answers true, its layer is open and the layer's `closed` callback leads on.
  if (!showWelcome()) afterWelcome()
}

function afterWelcome() {
  if (!askConsent()) void chooseIndustry()
}

/** Not answered yet. A device that can't remember an answer isn't asked. */
function isOpen(key: string) {
  try {
    return localStorage.getItem(key) === null
  } catch {
    // Where reading the storage throws, the step counts as answered; otherwise the same questions
    // would return at every launch.
    return false
  }
}

const FEATURES = [
  ['🏭', '生产 · 物料 · 设备 · 报表', '一个系统管好整座工厂'],
  ['📱', '手机 · 平板 · 电脑 · 鸿蒙', '多端同步，随时随地办公'],
  ['🔒', '本地数据加密存储', '数据留在自己手里'],
]

/**
 * Kept outside `showWelcome` so that `closeWelcome` can close the layer once the fade is over.
 */
let welcome: Layer | undefined

function showWelcome() {
  if (!isOpen('ly_welcome_ok')) return false
  welcome = layer(
    () =>
      html`<div class="welcome">
        <img src="${import.meta.env.BASE_URL}icons/icon-192.png" width="96" height="96" alt="" />
        <h1>${BRAND}<small>LANYU</small></h1>
        <p>数字工业 · 一体化管理平台</p>
        <ul>
          ${FEATURES.map(
            ([icon, text, more]) =>
              html`<li>
                <span class="lead">${icon}</span><span><b>${text}</b>${more}</span>
              </li>`,
          )}
        </ul>
        <button class="btn main" autofocus @click=${closeWelcome}>开始使用</button>
        <footer>v627 · ${PUBLISHER}</footer>
      </div>`,
    { id: 'welWrap', as: 'full', firm: true, closed: afterWelcome },
  )
  return true
}

/** Fades the welcome out; its end goes on with the next step. */
function closeWelcome() {
  // Stored before the fade, so a reload during those 280 ms doesn't bring the welcome back.
  // Closing the layer then runs `afterWelcome`.
  device.set('ly_welcome_ok', '1')
  $('#welWrap')?.classList.add('going')
  setTimeout(() => welcome?.close(), 280)
}

function askConsent() {
  if (!isOpen('ly_privacy_ok')) return false
  // Uses `sheet` ahead of its declaration, which works because it runs on a click, when the layer
  // has long been assigned. The answer is stored before closing, since closing leads on to the
  // industry.
  const agree = () => {
    device.set('ly_privacy_ok', '1')
    sheet.close()
  }
  // Opens in a tab of its own, so that the question stays open while the user reads.
  const page = (name: string, text: string) =>
    html`<a href=${backend(`/factory/${name}.html`)} target="_blank" rel="noopener">${text}</a>`
  const sheet = layer(
    () =>
      html`<h2>隐私政策与用户协议</h2>
        <div class="consent">
          <p>
            感谢使用「${BRAND}」。为了保障你的权益，请在使用前阅读并同意 ${page('terms', '《用户服务协议》')}
            与 ${page('privacy', '《隐私政策》')}。
          </p>
          <p>
            我们仅收集实现产品功能所必需的信息：手机号用于登录与身份验证；定位用于考勤打卡与巡检地点校验；相机用于扫码与拍照；麦克风用于语音消息；存储用于文件上传下载。你可以在手机系统设置中随时关闭上述权限，拒绝授权不影响其他功能使用。
          </p>
        </div>
        <div class="actions">
          <button id="privNo" class="btn" @click=${refuse}>不同意</button>
          <button id="privYes" class="btn main" autofocus @click=${agree}>同意并继续</button>
        </div>`,
    { id: 'privWrap', firm: true, closed: chooseIndustry },
  )
  return true
}

/**
 * Stores nothing and leaves the sheet open, so the question stands until the user agrees. The
 * native app is left after the message, if it offers `exit`.
 */
async function refuse() {
  await say('需同意《用户服务协议》与《隐私政策》后才能使用本应用')
  if (isNativeApp()) window.lanyuApp!.exit?.()
}

async function chooseIndustry() {
  // The module is loaded only while the choice is open; a device that has made it never fetches
  // the code.
  if (isOpen('ly_industry')) (await import('./industry-choice')).askIndustry()
}
