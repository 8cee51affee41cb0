import { hash } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { editOf } from '../../../api/edits'
import { DAY, HOUR, timeText } from '../../../api/times'
import { runDueJobs } from '../../base/jobs'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { type Asked, jpeg, openRtsp, openRtspDetour, standIn, Status } from '../../testing/peers'
import { freePort } from '../../testing/ports'
import { cameras } from '.'
import { patrol } from './alarms'
import { motionBetween } from './motion'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const post = <Path extends string>(path: Path, body?: object) =>
  app.call(`POST /park/cam/${path}` as const, { token, body })
const get = <Path extends string>(path: Path) => app.call(`GET /park/cam/${path}` as const, { token })
const still = (id: number) =>
  app.fastify.inject({
    url: `/api/park/cam/snapshot?id=${id}`,
    headers: { authorization: `Bearer ${token}` },
  })

const PASSWORD = 'p@ss/w:rd%'
const CAMERA = {
  name: '东门',
  brand: 'hikvision',
  access_type: 'direct',
  ip: '127.0.0.1',
  port: 80,
  username: 'admin',
  password: PASSWORD,
  channel: 1,
  location: '',
  rtsp_url: '',
  ai_enabled: 0,
  device_serial: '',
}
const add = async (camera: object) => (await post('save', { ...CAMERA, ...camera })).data!.id
const [EMPTY, BUSY] = [jpeg(), jpeg(90)]

/** A camera's web side, behind a digest sign-in. */
const webCamera = (answer: (asked: Asked) => unknown) =>
  standIn((asked) => {
    const md5 = (...parts: unknown[]) => hash('md5', parts.join(':'))
    const digest = Object.fromEntries(
      [...String(asked.headers.authorization).matchAll(/(\w+)="?([^",]*)/g)].map(([, name, value]) => [
        name,
        value,
      ]),
    )
    const right = md5(
      md5('admin', 'cam', PASSWORD),
      'n1',
      digest.nc,
      digest.cnonce,
      'auth',
      md5(asked.method, asked.url),
    )
    return digest.response === right
      ? answer(asked)
      : new Status(401, { 'www-authenticate': 'Digest qop="auth", realm="cam", nonce="n1"' })
  })

beforeEach(() => void vi.stubEnv('DEVICE_NETWORKS', '127.0.0.1'))
afterEach(async () => {
  vi.unstubAllEnvs()
  for (const { id } of (await get('list')).data!.list) await post('del', { id })
})

test('viewers share a still, which needs the session in the header; an edit keeps the password', async () => {
  const { port, asked } = await webCamera(({ url }) =>
    url === '/ISAPI/Streaming/channels/201/picture' ? EMPTY : undefined,
  )
  const id = await add({ port, channel: 2 })
  await post('save', { id, was: { name: '东门' }, now: { name: '西门' } })
  const [first, second] = await Promise.all([still(id), still(id)])
  expect([first.rawPayload, second.rawPayload, first.headers['cache-control'], asked.length]).toEqual([
    EMPTY,
    EMPTY,
    'no-store',
    2,
  ])
  expect((await get('stats')).data).toEqual({ total: 1, online: 1, ai: 0, alarms: 0 })
  expect((await app.fastify.inject(`/api/park/cam/snapshot?id=${id}&token=${token}`)).statusCode).toBe(401)

  await post('save', { id, was: { password: '' }, now: { password: 'wrong' } })
  expect((await still(id)).statusCode).toBe(424)
  expect((await post('test', { id })).data).toEqual({
    snapshot: false,
    rtsp: false,
    msg: '设备拒绝了账号或密码',
  })
})

test('a real company gets no drawn picture, and no camera in a closed network', async () => {
  expect((await still(await add({ ip: 'demo' }))).statusCode).toBe(424)
  vi.stubEnv('DEVICE_NETWORKS', '')
  const id = await add({})
  for (const path of ['stream', 'ptz', 'ai'])
    expect((await post(path, { id, action: 'start', dir: 'up' })).msg).toContain('不允许访问内网')
})

