/** Looking through a camera: stills, the live stream, pan and tilt, and the test. */
import { setTimeout as wait } from 'node:timers/promises'
import { StreamStart, Turn, type WatchingApi } from '../../../api/park/cameras'
import { ById } from '../../../api/schemas'
import type { Database, Sql } from '../../base/database'
import { type Endpoints, LiveFile, Refusal, refuse } from '../../base/endpoints'
import { decipher } from '../../base/secrets'
import { cloudLive, cloudStill } from '../../outside/cameras/clouds'
import { directInput, directStill, turn } from '../../outside/cameras/direct'
import { frameOf, greysOf } from '../../outside/cameras/ffmpeg'
import { openStream, readStream } from '../../outside/cameras/streams'
import { orRefusal } from '../../outside/rounds'
import { SEES_PARK } from '../rights'
import { wentOffline, cameBack } from '../offline-devices'
import { accountOf } from './clouds'
import { DEMO_INPUT, demoStill, isDemo } from './demo'
import { motionBetween } from './motion'
import { cameraOf, type CameraRow, isPatrolled, sourceOf } from './records'

export const watching: Endpoints<WatchingApi> = {
  'GET /park/cam/snapshot': {
    right: SEES_PARK,
    async steps(request, { id }) {
      const camera = await cameraOf(request.sql, request.session.company, id)
      const still = await sharedStill(request, camera)
      // A failed still arrives as a value, not a throw, because the same promise is shared by
      // several viewers. Here it becomes a 424 for each of them.
      return still instanceof Refusal ? refuse(still.msg, 424) : new LiveFile(typeOf(still), still)
    },
  },

  'POST /park/cam/test': {
    right: SEES_PARK,
    body: ById,
    async steps({ sql, change, session }, body) {
      const camera = await cameraOf(sql, session.company, body.id)
      const [still, stream] = await Promise.all([
        orRefusal(takeStill(sql, camera)),
        orRefusal(tryStream(sql, camera)),
      ])
      const [snapshot, rtsp] = [!(still instanceof Refusal), !(stream instanceof Refusal)]
      // One working way is enough to count as online: a camera whose still fails but whose stream
      // answers stays online.
      await noteOnline(change, camera, snapshot || rtsp)
      // Drops the shared still, so that the next look takes a new one instead of getting a failure
      // kept from before the test.
      stills.delete(camera.id)
      return { snapshot, rtsp, msg: still instanceof Refusal && !rtsp ? still.msg : '' }
    },
  },

  'POST /park/cam/ptz': {
    right: SEES_PARK,
    body: Turn,
    async steps({ sql, session }, body) {
      const camera = await cameraOf(sql, session.company, body.id)
      if (isDemo(camera)) refuse('演示摄像头没有云台')
      if (camera.access_type !== 'direct') refuse('云台不支持')
      await turn(inTheClear(camera), body.dir)
    },
  },

  'POST /park/cam/ai': {
    right: SEES_PARK,
    body: ById,
    async steps({ sql, session }, body) {
      const camera = await cameraOf(sql, session.company, body.id)
      // Both pictures bypass `sharedStill`, which could hand back the same one twice and so never
      // show motion.
      const before = await greysOf(await takeStill(sql, camera))
      await wait(1000)
      const now = await greysOf(await takeStill(sql, camera))
      return { motion: motionBetween(before, now), ai: { error: '未接入行人识别服务' } }
    },
  },

  'POST /park/cam/stream': {
    right: SEES_PARK,
    body: StreamStart,
    async steps({ sql, session }, body) {
      const camera = await cameraOf(sql, session.company, body.id)
      if (camera.access_type !== 'direct') refuse('云平台摄像头请直接观看直播')
      return { url: `/api/park/cam/hls/${await openStream(camera.id, await inputOf(camera))}/index.m3u8` }
    },
  },

  'GET /park/cam/hls/:key/:file': {
    right: 'everyone',
    async run({ params: { key, file } }) {
      const bytes = (await readStream(key, file)) ?? refuse('视频流已结束', 404)
      return new LiveFile(file.endsWith('.ts') ? 'video/mp2t' : 'audio/mpegurl', bytes)
    },
  },
}

