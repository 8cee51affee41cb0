/*
 * Exercises the smart office through its HTTP endpoints, as users with different roles and from
 * two companies. The tests share one app and its data and run in order, so each sees what earlier
 * ones left behind. That is why they look devices up by name for their current state, and why the
 * test that deletes the devices has to stay last.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
const post = <Path extends string>(token: string, path: Path, body?: object) =>
  app.call(`POST /home/${path}` as const, { token, body })
const devices = async (token: string, scope = 'all') =>
  (await app.call(`GET /home/devices?scope=${scope}`, { token })).data!
/**
 * Looks as the administrator, who sees personal devices too, and asks afresh on each call, so the
 * state is the current one.
 */
const named = async (name: string) => (await devices(app.admin)).find((device) => device.name === name)!

// An object is the part of the new state to expect, a text is the refusal. Numbers may come as
// text ('35' gives 35), and a temperature below the range is raised to its limit (15 gives 16).
// Rows for the same device build on each other: the third key is pressed on first, then 'off'
// clears all three.
test.each([
  ['办公区顶灯', { action: 'bright', value: '35' }, { on: true, bright: 35, ct: 4500 }],
  ['办公室空调', { action: 'temp', value: 15 }, { temp: 16 }],
  ['办公室空调', { action: 'mode', value: 'dry' }, { mode: 'dry' }],
  [
    '办公区三键面板',
    { action: 'key', key: 2 },
    { keys: [{ on: true }, { on: false }, { name: '茶水间', on: true }] },
  ],
  ['办公区三键面板', { action: 'off' }, { on: false, keys: [{ on: false }, { on: false }, { on: false }] }],
  ['会议室窗帘', { action: 'off' }, { on: false, pos: 0 }],
  ['会议室门锁', { action: 'lock', value: false }, { locked: false }],
  ['会议室门锁', { action: 'on' }, '门锁请到「智能办公设备」里上锁或开锁'],
  ['办公区顶灯', { action: 'bright', value: '' }, '数值格式不正确'],
  ['办公室空调', { action: 'mode', value: 'turbo' }, '没有这种模式'],
  ['办公区三键面板', { action: 'key', key: 3 }, '没有这个按键'],
  ['车间温湿度', { action: 'on' }, '该设备不支持这项操作'],
])('%s takes %j', async (name, order, outcome) => {
  const before = await named(name)
  const reply = await post(app.manager, 'ctrl', { id: before.id, ...order })
  const isRefusal = typeof outcome === 'string'
  expect(reply).toMatchObject(
    isRefusal ? { msg: outcome } : { data: { state: outcome, warn: '演示设备，未控制真实设备' } },
  )
  // A refused order must leave the state exactly as it was, and an accepted one must have stored
  // just what the reply said.
  expect((await named(name)).state).toEqual(isRefusal ? before.state : reply.data!.state)
})

// A press rewrites the panel's whole list of keys. If both requests started from the same old
// list, the later write would undo the earlier press. Switching everything off first makes the
// expected result certain.
test('two people press two keys of a panel at once, and both count', async () => {
  const { id } = await named('办公区三键面板')
  await post(app.admin, 'ctrl', { id, action: 'off' })
  await Promise.all([
    post(app.admin, 'ctrl', { id, action: 'key', key: 0 }),
    post(app.manager, 'ctrl', { id, action: 'key', key: 1 }),
  ])
  expect((await named('办公区三键面板')).state.keys!.map(({ on }) => on)).toEqual([true, true, false])
})

test('a label makes a device personal: only its owner and administrators see and operate it, until it is unbound', async () => {
  const { id } = await named('饮水机插座')
  const off = { id, action: 'off' }
  // While the device has no owner it is a shared one, which this worker has no right to control.
  expect((await post(app.staff, 'ctrl', off)).msg).toContain('没有控制公共设备的权限')
  const { url } = (await post(app.manager, 'device/qr', { id })).data!
  const code = url.split('claim=')[1]
  expect(await named('饮水机插座')).toMatchObject({ claimable: 1 })
  // A code is looked up within the caller's own company, so the right code finds nothing from
  // another one.
  expect((await post(await app.signIn('staff', OTHER_COMPANY), 'device/claim', { code })).ok).toBe(false)

  expect((await post(app.staff, 'device/claim', { code })).ok).toBe(true)
  // Claiming also set claimable to 0, but the owner is checked first, so the manager hears that a
  // colleague has the device and not that the code has expired.
  expect((await post(app.manager, 'device/claim', { code })).msg).toBe('该设备已被其他同事绑定')
  expect(await devices(app.staff, 'mine')).toMatchObject([{ id, owner_name: '李小满', claimable: 0 }])
  expect((await post(app.staff, 'ctrl', off)).ok).toBe(true)
  // The manager runs the office but isn't an administrator, so the lookup doesn't find a
  // colleague's device, and the answer is the same as for one that doesn't exist. The extra action
  // in the body lets one object serve all four paths.
  for (const path of ['ctrl', 'device/del', 'device/unclaim', 'device/qr'])
    expect((await post(app.manager, path, off)).msg).toBe('设备不存在')
  // The name must not slip out through the lists either, so the whole reply is searched as text.
  for (const path of ['devices', 'logs', 'assets'])
    expect(JSON.stringify(await app.call(`GET /home/${path}`, { token: app.manager }))).not.toContain(
      '饮水机',
    )

  const [morning] = (await app.call('GET /home/scenes', { token: app.admin })).data!
  expect((await post(app.admin, 'scene/run', morning)).data).toEqual({ count: 2 })
  expect((await named('饮水机插座')).state.on).toBe(false)

  // Unbinding leaves claimable at 0, so the old label stays useless until somebody asks for the
  // code again. That request reopens the same stored code, hence the same url.
  await post(app.staff, 'device/unclaim', { id })
  expect((await post(app.staff, 'device/claim', { code })).msg).toContain('已失效')
  expect((await post(app.manager, 'device/qr', { id })).data!.url).toBe(url)
})

