/** The little of ONVIF that we need: a stream's address, and pan and tilt. Tried against a stand-in only. */
import { hash, randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { refuse } from '../../base/endpoints'
import { fetchSignedIn } from '../digest'

export interface Device {
  username: string
  password: string
  ip: string
  port: number
  channel: number
}

const SCHEMA = 'http://www.onvif.org/ver10/schema'
const MEDIA = 'http://www.onvif.org/ver10/media/wsdl'
const PTZ = 'http://www.onvif.org/ver20/ptz/wsdl'
const WSS = 'http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss'

export async function onvifStream(device: Device) {
  const { media, profile } = await servicesOf(device)
  const setup = `<StreamSetup><Stream xmlns="${SCHEMA}">RTP-Unicast</Stream><Transport xmlns="${SCHEMA}"><Protocol>RTSP</Protocol></Transport></StreamSetup>`
  const reply = await ask(device, media, `<GetStreamUri xmlns="${MEDIA}">${setup}${profile}</GetStreamUri>`)
  // XML writes an ampersand in an address as an entity. Left so, the second parameter of a query
  // would get a wrong name.
  const address =
    URL.parse(inside(reply, 'Uri').replaceAll('&amp;', '&')) ?? refuse('摄像头没有提供视频流地址')
  // The host that the camera names may be one behind a router, or anybody's; its password goes only to the typed one.
  return `rtsp://${device.ip}:${address.port || 554}${address.pathname}${address.search}`
}

export async function onvifTurn(device: Device, x: number, y: number, time: number) {
  const { ptz, profile } = await servicesOf(device)
  if (!ptz) refuse('云台不支持')
  const velocity = `<Velocity><PanTilt xmlns="${SCHEMA}" x="${x}" y="${y}"/></Velocity>`
  try {
    await ask(device, ptz, `<ContinuousMove xmlns="${PTZ}">${profile}${velocity}</ContinuousMove>`)
    await wait(time)
  } finally {
    // A continuous move lasts until it is stopped, so the stop goes out even if the reply to the
    // move got lost.
    await ask(device, ptz, `<Stop xmlns="${PTZ}">${profile}</Stop>`)
  }
}

/**
 * Asks the device for its services, then for its media profiles, and picks the profile of the
 * wanted channel. Both callers put that profile element into their own requests.
 */
async function servicesOf(device: Device) {
  const asked =
    '<GetCapabilities xmlns="http://www.onvif.org/ver10/device/wsdl"><Category>All</Category></GetCapabilities>'
  const capabilities = await ask(device, '/onvif/device_service', asked)
  // Keeps only the path, so that ask goes on talking to the typed IP address and port, whatever
  // host the device names. A service that it lacks gives undefined.
  const pathOf = (service: string) => URL.parse(inside(inside(capabilities, service), 'XAddr'))?.pathname
  const media = pathOf('Media') ?? refuse('摄像头不支持 ONVIF')
  // Each piece after the first begins with the attributes of its own opening tag, which is why the
  // first token found in it is the profile's.
  const profiles = (await ask(device, media, `<GetProfiles xmlns="${MEDIA}"/>`))
    .split(/<(?:\w+:)?Profiles\s/)
    .slice(1)
  // A recorder has several profiles for each channel, and each channel is a source.
  const sourceOf = (profile: string) => inside(profile, 'SourceToken')
  // Four profiles with the sources A, A, B, B give the set A, B. Channel 2 means B, and the third
  // profile is the first to match. A channel beyond the set gives undefined, matches no profile
  // and is refused below.
  const source = [...new Set(profiles.map(sourceOf))][device.channel - 1]
  const token = /\btoken="([^"<]*)"/.exec(profiles.find((each) => sourceOf(each) === source) ?? '')?.[1]
  return {
    media,
    ptz: pathOf('PTZ'),
    profile: `<ProfileToken>${token ?? refuse('摄像头没有这个通道')}</ProfileToken>`,
  }
}

/** What the first element of that name holds, in whichever namespace. */
function inside(xml: string, name: string) {
  // The tag name must match whole, so Uri skips a MediaUri around it. A missing element gives an
  // empty string, which URL.parse turns into null.
  const [, rest = ''] = xml.split(new RegExp(`<(?:\\w+:)?${name}(?:\\s[^<>]*)?>`), 2)
  return rest.split(new RegExp(`</(?:\\w+:)?${name}>`), 1)[0]!.trim()
}

async function ask(device: Device, path: string, request: string) {
  const [nonce, created] = [randomBytes(16), new Date().toISOString()]
  // The sum takes the nonce as raw bytes and the time as the very text sent in Created, while the
  // envelope carries the nonce in Base64.
  const digest = hash('sha1', Buffer.concat([nonce, Buffer.from(created + device.password)]), 'base64')
  const name = device.username.replace(/[<&]/g, (sign) => `&#${sign.charCodeAt(0)};`)
  const body =
    `<s:Envelope xmlns:s="http://www.w3.org/2003/05/soap-envelope"><s:Header>` +
    `<Security xmlns="${WSS}-wssecurity-secext-1.0.xsd"><UsernameToken><Username>${name}</Username>` +
    `<Password Type="${WSS}-username-token-profile-1.0#PasswordDigest">${digest}</Password><Nonce>${nonce.toString('base64')}</Nonce>` +
    `<Created xmlns="${WSS}-wssecurity-utility-1.0.xsd">${created}</Created></UsernameToken></Security>` +
    `</s:Header><s:Body>${request}</s:Body></s:Envelope>`
  const headers = { 'content-type': 'application/soap+xml; charset=utf-8' }
  const response = await fetchSignedIn(`http://${device.ip}:${device.port}${path}`, device, {
    method: 'POST',
    headers,
    body,
    most: 500_000,
  })
  // Read before the status is judged, because the body of a fault tells a refused password from
  // other refusals.
  const reply = await response.text()
  if (response.ok) return reply
  return refuse(
    reply.includes('NotAuthorized')
      ? '摄像头拒绝了账号或密码'
      : `摄像头拒绝了 ONVIF 请求（HTTP ${response.status}）`,
  )
}
