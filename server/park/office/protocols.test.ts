import { createHmac, hash } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { editOf } from '../../../api/edits'
import { shareTestApp } from '../../testing/app'
import { openBroker, openModbus, standIn, Status } from '../../testing/peers'
import { freePort } from '../../testing/ports'
import { refreshDevices } from './integrations'

const app = await shareTestApp()
const post = <Path extends string>(path: Path, body?: object) =>
  app.call(`POST /home/${path}` as const, { token: app.admin, body })
const get = <Path extends string>(path: Path) => app.call(`GET /home/${path}` as const, { token: app.admin })

/**
 * The endpoint takes an edit, so the current settings are fetched first and the new values are set
 * against them. Calls can thus build on each other, giving only what changes.
 */
const configure = async (now: object) => post('config/save', editOf((await get('config')).data!, now))

beforeEach(() => void vi.stubEnv('DEVICE_NETWORKS', '127.0.0.1'))
afterEach(async () => {
  vi.unstubAllEnvs()
  // Works on the database directly, across companies. The demo devices stay.
  await app.database.change(async ({ sql }) => {
    await sql`delete from office_devices where protocol <> 'demo'`
    await sql`delete from office_settings`
  })
})

/**
 * Registers a device under its address as name and returns a handle for it. The handle's now
 * fetches the list again, so it shows the stored state and not an earlier reply.
 */
async function add(protocol: string, dev_id: string, type = 'switch', dp_map?: string) {
  const { id } = (await post('device/save', { name: dev_id, type, room: '', protocol, dev_id, dp_map })).data!
  return {
    id,
    send: (action: string, value?: unknown, key?: number) => post('ctrl', { id, action, value, key }),
    now: async () => (await get('devices')).data!.find((device) => device.id === id)!,
  }
}

test('MQTT: a command reaches the subscriber, and counts as obeyed only when the device says so', async () => {
  const { address, client, heard } = await openBroker()
  const lamp = await add('mqtt', 'lamp')
  expect((await lamp.send('on')).msg).toContain('未配置 MQTT')
  await configure({ mqtt_url: address, mqtt_user: 'u', mqtt_pass: 'wrong', mqtt_prefix: 'plant' })
  expect((await post('proto/test', { protocol: 'mqtt' })).data).toEqual({
    ok: false,
    msg: 'MQTT Broker 拒绝了用户名或密码',
  })
  await configure({ mqtt_pass: 'pw' })

  // What the broker remembers from earlier is no confirmation.
  await client.publishAsync('plant/lamp', '{"state":"ON"}', { retain: true, qos: 1 })
  // The retained message already says ON, yet the command stays unconfirmed and the device
  // offline, because only a message sent after the command counts.
  expect((await lamp.send('on')).data).toEqual({
    state: { on: true, unconfirmed: true },
    online: false,
    warn: '指令已发出，但设备没有确认',
  })
  // The command topic is the prefix, the device's address and /set; the device speaks on the same
  // topic without /set.
  expect(heard).toContainEqual(['plant/lamp/set', '{"state":"ON"}'])

  // From here on the lamp repeats each command on its own topic, which is what confirms it. The
  // listener also fires for the fan below, but publishes only on the lamp's topic.
  client.on('message', (topic, payload) => topic.endsWith('/set') && client.publish('plant/lamp', payload))
  // The poll sends the command again until one of them is confirmed.
  await expect.poll(async () => (await lamp.send('off')).data).toEqual({ state: { on: false }, online: true })

  const fan = await add('mqtt', 'fan', 'fan')
  client.on('message', (topic) => topic === 'plant/fan/set' && client.publish('plant/fan', '{"speed":"3"}'))
  // The fan answers with the text "3", which has to match the number 3 that was sent.
  expect((await fan.send('speed', 3)).data).toEqual({
    state: expect.objectContaining({ speed: 3 }),
    online: true,
  })

  const sensor = await add('mqtt', 'air', 'sensor')
  await client.publishAsync('plant/air', '{"temperature":0,"humidity":"wet","battery":70}', {
    retain: true,
    qos: 1,
  })
  // For a reading, unlike a confirmation, the retained message is good enough. A temperature of 0
  // is kept as a real value, while "wet" is no number and is dropped.
  await refreshDevices(app.database)
  expect((await sensor.now()).state).toEqual({ temp: 0, battery: 70 })
})

