/** The REST interface of a Home Assistant server. Tried against a stand-in only. */
import { refuse } from '../../base/endpoints'
import { fetchTyped } from '../addresses'
import { type Command, type Driver, jsonOf, readingOf, type Settings, type Target, NotDone } from './driver'

export const homeAssistant: Driver = {
  check: domainOf,

  async send(target, command, settings) {
    const entity_id = command.fn === 'key' ? keyEntity(target, command.key) : target.dev_id
    // Home Assistant answers a call for an unknown or unavailable entity like one that worked.
    await entityOf(entity_id, settings)
    // The service is looked up under the entity's own domain: switching on `light.desk` calls
    // `/services/light/turn_on`.
    const [service, data] = serviceOf(command)
    await ask(settings, `/services/${domainOf(entity_id)}/${service}`, { entity_id, ...data })
  },

  async read({ dev_id, type }, settings) {
    const { state, attributes: values = {} } = await entityOf(dev_id, settings)
    // Only the device's own entity is read, so a panel tells its first key alone.
    if (type === 'multi_switch') return { keys: [state === 'on'] }
    if (type === 'lock') return { locked: state === 'locked' }
    if (type === 'curtain') return readingOf({ pos: values.current_position })
    if (type === 'sensor') {
      const names: Record<string, string> = { temperature: 'temp', humidity: 'hum', battery: 'battery' }
      // An unfamiliar device class ends up under an empty key, and a state such as "unknown"
      // becomes NaN; `readingOf` drops both, which leaves an empty reading.
      return readingOf({ [names[values.device_class] ?? '']: Number(state) })
    }
    // Brightness runs to 255 here, so 128 is told as 50 percent. Fan percentages fall back into
    // three steps: 33 gives 1, 66 gives 2 and 100 gives 3. Absent attributes pass through as
    // undefined and are dropped, as is a state that isn't one of our modes.
    return readingOf({
      on: state !== 'off',
      bright: values.brightness && Math.round(values.brightness / 2.55),
      ct: values.color_temp_kelvin,
      speed: values.percentage && Math.ceil(values.percentage / 34),
      temp: values.temperature,
      mode: state === 'fan_only' ? 'fan' : state,
    })
  },
}

export async function testHomeAssistant(settings: Settings) {
  await ask(settings, '/')
  return 'Home Assistant 连接成功'
}

function serviceOf({ fn, value }: Command): [service: string, data?: object] {
  switch (fn) {
    case 'onoff':
    case 'key':
      return [value ? 'turn_on' : 'turn_off']
    case 'bright':
      return ['turn_on', { brightness_pct: value }]
    case 'ct':
      return ['turn_on', { color_temp_kelvin: value }]
    case 'speed':
      // Speeds 1, 2 and 3 become 33, 66 and 100 percent; `read` must turn these back into the same
      // steps, so change both together.
      return ['set_percentage', { percentage: Math.floor((value * 100) / 3) }]
    case 'pos':
      return ['set_cover_position', { position: value }]
    case 'stop':
      return ['stop_cover']
    case 'temp':
      return ['set_temperature', { temperature: value }]
    case 'mode':
      return ['set_hvac_mode', { hvac_mode: value === 'fan' ? 'fan_only' : value }]
    case 'lock':
      return [value ? 'lock' : 'unlock']
  }
}

/** Each key of a panel is an entity of its own; the first is the device's. */
function keyEntity({ dev_id, codes }: Target, key: number) {
  // `key` counts from 0 but the map from 1. Only the first key may fall back on the device's
  // entity; a later one without a mapping is not done.
  const entity = codes[`key${key + 1}`] ?? (key === 0 && dev_id)
  if (!entity) throw new NotDone(`请在 DP 映射里填写这个键的实体，如 {"key${key + 1}":"switch.xxx"}`)
  return String(entity)
}

function domainOf(entity: string) {
  return /^(\w+)\.\w+$/.exec(entity)?.[1] ?? refuse('HA 实体 ID 格式不正确，如 switch.office_lamp')
}

async function entityOf(id: string, settings: Settings) {
  // Ids of keys come from the DP map, not from the checked device id, so the form is tested before
  // the id goes into the path.
  domainOf(id)
  const entity = await ask(settings, `/states/${id}`)
  return entity.state === 'unavailable' ? refuse('设备在 Home Assistant 中不可用') : entity
}

async function ask({ hass_base, hass_token }: Settings, path: string, body?: object) {
  if (!hass_base || !hass_token) refuse('未配置 HA 地址或长期令牌，请先到「接入设置」填写')
  const response = await fetchTyped(`${hass_base.replace(/\/+$/, '')}/api${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { authorization: `Bearer ${hass_token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })
  if (response.status === 401) refuse('Home Assistant 拒绝了令牌')
  // A 404 means a missing entity only when a state was asked for; elsewhere it falls to the
  // general refusal below.
  if (response.status === 404 && path.startsWith('/states/')) refuse('Home Assistant 中没有这个实体')
  if (!response.ok) refuse(`Home Assistant 拒绝了请求（HTTP ${response.status}）`)
  return jsonOf(response, 'Home Assistant ')
}
