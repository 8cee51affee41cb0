/** The card of one office device, with the controls of its type. */
import type { OfficeDevice } from '../../../api/park/office'
import { type Mode, MODES } from '../../../api/park/office/catalogue'
import { html, actions, button, link, type View, dotted, toast, note, stack, links } from '../../kit/page'
import { chips } from '../../kit/choices'
import { tag, tinted, kpi, kpisInLine } from '../../kit/records'
import { may } from '../../shell/session/user'
import { showBindingCode } from './binding'
import { cardOf, levelOf, powerSwitch, protocolName, type Send, slider, sender } from './controls'
import { deleteDevice, editDevice, unclaimDevice } from './device-form'

/**
 * Builds the card of one office device: its name, a line of facts, the controls of its type and
 * the links to manage it. controlsOf picks the corner and the section from the type and the state,
 * and each control passes its command to the one send function made here for the device. Who may
 * operate, edit or unbind is decided separately, so a card can have links without controls or the
 * reverse.
 */
export function deviceCard(device: OfficeDevice) {
  const { name, room, protocol, online, owner_id, owner_name, claimable, state } = device
  const send = sender(device, '操作失败', (warn) => toast(`⚠ ${warn}`))
  const uses = owner_id || may('office.view')
  // Somebody who neither owns the device nor holds office.view gets a single-element array, so
  // section is undefined and only the words for on or off remain.
  const [corner, section] = uses ? controlsOf(device, send) : [state.on ? '已开启' : '已关闭']
  return cardOf(
    device,
    [name, owner_id ? tag('我的', 'blue') : !!claimable && tag('待认领', 'amber')],
    stack(
      note(dotted(room, protocolName(protocol), !online && '离线', owner_name)),
      section,
      links(
        may('office.edit') && [
          link('编辑', () => editDevice(device)),
          link('🔗 绑定码', () => showBindingCode(device)),
        ],
        !!owner_id && link('解绑', () => unclaimDevice(device)),
        may('office.edit') && link('删除', () => deleteDevice(device)),
      ),
    ),
    corner,
  )
}

const TONES = [
  [2700, '暖光'],
  [4500, '自然'],
  [6500, '冷光'],
] as const
const SPEEDS = [
  [1, '低'],
  [2, '中'],
  [3, '高'],
] as const

function controlsOf(device: OfficeDevice, send: Send): [corner?: View, section?: View] {
  // The state may lack any of these, so those used directly get defaults. The others are handled
  // in their own case, where a missing value can have its own meaning.
  const { on, bright, ct = 0, keys = [], speed = 1, pos = 0, temp, mode, locked, hum } = device.state
  const power = powerSwitch(device, send)
  switch (device.type) {
    case 'light': {
      // Marks the tone less than 400 away: 3000 lies 300 from 2700 and marks 暖光, while 3500 is too
      // far from all three and marks none. The default of 0 marks none either.
      const tone = TONES.find(([kelvin]) => Math.abs(kelvin - ct) < 400)?.[0]
      const level = levelOf(device, bright ?? 0)
      const section = html`<div class="dial">
          亮度 ${slider('亮度', 'bright', device, bright ?? 80, send)}<output>${level}%</output>
        </div>
        ${chips<number | undefined>(TONES, tone, (value) => send({ action: 'ct', value }))}`
      return [power, on && section]
    }
    case 'multi_switch':
      // The command names a key by its position in state.keys, so sorting or filtering the list
      // before drawing would switch the wrong one.
      return [
        `${keys.length} 键`,
        html`<div class="keys">
          ${keys.map(({ name, on }, key) => button(html`<span>${on ? '💡' : '○'}</span>${name}`, () => send({ action: 'key', key }), on ? 'main' : ''))}
        </div>`,
      ]
    case 'socket':
    case 'projector':
      return [power, on ? tinted('● 通电中', 'green') : '○ 已断电']
    case 'switch':
      return [power, on ? tinted('● 已开启', 'green') : '○ 已关闭']
    case 'fan':
      // As with light and air conditioning, the finer controls appear only while the device is on.
      return [power, on && chips<number>(SPEEDS, speed, (value) => send({ action: 'speed', value }))]
    case 'curtain':
      return [
        `${pos}%`,
        html`<div class="dial">${slider('开合', 'pos', device, pos, send)}</div>
          ${actions(
            button('全开', () => send({ action: 'pos', value: 100 }), 'small'),
            button('停止', () => send({ action: 'stop' }), 'small'),
            button('全关', () => send({ action: 'pos', value: 0 }), 'small'),
          )}`,
      ]
    case 'ac': {
      // Without a temperature the steps start from 26, so ＋ sends 27. The limits hold what is sent
      // within 16 to 30: at 30, ＋ sends 30 again.
      const set = temp ?? 26
      const section = html`<div class="dial">
          ${button('−', () => send({ action: 'temp', value: Math.max(16, set - 1) }))}<output>${set}°</output>
          ${button('＋', () => send({ action: 'temp', value: Math.min(30, set + 1) }))}
        </div>
        ${chips(Object.entries(MODES) as [Mode, string][], mode, (value) => send({ action: 'mode', value }))}`
      return [power, on && section]
    }
    // The highlighted button tells the present state, not the suggested next step. When locked is
    // missing, 开锁 is highlighted.
    case 'lock':
      return [
        '门锁',
        actions(
          button('🔒 上锁', () => send({ action: 'lock', value: true }), locked ? 'main' : ''),
          button('🔓 开锁', () => send({ action: 'lock', value: false }), locked ? '' : 'main'),
        ),
      ]
    case 'sensor':
      return ['传感器', kpisInLine(kpi('温度', temp ?? '—', '°'), kpi('湿度', hum ?? '—', '%'))]
    // A type without controls here still gets its card, with an empty corner and no section.
    default:
      return []
  }
}
