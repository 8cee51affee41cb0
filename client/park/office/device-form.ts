/** Adding, editing, deleting and unbinding an office device. */
import type { OfficeDevice } from '../../../api/park/office'
import { type Protocol, PROTOCOLS, TYPES } from '../../../api/park/office/catalogue'
import { callout, note } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { dialog } from '../park-screens'

/**
 * Typed by `Protocol`, so a protocol added to the catalogue doesn't compile until it has a hint
 * here.
 */
const ADDRESS_HINTS: Record<Protocol, string> = {
  tuya: '涂鸦 device_id（可在涂鸦 IoT 平台或同步后查看）',
  ewelink: '设备局域网 IP，如 192.168.1.50（需开 DIY 模式）',
  hass: 'HA 实体 ID，如 switch.office_lamp',
  mqtt: '设备标识，将发布到 {前缀}/{ID}/set',
  modbus_tcp: 'ip:port/从站/寄存器，如 192.168.1.60:502/1/0',
  http_gw: '网关内设备编号',
  demo: '无需填写',
}

/** `mine` makes a new device the user's personal one. */
export function editDevice(device: OfficeDevice | undefined, mine = false) {
  // Builds the whole form for one protocol, because the hint of the address field is settled when
  // the field is made. Choosing another protocol therefore needs a new form.
  const deviceForm = (protocol: Protocol) =>
    form(
      {
        name: field.text('设备名称', {
          value: device?.name,
          hint: '如：我的台灯 / 办公区三键面板',
          required: true,
        }),
        type: field.select(
          '设备类型',
          TYPES.map(({ key, name }) => [key, name] as const),
          { required: true, value: device?.type ?? 'switch' },
        ),
        room: field.text('区域', { value: device?.room ?? '办公室', hint: '办公室/车间/会议室' }),
        protocol: field.select(
          '接入协议',
          PROTOCOLS.map(({ key, name }) => [key, name] as const),
          { required: true, value: device?.protocol ?? 'demo' },
        ),
        dev_id: field.text('设备 ID / 地址', { value: device?.dev_id, hint: ADDRESS_HINTS[protocol] }),
        dp_map: field.text('DP 映射（可选，JSON）', {
          hint: '{"onoff":"switch_1","bright":"bright_value"}',
          check: (text) => !isJson(text) && 'DP 映射不是合法 JSON',
        }),
      },
      (draft) => {
        // Compares with the protocol this form was built for. In a form made for `demo`, picking
        // `mqtt` goes on to build a new one, while typing a name or clearing the protocol stops
        // here.
        if (!draft.protocol || draft.protocol === protocol) return
        // The address gets the new protocol's hint; what was typed stays.
        entry = deviceForm(draft.protocol)
        entry.set(draft)
      },
    )
  // Replaced when the protocol changes. `save` and the dialog's drawing look it up at the time
  // they run; a copy kept elsewhere would go on using the form of the former protocol.
  let entry = deviceForm(device?.protocol ?? 'demo')

  function save() {
    // An existing device is named by its id; a new one has none to send. `mine` is no field of the
    // form, so it is added to the values here.
    const body = entry.body(device && { id: device.id }, (values) => ({ ...values, mine }))
    return saved(apiPost('/home/device/save', body), { done: '已保存' })
  }
  // The content is a function, so a later drawing takes up the current `entry` and not the one the
  // dialog was opened with.
  dialog(device ? '✎ 编辑设备' : '＋ 添加设备', () =>
    entry.view('保存', save, {
      // Split into groups so that the explanation of the chosen protocol stands between the choice
      // and the address it is about. It is looked up from the draft and so follows the selection
      // before anything is saved.
      laidOut: () => [
        entry.fields('name', 'type', 'room', 'protocol'),
        note(PROTOCOLS.find(({ key }) => key === entry.draft.protocol)?.how),
        entry.fields('dev_id', 'dp_map'),
        mine && callout('该设备将绑定为你的个人设备，仅你和管理员可见'),
      ],
    }),
  )
}

/**
 * The request goes out only after the question has been confirmed; otherwise nothing happens.
 */
export async function deleteDevice({ id }: OfficeDevice) {
  if (await ask('删除该设备？')) await saved(apiPost('/home/device/del', { id }), { done: '已删除' })
}

/**
 * Differs from deleting in that the device is kept: it loses its owner and is listed among the
 * shared ones again. Only the id is sent.
 */
export async function unclaimDevice({ id }: OfficeDevice) {
  if (await ask('解绑后该设备回到公共设备，确定吗？'))
    await saved(apiPost('/home/device/unclaim', { id }), { done: '已解绑', failed: '解绑失败' })
}

/**
 * `JSON.parse` reports malformed text by throwing, so the parsed value is dropped and only the
 * outcome counts.
 */
function isJson(text: string) {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
