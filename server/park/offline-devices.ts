/**
 * Devices that have dropped out. Whoever keeps them hears once, of all that went together, and has read it when they
 * are back. The topics say when a device goes and comes; only this file tells people.
 */
import type { NoticeKind } from '../../api/messaging/notice-kinds'
import { SWITCHES_FIRE_DEVICES } from '../../api/park/fire/duties'
import type { Right } from '../../api/rights'
import { groupBy } from '../../api/groups'
import { MINUTE } from '../../api/times'
import type { Sql } from '../base/database'
import type { Subsystem } from '../base/subsystem'
import { notify, notifyThoseWho, settleNoticesOf } from '../messaging/notices'
import { RUNS_OFFICE, RUNS_PARK } from './rights'

const KINDS = {
  dev: { title: '设备离线', keepers: RUNS_OFFICE, means: '连不上了' },
  // These may also be at hand, and report a fault.
  消防设备: {
    title: '消防设备异常',
    keepers: SWITCHES_FIRE_DEVICES,
    means: '着火时靠不住，请检查设备、网关和网络',
  },
  摄像头: { title: '摄像头离线', keepers: RUNS_PARK, means: '没有画面了，请检查电源和网络' },
} as const satisfies Partial<Record<NoticeKind, { title: string; keepers: Right; means: string }>>

/** `keeper` is the user whose own the device is, or 0. `notice` is the record of the notice that tells of it. */
const offlineDevicesTables = [
  `create table silent_devices (
    company bigint not null, kind text not null, device bigint not null, name text not null, place text not null,
    keeper bigint not null default 0, since bigint not null, notice bigint not null default 0,
    primary key (company, kind, device))`,
]

/** Many a device is back at once. And after this system itself was down, the gateways need time to report again. */
const PATIENCE = 6 * MINUTE

/** However many have gone, the notice names no more. */
const MOST_NAMED = 10

export interface OfflineDevice {
  company: number
  kind: keyof typeof KINDS
  device: number
  name: string
  place: string
  keeper?: number
}

export const offlineDevices: Subsystem = {
  endpoints: {},
  tables: { silentDevices: offlineDevicesTables },
  jobs: { silentDevices: { every: MINUTE, run: ({ sql }, now) => tellOfOfflineDevices(sql, now) } },
}

export const wentOffline = (
  sql: Sql,
  { company, kind, device, name, place, keeper = 0 }: OfflineDevice,
) => sql`
  insert into silent_devices (company, kind, device, name, place, keeper, since)
  values (${company}, ${kind}, ${device}, ${name}, ${place}, ${keeper}, ${Date.now()})
  on conflict (company, kind, device) do nothing`

/** The device answers again, or is no longer in the register. */
export async function cameBack(
  sql: Sql,
  { company, kind, device }: Pick<OfflineDevice, 'company' | 'kind' | 'device'>,
) {
  const [ended] = await sql<{ notice: number }>`delete from silent_devices
    where company = ${company} and kind = ${kind} and device = ${device} returning notice`
  if (!ended?.notice) return
  const [other] = await sql`select device from silent_devices
    where company = ${company} and kind = ${kind} and notice = ${ended.notice} limit 1`
  if (!other) await settleNoticesOf({ sql, session: { company } }, kind, ended.notice)
}

async function tellOfOfflineDevices(sql: Sql, now: number) {
  const untold = await sql<Required<OfflineDevice>>`
    select company, kind, device, name, place, keeper from silent_devices
    where notice = 0 and since <= ${now - PATIENCE} order by company, kind, keeper, device`
  const together = groupBy(untold, ({ company, kind, keeper }) => `${company} ${kind} ${keeper}`)
  for (const devices of together.values()) {
    const [{ company, kind, device: notice, name, keeper }] = devices as [Required<OfflineDevice>]
    const { title: what, keepers, means } = KINDS[kind]
    const others = devices.length > 1 ? ` 等 ${devices.length} 台` : ''
    const named = devices.slice(0, MOST_NAMED).map(({ name, place }) => `${name}（${place || '未分区域'}）`)
    const title = `${what}：${name}${others}`
    const content = `${named.join('、')}${devices.length > MOST_NAMED ? others : ''}${means}`
    const change = { sql, session: { company } }
    await (keeper
      ? notify(change, keeper, title, content, kind, notice)
      : notifyThoseWho(change, keepers, title, content, kind, notice))
    await sql`update silent_devices set notice = ${notice} where company = ${company} and kind = ${kind}
      and keeper = ${keeper} and notice = 0 and since <= ${now - PATIENCE}`
  }
}
