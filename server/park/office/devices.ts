/** The register of office devices, and whose they are. A personal device is seen only by its owner and administrators. */
import { isEdit } from '../../../api/edits'
import {
  Claim,
  DeviceFields,
  type DevicesApi,
  type DeviceState,
  type OfficeDevice,
} from '../../../api/park/office'
import { type DeviceType, PROTOCOLS, TYPES } from '../../../api/park/office/catalogue'
import { ById, Saving } from '../../../api/schemas'
import type { Reminder } from '../../../api/workbench/workbench'
import { type Caller, mayUse, newToken } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { edited, trimmed } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Teller } from '../../base/subsystem'
import { dependOnPeople } from '../../org/duties'
import { DRIVERS } from '../../outside/office'
import { RUNS_OFFICE } from '../rights'
import { cameBack } from '../offline-devices'

export const devicesTables = [
  `create table office_devices (
    company bigint not null, id bigint not null, name text not null, type text not null default 'switch',
    room text not null, protocol text not null default 'demo', dev_id text not null, dp_map text not null default '',
    state text not null default '{}', online bigint not null default 0,
    owner_id bigint not null default 0, claim_code text not null default '', claimable bigint not null default 0,
    buy_date text not null default '', warranty_months bigint not null default 0, price_cents bigint not null default 0,
    vendor text not null default '', sn text not null default '', location text not null default '',
    remark text not null default '', primary key (company, id))`,
]

export interface DeviceRow extends Omit<OfficeDevice, 'state' | 'online'> {
  company: number
  state: string
  online: number
  dp_map: string
  claim_code: string
  buy_date: string
  warranty_months: number
  price_cents: number
  vendor: string
  sn: string
  location: string
  remark: string
}

export const devices: Endpoints<DevicesApi> = {
  'GET /home/devices': {
    right: 'member',
    async run({ sql, session }, query) {
      const rows = await devicesSeenBy(sql, session)
      const manages = mayUse(session, RUNS_OFFICE)
      return rows
        .filter(({ owner_id }) => query.scope !== 'mine' || owner_id === session.user)
        .map(
          ({ id, name, type, room, protocol, dev_id, online, owner_id, owner_name, claimable, state }) => ({
            id,
            name,
            type,
            room,
            protocol,
            owner_id,
            owner_name,
            claimable,
            dev_id: manages ? dev_id : '',
            online: online === 1,
            state: JSON.parse(state),
          }),
        )
    },
  },

  'GET /home/protocols': { right: 'member', run: async () => ({ protocols: PROTOCOLS, types: TYPES }) },

  // Whoever types a device's address can operate whatever lies there, so personal devices need the right too.
  'POST /home/device/save': {
    right: RUNS_OFFICE,
    body: Saving(ById.properties, DeviceFields),
    async run({ sql, session }, body) {
      const old = isEdit(body) ? await deviceSeenBy(sql, session, body.id) : undefined
      const device: DeviceFields = isEdit(body) ? edited(DeviceFields, { ...old!, dp_map: '' }, body) : body
      const { type, protocol, dp_map } = device
      const { name, room, dev_id } = trimmed(device)
      if (!name) refuse('请填写设备名称')
      if (protocol !== 'demo' && !dev_id) refuse('请填写设备 ID / 地址')
      DRIVERS[protocol].check?.(dev_id)
      if (dp_map) codesOf(dp_map)
      await audit({ sql, session }, old ? '修改智能设备' : '添加智能设备', name)
      if (!old) {
        const owner_id = device.mine ? session.user : 0
        return {
          id: await addDevice(sql, session.company, { name, type, room, protocol, dev_id, dp_map, owner_id }),
        }
      }
      // What was known of the old address says nothing about a new one.
      const same = old.type === type && old.protocol === protocol && old.dev_id === dev_id
      await sql`update office_devices set name = ${name}, type = ${type}, room = ${room}, protocol = ${protocol},
          dev_id = ${dev_id}, dp_map = ${dp_map || old.dp_map}, online = ${same ? old.online : protocol === 'demo'},
          state = ${same ? old.state : JSON.stringify(firstState(type))}
        where company = ${session.company} and id = ${old.id}`
      return { id: old.id }
    },
  },

  'POST /home/device/del': {
    right: RUNS_OFFICE,
    body: ById,
    async run({ sql, session }, body) {
      const { id, name } = await deviceSeenBy(sql, session, body.id)
      await sql`delete from office_devices where company = ${session.company} and id = ${id}`
      await dropEmptyScenes(sql, session.company, id)
      await cameBack(sql, { company: session.company, kind: 'dev', device: id })
      await audit({ sql, session }, '删除智能设备', name)
    },
  },

  'POST /home/device/qr': {
    right: RUNS_OFFICE,
    body: ById,
    async run({ sql, session }, body) {
      const { id, name, owner_id, owner_name, claim_code } = await deviceSeenBy(sql, session, body.id)
      // A device keeps its code, as a label with it may have been printed.
      const code = claim_code || newToken().slice(0, 24)
      await sql`update office_devices set claim_code = ${code}, claimable = ${!owner_id}
        where company = ${session.company} and id = ${id}`
      return { name, owner_id, owner_name, url: `${process.env.BACKEND_ORIGIN ?? ''}/factory/?claim=${code}` }
    },
  },

  'POST /home/device/claim': {
    right: 'member',
    body: Claim,
    async run({ sql, session }, body) {
      const [device] = await sql<DeviceRow>`
        select id, name, owner_id, claimable from office_devices where company = ${session.company} and claim_code = ${body.code}`
      if (!device) refuse('绑定码无效，或该设备不属于当前企业')
      if (device.owner_id === session.user) return { name: device.name }
      if (device.owner_id) refuse('该设备已被其他同事绑定')
      if (!device.claimable) refuse('绑定码已失效，请让管理员重新打开「绑定码」')
      await sql`update office_devices set owner_id = ${session.user}, claimable = 0
        where company = ${session.company} and id = ${device.id}`
      await audit({ sql, session }, '认领智能设备', device.name)
      return { name: device.name }
    },
  },

  'POST /home/device/unclaim': {
    right: 'member',
    body: ById,
    async run({ sql, session }, body) {
      const { id, name, owner_id } = await deviceSeenBy(sql, session, body.id)
      if (!owner_id) refuse('该设备未绑定')
      await sql`update office_devices set owner_id = 0, claimable = 0 where company = ${session.company} and id = ${id}`
      await audit({ sql, session }, '解绑智能设备', name)
    },
  },
}