test('secrets never come back, and the password follows no new address', async () => {
  const id = await add({ rtsp_url: 'rtsp://u:hush@10.0.0.2/live?user=u&password=hush&ch=1' })
  const [listed] = (await get('list')).data!.list
  expect(listed).toMatchObject({
    has_password: true,
    rtsp_url: 'rtsp://***@10.0.0.2/live?user=u&password=***&ch=1',
  })
  expect(JSON.stringify([listed, await app.database.sql`select * from cameras`])).not.toMatch(/hush|p@ss/)
  const edit = async (now: object) => (await post('save', { id, ...editOf(listed!, now) })).msg
  for (const change of [{ ip: 'thief' }, { port: 81 }, { rtsp_url: 'rtsp://thief/' }])
    expect(await edit(change)).toBe('设备地址已更改，请重新填写密码')
  expect(await edit({ rtsp_url: 'file:///etc/passwd' })).toBe('RTSP 地址应以 rtsp:// 开头')
  expect(await edit({ ip: 'a/b; rm' })).toContain('格式不正确')
  expect(await edit({})).toBeUndefined()
})

test('an RTSP stream gives stills, and one shared HLS stream that ends with the camera', async () => {
  const { port, viewers } = await openRtsp(PASSWORD)
  const id = await add({ brand: 'onvif', rtsp_url: `rtsp://127.0.0.1:${port}/live` })
  expect((await post('test', { id })).data).toEqual({ snapshot: true, rtsp: true, msg: '' })
  const [first, second] = await Promise.all([1, 2].map(() => post('stream', { id, action: 'start' })))
  const { url } = first!.data!
  expect([second!.data!.url, viewers.size]).toEqual([url, 1])
  const segment = /^\d+\.ts$/m.exec((await app.fastify.inject(url)).body)![0]
  expect((await app.fastify.inject(url.replace('index.m3u8', segment))).rawPayload[0]).toBe(0x47)
  expect((await app.fastify.inject(url.replace('index.m3u8', '..%2F..%2Fetc%2Fpasswd'))).statusCode).toBe(404)
  await post('del', { id })
  await expect.poll(() => viewers.size).toBe(0)
  expect((await app.fastify.inject(url)).statusCode).toBe(404)
})

test('a camera that redirects to an unchecked address gives no picture', async () => {
  const { port } = await openRtsp('inner')
  const detour = await openRtspDetour(`rtsp://admin:inner@127.0.0.1:${port}/live`)
  const id = await add({ brand: 'onvif', rtsp_url: `rtsp://127.0.0.1:${detour}/live` })
  expect((await post('test', { id })).data).toMatchObject({ snapshot: false, rtsp: false })
  expect((await post('stream', { id, action: 'start' })).msg).toBe('视频流无法连接')
})

test('a stream that cannot start says why', async () => {
  const id = await add({ rtsp_url: `rtsp://127.0.0.1:${await freePort()}/` })
  expect((await post('stream', { id, action: 'start' })).msg).toBe('视频流无法连接')
  vi.stubEnv('FFMPEG', 'no-such-program')
  expect((await post('stream', { id, action: 'start' })).msg).toContain('未安装 ffmpeg')
})

test('the head moves a step and is stopped, in each maker’s way', async () => {
  const service = (name: string) =>
    `<tt:${name}><tt:XAddr>http://elsewhere/onvif/${name}</tt:XAddr></tt:${name}>`
  const profile = (name: string, source: string) =>
    `<trt:Profiles token="${name}"><tt:SourceToken>${source}</tt:SourceToken></trt:Profiles>`
  const moves: string[] = []
  const { port } = await webCamera(({ url, body }) => {
    if (url.includes('device_service')) return service('Media') + service('PTZ')
    if (url.includes('Media')) return profile('main1', 'a') + profile('sub1', 'a') + profile('main2', 'b')
    if (url.includes('channels/3')) return new Status(403)
    moves.push(url + body)
    return 'OK'
  })
  for (const brand of ['hikvision', 'dahua', 'onvif'])
    expect((await post('ptz', { id: await add({ brand, port, channel: 2 }), dir: 'left' })).ok).toBe(true)
  const expected = [
    /channels\/2\/momentary.*<pan>-50</,
    /start&channel=2&code=Left/,
    /action=stop/,
    /ContinuousMove.*main2.*x="-0.5"/,
    /<Stop/,
  ]
  expect(moves).toEqual(expected.map((move) => expect.stringMatching(move)))
  expect((await post('ptz', { id: await add({ port, channel: 3 }), dir: 'up' })).msg).toBe('云台不支持')
})

