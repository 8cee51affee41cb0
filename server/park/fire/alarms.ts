/** Alarms. A device has at most one open alarm for each rule, however often it reports. */
import { DEMO_COMPANY } from '../../../api/demo'
import { type FireAlarm, type FireAlarmsApi, type FireDevice, Handling } from '../../../api/park/fire'
import { SETTLES_ALARMS } from '../../../api/park/fire/duties'
import { ALARM_STATES, HANDLINGS, OPS } from '../../../api/park/fire/labels'
import { MINUTE, timeText } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { counted, type Waiting } from '../../base/subsystem'
import { readNoticesOf } from '../../messaging/notices'
import type { Presence } from './presence'
import { tellOutcome } from './channels'
import { CALL_POINT, type Watch } from './rules'

export const alarmsTables = [
  `create table fire_alarms (
    company bigint not null, id bigint not null, device_id bigint not null, rule_id bigint not null,
    level text not null, title text not null, detail text not null, created_at text not null,
    status bigint not null default 0, handler text not null default '', handled_at text not null default '',
    demo bigint not null, primary key (company, id));
  create unique index fire_alarms_open on fire_alarms (company, device_id, rule_id) where status < 2`,
]

export const alarms: Endpoints<FireAlarmsApi> = {
  /** The newest 200, and every open one. */
  'GET /park/fire/alarms': {
    right: 'member',
    run: ({ json, session: { company } }) => json<FireAlarm>`
      select id, level, status, title, detail, created_at, handler, demo from fire_alarms
      where company = ${company} and id in (
        select id from fire_alarms where company = ${company} and status < 2 union all
        select id from (select id from fire_alarms where company = ${company} order by id desc limit 200) newest)
      order by id desc`,
  },

  'POST /park/fire/alarm/handle': {
    right: SETTLES_ALARMS,
    body: Handling,
    async run(change, { id, action }) {
      const { sql, session } = change
      const [alarm] =
        await sql<FireAlarm>`select * from fire_alarms where company = ${session.company} and id = ${id}`
      if (!alarm) refuse('告警不存在')
      if (!ALARM_STATES[alarm.status].open) refuse(`该告警已由${alarm.handler}处理`)
      await sql`update fire_alarms set status = ${HANDLINGS[action]}, handler = ${session.name},
        handled_at = ${timeText()} where company = ${session.company} and id = ${id}`
      const { name, open } = ALARM_STATES[HANDLINGS[action]]
      // Whoever hasn't read yet of an alarm that is confirmed needs to all the more.
      await (open ? readNoticesOf(change, 'fire', id) : tellOutcome(change, alarm, name))
    },
  },
}

export const openAlarms: Waiting<'alarm'> = {
  type: 'alarm',
  icon: '🔥',
  name: '消防告警',
  title: '消防设备触发了预警规则，请到现场核实后处置',
  sub: '有消防告警等待处置',
  right: SETTLES_ALARMS,
  async find({ sql, session: { company } }, most) {
    const found = await sql<{ id: number; title: string; count: number }>`
      select id, title, count(*) over () as count from fire_alarms
      where company = ${company} and status < 2 and demo <= ${company === DEMO_COMPANY} order by id limit ${most}`
    return counted(found, ({ id, title }) => ({ id, name: title }))
  },
}

export type Watched = Pick<FireDevice, 'id' | 'name' | 'type' | 'location' | 'unit' | 'demo'>

/** Steam clears slowly. Whoever has found out that there is no fire isn't called again by each report meanwhile. */
const QUIET = 5 * MINUTE

/**
 * Answers the new alarm, or nothing while the device's last one for this rule is still open. `wasBroken` says that the
 * reading before was as bad.
 */
export async function raiseAlarm(
  sql: Sql,
  company: number,
  device: Watched,
  rule: Watch,
  reading: number,
  wasBroken = false,
) {
  if (wasBroken) {
    const [settled] =
      await sql`select id from fire_alarms where company = ${company} and device_id = ${device.id}
      and rule_id = ${rule.id} and status >= 2 and handled_at > ${timeText(Date.now() - QUIET)} limit 1`
    if (settled) return undefined
  }
  const { name, location, unit } = device
  const what =
    rule === CALL_POINT
      ? '报警按钮被按下'
      : `当前值 ${reading}${unit} ${OPS[rule.op]} 阈值 ${rule.threshold}${unit}`
  const detail = `${location && `${location} · `}${what}`
  const [alarm] = await sql<FireAlarm>`
    insert into fire_alarms (company, id, device_id, rule_id, level, title, detail, created_at, demo)
    values (${company}, ${newId()}, ${device.id}, ${rule.id}, ${rule.level}, ${`${name}：${rule.name}`}, ${detail},
      ${timeText()}, ${device.demo})
    on conflict (company, device_id, rule_id) where status < 2 do nothing returning *`
  return alarm
}

/** Writes down who was there, for whoever looks for them now and for the report on the next day. */
export async function callRoll(sql: Sql, company: number, alarm: FireAlarm, presence: Presence) {
  const detail = `${alarm.detail}\n${presence.roll}`
  await sql`update fire_alarms set detail = ${detail} where company = ${company} and id = ${alarm.id}`
  return { ...alarm, detail, presence }
}
