/** Devices that watch over people fall silent, in a company in which each recommended role is held by one person. */
import { afterEach, expect, test, vi } from 'vitest'
import { MINUTE } from '../../api/times'
import { runDueJobs } from '../base/jobs'
import { shareTestApp } from '../testing/app'
import { openFactory, OWNER } from '../testing/factory'
import { GATEWAY_KEY } from '../testing/park'
import { jpeg, standIn, Status } from '../testing/peers'
import { fire } from './fire'
import { offlineDevices } from './offline-devices'

/**
 * The tests make devices fall silent and return through the app's own routes, while a pretend
 * clock is moved by minutes. After a report or a camera check, the jobs run at a chosen minute,
 * and then the unread notices of all the people are compared. Both tests share one app and one
 * start time, so the minutes must keep rising: the first test ends at 74, the second begins at
 * 100.
 */
const app = await shareTestApp()
const { by, people } = await openFactory(app, 497)
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

const start = Date.now()
/**
 * Only Date is faked, so real timers still run and awaited database and HTTP calls can finish. The
 * faked date stays set after the call, so whatever is reported next happens at this minute.
 */
async function at(minute: number) {
  const now = start + minute * MINUTE
  vi.useFakeTimers({ toFake: ['Date'], now })
  const { missFireDevices } = fire.jobs!
  await runDueJobs(app.database, { missFireDevices: missFireDevices!, ...offlineDevices.jobs }, now)
}

/** What everybody has left unread of this kind. */
async function unread(kind: string) {
  const found: string[] = []
  for (const who of people) {
    const { list }: { list: { kind: string; title: string; content: string; is_read: boolean }[] } = await by(
      who,
      'GET /notice/list',
    )
    for (const each of list)
      if (each.kind === kind && !each.is_read) found.push(`${who}｜${each.title}｜${each.content}`)
  }
  return found
}

test('whoever keeps the fire devices hears once that a gateway is offline, until the last of them is back', async () => {
  const push_key = GATEWAY_KEY
  await by(OWNER, 'POST /park/access/integration/save', { provider: 'http', was: {}, now: { push_key } })
  const device = { type: 'smoke', gateway: 'GW-1', protocol: 'http', unit: '' }
  for (const [code, name, location] of [
    ['S1', '木工烟感', '木工车间'],
    ['S2', '喷漆烟感', ''],
    ['S3', '未接烟感', ''],
  ])
    await by(OWNER, 'POST /park/fire/save', { ...device, code, name, location })
  const report = (...items: object[]) =>
    app.fastify.inject({
      method: 'POST',
      url: '/api/park/fire/report',
      headers: { 'x-gw-key': GATEWAY_KEY },
      payload: { items },
    })
  // S3 is registered but never reports, so it must not appear in the notice.
  const [first, second] = [{ code: 'S1' }, { code: 'S2' }]

  await at(0)
  await report(first, second)
  await at(9)
  await at(11)
  expect(await unread('消防设备')).toEqual([])
  // Several runs, far beyond the 6 minutes of patience, show that devices which already have a
  // notice are not told of again.
  for (const minute of [18, 19, 60]) await at(minute)
  const heard = await unread('消防设备')
  expect(heard).toEqual(
    ['车间主任', '设备管理员'].map(
      (who) =>
        `${who}｜消防设备异常：木工烟感 等 2 台｜木工烟感（木工车间 · 离线）、喷漆烟感（离线）着火时靠不住，请检查设备、网关和网络`,
    ),
  )

  // S1 is well again but S2 reports a fault, so one device still holds the notice open. It stays
  // unread, in its old wording.
  await report(first, { ...second, fault: 1 })
  await at(62)
  expect(await unread('消防设备')).toEqual(heard)
  await report(first, second)
  await at(64)
  expect(await unread('消防设备')).toEqual([])

  // Whoever is back at once was hardly away.
  await report(first, { ...second, online: 0 })
  // A record made at minute 64 or 66 would be old enough to tell of by 74, so the good report at
  // 66 must have removed it before.
  await at(66)
  await report(first, second)
  for (const minute of [68, 74]) await at(minute)
  expect(await unread('消防设备')).toEqual([])
})

test('whoever keeps the cameras hears that one gives no picture, until it does or is deleted', async () => {
  vi.stubEnv('DEVICE_NETWORKS', '127.0.0.1')
  let works = true
  const { port } = await standIn(() => (works ? jpeg() : new Status(500)))
  const camera = {
    name: '东门',
    brand: 'hikvision',
    access_type: 'direct',
    ip: '127.0.0.1',
    port,
    username: '',
    password: '',
    channel: 1,
    location: '',
    ai_enabled: 0,
    device_serial: '',
  }
  const { id } = await by(OWNER, 'POST /park/cam/save', camera)
  const look = async (picture: boolean) => {
    works = picture
    expect(await by(OWNER, 'POST /park/cam/test', { id })).toMatchObject({ snapshot: picture })
  }
  // The clock is set before the camera fails, because the record takes its time from Date.now().
  // Gone at 100, the camera is told of at 107, as 107 − 6 = 101.
  await at(100)
  await look(true)
  await look(false)
  await at(107)
  const heard = [`${OWNER}｜摄像头离线：东门｜东门（未分区域）没有画面了，请检查电源和网络`]
  expect(await unread('摄像头')).toEqual(heard)
  await look(true)
  expect(await unread('摄像头')).toEqual([])
  // The picture just before ended the first record, so this failure at 107 starts a new wait,
  // which is over at 113.
  await look(false)
  await at(114)
  expect(await unread('摄像头')).toEqual(heard)
  // The notice is unread at this point, and no later picture could settle it once the camera is
  // gone.
  await by(OWNER, 'POST /park/cam/del', { id })
  expect(await unread('摄像头')).toEqual([])
})
