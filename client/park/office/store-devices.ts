/** 店面设备: the store edition's simpler cards for the same devices as the smart-office screen's. */
import './office.css'
import type { OfficeDevice } from '../../../api/park/office'
import {
  html,
  actions,
  button,
  buttons,
  link,
  card,
  panel,
  empty,
  page,
  toast,
  note,
  stack,
  callout,
  adding,
  dotted,
} from '../../kit/page'
import { chips } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { tag, row, rows, kpi, kpisInLine } from '../../kit/records'
import { begunBy, may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, show, to } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { cardOf, levelOf, powerSwitch, type Send, slider, sender, deviceGrid } from './controls'

/**
 * A type without an entry gets the parcel icon in `deviceCard`.
 */
const ICONS: Record<string, string> = {
  light: '💡',
  ac: '❄️',
  socket: '🔌',
  switch: '🔘',
  multi_switch: '🎛️',
  curtain: '🪟',
  fan: '🌀',
  sensor: '📡',
  camera: '📹',
}

/**
 * Kept across visits, and empty until a room is picked. It may name a room that no longer has
 * devices, so `devicesView` checks it before use.
 */
let chosenRoom = ''

export function vStoreDev() {
  return service({
    frame: (content) =>
      page(
        { back: backTo('返回工作台', 'vStoreDash'), title: '🏪 店面设备', sub: '灯光 · 空调 · 开关 · 门磁' },
        may({ role: 'admin', module: 'office', edit: true }) &&
          rows([
            row({
              icon: '🔌',
              title: '对接真实设备',
              text: '涂鸦云：灯/空调/开关/插座 一键同步',
              open: to('vTuyaGuide'),
            }),
          ]),
        content,
      ),
    // Sends no scope, unlike the smart-office screen, and needs no other data: all the figures are
    // counted from this one list.
    load: () => apiGet('/home/devices'),
    content: (devices) => () => (devices.length ? devicesView(devices) : noDevices()),
  })
}

function devicesView(devices: OfficeDevice[]) {
  const running = devices.filter(({ state }) => state.on).length
  const rooms = [...new Set(devices.map(({ room }) => room))]
  // Falls back to the first room if the remembered one isn't in the list: with rooms A and B, a
  // choice of C shows A. The `!` holds because this view is drawn only for at least one device,
  // and so at least one room.
  const current = rooms.includes(chosenRoom) ? chosenRoom : rooms[0]!
  const inRoom = (name: string) => devices.filter(({ room }) => room === name)
  return html`${kpisInLine(
    kpi('正在运行', running),
    kpi('已关闭', devices.length - running),
    kpi('在线', devices.filter(({ online }) => online).length),
  )}
  ${may('office.edit') && adding('＋ 添加', showAddGuide)}
  ${chips(
    rooms.map((room) => [room, `${room} ${inRoom(room).length}`] as const),
    current,
    (room) => (chosenRoom = room),
  )}
  ${deviceGrid(inRoom(current), deviceCard)}`
}

/**
 * Builds a card whose corner and settings depend on the type. All its controls share one `send`,
 * which writes the answered state into this same record, so the next drawing shows what the back
 * end reported.
 */
function deviceCard(device: OfficeDevice) {
  const { name, type, room, online, protocol, state } = device
  // Only orders with a value, such as a temperature, raise a toast for a warning. Switching on or
  // off carries none and stays quiet; the card's own tag marks a state that is unconfirmed.
  const send = sender(device, '控制失败', (warn, { value }) => value !== undefined && toast(warn, false))
  // Cameras and sensors aren't switched, so they return before the power switch is reached. The
  // battery is compared with undefined because a plain truth test would hide the percent sign at
  // 0.
  const corner = () => {
    if (type === 'camera') return may('park.view') && link('查看 ›', to('vStoreCam'))
    if (type === 'sensor') return state.battery !== undefined && `${state.battery}%`
    return powerSwitch(device, send)
  }
  return cardOf(
    device,
    [tag(ICONS[type] ?? '📦', state.on ? 'amber' : 'gray'), name],
    stack(
      note(dotted(room, online ? '在线' : '离线', protocol === 'demo' && '演示')),
      state.on && settingOf(device, send),
    ),
    corner(),
  )
}

