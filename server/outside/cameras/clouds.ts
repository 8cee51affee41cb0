/** The camera clouds EZVIZ and Imou. Both were tried against stand-ins only; `EZVIZ_API` and `IMOU_API` name other addresses. */
import { hash, randomUUID } from 'node:crypto'
import type { CloudCamera } from '../../../api/park/cameras'
import { type Cloud, CLOUDS } from '../../../api/park/cameras/catalogue'
import { HOUR } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { fetchTyped } from '../addresses'
import { jpegOf } from './direct'

export interface Account {
  provider: Cloud
  key: string
  secret: string
}

type Fields = Record<string, string | number>
/** A request in the name of an account that has signed in. */
type Ask = (what: string, fields: Fields) => Promise<any>

/**
 * Hides how the clouds differ in sign-in, encoding and field names. signIn gets a token through
 * send with an empty one; the other three methods get an Ask that already carries account and
 * token.
 */
interface Provider {
  signIn(account: Account): Promise<string>
  send(account: Account, token: string, what: string, fields: Fields): Promise<any>
  /** One page of fifty devices, counted from 0. */
  page(ask: Ask, page: number): Promise<CloudCamera[]>
  /**
   * Channels count from 1 here. Undefined means that the cloud named no address, which cloudLive
   * and cloudStill turn into refusals.
   */
  live(ask: Ask, serial: string, channel: number): Promise<string | undefined>
  /** The address of a picture that the cloud takes now. */
  capture(ask: Ask, serial: string, channel: number): Promise<string | undefined>
}

const PAGE = 50

const ezviz: Provider = {
  signIn: async (account) =>
    (await ezviz.send(account, '', 'token/get', { appKey: account.key, appSecret: account.secret }))
      ?.accessToken,

  async send(account, token, what, fields) {
    // An empty token spreads to nothing, so the sign-in request carries no accessToken field.
    const body = String(new URLSearchParams({ ...(token && { accessToken: token }), ...fields }))
    const address = `${process.env.EZVIZ_API || 'https://open.ys7.com'}/api/lapp/${what}`
    const reply = await post(account, address, 'application/x-www-form-urlencoded', body)
    return reply.code === '200' ? reply.data : refuse(`萤石云：${reply.msg}（${reply.code}）`)
  },

  page: async (ask, pageStart) =>
    ((await ask('device/list', { pageStart, pageSize: PAGE })) ?? []).map((device: any) => ({
      serial: String(device.deviceSerial),
      name: String(device.deviceName || device.deviceSerial),
      online: device.status === 1,
      model: String(device.deviceType ?? ''),
      channel: 1,
    })),

  live: async (ask, deviceSerial, channelNo) =>
    (await ask('v2/live/address/get', { deviceSerial, channelNo, protocol: 2, expireTime: 3600 }))?.url,

  capture: async (ask, deviceSerial, channelNo) =>
    (await ask('device/capture', { deviceSerial, channelNo }))?.picUrl,
}

