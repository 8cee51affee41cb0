/** The devices on which the account is signed in, and how to sign them out from here. */
import { html, nothing } from 'lit-html'
import type { SignInDevice } from '../../api/devices'
import { ask } from '../kit/dialogs'
import { tag } from '../kit/figures'
import { empty, failed, loading, page } from '../kit/page'
import { toast } from '../kit/toast'
import { lyDevId, lyDevType } from '../shell/identity'
import { apiGet, apiPost, settled } from '../shell/rest'
import { c, here, show } from '../shell/routing'
import { state } from '../shell/state'

const KINDS: Record<string, [icon: string, name: string]> = {
  phone: ['📱', '手机'],
  tablet: ['📲', '平板'],
  pc: ['💻', '电脑'],
}

export function vMyDevices() {
  // Must be set before myDevLoad runs, because that function returns at once when state.v names
  // another screen.
  state.v = 'mydevices'
  draw(loading())
  return myDevLoad()
}

/**
 * Serves the first opening and the refresh after a sign-out. Each run asks the server again rather
 * than removing rows locally, so the list matches what the server holds.
 */
export async function myDevLoad() {
  // Signing a device out may take longer than the user stays.
  if (state.v !== 'mydevices') return
  // Both values are encoded, so that special characters in them cannot break the query apart.
  const device = `dtype=${encodeURIComponent(lyDevType())}&dev=${encodeURIComponent(lyDevId())}`
  const reply = await here(apiGet(`/auth/devices?${device}`))
  // vMyDevices is handed over as the way to try again; it starts from the loading view.
  if (!reply.ok) return draw(failed(reply.msg || '加载失败', vMyDevices))
  const { list } = reply.data
  draw(list.length ? html`<div class="rows">${list.map(deviceRow)}</div>` : empty('暂无登录设备记录'))
}

/**
 * The argument is whatever belongs in the middle: the loading sign, a failure, the empty message
 * or the rows. The frame with the back link and the button for all devices is the same around
 * each.
 */
function draw(list: unknown) {
  c(
    page(
      {
        back: ['返回 我的', () => show('vMine')],
        title: '🖥 登录设备',
        sub: '当前账号登录过的设备，可远程下线',
      },
      html`<div id="myDevList">${list}</div>`,
      html`<button class="btn danger" @click=${myDevKickAll}>🚪 除本机外全部下线</button>`,
      html`<div class="note">
        · 手机端同一账号只能一台在线，换机登录旧机自动下线<br />·
        电脑/平板不限台数，可在这里手动踢掉可疑设备<br />· 下线后该设备需重新登录
      </div>`,
    ),
  )
}

function deviceRow({ id, dtype, dev_id, dev_name, last_at }: SignInDevice) {
  // An unlisted type keeps its raw value as the name.
  const [icon, kind] = KINDS[dtype] ?? ['🖥', dtype]
  // The id alone is not enough; the type must match too. The current device gets a mark in place
  // of the button.
  const isThis = dtype === lyDevType() && dev_id === lyDevId()
  // The slice from 5 to 16 turns a time written as YYYY-MM-DD HH:MM:SS into MM-DD HH:MM.
  return html`<div class="row">
    <span class="lead">${icon}</span>
    <span class="main">
      <b>${dev_name || '未知设备'}${isThis ? tag('本机', 'green') : nothing}</b>
      <p>${kind} · 最近 ${last_at.slice(5, 16)}</p>
    </span>
    ${isThis ? nothing : html`<button class="btn small danger" @click=${() => myDevKick(id)}>下线</button>`}
  </div>`
}

export async function myDevKick(id: string) {
  if (!(await ask('确定让该设备下线？'))) return
  const reply = await settled(apiPost('/auth/devices/kick', { id }))
  // On failure the list stays as drawn; the reload below happens after success.
  if (!reply.ok) return toast(reply.msg || '操作失败', false)
  toast('已下线')
  await myDevLoad()
}

export async function myDevKickAll() {
  if (!(await ask('除本机外，其他所有设备都将下线？'))) return
  const reply = await settled(apiPost('/auth/devices/kickall', { dev: lyDevId(), dtype: lyDevType() }))
  if (!reply.ok) return toast(reply.msg || '操作失败', false)
  // An answer without a count is reported as 0.
  toast(`已下线 ${reply.data.kicked ?? 0} 台`)
  await myDevLoad()
}