/** A worker's workbench has no tile for the smart office, so this is the way to the devices that they have claimed. */
export const ownDevices: Teller<Reminder> = {
  right: 'member',
  async tell({ sql, session: caller }) {
    if (mayUse(caller, { role: 'manager', module: 'office' })) return undefined
    const claimed = await sql<DeviceRow>`select name, room from office_devices
      where company = ${caller.company} and owner_id = ${caller.user} order by id limit 3`
    const lines = claimed.map(({ name, room }) => `${name} · ${room}`)
    return lines.length ? { icon: '💡', title: '我的设备', lines, view: 'vHome' } : undefined
  },
}

export const seesAll = (caller: Caller) => mayUse(caller, { role: 'admin', module: 'office' })

export function devicesSeenBy(sql: Sql, caller: Caller) {
  return sql<DeviceRow>`
    select d.*, coalesce(m.name, '') as owner_name from office_devices d
    left join members m on m.company = d.company and m.user_id = d.owner_id
    where d.company = ${caller.company} and (d.owner_id in (0, ${caller.user}) or ${seesAll(caller)} = 1) order by d.id`
}

export async function deviceSeenBy(sql: Sql, caller: Caller, id: number) {
  return (await devicesSeenBy(sql, caller)).find((device) => device.id === id) ?? refuse('设备不存在')
}

export async function findDevice(sql: Sql, company: number, id: number) {
  const [device] = await sql<DeviceRow>`
    select * from office_devices where company = ${company} and id = ${id}`
  return device
}

type NewDevice = Pick<DeviceRow, 'name' | 'type' | 'room' | 'protocol' | 'dev_id'> &
  Partial<Pick<DeviceRow, 'dp_map' | 'owner_id'>> & { state?: DeviceState }

/** A real device counts as offline until it has answered. */
export async function addDevice(sql: Sql, company: number, device: NewDevice) {
  const { name, type, room, protocol, dev_id, dp_map = '', owner_id = 0, state = firstState(type) } = device
  const id = newId()
  await sql`insert into office_devices (company, id, name, type, room, protocol, dev_id, dp_map, owner_id, state, online)
    values (${company}, ${id}, ${name}, ${type}, ${room}, ${protocol}, ${dev_id}, ${dp_map}, ${owner_id},
      ${JSON.stringify(state)}, ${protocol === 'demo'})`
  return id
}

export const panelKey = (at: number) => ({ name: `键${at + 1}`, on: false })

function firstState(type: DeviceType): DeviceState {
  return type === 'multi_switch' ? { keys: [0, 1, 2].map(panelKey) } : {}
}

/** Reads a DP map. Any JSON is one; only an object's texts and numbers mean something. */
export function codesOf(dp_map: string): Record<string, string | number> {
  try {
    const entries = Object.entries<any>(JSON.parse(dp_map || '{}') ?? {})
    return Object.fromEntries(entries.filter(([, code]) => ['string', 'number'].includes(typeof code)))
  } catch {
    return refuse('DP 映射不是合法 JSON')
  }
}

/** A scene goes with the last of its devices. */
async function dropEmptyScenes(sql: Sql, company: number, deleted: number) {
  const scenes = await sql<{ id: number; actions: string }>`
    select id, actions from office_scenes where company = ${company}`
  const devices = await sql<{ id: number }>`select id from office_devices where company = ${company}`
  const remaining = new Set(devices.map(({ id }) => id))
  for (const { id, actions } of scenes) {
    const switched = (JSON.parse(actions) as { id: number }[]).map((action) => action.id)
    if (switched.includes(deleted) && !switched.some((device) => remaining.has(device)))
      await sql`delete from office_scenes where company = ${company} and id = ${id}`
  }
}

export const officeDeviceDuty = dependOnPeople('办公设备', {
  find: ({ sql, session }, { userId }) => sql<DeviceRow>`select id, name from office_devices
    where company = ${session.company} and owner_id = ${userId ?? 0} and owner_id > 0 order by id`,
  name: ({ name }) => name,
  right: 'member',
  tells: { kind: 'info' },
  pass: ({ sql, session }, device, { id }) =>
    sql`update office_devices set owner_id = ${id} where company = ${session.company} and id = ${device.id}`,
})