test('Modbus: commands land in registers, readings come from them, and an exception changes nothing', async () => {
  // The slave answers from this very array, so the test can both inspect and alter it. Readings
  // are in tenths: 0x10000 - 55 = 65481 is -55 as a signed 16-bit number, so -5.5 degrees, and 612
  // is 61.2 % humidity.
  const registers = [0, 0, 0x10000 - 55, 612]
  const slave = await openModbus(registers)
  // The last part of the address is the register for on and off, here 0, and the DP map puts
  // brightness in register 1. So 'on' and '40' leave 1 and 40 there. Colour temperature has no
  // entry and is refused.
  const light = await add('modbus_tcp', `${slave}/0`, 'light', '{"bright":1}')
  await light.send('on')
  await light.send('bright', '40')
  expect(registers.slice(0, 2)).toEqual([1, 40])
  expect((await light.send('ct', 2700)).msg).toContain('DP 映射')
  expect(await light.now()).toMatchObject({ online: true, state: { on: true, bright: 40 } })

  // Register 9 lies beyond the four that exist, so the slave answers with an exception and the
  // state stays empty.
  const beyond = await add('modbus_tcp', `${slave}/9`)
  expect((await beyond.send('on')).msg).toBe('Modbus 设备拒绝了请求（异常码 2）')
  expect((await beyond.now()).state).toEqual({})

  const sensor = await add('modbus_tcp', `${slave}/2`, 'sensor')
  // Stands for a switch pressed by hand: nobody sent a command, and only the refresh can notice
  // it.
  registers[0] = 0
  await refreshDevices(app.database)
  expect([(await sensor.now()).state, (await light.now()).state.on]).toEqual([
    { temp: -5.5, hum: 61.2 },
    false,
  ])
})

test('HTTP gateway: only its "ok" changes the state, and each try is logged', async () => {
  // The gateway reads this variable on each request, so assigning to it changes the next answer.
  let answer: unknown = { ok: true, state: { temp: 24, junk: 1 } }
  const { address, asked } = await standIn(() => answer)
  await configure({ http_base: `${address}/`, http_token: 'gate' })
  const ac = await add('http_gw', 'a/1', 'ac')
  // The gateway's own state is merged in, but a field that isn't known, like junk, is left out.
  expect((await ac.send('on')).data!.state).toEqual({ on: true, temp: 24 })
  // The slash in the device's address is encoded so that it doesn't split the path, and the slash
  // that ends the base address isn't doubled.
  expect(asked).toMatchObject([
    {
      url: '/devices/a%2F1/cmd',
      body: '{"action":"onoff","value":true}',
      headers: { authorization: 'Bearer gate' },
    },
  ])
  answer = { ok: false, msg: '总线超时' }
  expect((await ac.send('off')).ok).toBe(false)
  // A gateway that answers "no" has still answered, so the device stays online and keeps its
  // state.
  expect(await ac.now()).toMatchObject({ online: true, state: { on: true } })
  // The loop assigns to the outer answer itself, so the gateway sends first a body that isn't JSON
  // and then a server error. Both count as offline, yet the last known state remains.
  for (answer of ['<html>', new Status(500)]) expect((await ac.send('off')).ok).toBe(false)
  expect(await ac.now()).toMatchObject({ online: false, state: { on: true } })
  // The log runs newest first. The two tries from the loop take places 0 and 1, so places 2 and 3
  // hold the refused 'off' and the first 'on'.
  expect((await get('logs')).data!.slice(2, 4)).toMatchObject([
    { action: 'off', src: 'http_gw', result: '网关未执行：总线超时' },
    { action: 'on', result: 'ok' },
  ])
})

test('Home Assistant: an unknown entity is refused although the call for it would pass', async () => {
  const { address, asked } = await standIn(({ url, headers }) => {
    if (headers.authorization !== 'Bearer long') return new Status(401)
    // A service call gets an empty list whatever entity it names, so it can't show that the entity
    // is missing. Only asking for the entity's state does, and here just light.desk has one.
    return url === '/api/states/light.desk' ? { state: 'off' } : url.includes('/states/') ? undefined : []
  })
  await configure({ hass_base: address, hass_token: 'short' })
  expect((await post('proto/test', { protocol: 'hass' })).data!.msg).toBe('Home Assistant 拒绝了令牌')
  await configure({ hass_token: 'long' })
  await (await add('hass', 'light.desk', 'light')).send('bright', 30)
  expect(asked.at(-1)).toMatchObject({
    url: '/api/services/light/turn_on',
    body: '{"entity_id":"light.desk","brightness_pct":30}',
  })
  expect((await (await add('hass', 'light.gone')).send('on')).msg).toBe('Home Assistant 中没有这个实体')
})

test('eWeLink: a switch obeys, or tells its error', async () => {
  // Only 'on' at the right path gets error 0. The 'off' fails, so the plug must still be recorded
  // as on.
  const { port } = await standIn(({ url, body }) => ({
    error: url === '/zeroconf/switch' && JSON.parse(body).data.switch === 'on' ? 0 : 422,
  }))
  const plug = await add('ewelink', `127.0.0.1:${port}`)
  expect([(await plug.send('on')).ok, (await plug.send('off')).ok, (await plug.now()).state.on]).toEqual([
    true,
    false,
    true,
  ])
})