test('a new company begins empty; its ledger and board count what it adds', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const board = async () => (await app.call('GET /home/board', { token })).data!
  // With no devices at all the rate is 0, not the result of a division by zero.
  expect(await board()).toMatchObject({ total: 0, rate: 0, byProto: {}, tickets: { 待处理: 0 } })
  // Filling in the demo devices a second time creates none.
  expect([(await post(token, 'store/demo')).data, (await post(token, 'store/demo')).data]).toEqual([
    { created: 8 },
    { created: 0 },
  ])
  const device = {
    name: ' 台灯 ',
    type: 'switch',
    room: '',
    dev_id: '10.0.0.9/1/0',
    protocol: 'modbus_tcp',
  }
  // With mine the device belongs to the caller. The MQTT one below is saved without it and is
  // therefore shared, so the 'mine' list holds just the lamp, its name trimmed.
  const { id } = (await post(token, 'device/save', { ...device, mine: true })).data!
  await post(token, 'device/save', { ...device, protocol: 'mqtt' })
  expect(await devices(token, 'mine')).toMatchObject([{ id, name: '台灯', room: '', online: false }])

  // Bought twenty days ago with one month of warranty, it has between 8 and 11 days left, which
  // falls within the 30 days of the reminder.
  const asset = {
    buy_date: dayText(-20),
    warranty_months: '1',
    price: '19.99',
    vendor: '',
    sn: '',
    location: '',
    remark: '',
  }
  // Each case spoils one field of an otherwise valid asset: a day that doesn't exist, a fraction
  // of a month, a negative price, a price in words.
  for (const wrong of [
    { buy_date: '2026-02-30' },
    { warranty_months: '1.5' },
    { price: '-1' },
    { price: '十' },
  ])
    expect((await post(token, 'asset/save', { id, was: {}, now: { ...asset, ...wrong } })).ok).toBe(false)
  // The board then counts 8 demo devices and the 2 saved here. One of the 10 counts as real, hence
  // a rate of 10, and both saved ones are offline.
  await post(token, 'asset/save', { id, was: {}, now: asset })
  // The MQTT device has no broker yet, so it isn't connected.
  expect(await board()).toMatchObject({
    total: 10,
    real: 1,
    rate: 10,
    offline: 2,
    personal: 1,
    assets: { expiring: 1, expired: 0, value: 19.99 },
  })
  const { reminders } = (await app.call('GET /dashboard/cfg', { token })).data!
  expect(reminders).toContainEqual(expect.objectContaining({ title: '1 台办公设备的保修 30 天内到期' }))
})

test('a worker reports a fault and follows it; somebody else settles it, once', async () => {
  const report = { device_id: (await named('会议室灯')).id, title: '闪烁', content: '', level: '高' }
  expect((await post(app.staff, 'ticket/create', { ...report, title: '  ' })).msg).toBe('请填写故障描述')
  await post(app.manager, 'ticket/create', { ...report, title: '别人的' })
  await post(app.staff, 'ticket/create', report)
  const list = async () => (await app.call('GET /home/tickets?status=all', { token: app.staff })).data!
  // A worker sees their own tickets, newest first, and not the one that the manager has just
  // reported.
  expect((await list()).map(({ title }) => title)).toEqual(['闪烁', '排风扇高速档有异响'])
  const { id } = (await list())[0]!
  const move = (token: string, status: string, note = '') =>
    post(token, 'ticket/handle', { id, status, note })
  expect((await move(app.staff, '已解决')).ok).toBe(false)
  const notices = async (token: string) =>
    (await app.call('GET /notice/list', { token })).data!.list.filter(({ kind }) => kind === '办公报修')
  // Tells whether the ticket is still on the manager's to-do board. Taking it into work keeps it
  // there; only settling it removes it.
  const waiting = async () =>
    (await app.call('GET /todo/board', { token: app.manager }))
      .data!.groups.flatMap(({ type, items }) => (type === 'ticket' ? (items as { id: number }[]) : []))
      .some((ticket) => ticket.id === id)
  await move(app.manager, '处理中', '已订配件')
  expect(await waiting()).toBe(true)
  await move(app.admin, '已解决', '已更换')
  expect((await notices(app.staff))[0]).toMatchObject({ title: '🔧 你的报修已解决', is_read: false })
  expect(await waiting()).toBe(false)
  // A settled ticket can't be moved on, so the admin's note and name stay on it.
  expect((await move(app.manager, '已关闭')).msg).toBe('该工单状态为「已解决」，不能改为「已关闭」')
  expect((await list())[0]).toMatchObject({
    status: '已解决',
    room: '会议室',
    handle_note: '已更换',
    handler: '岚峪',
  })
  // The two still open are the manager's ticket from above and one from the demo data.
  expect((await app.call('GET /home/ticket/stats', { token: app.admin })).data).toEqual({
    待处理: 2,
    处理中: 0,
    已解决: 1,
    已关闭: 0,
  })
})

test('a scene goes with the last of its devices', async () => {
  const scenes = async () => (await app.call('GET /home/scenes', { token: app.admin })).data!.length
  expect(await scenes()).toBeGreaterThan(0)
  // The administrator's list includes personal devices, so this leaves no device for a scene to
  // hold on to.
  for (const { id } of await devices(app.admin)) await post(app.admin, 'device/del', { id })
  expect(await scenes()).toBe(0)
})