/**
 * Only the first byte is checked: JPEG data starts with 0xff, and whatever doesn't is served as
 * PNG.
 */
export const typeOf = (picture: Uint8Array) => (picture[0] === 0xff ? 'image/jpeg' : 'image/png')

/**
 * Keyed by camera id. It holds the promise rather than the picture, so whoever asks while a still
 * is being taken waits for that one.
 */
const stills = new Map<number, { source: string; still: Promise<Buffer | Refusal> }>()

/**
 * One still for everybody who looks within the same second. Clouds limit how often they are asked, and a camera locks
 * an account that keeps failing, so their stills and all failures are kept longer.
 */
export function sharedStill({ sql, change }: Pick<Database, 'sql' | 'change'>, camera: CameraRow) {
  const source = sourceOf(camera)
  const recent = stills.get(camera.id)
  // A changed source means that the camera was set up differently, so the kept still no longer
  // counts.
  if (recent?.source === source) return recent.still
  const take = async () => {
    // Ten seconds unless a direct camera succeeds, which shortens it to one. An unexpected throw
    // keeps the ten.
    let keep = 10_000
    try {
      const still = await orRefusal(takeStill(sql, camera))
      if (!(still instanceof Refusal) && camera.access_type === 'direct') keep = 1000
      await noteOnline(change, camera, !(still instanceof Refusal))
      return still
    } finally {
      // The time runs from the end of the attempt: a direct still that takes 4 seconds is shared
      // for about 5 in all. The comparison keeps an old timer from removing a newer entry, and
      // `unref` lets the process exit meanwhile.
      setTimeout(() => stills.get(camera.id) === entry && stills.delete(camera.id), keep).unref()
    }
  }
  const entry: { source: string; still: Promise<Buffer | Refusal> } = { source, still: take() }
  // Nothing is awaited between the lookup and this line, so two requests at once can't both start
  // a take.
  stills.set(camera.id, entry)
  return entry.still
}

async function takeStill(sql: Sql, camera: CameraRow): Promise<Buffer> {
  const { company, access_type, device_serial, channel } = camera
  // Comes first, so a demo camera needs neither deciphered credentials nor a cloud account.
  if (isDemo(camera)) return demoStill(channel)
  if (access_type === 'direct') return directStill(inTheClear(camera))
  return cloudStill(await accountOf(sql, company, access_type), device_serial, channel)
}

async function tryStream(sql: Sql, camera: CameraRow) {
  const { company, access_type, device_serial, channel } = camera
  // A direct camera has to yield a frame of its stream, while for a cloud one it is enough that
  // `cloudLive` succeeds.
  if (access_type === 'direct') return frameOf(await inputOf(camera))
  return cloudLive(await accountOf(sql, company, access_type), device_serial, channel)
}

const inputOf = async (camera: CameraRow) => (isDemo(camera) ? DEMO_INPUT : directInput(inTheClear(camera)))

/**
 * Answers a copy, so the row itself keeps its enciphered values. Call it only where the camera is
 * about to be contacted.
 */
const inTheClear = (camera: CameraRow) => ({
  ...camera,
  password: decipher(camera.password),
  rtsp_url: decipher(camera.rtsp_url),
})

async function noteOnline(change: Database['change'], camera: CameraRow, isOnline: boolean) {
  const { company, id, name, location, online } = camera
  // Stills may be taken every second, so nothing is written unless the state differs from the row
  // as it was read.
  if (Boolean(online) === isOnline) return
  await change(async ({ sql }) => {
    await sql`update cameras set online = ${isOnline} where company = ${company} and id = ${id}`
    const deviceKey = { company, kind: '摄像头', device: id } as const
    // Coming back is noted for every camera, going offline only for a patrolled one.
    if (isOnline) await cameBack(sql, deviceKey)
    else if (isPatrolled(camera)) await wentOffline(sql, { ...deviceKey, name, place: location })
  })
}