test('Tuya: signed requests bring the devices of all pages in, once, and carry commands', async () => {
  const panel = {
    id: 'p1',
    name: '面板',
    category: 'kg',
    online: true,
    status: [
      { code: 'switch_1', value: false },
      { code: 'switch_2', value: true },
    ],
  }
  const { address, asked } = await standIn(
    ({ method, url, body, headers: { client_id, access_token = '', t, sign } }) => {
      const text = `${client_id}${access_token}${t}${method}\n${hash('sha256', body)}\n\n${url}`
      if (sign !== createHmac('sha256', 'right').update(text).digest('hex').toUpperCase())
        return { success: false, code: 1004 }
      if (url.includes('/token')) return { success: true, result: { access_token: 'tk', expire_time: 7200 } }
      if (url.includes('/commands')) return { success: true, result: true }
      // The first page holds the panel and points to 'next'; the lamp comes only when that key is
      // sent back. A total of 2 therefore proves that both pages were read.
      const second = { devices: [{ id: 'l1', name: '灯', category: 'dj', online: false }] }
      return {
        success: true,
        result: url.includes('last_row_key=next')
          ? second
          : { devices: [panel], has_more: true, last_row_key: 'next' },
      }
    },
  )
  vi.stubEnv('TUYA_API', address)
  expect((await post('tuya/sync')).msg).toContain('未配置涂鸦')
  await configure({ tuya_appkey: 'id', tuya_secret: 'wrong' })
  expect((await post('proto/test', { protocol: 'tuya' })).data!.msg).toContain('签名错误')
  await configure({ tuya_secret: 'right' })
  // The second sync finds both devices registered and adds none.
  expect([(await post('tuya/sync')).data, (await post('tuya/sync')).data]).toEqual([
    { total: 2, added: 2 },
    { total: 2, added: 0 },
  ])
  const synced = (await get('devices')).data!.filter(({ protocol }) => protocol === 'tuya')
  expect(synced).toMatchObject([
    { type: 'multi_switch', online: true, state: { keys: [{ on: false }, { on: true }] } },
    { type: 'light', online: false },
  ])
  // Keys count from 0 and the cloud's codes from 1, so key 1 is switch_2. It was on, so pressing
  // it sends false.
  await post('ctrl', { id: synced[0]!.id, action: 'key', key: 1 })
  expect(asked.at(-1)).toMatchObject({
    url: '/v1.0/devices/p1/commands',
    body: '{"commands":[{"code":"switch_2","value":false}]}',
  })
  expect((await get('tuya/authcode')).msg).toContain('未开通授权码接口')
})

test('a device that is not there, or lies in a closed network, is never said to have obeyed', async () => {
  // Nothing listens on a free port, so a connection to it fails at once or gets no answer.
  const host = `127.0.0.1:${await freePort()}`
  await configure({
    mqtt_url: `mqtt://${host}`,
    http_base: `http://${host}`,
    hass_base: `http://${host}`,
    hass_token: 't',
  })
  const places = { mqtt: 'a', http_gw: 'a', hass: 'switch.a', ewelink: host, modbus_tcp: `${host}/1/0` }
  for (const [protocol, dev_id] of Object.entries(places)) {
    const device = await add(protocol, dev_id)
    // Set anew on each pass, because the previous one ended with the list of networks emptied.
    vi.stubEnv('DEVICE_NETWORKS', '127.0.0.1')
    expect((await device.send('on')).msg, protocol).toMatch(/无法连接|没有响应/)
    vi.stubEnv('DEVICE_NETWORKS', '')
    expect((await device.send('on')).msg, protocol).toContain('不允许访问内网')
    // Neither failure may leave a trace in the state.
    expect((await device.now()).state).toEqual({})
  }
})

test.each([
  ['modbus_tcp', '10.0.0.1:70000/1/0'],
  ['modbus_tcp', '10.0.0.1'],
  ['hass', '../config'],
  ['tuya', 'a/../b'],
  ['mqtt', '#'],
  ['ewelink', 'host/path?'],
  ['http_gw', '..'],
  ['http_gw', ''],
])('%s takes no address %j', async (protocol, dev_id) => {
  expect((await post('device/save', { name: '', type: 'switch', room: '', protocol, dev_id })).ok).toBe(false)
})

test('secrets are stored enciphered, never come back, and follow no address to another host', async () => {
  const secrets = { tuya_secret: 'hush-1', hass_token: 'hush-2', mqtt_pass: 'hush-3', http_token: 'hush-4' }
  await configure({ ...secrets, hass_base: 'http://ha:8123', mqtt_url: 'mqtt://broker' })
  // A blank secret means "leave it", so the one stored before still counts as set.
  await configure({ tuya_appkey: 'id', tuya_secret: '' })
  expect((await get('config')).data).toMatchObject({
    tuya_secret_set: true,
    hass_token_set: true,
    hass_base: 'http://ha:8123',
  })
  // All four secrets begin with 'hush', so one search covers the reply as well as the raw rows.
  expect(
    JSON.stringify([await get('config'), await app.database.sql`select * from office_settings`]),
  ).not.toContain('hush')
  // A stored token is bound to the host it was entered for; a new host needs it typed again.
  expect((await configure({ hass_base: 'http://thief:8123', hass_token: '' })).msg).toBe(
    'HA 地址已更改，请重新填写长期令牌',
  )
  expect((await configure({ mqtt_url: 'mqtt://u:p@broker' })).ok).toBe(false)
  // Clearing the address also discards the token that belonged to it.
  await configure({ hass_base: '' })
  expect((await get('config')).data!.hass_token_set).toBe(false)
})
