/** Tells whether the office's devices are on, and switches them. Their state is read anew for each sentence. */
import type { NoticeKind } from '../../../../api/messaging/notice-kinds'
import type { OfficeDevice } from '../../../../api/park/office'
import type { DeviceType } from '../../../../api/park/office/catalogue'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { confirmFirst, declining, tell, wayTo } from '../conversation'

/** Of several words in one sentence, the one that stands last here decides. So it is with the rooms. */
const DEVICE_WORDS: [string, DeviceType][] = [
  ['灯', 'light'],
  ['照明', 'light'],
  ['空调', 'ac'],
  ['插座', 'socket'],
  ['风扇', 'fan'],
  ['投影', 'projector'],
  ['门锁', 'lock'],
  ['电视', 'switch'],
]
const ROOMS = ['前台', '办公室', '会议室', '车间', '宿舍', '仓库', '财务', '生产']
const MOST_LISTED = 8

export async function aboutDevices(asked: 'state' | 'switch', text: string) {
  const reply = await settled(apiGet('/home/devices'))
  if (!reply.ok) return tell('设备列表读取失败')
  const picked = devicesMeant(text, reply.data)
  return asked === 'state' ? tellState(picked) : offerSwitch(text, picked)
}

function devicesMeant(text: string, devices: OfficeDevice[]) {
  const type = DEVICE_WORDS.findLast(([word]) => text.includes(word))?.[1]
  const ofType = devices.filter((device) => device.type === type)
  const room = ROOMS.findLast((word) => text.includes(word))
  const inRoom = ofType.filter((device) => room && device.room.includes(room))
  const candidates = inRoom.length ? inRoom : ofType
  // "大厅灯2" contains "大厅灯" too, so the longest name is the one that is meant.
  const named = candidates.filter(({ name }) => text.includes(name))
  return named.length ? named.sort((a, b) => b.name.length - a.name.length).slice(0, 1) : candidates
}

const placed = ({ name, room }: OfficeDevice) => `${name}（${room || '未分区域'}）`
/** A lock is open while it isn't locked. */
const isOn = ({ type, state }: OfficeDevice) => (type === 'lock' ? state.locked === false : state.on === true)

function tellState(picked: OfficeDevice[]) {
  if (!picked.length) return tell('没找到对应的设备。可以在「智能办公」里看看有哪些设备。')
  const lines = picked
    .slice(0, MOST_LISTED)
    .map((device) => `${device.online ? '' : '⚪ '}${placed(device)}：${stateText(device)}`)
  tell(lines.join('\n'))
  if (picked.length > 1) tell(`要开关哪一台，说全名更准，比如「关${picked[0]!.name}」`)
}

function stateText(device: OfficeDevice) {
  const { temp, bright } = device.state
  if (!device.online) return '离线，状态未知'
  if (!isOn(device)) return '已关闭'
  if (device.type === 'ac' && temp) return `开着 ${temp}℃`
  return device.type === 'light' && bright ? `开着 亮度${bright}%` : '开着'
}

function offerSwitch(text: string, picked: OfficeDevice[]) {
  const [device] = picked
  if (!device) return tell('没找到这个设备，可以在「智能办公」里先添加。')
  // The "关" of "玄关灯" asks for nothing.
  const wish = text.replace(device.name, '')
  if (!/[关闭开启]/.test(wish)) return tell('没听清是开还是关')
  if (picked.length > 1) {
    const names = picked.slice(0, MOST_LISTED).map((each) => `  · ${placed(each)}`)
    return tell([`找到 ${picked.length} 台，请说全名：`, ...names].join('\n'))
  }
  const on = !/[关闭]/.test(wish)
  if (device.online && on === isOn(device))
    return tell(`${device.name} 现在就是${on ? '开着' : '关着的'}，不用操作。`)
  const verb = on ? '打开' : '关闭'
  confirmFirst(`要${verb} ${placed(device)}，确认？`, `确认${verb}`, async () => {
    const reply = await settled(apiPost('/home/ctrl', { id: device.id, action: on ? 'on' : 'off' }))
    if (!reply.ok) tell(reply.offline ? '网络错误，操作未执行' : `操作失败：${reply.msg || '设备无响应'}`)
    else if (reply.data.state.unconfirmed) tell(`⚠️ ${device.name}：${reply.data.warn}`)
    else tell(`✅ 已${verb} ${device.name}`)
  })
}

const OFFLINE: NoticeKind = 'dev'
let alertsChecked = false

/** Tells once of the devices that have dropped out, unless the user has read those notices. */
export async function tellOffline() {
  if (alertsChecked) return
  alertsChecked = true
  const reply = await settled(apiGet('/notice/list?limit=8'))
  if (!reply.ok) return void (alertsChecked = false)
  const dropped = reply.data.list.filter(
    ({ kind, is_read, title }) => kind === OFFLINE && !is_read && title.includes('离线'),
  )
  if (!dropped.length) return
  const details = dropped.map(({ content }) => content).join('；')
  tell(
    [`⚠️ 提醒：${dropped[0]!.title}`, details.slice(0, 150), '要看看设备状态吗？'].filter(Boolean).join('\n'),
    [wayTo('看设备', ['vHome']), declining('知道了')],
  )
}
