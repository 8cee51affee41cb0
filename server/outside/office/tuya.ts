/** The Tuya cloud, with its signed requests. Tried against a stand-in only; `TUYA_API` names another address. */
import { createHmac, hash } from 'node:crypto'
import type { DeviceType } from '../../../api/park/office/catalogue'
import { refuse } from '../../base/endpoints'
import { fetchTyped } from '../addresses'
import {
  type Command,
  type Driver,
  functionOf,
  jsonOf,
  NotDone,
  type Reading,
  readingOf,
  type Settings,
  type Target,
} from './driver'

/** Our type of each of Tuya's categories. */
const TYPES: Record<string, DeviceType> = {
  dj: 'light',
  dd: 'light',
  xdd: 'light',
  kg: 'switch',
  tdq: 'switch',
  cz: 'socket',
  pc: 'socket',
  cl: 'curtain',
  kt: 'ac',
  ktkzq: 'ac',
  fs: 'fan',
  ms: 'lock',
  sp: 'camera',
}

/**
 * A command becomes one code and one value in `pointOf`, then goes out through `ask`, which
 * supplies the token and the signature.
 */
export const tuya: Driver = {
  check: checkId,

  async send(target, command, settings) {
    const [usual, value] = pointOf(target, command)
    // A code in the device's own DP map replaces the usual one; the value stays as `pointOf` made
    // it.
    const commands = [{ code: target.codes[functionOf(command)] ?? usual, value }]
    // The id becomes part of the signed path, so it is checked here again: a slash or a question
    // mark in it would change the request.
    const done = await ask(settings, `/v1.0/devices/${checkId(target.dev_id)}/commands`, { commands })
    // A reply can succeed as a request and still carry another result than `true`; that counts as
    // not done.
    if (done !== true) throw new NotDone('涂鸦云未执行该指令')
  },
}

/**
 * Signs in directly and not through `tokenOf`, so a token that is still in the map can't hide
 * credentials that no longer work.
 */
export async function testTuya(settings: Settings) {
  await signIn(settings)
  return '涂鸦云连接成功'
}

export interface TuyaDevice {
  dev_id: string
  name: string
  type: DeviceType
  online: boolean
  /** The state as a device record of that type and DP map reads it. */
  reading(target: Target): Reading
}

/** The devices of the app accounts that are linked to the company's cloud project. One request tells of a hundred. */
export async function tuyaDevices(settings: Settings): Promise<TuyaDevice[]> {
  const found: TuyaDevice[] = []
  // Ends after 20 pages, which is 2000 devices, even if the cloud still reports more.
  for (let page = 0, after = ''; page < 20; page++) {
    const result = await ask(settings, `/v1.0/iot-01/associated-users/devices?${after}size=100`)
    for (const { id, name, category, online, status } of result?.devices ?? []) {
      // Turns the list of code and value pairs into a lookup by code. A device without a status
      // gets an empty one.
      const points = Object.fromEntries(
        (status ?? []).map(({ code, value }: Record<string, unknown>) => [code, value]),
      )
      // What we can't operate is listed as a sensor, which has no controls.
      const type =
        TYPES[category] === 'switch' && 'switch_2' in points ? 'multi_switch' : (TYPES[category] ?? 'sensor')
      // Keeps the points of this request, so a later reading costs no further call but is only as
      // fresh as the list.
      const reading = (target: Target) => readPoints(target, points)
      found.push({
        dev_id: String(id),
        name: String(name || '涂鸦设备').slice(0, 40),
        type,
        online: online === true,
        reading,
      })
    }
    if (!result?.has_more) break
    // Goes in front of `size`, since the query has to stay in alphabetical order for the
    // signature.
    after = `last_row_key=${result.last_row_key}&`
  }
  return found
}

/** The code that the Tuya app scans. Only projects that subscribe to this service have it, so the operator names its path. */
export async function tuyaAuthCode(settings: Settings) {
  // Comes before the path is looked at, so missing credentials are reported first. `ask` then
  // finds the token in the map.
  await tokenOf(settings)
  const path =
    process.env.TUYA_AUTHCODE_PATH ||
    refuse('服务器未开通授权码接口，请在涂鸦开发者平台的「设备 → 关联 App 账号」里扫码')
  const result = await ask(settings, path)
  if (!result?.code) refuse('涂鸦云没有返回授权码')
  // A lifetime that is missing, zero or not a number becomes 600.
  return { code: String(result.code), expire: Number(result.expire_time) || 600 }
}

function checkId(dev_id: string) {
  return /^[\w-]+$/.test(dev_id) ? dev_id : refuse('涂鸦 device_id 只含字母和数字')
}

/**
 * Commands and readings share this fallback, so both address the same point when the DP map names
 * none.
 */
const switchOf = (type: DeviceType) =>
  type === 'light' ? 'switch_led' : type === 'ac' || type === 'fan' ? 'switch' : 'switch_1'

/**
 * Gives the usual code and the value in Tuya's own scale. `send` may still swap the code.
 */
