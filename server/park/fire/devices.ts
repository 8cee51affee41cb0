/** Fire devices as their gateways last told of them. */
import { DEMO_COMPANY } from '../../../api/demo'
import { type FireDevice, type FireDevicesApi, NewFireDevice } from '../../../api/park/fire'
import { isSwitchable, TYPE_NAMES } from '../../../api/park/fire/labels'
import { timeText } from '../../../api/times'
import { type Change, Json, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { checkedName } from '../../org/people'
import { RUNS_PARK } from '../rights'
import { wentOffline, cameBack } from '../offline-devices'
import { CALL_POINT } from './rules'

/** `online` is what the gateway said at `last_report`; it holds only until the silence has lasted too long. */
export const devicesTables = [
  `create table fire_devices (
    company bigint not null, id bigint not null, name text not null, type text not null, code text not null,
    location text not null, gateway text not null, protocol text not null, unit text not null, ctrl bigint not null,
    val1 double precision, battery double precision, online bigint not null default 0, fault bigint not null default 0,
    ctrl_state text not null default 'off', last_report text not null default '', demo bigint not null default 0,
    primary key (company, id));
  create index fire_devices_by_code on fire_devices (company, code)`,
]

/** A device whose last report is older than this time text is offline. */
export const silentSince = () => timeText(Date.now() - 10 * 60_000)

/** No gateway reports its own silence, so the clock has to notice it. A device that has never reported isn't missed. */
export async function noticeOfflineDevices({ sql }: Change) {
  const changed = await sql<FireDevice & { company: number; missed: number | null }>`
    select d.company, d.id, d.name, d.location, d.online, d.last_report, s.device as missed from fire_devices d
    left join silent_devices s on s.company = d.company and s.kind = '消防设备' and s.device = d.id
    where d.demo = 0 and d.last_report <> ''
      and (d.online = 1 and d.fault = 0 and d.last_report > ${silentSince()}) = (s.device is not null)`
  for (const { company, id, name, location, online, last_report, missed } of changed) {
    const deviceKey = { company, kind: '消防设备', device: id } as const
    const why = online && last_report > silentSince() ? '故障' : '离线'
    const place = location ? `${location} · ${why}` : why
    await (missed ? cameBack(sql, deviceKey) : wentOffline(sql, { ...deviceKey, name, place }))
  }
}

export const devices: Endpoints<FireDevicesApi> = {
  'GET /park/fire/list': {
    right: 'member',
    async run({ sql, json, session: { company } }) {
      const list = await json<FireDevice>`
        select id, name, type, code, location, gateway, protocol, unit, val1, battery, ctrl, ctrl_state, last_report, demo,
          case when online = 1 and (demo = 1 or last_report > ${silentSince()}) then 1 else 0 end as online,
          case when id in (select device_id from fire_alarms where company = ${company} and status < 2) then 2
            when fault = 1 then 3 else 1 end as status,
          case when id in (select device_id from fire_commands where company = ${company} and is_open = 1) then 1
            else 0 end as awaited,
          case when ctrl = 1 or type = ${CALL_POINT.dev_type} or type in (select dev_type from fire_rules where company = ${company} and enabled = 1)
            then 1 else 0 end as watched
        from fire_devices where company = ${company} order by id`
      const [open] = await sql<{ count: number }>`
        select count(*) as count from fire_alarms where company = ${company} and status < 2`
      return new Json(
        `{"list":${list.text},"typeNames":${JSON.stringify(TYPE_NAMES)},"pending":${open!.count}}`,
      )
    },
  },

  'GET /park/fire/stats': {
    right: 'member',
    async run({ sql, session: { company } }) {
      const withDemo = company === DEMO_COMPANY
      const [stats] = await sql<FireDevicesApi['GET /park/fire/stats']['data']>`
        select * from (
          select count(*) as total,
            count(*) filter (where online = 1 and (demo = 1 or last_report > ${silentSince()})) as online
          from fire_devices where company = ${company} and demo <= ${withDemo}) devices, (
          select count(*) as pending, count(*) filter (where level = 'critical') as critical,
            count(distinct device_id) as alarming
          from fire_alarms where company = ${company} and status < 2 and demo <= ${withDemo}) alarms`
      return stats!
    },
  },

  'POST /park/fire/save': {
    right: RUNS_PARK,
    body: NewFireDevice,
    again: true,
    async run({ sql, session: { company } }, body) {
      const { type, location, protocol, unit } = body
      const [name, code, gateway] = [
        checkedName(body.name, '设备名称'),
        body.code.trim(),
        body.gateway.trim(),
      ]
      const [other] = await sql<{ name: string }>`
        select name from fire_devices where company = ${company} and code = ${code} and demo = 0`
      if (code && other) refuse(`设备编号 ${code} 已被「${other.name}」使用`)
      await sql`insert into fire_devices (company, id, name, type, code, location, gateway, protocol, unit, ctrl)
        values (${company}, ${newId()}, ${name}, ${type}, ${code}, ${location}, ${gateway}, ${protocol}, ${unit},
          ${isSwitchable(type)})`
    },
  },
}
