/** Operating devices. A device's state changes only after its command has got through, and every try is logged. */
import {
  Control,
  type ControlApi,
  type DeviceLog,
  type DeviceState,
  type Scene,
} from '../../../api/park/office'
import { DAY, timeText } from '../../../api/times'
import { ById } from '../../../api/schemas'
import { type Caller, mayUse } from '../../base/caller'
import { type Database, type Sql, newId } from '../../base/database'
import { type Endpoints, Refusal, refuse } from '../../base/endpoints'
import { DRIVERS } from '../../outside/office'
import { type Reading, type Target, NotDone } from '../../outside/office/driver'
import { wentOffline, cameBack } from '../offline-devices'
import { commandsFor, effectOf, type Order, stateAfter } from './commands'
import { codesOf, type DeviceRow, deviceSeenBy, devicesSeenBy, findDevice, seesAll } from './devices'
import { settingsOf } from './settings'

export const controlTables = [
  `create table office_scenes (
    company bigint not null, id bigint not null, name text not null, icon text not null,
    actions text not null default '[]', primary key (company, id));
  create table office_logs (
    company bigint not null, id bigint not null, device_name text not null, owner_id bigint not null,
    user_id bigint not null, action text not null, value text not null, src text not null, result text not null,
    created_at text not null, primary key (company, id))`,
]

const USE = { module: 'office' } as const

export const control: Endpoints<ControlApi> = {
  'POST /home/ctrl': {
    right: 'member',
    body: Control,
    async steps(request, body) {
      const { sql, session } = request
      const device = await deviceSeenBy(sql, session, body.id)
      if (!device.owner_id && !mayUse(session, USE)) refuse('没有控制公共设备的权限，请联系管理员')
      return controlDevice(request, device, body)
    },
  },

  'GET /home/scenes': {
    right: 'member',
    run: ({ sql, session }) =>
      sql<Scene>`select id, name, icon from office_scenes where company = ${session.company} order by id`,
  },

  'POST /home/scene/run': {
    right: USE,
    body: ById,
    async steps(request, body) {
      const { sql, session } = request
      const [scene] = await sql<{ actions: string }>`
        select actions from office_scenes where company = ${session.company} and id = ${body.id}`
      const actions: Control[] = JSON.parse(scene?.actions ?? refuse('场景不存在'))
      // A device that has become somebody's own has left the company's scenes.
      const devices = (await devicesSeenBy(sql, session)).filter(
        ({ id, owner_id }) =>
          [0, session.user].includes(owner_id) && actions.some((action) => action.id === id),
      )
      if (!devices.length) refuse('场景里的设备都已删除或不可用')
      const faults: string[] = []
      await Promise.all(
        devices.map(async (device) => {
          try {
            for (const action of actions)
              if (action.id === device.id) await controlDevice(request, device, action)
          } catch (error) {
            if (!(error instanceof Refusal)) throw error
            faults.push(`${device.name}：${error.msg}`)
          }
        }),
      )
      if (faults.length === devices.length) refuse(faults[0]!)
      const warn = faults.length ? `${faults.length} 个设备未执行，${faults[0]}` : undefined
      return { count: devices.length - faults.length, warn }
    },
  },

  'GET /home/logs': {
    right: 'member',
    run: ({ sql, session }) => sql<DeviceLog>`
      select device_name, action, value, src, result, created_at from office_logs
      where company = ${session.company}
        and (owner_id = ${session.user} or ${seesAll(session)} = 1 or (owner_id = 0 and ${mayUse(session, USE)} = 1))
      order by id desc limit 200`,
  },
}

type Acting = Pick<Database, 'sql' | 'change'> & { session: Pick<Caller, 'user'> }

/**
 * The one way to operate a device; whoever calls it has checked the user's right. It talks to the device, so it
 * belongs into an endpoint's `steps`. A command that didn't get through is a refusal.
 */
export async function controlDevice({ sql, change, session }: Acting, device: DeviceRow, order: Order) {
  let state: DeviceState = JSON.parse(device.state)
  let online = device.online === 1
  const commands = commandsFor(device.type, state, order)
  const settings = await settingsOf(sql, device.company)
  const value =
    order.action === 'key' ? `键${order.key! + 1}` : 'value' in order ? String(commands[0]?.value ?? '') : ''
  const log = (sql: Sql, result: string) => sql`
    insert into office_logs (company, id, device_name, owner_id, user_id, action, value, src, result, created_at)
    values (${device.company}, ${newId()}, ${device.name}, ${device.owner_id}, ${session.user}, ${order.action},
      ${value}, ${device.protocol}, ${result}, ${timeText()})`

  for (const command of commands) {
    const answer = await DRIVERS[device.protocol]
      .send(targetOf(device), command, settings)
      .catch(async (error) => {
        if (error instanceof Refusal)
          await change(async ({ sql }) => {
            if (!(error instanceof NotDone)) await noteState(sql, device, false)
            await log(sql, error.msg)
          })
        throw error
      })
    const unconfirmed = answer === 'unconfirmed'
    const reading = {
      ...effectOf(command),
      ...(!unconfirmed && answer),
      unconfirmed: unconfirmed || undefined,
    }
    online ||= !unconfirmed
    state = await change(async ({ sql }) => {
      if (command === commands.at(-1)) await log(sql, unconfirmed ? '设备未确认' : 'ok')
      return noteState(sql, device, online, reading)
    })
  }
  const warn = state.unconfirmed
    ? '指令已发出，但设备没有确认'
    : device.protocol === 'demo'
      ? '演示设备，未控制真实设备'
      : undefined
  return { state, online, warn }
}

export const targetOf = ({ type, dev_id, dp_map }: DeviceRow): Target => ({
  type,
  dev_id,
  codes: codesOf(dp_map),
})

/** Adds a reading to the state as it is stored now, which a colleague's command may have changed meanwhile. */
export async function noteState(sql: Sql, device: DeviceRow, online: boolean, reading: Reading = {}) {
  const { company, id } = device
  const now = await findDevice(sql, company, id)
  const state = stateAfter(device.type, JSON.parse((now ?? device).state), reading)
  await sql`update office_devices set state = ${JSON.stringify(state)}, online = ${online}
    where company = ${company} and id = ${id} and protocol = ${device.protocol} and dev_id = ${device.dev_id}`
  const deviceKey = { company, kind: 'dev', device: id } as const
  if (now?.online && !online)
    await wentOffline(sql, { ...deviceKey, name: now.name, place: now.room, keeper: now.owner_id })
  if (online) await cameBack(sql, deviceKey)
  return state
}

export const dropOldLogs = (sql: Sql, now: number) =>
  sql`delete from office_logs where created_at < ${timeText(now - 180 * DAY)}`
