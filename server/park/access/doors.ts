/** Doors and their controllers: the list, the day's figures, remote opening, and fetching a controller's records. */
import { isEdit } from '../../../api/edits'
import {
  type AccessStats,
  type Door,
  DoorFields,
  type DoorsApi,
  type Passage,
  Sync,
} from '../../../api/park/access/doors'
import { canBeCalled, doorBrandName, WHEREABOUTS } from '../../../api/park/access/labels'
import { ById, Saving } from '../../../api/schemas'
import { dayText, timeText } from '../../../api/times'
import { type Database, type Sql, states, newId } from '../../base/database'
import { declared, edited } from '../../base/edits'
import { type Endpoints, Refusal, refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { putRow } from '../../base/rows'
import { decipher, encipher } from '../../base/secrets'
import { checkedName } from '../../org/people'
import {
  type Controller,
  hikvisionPassages,
  openHikvisionDoor,
  reachController,
} from '../../outside/door-controllers'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { type DoorAt, doorHeard, recordPassage, storePassage } from './passages'

/**
 * heard_at is in milliseconds and 0 for a door that has not been heard yet; synced_to is a time as
 * text, empty before the first fetch. The index begins with the code because checkCode looks for
 * it across companies.
 */
export const doorsTables = [
  `create table access_doors (
    company bigint not null, id bigint not null, name text not null, code text not null, location text not null,
    brand text not null, way text not null, ip text not null default '', port bigint not null default 80,
    username text not null default '', password text not null default '', heard_at bigint not null default 0,
    synced_to text not null default '', demo bigint not null default 0, primary key (company, id));
  create index access_doors_by_code on access_doors (code, company)`,
]

/** A controller that has been silent for this long is offline. */
const SILENCE = 10 * 60_000

/**
 * As read from the table: password is still enciphered here, so it has to go through controllerOf
 * before a controller is called.
 */
interface StoredDoor extends DoorAt, Controller, DoorFields {
  /** The time of the newest passage that was fetched from the controller. */
  synced_to: string
}

export const doors: Endpoints<DoorsApi> = {
  'GET /park/access/stats': {
    right: SEES_PARK,
    async run({ sql, session: { company } }) {
      // Both inner queries are aggregates without grouping, so each gives exactly one row, even
      // for a company without doors; that is why stats cannot be undefined. Max over no rows is
      // null, hence the coalesce. Times are compared as text: 2026-03-05 08:00:00 sorts after
      // 2026-03-05 and before 2026-03-06.
      const [stats] = await sql<AccessStats>`
        select doors.*, passages.*,
          (select count(*) from visitors where company = ${company} and status in ${states(WHEREABOUTS, 'inside')}) as "inFactory"
        from (
          select count(*) as doors, coalesce(max(demo), 0) as demo,
            count(*) filter (where demo = 1 or heard_at > ${Date.now() - SILENCE}) as online
          from access_doors where company = ${company}) doors, (
          select count(*) filter (where result = 'pass') as today, count(*) filter (where result = 'deny') as deny
          from access_passages where company = ${company} and at >= ${dayText()} and at < ${dayText(1)}) passages`
      return stats!
    },
  },

  'GET /park/access/doors': {
    right: SEES_PARK,
    run: ({ json, session: { company } }) => json<Door>`
      select id, name, code, location, brand, way, ip, port, username, demo, coalesce(passes.count, 0) as today,
        case when demo = 1 or heard_at > ${Date.now() - SILENCE} then 1 else 0 end as online
      from access_doors left join (
        select door_id, count(*) as count from access_passages
        where company = ${company} and at >= ${dayText()} and at < ${dayText(1)} and result = 'pass'
        group by door_id) passes on passes.door_id = id
      where company = ${company} order by id`,
  },

  'GET /park/access/logs': {
    right: SEES_PARK,
    run: ({ json, session, query }) => json<Passage>`
      select id, at, person_name, person_type, dept, card_no, door_name, direction, result, stopped, demo
      from access_passages
      where company = ${session.company} order by at desc, id desc
      limit ${limitOf(query.limit, 500, 80)}`,
  },

  'POST /park/access/door/save': {
    right: RUNS_PARK,
    body: Saving(ById.properties, DoorFields),
    async run({ sql, session: { company } }, body) {
      const old = isEdit(body) ? await doorOf(sql, company, body.id) : undefined
      // The stored password is blanked before the merge, so its cipher is neither compared with
      // the form nor mistaken for a newly typed password.
      const door: DoorFields = isEdit(body)
        ? edited(DoorFields, declared(DoorFields, { ...old!, password: '' }), body)
        : body
      const { location, brand, way, port, username } = door
      const [name, code, ip] = [checkedName(door.name, '门禁点名称'), door.code.trim(), door.ip.trim()]
      const id = old?.id ?? newId()
      // Doors may share an empty code, and a demonstration door keeps its code unchecked.
      if (code && !old?.demo) await checkCode(sql, company, id, code, brand)
      const isMoved = old !== undefined && (old.ip !== ip || old.port !== port)
      // Whoever may edit a door could otherwise have its password sent to a machine of their own.
      if (isMoved && ip && old.password && !door.password) refuse('设备地址已更改，请重新填写密码')
      // A typed password is enciphered. A blank one keeps the stored cipher while address and port
      // stay the same; in the remaining cases, such as a new door or an emptied address, it ends
      // as empty.
      const password = door.password ? encipher(door.password) : old && !isMoved ? old.password : ''
      const columns = { name, code, location, brand, way, ip, port, username, password }
      await putRow(sql, 'access_doors', { company, id }, columns)
      return { id }
    },
  },

  'POST /park/access/door/open': {
    right: RUNS_PARK,
    body: ById,
    // The controller is asked before the change begins: a refusal then leaves no passage behind,
    // and no change stays open during the wait.
    async steps({ sql, change, session }, body) {
      const door = await doorOf(sql, session.company, body.id)
      if (!canBeCalled(door)) refuse(`${door.name}：${notCalled(door)}`)
      if (!door.demo)
        await openHikvisionDoor(controllerOf(door)).catch((error) => refuse(reasonAt(door, error)))
      const opener = { id: 0, name: session.name, dept: '远程开门', card_no: '', person_type: '员工' }
      await change(async ({ sql }) => {
        await storePassage(sql, door, opener, { at: timeText(), direction: 'in', result: 'pass' })
        await doorHeard(sql, door)
      })
    },
  },

  'POST /park/access/sync': {
    right: RUNS_PARK,
    body: Sync,
    async steps({ sql, change, session }) {
      // Brands whose records cannot be fetched are selected too: syncDoor tests whether they
      // answer and then names them as failed.
      const callable = await sql<StoredDoor>`select * from access_doors
        where company = ${session.company} and demo = 0 and ip <> '' and brand in ('hikvision', 'dahua', 'uniview')
        order by id`
      if (!callable.length) refuse('没有可同步的门禁点：请把品牌设为海康威视，并填写设备 IP、账号和密码')
      // A door's refusal becomes text, so a result is either the number of new passages or a
      // reason. With the results 2 and a reason, the answer is total 2 and one entry in failed; if
      // all are reasons, the whole call is refused. Other errors still break off the request.
      const results = await Promise.all(
        callable.map((door) => syncDoor(change, door).catch((error) => reasonAt(door, error))),
      )
      const failed = results.filter((result) => typeof result === 'string')
      if (failed.length === results.length) refuse(failed.join('；'))
      const added = results.filter((result) => typeof result === 'number')
      return { total: added.reduce((sum, count) => sum + count, 0), failed }
    },
  },
}

/** Fetches what the controller has recorded since the last time, at first a week's, and answers how much was new. */
async function syncDoor(change: Database['change'], door: StoredDoor) {
  if (!canBeCalled(door)) {
    await reachController(door)
    // This change is finished before the refusal, so the door counts as online although it is
    // named as failed.
    await change(({ sql }) => doorHeard(sql, door))
    refuse(`设备在线，但${notCalled(door)}`)
  }
  const since = door.synced_to || `${dayText(-7)} 00:00:00`
  const passages = await hikvisionPassages(controllerOf(door), since)
  const now = timeText()
  // Passages dated later than now don't move the mark. A controller whose clock runs ahead would
  // otherwise set synced_to into the future, and records made before that time would not be asked
  // for again. Starting from since keeps the mark from going back.
  const newest = passages.reduce((newest, { at }) => (at > newest && at <= now ? at : newest), since)
  // Passages and mark are written in one change, so a failure keeps the old mark and the same
  // stretch is fetched again. A passage that recordPassage already knows does not raise the count.
  return change(async ({ sql }) => {
    let added = 0
    for (const passage of passages) if (await recordPassage(sql, door, passage)) added++
    await sql`update access_doors set synced_to = ${newest} where company = ${door.company} and id = ${door.id}`
    await doorHeard(sql, door)
    return added
  })
}

/**
 * The company is part of the condition, so another company's door id is answered like an unknown
 * one.
 */
async function doorOf(sql: Sql, company: number, id: number) {
  const [door] = await sql<StoredDoor>`select * from access_doors where company = ${company} and id = ${id}`
  return door ?? refuse('门禁点不存在')
}

/** Reports name a door by its code. A time clock sends no key, so its serial number has to name the company too. */
async function checkCode(sql: Sql, company: number, id: number, code: string, brand: string) {
  // Within a company a code belongs to one door whatever the brand; across companies it clashes
  // only when both doors are of the time-clock brand. Two companies can thus both use D1 for other
  // brands. Demonstration doors and the door being saved are left out.
  const [other] = await sql<DoorAt>`select company, name from access_doors
    where code = ${code} and demo = 0 and id <> ${id}
      and (company = ${company} or (brand = 'zkteco' and brand = ${brand}))`
  if (other?.company === company) refuse(`设备编号 ${code} 已被「${other.name}」使用`)
  if (other) refuse(`序列号 ${code} 已被登记，请核对设备上的序列号`)
}

function controllerOf(door: StoredDoor): Controller {
  return { ...door, password: decipher(door.password) }
}

function notCalled({ brand }: StoredDoor) {
  return `「${doorBrandName(brand)}」的设备不支持同步记录和远程开门，通行记录请由设备或通用 HTTP 网关上报`
}

function reasonAt(door: DoorAt, error: unknown) {
  if (error instanceof Refusal) return `${door.name}：${error.msg}`
  throw error
}
