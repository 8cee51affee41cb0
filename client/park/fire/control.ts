/** Starts and stops the equipment. A row changes when the gateway has confirmed, not when the command was sent. */
import type { FireDevice } from '../../../api/park/fire'
import { SWITCHES_FIRE_DEVICES } from '../../../api/park/fire/duties'
import { type FireType, runningText, TYPE_NAMES } from '../../../api/park/fire/labels'
import { html, button, empty, notes } from '../../kit/page'
import { tag, row, rows, tintedIcon } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { demoMark } from '../park-screens'

/**
 * Lists the devices that can be switched and posts a start or stop for one of them. Label, colour
 * and button of a row all follow ctrl_state, and awaited adds a tag while the gateway still owes
 * its receipt.
 */
const CONTROLS: Partial<Record<FireType, [icon: string, start: string, stop: string]>> = {
  pump: ['🚒', '启动', '停止'],
  fan: ['🌀', '启动', '停止'],
  curtain: ['🚪', '打开', '关闭'],
  broadcast: ['📢', '开启', '关闭'],
  alarm: ['🚨', '开启', '关闭'],
}

export function controlTab(devices: FireDevice[]) {
  // The rows and the note on the gateway both use this filtered list, so a park with no switchable
  // device gets the empty text without the note.
  const switchable = devices.filter(({ ctrl }) => ctrl)
  return [
    rows(
      switchable,
      (device) => controlRow(device),
      empty(
        '暂无可控设备',
        html`<p>添加消防泵 / 排烟风机 / 防火卷帘 / 广播 / 声光报警器后可远程控制</p>`,
        '🎛',
      ),
    ),
    switchable.length > 0 && notes('指令通过网关下发：网关轮询 /api/park/fire/cmd/pull 拉取并回执'),
  ]
}

function controlRow(device: FireDevice) {
  const { id, name, type, online, awaited } = device
  // A type that is missing from CONTROLS still gets a working row, with a general icon and the
  // words for start and stop.
  const [icon, start, stop] = CONTROLS[type] ?? ['⚙️', '启动', '停止']
  const runs = device.ctrl_state === 'on'
  const colour = runs ? 'green' : 'gray'
  // The action is the opposite of the drawn state: 'on' sends stop, and every other value sends
  // start.
  const switchDevice = () =>
    saved(apiPost('/park/fire/ctrl', { id, action: runs ? 'stop' : 'start' }), {
      done: '指令已下发',
      failed: '下发失败',
    })
  return row({
    icon: tintedIcon(icon, colour),
    title: name,
    mark: [!!awaited && tag('等待网关回执', 'amber'), demoMark(device)],
    text: html`${TYPE_NAMES[type]} · <span class="toned ${colour}">${runningText(device)}</span> ·
      ${online ? '在线' : '离线'}`,
    end:
      may(SWITCHES_FIRE_DEVICES) && button(runs ? stop : start, switchDevice, runs ? 'small' : 'small main'),
  })
}
