/** The overview of fire devices, one device's details, and the form for a new one. */
import type { FireDevice } from '../../../api/park/fire'
import {
  FIRE_TYPES,
  fireStatusOf,
  type FireType,
  PROTOCOLS,
  readingText,
  RULE_TYPES,
  runningText,
  TYPE_NAMES,
} from '../../../api/park/fire/labels'
import { html, adding, button, link, ways, callout, empty, facts, notes } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { row, rows, tag, toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { begunBy, may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { demoMark, dialog } from '../park-screens'

/**
 * Draws the device list with its warnings, opens one device's details from its row, and offers a
 * form for adding another. The devices are passed in and never changed here; every change is a
 * post to the server. Adding and the demo data are offered to holders of park.edit, while the
 * warnings about silent devices are shown to everybody.
 */
export function devicesTab(devices: FireDevice[]) {
  const fireDemo = () => saved(apiPost('/park/fire/demo'), { done: '已生成/更新演示数据' })
  const first = html`<p>支持烟感 / 温感 / 燃气 / 消火栓 / 水池 / 泵 / 风机 / 卷帘 / 广播</p>
    ${begunBy('park.edit', button('🧪 一键生成演示设备', fireDemo, 'small', '生成中…'))}`
  return [
    may('park.edit') && [
      adding('＋ 添加设备', () => addDevice()),
      ways(button('🧪 模拟数据', fireDemo, '', '生成中…')),
    ],
    unwatched(devices),
    rows(devices, (device) => deviceRow(device), empty('还没有消防设备', first, '🧯')),
    devices.length > 0 && notes('数据每 8 秒刷新 · 网关上报后实时更新'),
  ]
}

/** Whoever sees a detector here believes that it would tell of a fire. */
function unwatched(devices: FireDevice[]) {
  // Demo devices are left out, since they would otherwise fill the warnings with equipment that
  // does not exist.
  const silent = devices.filter(({ watched, demo }) => !watched && !demo)
  // The order of true and false fixes the order of the two results. First come the types in
  // RULE_TYPES, which a rule could still cover, then those for which no rule can be chosen.
  // Swapping them would offer the link to the rules for the wrong devices.
  const [withoutRule, withoutAlarm] = [true, false].map((hasRules) =>
    silent.filter(({ type }) => RULE_TYPES.some((each) => each === type) === hasRules),
  ) as [FireDevice[], FireDevice[]]
  const names = (some: FireDevice[]) => some.map(({ name }) => name).join('、')
  return [
    withoutRule.length > 0 &&
      callout(
        [
          `⚠ 没有启用的预警规则，以下设备报火警也不会通知任何人：${names(withoutRule)} `,
          may('park.edit') && link('去设置规则 ›', () => show('vParkFire', 'rule')),
        ],
        'red',
      ),
    withoutAlarm.length > 0 &&
      callout(`⚠ 以下设备只显示读数，不会产生告警，请以现场的报警为准：${names(withoutAlarm)}`, 'amber'),
  ]
}

function deviceRow(device: FireDevice) {
  const { id, name, type, location, battery } = device
  const { text, colour } = fireStatusOf(device)
  // The test for null has to come first, because null < 30 is true in JavaScript and would print a
  // level nobody reported. A level of 29 is shown in the row, 30 is not.
  const weak = battery !== null && battery < 30 ? ` · 电量${battery}%` : ''
  return row({
    key: id,
    edge: colour,
    title: name,
    mark: [tag(text, colour), demoMark(device)],
    text: `${TYPE_NAMES[type]} · ${location || '未设位置'}${weak}`,
    end: toned(readingText(device), colour),
    open: () => showDevice(device),
  })
}

/**
 * Shows the device as it was in the row that was clicked. A later refresh brings new objects,
 * which this sheet does not look up.
 */
function showDevice(device: FireDevice) {
  const { name, code, type, location, gateway, protocol, battery, last_report, ctrl } = device
  const { text, colour } = fireStatusOf(device)
  // The reading and the state share the colour that fireStatusOf gave, so the two cannot disagree.
  const coloured = (text: string) => toned(text, colour)
  sheet(html`🔥 ${name} ${demoMark(device)}`, () =>
    facts(
      ['设备编号', code],
      ['类型', TYPE_NAMES[type]],
      ['位置', location],
      ['网关', `${gateway || '—'} · 协议：${protocol}`],
      ['实时值', coloured(readingText(device))],
      ['状态', coloured(text)],
      ['电量', battery === null ? '' : `${battery}%`],
      ['最后上报', last_report],
      !!ctrl && ['控制状态', runningText(device)],
    ),
  )
}

function addDevice() {
  // FIRE_TYPES holds more than the label per type; the label is its second element. Object.entries
  // widens the keys to string, hence the cast.
  const types = Object.entries(FIRE_TYPES).map(([key, [, label]]) => [key as FireType, label] as const)
  const protocols = PROTOCOLS.map((key) => [key, key.toUpperCase()] as const)
  const entries = form({
    name: field.text('设备名称', { required: true, hint: '如 1号车间烟感' }),
    type: field.select('设备类型', types, { value: 'smoke', required: true }),
    code: field.text('设备编号', { hint: 'SM-001' }),
    location: field.text('安装位置', { hint: '如 1号车间/仓库' }),
    gateway: field.text('网关编号', { hint: 'GW-A1' }),
    protocol: field.select('协议', protocols, { value: 'http', required: true }),
    unit: field.text('单位（可选）', {
      hint: '% / ℃ / MPa / m',
      note: html`网关通过 HTTP 上报实时数据：<br />POST /api/park/fire/report，header 带 x-gw-key，body 为
        {items:[{code,val1,battery,online}]}<br />密钥在「门禁通行 → 对接设置」里生成`,
    }),
  })
  dialog('＋ 添加消防设备', () =>
    entries.view('保存', (values) => saved(apiPost('/park/fire/save', values), { done: '已保存' })),
  )
}
