/** Cameras on the plant's network. The makers' paths were tried against a stand-in only. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Brand, Direction } from '../../../api/park/cameras/catalogue'
import { refuse } from '../../base/endpoints'
import { fetchSignedIn } from '../digest'
import { frameOf, streamInput } from './ffmpeg'
import { type Device, onvifStream, onvifTurn } from './onvif'

export interface DirectCamera extends Device {
  brand: Brand
  rtsp_url: string
}

/**
 * A brand that isn't listed has no still path and gets its stream address by ONVIF unless one was
 * typed. Hikvision's channel 2 becomes 201.
 */
const PATHS: Partial<Record<Brand, (channel: number) => { still: string; stream: string }>> = {
  hikvision: (n) => ({
    still: `/ISAPI/Streaming/channels/${n}01/picture`,
    stream: `/Streaming/Channels/${n}01`,
  }),
  dahua: (n) => ({
    still: `/cgi-bin/snapshot.cgi?channel=${n}`,
    stream: `/cam/realmonitor?channel=${n}&subtype=0`,
  }),
  uniview: (n) => ({
    still: `/LAPI/V1.0/Channels/${n}/Media/Video/Streams/0/Snapshot`,
    stream: `/unicast/c${n}/s0/live`,
  }),
}

/** How long one step of the head lasts, in milliseconds. */
const STEP = 400

/** A JPEG from the maker's own address, or else a frame of the stream. */
export async function directStill(camera: DirectCamera) {
  const path = PATHS[camera.brand]?.(camera.channel).still
  if (path) {
    try {
      return await jpegOf(await ask(camera, path))
    } catch (error) {
      // Only a typed stream address gives a second chance here; without one, the error from the
      // maker's path stands.
      if (!camera.rtsp_url) throw error
    }
  }
  return frameOf(await directInput(camera))
}

export async function jpegOf(response: Response) {
  const bytes = Buffer.from(await response.arrayBuffer())
  // A device may answer 200 with an error page, so the first two bytes must be those of a JPEG, FF
  // D8.
  return response.ok && bytes[0] === 0xff && bytes[1] === 0xd8
    ? bytes
    : refuse(`摄像头没有返回画面（HTTP ${response.status}）`)
}

/** What ffmpeg needs to read the camera's stream. */
export async function directInput(camera: DirectCamera) {
  const path = PATHS[camera.brand]?.(camera.channel).stream
  // A typed address wins, then the maker's path on port 554. ONVIF comes last, as it takes several
  // requests.
  const url = new URL(
    camera.rtsp_url || (path ? `rtsp://${camera.ip}:554${path}` : await onvifStream(camera)),
  )
  // A name within the typed address stays. The setters leave a percent sign as it is, so a
  // password such as a%40b would be read as a@b if it weren't encoded first.
  if (!url.username && camera.password) {
    url.username = encodeURIComponent(camera.username)
    url.password = encodeURIComponent(camera.password)
  }
  return streamInput(url.href)
}

/** Moves the head one short step, and stops it. */
export async function turn(camera: DirectCamera, direction: Direction) {
  const [x, y] = ({ up: [0, 1], down: [0, -1], left: [-1, 0], right: [1, 0] } as const)[direction]
  if (camera.brand === 'hikvision') {
    // Left gives pan -50 and tilt 0. The camera ends this move itself after the duration, so no
    // stop is sent.
    const body = `<PTZData><pan>${x * 50}</pan><tilt>${y * 50}</tilt><Momentary><duration>${STEP}</duration></Momentary></PTZData>`
    const asking = { method: 'PUT', headers: { 'content-type': 'application/xml' }, body }
    if (!(await ask(camera, `/ISAPI/PTZCtrl/channels/${camera.channel}/momentary`, asking)).ok)
      refuse('云台不支持')
  } else if (camera.brand === 'dahua') {
    const code = direction[0]!.toUpperCase() + direction.slice(1)
    const send = (action: string) =>
      ask(
        camera,
        `/cgi-bin/ptz.cgi?action=${action}&channel=${camera.channel}&code=${code}&arg1=0&arg2=4&arg3=0`,
      )
    try {
      if (!(await (await send('start')).text()).startsWith('OK')) refuse('云台不支持')
      await wait(STEP)
    } finally {
      // Sent even where the start failed or timed out, since the head may be moving already and
      // would go on.
      await send('stop')
    }
  } else await onvifTurn(camera, x / 2, y / 2, STEP)
}

function ask(camera: DirectCamera, path: string, asking = {}) {
  // HTTPS is used on port 443 alone. The four seconds below count for each request, and signing in
  // can make it two.
  const scheme = camera.port === 443 ? 'https' : 'http'
  return fetchSignedIn(`${scheme}://${camera.ip}:${camera.port}${path}`, camera, {
    patience: 4000,
    ...asking,
  })
}
