/** The devices on which the account is signed in, and how to sign them out from here. */
import type { SignInDevice } from '../../../api/shell/devices'
import { shortTime } from '../../../api/times'
import { button, notes, page } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { saved, service } from '../../shell/requests/service'
import { deviceId, deviceType } from '../../shell/platform/identity'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'

const KINDS: Record<string, [icon: string, name: string]> = {
  phone: ['📱', '手机'],
  tablet: ['📲', '平板'],
  pc: ['💻', '电脑'],
}

export function vMyDevices() {
  return service({
    frame: (content) =>
      page(
        {
          back: ['返回 我的', () => show('vMine')],
          title: '🖥 登录设备',
          sub: '当前账号登录过的设备，可远程下线',
        },
        content,
        button('🚪 除本机外全部下线', () => signOutOthers(), 'danger'),
        notes(
          '手机端同一账号只能一台在线，换机登录旧机自动下线',
          '电脑/平板不限台数，可在这里手动踢掉可疑设备',
          '下线后该设备需重新登录',
        ),
      ),
    // The device id is encoded because it may hold characters that would otherwise end or split
    // the query.
    load: () => apiGet(`/auth/devices?dtype=${deviceType()}&dev=${encodeURIComponent(deviceId())}`),
    content: ({ list }) =>
      rows(
        list.map((device) => deviceRow(device)),
        '暂无登录设备记录',
      ),
  })
}

function deviceRow({ id, dtype, dev_id, dev_name, last_at }: SignInDevice) {
  // A type that is not in KINDS is still listed, with the general icon and its raw value as the
  // name.
  const [icon, kind] = KINDS[dtype] ?? ['🖥', dtype]
  // Type and id must both match. An entry of type pc with this phone's id is therefore another
  // device and keeps its sign-out button, while the matching one gets the 本机 mark and no button.
  const isThis = dtype === deviceType() && dev_id === deviceId()
  return row({
    icon,
    title: dev_name || '未知设备',
    mark: isThis && tag('本机', 'green'),
    text: `${kind} · 最近 ${shortTime(last_at)}`,
    end: !isThis && button('下线', () => signOutDevice(id), 'small danger'),
  })
}

/**
 * Declining the question ends here, before any request is sent.
 */
export async function signOutDevice(id: string) {
  if (!(await ask('确定让该设备下线？'))) return
  await saved(apiPost('/auth/devices/kick', { id }), { done: '已下线' })
}

/**
 * Sends this device's id and type, the same pair by which deviceRow recognises it, to tell the
 * server which one is to stay signed in. The number in the message is the server's own count, not
 * the length of the list on screen.
 */
export async function signOutOthers() {
  if (!(await ask('除本机外，其他所有设备都将下线？'))) return
  await saved(apiPost('/auth/devices/kickall', { dev: deviceId(), dtype: deviceType() }), {
    done: ({ kicked }) => `已下线 ${kicked} 台`,
  })
}
