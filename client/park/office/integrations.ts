/** 接入设置: the company's Tuya project, Home Assistant server, MQTT broker and HTTP gateway. */
import type { Integrations, ProtocolTest } from '../../../api/park/office'
import { PROTOCOLS } from '../../../api/park/office/catalogue'
import { button, callout, facts, sideBySide, type View, heading, buttons } from '../../kit/page'
import { field, form } from '../../kit/form'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { outcomeView, syncTuya, testProtocol, tuyaAuthCode, tuyaSecretHint } from './connecting'
import { dialog, showEnd } from '../park-screens'
import { redraw } from '../../shell/routing/routing'

export async function openSettings() {
  // An empty form that could be saved would wipe the stored addresses.
  const data = await loaded(apiGet('/home/config'))
  if (!data) return
  // Made once per opening, outside the dialog's drawing function, so that showing a test result
  // doesn't replace the form and lose what has been typed.
  const settings = settingsForm(data)
  // Two separate places under the buttons, so that the outcome of a test doesn't push away a QR
  // code somebody is about to scan. Both are empty until the first `tell`.
  const below: { code?: View; result?: View } = {}

  // Puts a view in its place, over the earlier one: `测试中…` gives way to the outcome because both
  // go to `result`.
  function tell(place: keyof typeof below, view: View) {
    below[place] = view
    showEnd()
  }

  // A region left empty is sent as `cn`; the other values go as the form gives them.
  const edit = () => settings.edit((values) => ({ ...values, tuya_region: values.tuya_region || 'cn' }))
  // The test buttons work on the stored settings, so a changed address or token takes part in a
  // test only once this has succeeded.
  const saveSettings = () => saved(apiPost('/home/config/save', edit()), { done: '设置已保存', stays: true })

  async function test(protocol: ProtocolTest['protocol']) {
    tell('result', callout('测试中…', 'gray'))
    // `testProtocol` turns a failed request into an outcome too, so the waiting line is replaced
    // in that case as well.
    tell('result', outcomeView(await testProtocol(protocol)))
  }

  async function sync() {
    tell('result', callout('同步中…', 'gray'))
    const outcome = await syncTuya((msg) => msg || '同步失败')
    tell('result', outcomeView(outcome))
    // A successful sync may have added devices, so the screen behind the dialog is drawn again.
    // After a failure there is nothing new to fetch. `void` marks that the redraw isn't waited
    // for.
    if (outcome.ok) void redraw()
  }

  // `below` is read inside this function, at each drawing. Passing its views in directly would fix
  // them at the empty state they have on opening.
  dialog('⚙ 智能办公设备 · 接入设置', () => [
    settings.view('保存', saveSettings, {
      laidOut: () => [
        heading('支持的协议'),
        facts(...PROTOCOLS.map(({ name, scope }) => [name, scope] as const)),
        heading('涂鸦云'),
        settings.fields('tuya_appkey', 'tuya_secret', 'tuya_region'),
        heading('Home Assistant（可桥接米家/绿米/华为/博联）'),
        settings.fields('hass_base', 'hass_token'),
        heading('MQTT（Zigbee/蓝牙网关、ESPHome、Tasmota）'),
        settings.fields('mqtt_url'),
        sideBySide(settings.fields('mqtt_user', 'mqtt_pass')),
        settings.fields('mqtt_prefix'),
        heading('HTTP 网关（485 / Zigbee 网关 / ESP32）'),
        settings.fields('http_base', 'http_token'),
      ],
    }),
    buttons(
      button('测涂鸦', () => test('tuya')),
      button('测 HA', () => test('hass')),
      button('测 MQTT', () => test('mqtt')),
      button('同步涂鸦', sync),
      button('授权二维码', () => tuyaAuthCode((view) => tell('code', view))),
    ),
    below.code,
    below.result,
  ])
}

/**
 * Addresses and names are filled in from what is stored, but passwords and tokens never are: their
 * fields start empty, and an empty one means that the stored secret stays. The hint is what tells
 * the user so. With `hass_token_set` true it reads `已配置，留空不改`, and otherwise it says where to find
 * a token.
 */
function settingsForm(stored: Integrations) {
  const secret = (label: string, hint: string) => field.password(label, { hint })
  const KEPT = '已配置，留空不改'
  return form({
    tuya_appkey: field.text('AppKey', { value: stored.tuya_appkey, hint: '涂鸦 IoT 平台 → 项目' }),
    tuya_secret: secret('Secret', tuyaSecretHint(stored, 'App Secret')),
    tuya_region: field.text('数据中心', { value: stored.tuya_region, hint: 'cn / us / eu / in' }),
    hass_base: field.text('HA 地址', { value: stored.hass_base, hint: '如：http://192.168.1.10:8123' }),
    hass_token: secret('长期令牌', stored.hass_token_set ? KEPT : 'HA → 个人资料 → 长期访问令牌'),
    mqtt_url: field.text('Broker 地址', {
      value: stored.mqtt_url,
      hint: '如：mqtt://192.168.1.10:1883',
      secret: true,
    }),
    mqtt_user: field.text('用户名', { value: stored.mqtt_user, hint: '可选' }),
    mqtt_pass: secret('密码', '留空不改'),
    mqtt_prefix: field.text('主题前缀', {
      value: stored.mqtt_prefix,
      hint: '如：home',
      note: '下发到 {前缀}/{设备ID}/set',
    }),
    http_base: field.text('网关地址', {
      value: stored.http_base,
      hint: '如：http://192.168.1.20:8080',
      note: '设备端需实现 POST /devices/{id}/cmd',
    }),
    http_token: secret('网关 Token', stored.http_token_set ? KEPT : '可选'),
  })
}