/** Imou counts channels from 0. */
const lechange: Provider = {
  signIn: async (account) => (await lechange.send(account, '', 'accessToken', {}))?.accessToken,

  async send(account, token, what, fields) {
    const [time, nonce] = [Math.floor(Date.now() / 1000), randomUUID()]
    // The secret itself isn't sent. It enters this sum, made anew for each request, and the time
    // and nonce must stand in the system fields exactly as they were summed.
    const sign = hash('md5', `time:${time},nonce:${nonce},appSecret:${account.secret}`)
    const system = { ver: '1.0', appId: account.key, time, nonce, sign }
    const body = JSON.stringify({ id: nonce, system, params: { ...(token && { token }), ...fields } })
    const address = `${process.env.IMOU_API || 'https://openapi.lechange.cn'}/openapi/${what}`
    const { result } = await post(account, address, 'application/json', body)
    return result?.code === '0' ? result.data : refuse(`乐橙云：${result?.msg}（${result?.code}）`)
  },

  // The page given counts from 0 and this cloud's from 1, so 0 asks for page 1. A reply without a
  // list counts as an empty page, which ends the loop in cloudCameras.
  page: async (ask, page) =>
    (
      (await ask('listDeviceDetailsByPage', { page: page + 1, pageSize: PAGE, source: 'bindAndShare' }))
        ?.deviceList ?? []
    ).map((device: any) => ({
      serial: String(device.deviceId),
      name: String(device.deviceName || device.deviceId),
      online: device.deviceStatus === 'online',
      model: String(device.deviceModel ?? ''),
      channel: 1,
    })),

  async live(ask, deviceId, channel) {
    const camera = { deviceId, channelId: String(channel - 1) }
    // A camera's live address is made once, and asked for from then on.
    const made = await ask('getLiveStreamInfo', camera).catch(() =>
      ask('bindDeviceLive', { ...camera, streamId: 1 }),
    )
    const addresses: string[] = (made?.streams ?? []).map(({ hls }: { hls: string }) => String(hls))
    // HTTPS comes first, as browsers block plain HTTP video within an HTTPS page. An empty list
    // gives undefined.
    return addresses.find((address) => address.startsWith('https:')) ?? addresses[0]
  },

  capture: async (ask, deviceId, channel) =>
    (await ask('setDeviceSnapEnhanced', { deviceId, channelId: String(channel - 1) }))?.url,
}

const PROVIDERS = { ezviz, lechange }

export async function cloudCameras(account: Account) {
  const found: CloudCamera[] = []
  // Goes on while the pages so far were full. With 73 cameras, page 0 brings 50, which equals 1 ×
  // 50, and page 1 brings 23; 73 isn't 100, so it stops. It also ends after 20 pages, or 1000
  // cameras.
  for (let page = 0; page < 20 && found.length === page * PAGE; page++)
    found.push(...(await PROVIDERS[account.provider].page(askAs(account), page)))
  return found
}

export async function cloudLive(account: Account, serial: string, channel: number) {
  const url = await PROVIDERS[account.provider].live(askAs(account), serial, channel)
  return url && /^https?:\/\//.test(url) ? url : refuse('未获取到直播地址')
}

export async function cloudStill(account: Account, serial: string, channel: number) {
  const url = await PROVIDERS[account.provider].capture(askAs(account), serial, channel)
  // The cloud chooses this address, so it passes the same check of hosts and the same limits of
  // time and size as one that a user typed.
  return jpegOf(await fetchTyped(url ?? refuse('云平台没有返回画面')))
}

/** Tokens last for days, and the clouds limit how often one is asked for. */
const tokens = new Map<string, { token: string; until: number }>()

function askAs(account: Account): Ask {
  const provider = PROVIDERS[account.provider]
  // The hash covers the secret too, so an account whose secret has changed signs in anew instead
  // of using the old token, and the map's keys don't show the secret.
  const name = hash('sha256', JSON.stringify(account))
  return async (what, fields) => {
    let known = tokens.get(name)
    if (!known || known.until < Date.now())
      tokens.set(name, (known = { token: await provider.signIn(account), until: Date.now() + HOUR }))
    // The failed request isn't repeated; a later one signs in again once the minute is over. The
    // earlier time wins, so further failures can't put the renewal off.
    return provider.send(account, known.token, what, fields).catch((error) => {
      // The token may be what the cloud refused, so it is renewed soon.
      known.until = Math.min(known.until, Date.now() + 60_000)
      throw error
    })
  }
}

async function post({ provider }: Account, address: string, type: string, body: string): Promise<any> {
  const response = await fetchTyped(address, {
    method: 'POST',
    headers: { 'content-type': type },
    body,
    patience: 10_000,
  })
  // JSON goes back to send whatever the HTTP status, because the cloud's own code is judged there.
  // A reply that isn't JSON, or is null, is refused here.
  return (
    (await response.json().catch(() => undefined)) ??
    refuse(`${CLOUDS[provider].name}的回复无法识别（HTTP ${response.status}）`)
  )
}