test('the patrol raises one alarm for motion, with a picture that goes after 30 days', async () => {
  let picture = EMPTY
  const { port } = await webCamera(() => picture)
  const id = await add({ port, ai_enabled: 1, location: '门卫' })
  await add({ port })
  const alarms = async () => (await get('alarms')).data!
  async function round(next: typeof picture) {
    picture = next
    await expect.poll(async () => (await still(id)).rawPayload.equals(next)).toBe(true)
    await patrol(app.database)
    return (await alarms()).length
  }
  expect([await round(EMPTY), await round(EMPTY), await round(BUSY), await round(EMPTY)]).toEqual([
    0, 0, 1, 1,
  ])
  // An hour later it is another alarm, but still one thing to look at, and to settle.
  await app.database.change(
    ({ sql }) => sql`update camera_alarms set created_at = ${timeText(Date.now() - HOUR)}
    where company = ${OTHER_COMPANY}`,
  )
  expect(await round(BUSY)).toBe(2)
  const waiting = (await app.call('GET /todo/board', { token })).data!.groups
  expect(waiting.find(({ type }) => type === 'camera')?.items).toContainEqual({
    id: (await alarms())[0]!.id,
    name: '东门 检测到移动（2 次）',
  })
  const [alarm] = await alarms()
  expect(alarm).toMatchObject({ title: '东门 检测到移动', detail: '门卫 · 画面变化 14%', status: 0 })
  expect((await app.fastify.inject(alarm!.snapshot!)).headers['content-type']).toBe('image/jpeg')
  expect((await post('ai', { id })).data!.motion).toEqual({ detected: false, score: 0 })

  await post('alarm/handle', alarm)
  expect([(await get('list')).data!.unhandled, await round(EMPTY)]).toEqual([0, 3])
  await runDueJobs(app.database, { pictures: cameras.jobs!.cameraPictures! }, Date.now() + 31 * DAY)
  expect([(await app.fastify.inject(alarm!.snapshot!)).statusCode, (await alarms()).length]).toEqual([404, 3])
})

test('the patrol job finds out by itself that a camera is there', async () => {
  await add(await webCamera(() => EMPTY).then(({ port }) => ({ port })))
  await runDueJobs(app.database, { patrol: cameras.jobs!.cameraPatrol! }, Date.now())
  await expect.poll(async () => (await get('stats')).data!.online).toBe(1)
})

test('light that changes everywhere is no motion', () => {
  const hall = Uint8Array.from({ length: 100 }, (_, at) => at)
  expect(
    motionBetween(
      hall,
      hall.map((grey) => grey + 60),
    ),
  ).toEqual({ detected: false, score: 0 })
})

test.each(['ezviz', 'lechange'])('%s: devices, import, still and live address', async (provider) => {
  const live = 'https://cloud.example/live.m3u8'
  const cloud = await standIn(({ url, body }): unknown => {
    const picture = `${cloud.address}/picture`
    if (url === '/picture') return EMPTY
    if (provider === 'ezviz') {
      if (!/appSecret=right|accessToken=tk/.test(body)) return { code: '10030', msg: '密钥不匹配' }
      const data = url.endsWith('list')
        ? [{ deviceSerial: 'C1', deviceName: '店门', status: 1 }]
        : { accessToken: 'tk', url: live, picUrl: picture }
      return { code: '200', data }
    }
    const { time, nonce, sign } = JSON.parse(body).system
    if (sign !== hash('md5', `time:${time},nonce:${nonce},appSecret:right`))
      return { result: { code: 'SN1001', msg: '密钥不匹配' } }
    const deviceList = [{ deviceId: 'C1', deviceName: '店门', deviceStatus: 'online' }]
    return {
      result: { code: '0', data: { accessToken: 'tk', deviceList, streams: [{ hls: live }], url: picture } },
    }
  })
  vi.stubEnv(provider === 'ezviz' ? 'EZVIZ_API' : 'IMOU_API', cloud.address)
  const list = () => get(`cloud/devices?provider=${provider}`)
  const configure = (appSecret: string) =>
    post('cloud/config', { provider, appSecret, was: {}, now: { appKey: 'key' } })

  // The other provider's secret doesn't stand in.
  await configure('')
  expect((await list()).msg).toContain('未配置')
  await configure('wrong')
  expect((await list()).msg).toContain('密钥不匹配')
  await configure('right')
  await configure('')
  expect((await list()).data).toEqual([{ serial: 'C1', name: '店门', online: true, model: '', channel: 1 }])
  expect((await get('cloud/config')).data).toMatchObject({
    provider,
    accounts: { [provider]: { appKey: 'key', configured: true } },
  })

  const imported = {
    access_type: provider,
    ip: 'cloud',
    port: 0,
    username: '',
    password: '',
    device_serial: 'C1',
  }
  const id = await add(imported)
  expect((await post('save', { ...CAMERA, ...imported })).msg).toBe('该设备已添加过：东门')
  expect([(await still(id)).rawPayload, (await get(`cloud/live?id=${id}`)).data]).toEqual([
    EMPTY,
    { url: live },
  ])
})