/**
 * Called only while the device is on. The defaults stand in for values the device hasn't reported,
 * and orders are worked out from them too: with no known temperature the card shows 26°C, and `+`
 * sends 27. Nothing is changed here; the new figure appears once `send` has taken in the answer.
 */
function settingOf(device: OfficeDevice, send: Send) {
  const { type, state } = device
  const { temp = 26, mode = 'cool', bright = 80, speed = 1 } = state
  if (type === 'ac')
    return html`<div class="dial">
      温度 ${button('−', () => send({ action: 'temp', value: temp - 1 }), 'small')}<output>${temp}°C</output>
      ${button('+', () => send({ action: 'temp', value: temp + 1 }), 'small')}<i></i>
      ${button(mode === 'cool' ? '制冷' : '制热', () => send({ action: 'mode', value: mode === 'cool' ? 'heat' : 'cool' }), 'small')}
    </div>`
  // The figure comes from `levelOf`, as the slider's position does, so the two agree during a
  // drag. With 80 stored and the finger at 45, both give 45 until the device has answered.
  if (type === 'light')
    return html`<div class="dial">
      亮度 ${slider('亮度', 'bright', device, bright, send)}<output>${levelOf(device, bright)}%</output>
    </div>`
  // Types without a setting, such as sockets and curtains, end here and add nothing to the card.
  if (type !== 'fan') return false
  const speeds = [1, 2, 3].map((each) => [each, `${each}档`] as const)
  return html`<div class="dial">
    风速 ${chips(speeds, speed, (value) => send({ action: 'speed', value }))}
  </div>`
}

function noDevices() {
  // The message is a function because the number of devices made is known only from the answer.
  const makeExamples = () =>
    saved(apiPost('/home/store/demo'), { done: ({ created }) => `已生成 ${created} 台演示设备` })
  return panel(
    empty(
      html`<b>还没有接入设备</b>
        <p>智能灯、空调伴侣、开关插座接进来<br />手机就能一键开关</p>`,
      begunBy(
        'office.edit',
        buttons(
          button('先看演示', makeExamples, '', '生成演示设备…'),
          button('接入设备', showAddGuide, 'main'),
        ),
      ),
      '💡',
    ),
  )
}

/**
 * Static advice for shop owners, opened both from the add button and from the empty list. The step
 * for syncing calls `vHome` without a scope, so that screen opens on the tab and room it was last
 * left with.
 */
function showAddGuide() {
  sheet(
    '接入店面设备',
    () =>
      stack(
        note('按设备的品牌选择接入方式。购买前先问卖家一句：支持涂鸦或米家吗？'),
        card('💡 智能灯 / 开关 / 插座', [
          '买涂鸦或米家生态的设备，先用手机 App 配好网，再同步到系统里。',
          actions(button('去同步设备', () => show('vHome'))),
        ]),
        card('❄️ 空调', [
          '两种办法：插一个空调伴侣（涂鸦或米家，约 200 元），或者用红外万能遥控器（博联）。',
          callout('老空调也能控，不用换机器', 'green'),
        ]),
        card('📹 摄像头', [
          '萤石（海康）、TP-LINK、小米的摄像头都可以，后两种需开启 RTSP 或 ONVIF。萤石云跨网络也能连，不需要固定 IP。',
          actions(button('配置摄像头', to('vStoreCam'))),
        ]),
        card(
          '🚪 门磁 / 人体感应',
          '涂鸦门磁约 30 元，贴在门上就能用。开门记录在涂鸦 App 里查看，配上摄像头还能看到是谁来了。',
        ),
      ),
    { id: 'sdGuide' },
  )
}