function pointOf({ type, codes }: Target, command: Command): [code: string, value: unknown] {
  const { fn, value } = command
  // Older lights count to 255, newer ones to 1000.
  const top = codes[fn] && !String(codes[fn]).endsWith('_v2') ? 255 : 1000
  switch (fn) {
    case 'onoff':
      return [switchOf(type), value]
    case 'key':
      // Our keys count from 0 and Tuya's from 1: key 0 is `switch_1`.
      return [`switch_${command.key + 1}`, value]
    case 'bright':
      // 50 percent becomes 500 of 1000, or 128 of 255. The floor keeps a dim light from falling
      // too low: 1 percent of 255 would round to 3 and is sent as 25.
      return ['bright_value_v2', Math.max(top === 255 ? 25 : 10, Math.round((value * top) / 100))]
    case 'ct':
      // Maps 2700 to 6500 onto 0 to `top`: 4600 gives 500 of 1000, or 128 of 255. A value outside
      // that range would leave the scale.
      return ['temp_value_v2', Math.round(((value - 2700) * top) / 3800)]
    case 'speed':
      return ['fan_speed', String(value)]
    case 'pos':
      return ['percent_control', value]
    case 'stop':
      return ['control', 'stop']
    case 'temp':
      return ['temp_set', value]
    case 'mode':
      return ['mode', { cool: 'cold', heat: 'hot', fan: 'wind', dry: 'wet' }[value]]
    case 'lock':
      return ['lock', value]
  }
}

function readPoints({ type, codes }: Target, points: Record<string, any>) {
  // Temperature comes in tenths: 253 is 25.3. A point that the device lacks reaches `readingOf` as
  // undefined, or as NaN after the division.
  if (type === 'sensor')
    return readingOf({
      temp: points.va_temperature / 10,
      hum: points.va_humidity,
      battery: points.battery_percentage,
    })
  // Reads six keys whatever the device has, so the place in the list stays the key's number less
  // one.
  if (type === 'multi_switch')
    return readingOf({ keys: [1, 2, 3, 4, 5, 6].map((key) => points[codes[`key${key}`] ?? `switch_${key}`]) })
  return readingOf({
    on: points[codes.onoff ?? switchOf(type)],
    bright: Math.round(points.bright_value_v2 / 10),
    pos: points.percent_control,
    temp: points.temp_set,
  })
}

/**
 * Shared by all requests of this process, with one entry for each set of credentials.
 */
const tokens = new Map<string, { token: string; until: number }>()
/**
 * A changed region, ID or secret makes another key, so an old token is never used with new
 * credentials. Hashing keeps the secret itself out of the map.
 */
const accountOf = ({ tuya_region, tuya_appkey, tuya_secret }: Settings) =>
  hash('sha256', `${tuya_region} ${tuya_appkey} ${tuya_secret}`)

/**
 * Any failure drops the token, even a timeout, so the next call signs in anew. This call isn't
 * repeated: the error goes on to the caller.
 */
async function ask(settings: Settings, path: string, body?: object) {
  const token = await tokenOf(settings)
  return signed(settings, token, path, body).catch((error) => {
    // The token may be what the cloud refused.
    tokens.delete(accountOf(settings))
    throw error
  })
}

async function tokenOf(settings: Settings) {
  const known = tokens.get(accountOf(settings))
  return known && known.until > Date.now() ? known.token : signIn(settings)
}

async function signIn(settings: Settings): Promise<string> {
  if (!settings.tuya_appkey || !settings.tuya_secret) refuse('未配置涂鸦 Access ID / Access Secret')
  // There is no token yet; the empty one adds nothing to the signed text and leaves out the
  // `access_token` header.
  const result = await signed(settings, '', '/v1.0/token?grant_type=1')
  const token = String(result?.access_token ?? refuse('涂鸦云的回复无法识别'))
  // Stops using the token a minute early: a lifetime of 7200 seconds counts as 7140. Without a
  // usable lifetime the comparison in `tokenOf` fails, and each call signs in.
  tokens.set(accountOf(settings), { token, until: Date.now() + (result.expire_time - 60) * 1000 })
  return token
}

/** The query of `path` has to be in alphabetical order, as the signature is made of it. */
async function signed(
  { tuya_region, tuya_appkey, tuya_secret }: Settings,
  token: string,
  path: string,
  data?: object,
) {
  // The body is turned into text once, so the hash covers exactly what is sent. A GET has no body,
  // and its hash is that of an empty text.
  const [method, body, t] = [data ? 'POST' : 'GET', JSON.stringify(data), String(Date.now())]
  // `t` has to be the same string here and in the header, as does the path here and in the
  // address.
  const text = tuya_appkey + token + t + [method, hash('sha256', body ?? ''), '', path].join('\n')
  const sign = createHmac('sha256', tuya_secret).update(text).digest('hex').toUpperCase()
  const response = await fetchTyped(
    (process.env.TUYA_API || `https://openapi.tuya${tuya_region}.com`) + path,
    {
      method,
      body,
      patience: 8000,
      headers: {
        client_id: tuya_appkey,
        t,
        sign,
        sign_method: 'HMAC-SHA256',
        'content-type': 'application/json',
        ...(token && { access_token: token }),
      },
    },
  )
  const reply = await jsonOf(response, '涂鸦云')
  if (reply.code === 1004) refuse('涂鸦云：签名错误，请检查 Access Secret')
  return reply.success ? reply.result : refuse(`涂鸦云：${reply.msg}（${reply.code}）`)
}
