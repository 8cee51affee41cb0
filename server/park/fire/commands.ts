/**
 * Starting and stopping pumps, fans and shutters. A command waits until the device's gateway fetches it, and only the
 * gateway's receipt changes what the device is said to do.
 */
import { type Static, Type } from '@sinclair/typebox'
import { FireCommand, type FireCommandsApi, type FireDevice } from '../../../api/park/fire'
import { SWITCHES_FIRE_DEVICES } from '../../../api/park/fire/duties'
import { timeText } from '../../../api/times'
import { Id } from '../../../api/schemas'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Job } from '../../base/jobs'
import { notify } from '../../messaging/notices'
import { silentSince } from './devices'

/**
 * `state` goes from queued to fetched to done or failed, or from queued to replaced or expired. `is_open` holds while
 * somebody waits for the outcome. A gateway that fetches for all devices has the empty name.
 */
export const commandsTables = [
  `create table fire_commands (
    company bigint not null, id bigint not null, device_id bigint not null, action text not null,
    user_id bigint not null, user_name text not null, created_at bigint not null, state text not null default 'queued',
    is_open bigint not null default 1, expires_at bigint not null, primary key (company, id));
  create index fire_commands_open on fire_commands (company, device_id) where is_open = 1;
  create table fire_gateways (
    company bigint not null, name text not null, pulled_at bigint not null, primary key (company, name))`,
  `alter table fire_commands drop column user_name;
  alter table fire_commands drop column created_at`,
]

/** How long a command waits to be fetched, and then for its receipt. A pump must not start hours after the tap. */
const PATIENCE = 60_000

interface Command extends FireCommand {
  company: number
  device_id: number
  user_id: number
  state: string
}

export const commands: Endpoints<FireCommandsApi> = {
  'POST /park/fire/ctrl': {
    right: SWITCHES_FIRE_DEVICES,
    body: FireCommand,
    // A pump that hasn't started is told once more.
    again: false,
    async run({ sql, session }, { id, action }) {
      const { company } = session
      const [device] =
        await sql<FireDevice>`select * from fire_devices where company = ${company} and id = ${id}`
      if (!device) refuse('设备不存在')
      if (!device.ctrl) refuse('该设备不支持远程控制')
      if (!device.demo) await checkGateway(sql, company, device)
      await sql`update fire_commands set state = 'replaced', is_open = 0
        where company = ${company} and device_id = ${id} and is_open = 1 and state = 'queued'`
      const [command] = await sql<Command>`
        insert into fire_commands (company, id, device_id, action, user_id, expires_at)
        values (${company}, ${newId()}, ${id}, ${action}, ${session.user}, ${Date.now() + PATIENCE}) returning *`
      if (device.demo) await carriedOut(sql, command!)
    },
  },
}

/** A gateway is there if it has lately asked for commands, or reported this device. */
async function checkGateway(sql: Sql, company: number, { code, gateway, last_report }: FireDevice) {
  if (!code) refuse('该设备没有设备编号，网关无法识别，指令未下发')
  if (last_report > silentSince()) return
  const [asking] = await sql`select name from fire_gateways
    where company = ${company} and name in (${gateway}, '') and pulled_at > ${Date.now() - 2 * PATIENCE}`
  if (!asking) refuse('网关离线，指令未下发')
}

/** Hands out each waiting command once. */
export async function pullCommands(sql: Sql, company: number, gateway: string) {
  const now = Date.now()
  await sql`insert into fire_gateways (company, name, pulled_at) values (${company}, ${gateway}, ${now})
    on conflict (company, name) do update set pulled_at = excluded.pulled_at
    where fire_gateways.pulled_at < ${now - PATIENCE / 2}`
  const waiting = await sql<{ id: number; code: string; gateway: string; action: string }>`
    select c.id, d.code, d.gateway, c.action
    from fire_commands c join fire_devices d on d.company = c.company and d.id = c.device_id
    where c.company = ${company} and c.is_open = 1 and c.state = 'queued' and c.expires_at > ${now}
      and ${gateway} in (d.gateway, '') order by c.id`
  for (const { id } of waiting) {
    await sql`update fire_commands set state = 'fetched', expires_at = ${now + PATIENCE}
      where company = ${company} and id = ${id}`
  }
  return waiting
}

export const Receipt = Type.Object({
  id: Id,
  ok: Type.Boolean(),
  msg: Type.Optional(Type.String({ maxLength: 200 })),
})

/** A receipt that comes late still tells the truth about the device. One that comes twice counts once. */
export async function takeReceipt(sql: Sql, company: number, { id, ok, msg }: Static<typeof Receipt>) {
  const [command] = await sql<Command>`select * from fire_commands where company = ${company} and id = ${id}`
  if (command?.state === 'done' || command?.state === 'failed') return
  if (command?.state !== 'fetched') refuse('没有这条已拉取的指令', 404)
  if (ok) return carriedOut(sql, command)
  await sql`update fire_commands set state = 'failed', is_open = 0 where company = ${company} and id = ${id}`
  await tellSender(sql, command, `网关回执执行失败${msg ? `：${msg}` : ''}`)
}

async function carriedOut(sql: Sql, { company, id, device_id, action }: Command) {
  await sql`update fire_commands set state = 'done', is_open = 0 where company = ${company} and id = ${id}`
  const [newer] = await sql`select id from fire_commands
    where company = ${company} and id > ${id} and device_id = ${device_id} and state = 'done' limit 1`
  if (newer) return
  // Who has obeyed is online. A device without any reading shows no state, so its first receipt gives it one.
  await sql`update fire_devices set ctrl_state = ${action === 'start' ? 'on' : 'off'},
    val1 = coalesce(val1, ${action === 'start'}), online = 1, last_report = ${timeText()} where company = ${company} and id = ${device_id}`
}

/** Whoever sent a command hears when nothing came of it. */
export const expireCommands: Job = {
  every: 10_000,
  async run({ sql }, now) {
    const overdue = await sql<Command>`
      update fire_commands set is_open = 0, state = case when state = 'queued' then 'expired' else state end
      where is_open = 1 and expires_at <= ${now} returning *`
    for (const command of overdue) {
      const why =
        command.state === 'expired'
          ? '网关没有拉取，指令已作废'
          : '网关已拉取但没有回执，请到现场确认设备状态'
      await tellSender(sql, command, why)
    }
  },
}

async function tellSender(sql: Sql, { company, device_id, user_id, action }: Command, why: string) {
  const [device] = await sql<{ name: string }>`
    select name from fire_devices where company = ${company} and id = ${device_id}`
  const title = `🔥 ${device?.name}的${action === 'start' ? '启动' : '停止'}指令未确认执行`
  await notify({ sql, session: { company } }, user_id, title, why, 'fire')
}
