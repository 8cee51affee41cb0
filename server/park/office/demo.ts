/** Demonstration devices, which any company may ask for. Their protocol marks them, and they reach nothing real. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import type { DemoDevicesApi, DeviceState } from '../../../api/park/office'
import type { DeviceType } from '../../../api/park/office/catalogue'
import { DAY, dayText, timeText } from '../../../api/times'
import { type Change, type Sql, newId } from '../../base/database'
import type { Endpoints } from '../../base/endpoints'
import { RUNS_OFFICE } from '../rights'
import type { Order } from './commands'
import { addDevice } from './devices'

type Sample = [name: string, type: DeviceType, room: string, state: DeviceState]

const keys = (...names: string[]) => names.map((name, at) => ({ name, on: at === 0 }))

const OFFICE: Sample[] = [
  ['办公区顶灯', 'light', '办公室', { on: true, bright: 80, ct: 4500 }],
  ['办公区三键面板', 'multi_switch', '办公室', { on: true, keys: keys('走廊', '前台', '茶水间') }],
  ['办公室空调', 'ac', '办公室', { on: true, temp: 26, mode: 'cool' }],
  ['饮水机插座', 'socket', '办公室', { on: true }],
  ['会议室灯', 'light', '会议室', { on: false, bright: 100, ct: 4500 }],
  ['会议室窗帘', 'curtain', '会议室', { on: true, pos: 100 }],
  ['会议室投影仪', 'projector', '会议室', { on: false }],
  ['会议室门锁', 'lock', '会议室', { locked: true }],
  ['车间排风扇', 'fan', '车间', { on: false, speed: 2 }],
  ['车间温湿度', 'sensor', '车间', { temp: 23.5, hum: 55, battery: 86 }],
]

const SHOP: Sample[] = [
  ['门头招牌灯', 'switch', '门头', { on: true }],
  ['门磁', 'sensor', '门头', { battery: 92 }],
  ['大厅主灯', 'light', '大厅', { on: true, bright: 80, ct: 4500 }],
  ['大厅空调', 'ac', '大厅', { on: true, temp: 26, mode: 'cool' }],
  ['收银台插座', 'socket', '大厅', { on: true }],
  ['收银台摄像头', 'camera', '大厅', {}],
  ['后厨排风扇', 'fan', '后厨', { on: false, speed: 2 }],
  ['后厨灯', 'light', '后厨', { on: false, bright: 100 }],
]

const [ON, OFF]: [Order, Order] = [{ action: 'on' }, { action: 'off' }]
const SCENES: [name: string, icon: string, orders: Record<string, Order>][] = [
  ['上班', '🌅', { 办公区顶灯: ON, 办公室空调: ON, 饮水机插座: ON }],
  ['会议', '📽️', { 会议室灯: ON, 会议室投影仪: ON, 会议室窗帘: OFF }],
  ['午休', '😴', { 办公区顶灯: OFF, 办公区三键面板: OFF }],
  [
    '下班',
    '🌙',
    {
      办公区顶灯: OFF,
      办公区三键面板: OFF,
      办公室空调: OFF,
      饮水机插座: OFF,
      会议室灯: OFF,
      会议室投影仪: OFF,
    },
  ],
]

export const demoDevices: Endpoints<DemoDevicesApi> = {
  'POST /home/demo': { right: RUNS_OFFICE, run: ({ sql, session }) => addOffice(sql, session.company) },
  'POST /home/store/demo': {
    right: RUNS_OFFICE,
    run: async ({ sql, session }) => ({ created: (await addMissing(sql, session.company, SHOP)).created }),
  },
}

export async function fillDemoOffice({ sql }: Change) {
  await addOffice(sql, DEMO_COMPANY)
  for (const [name, daysAgo, months, cents] of [
    ['办公室空调', 300, 36, 429_900],
    ['会议室投影仪', 712, 24, 568_000],
    ['会议室门锁', 500, 12, 89_900],
  ] as const)
    await sql`update office_devices set buy_date = ${dayText(-daysAgo)}, warranty_months = ${months}, price_cents = ${cents}
      where company = ${DEMO_COMPANY} and name = ${name}`
  const worker = DEMO_PEOPLE.find(({ role }) => role === 'staff')!
  await sql`insert into office_tickets (company, id, title, content, level, device_name, room, reporter_id, reporter_name, created_at)
    values (${DEMO_COMPANY}, ${newId()}, '排风扇高速档有异响', '开到高速档几分钟后出现', '中', '车间排风扇', '车间',
      ${worker.id}, ${worker.name}, ${timeText(Date.now() - DAY)})`
}

async function addOffice(sql: Sql, company: number) {
  const { ids, created } = await addMissing(sql, company, OFFICE)
  for (const [name, icon, orders] of SCENES) {
    const actions = Object.entries(orders).map(([device, order]) => ({ id: ids.get(device), ...order }))
    await sql`delete from office_scenes where company = ${company} and name = ${name}`
    await sql`insert into office_scenes (company, id, name, icon, actions)
      values (${company}, ${newId()}, ${name}, ${icon}, ${JSON.stringify(actions)})`
  }
  return { created }
}

/** Asking twice makes no second set. */
async function addMissing(sql: Sql, company: number, samples: Sample[]) {
  const existing = await sql<{ id: number; name: string }>`
    select id, name from office_devices where company = ${company} and protocol = 'demo'`
  const ids = new Map(existing.map(({ id, name }) => [name, id]))
  const missing = samples.filter(([name]) => !ids.has(name))
  for (const [name, type, room, state] of missing)
    ids.set(name, await addDevice(sql, company, { name, type, room, state, protocol: 'demo', dev_id: '' }))
  return { ids, created: missing.length }
}
