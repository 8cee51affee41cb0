/** The patrol, which looks through every camera once a minute, and the alarms that it raises. */
import type { CameraAlarm, CameraAlarmsApi } from '../../../api/park/cameras'
import { DAY, timeText } from '../../../api/times'
import { ById } from '../../../api/schemas'
import { newToken } from '../../base/caller'
import { type Database, type Sql, newId } from '../../base/database'
import { type Endpoints, File, Refusal, refuse } from '../../base/endpoints'
import { counted, type Waiting } from '../../base/subsystem'
import { greysOf, smallCopyOf } from '../../outside/cameras/ffmpeg'
import { inTurns, orRefusal } from '../../outside/rounds'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { isDemo } from './demo'
import { motionBetween } from './motion'
import { type CameraRow, isPatrolled, settleAlarms } from './records'
import { sharedStill, typeOf } from './watching'

export const alarmsTables = [
  `create table camera_alarms (
    company bigint not null, id bigint not null, camera bigint not null, level text not null default 'warn',
    title text not null, detail text not null, picture_key text unique, picture blob, created_at text not null,
    status bigint not null default 0, handled_by bigint not null default 0, handled_at text not null default '',
    primary key (company, id));
  create index camera_alarms_open on camera_alarms (company, status, camera)`,
]

/** A camera with an open alarm this young raises no further one: a busy gate would raise one every minute. */
const QUIET = 10 * 60_000

export const alarms: Endpoints<CameraAlarmsApi> = {
  // At most 200, the open ones first to be chosen, so that each can be reached by handling those before it.
  'GET /park/cam/alarms': {
    right: SEES_PARK,
    async run({ sql, session }) {
      const rows = await sql<CameraAlarm & { picture_key: string | null }>`
        select id, level, title, detail, created_at, status, picture_key from camera_alarms
        where company = ${session.company} order by status, id desc limit 200`
      return rows
        .sort((a, b) => b.id - a.id)
        .map(({ picture_key, ...alarm }) => ({
          ...alarm,
          snapshot: picture_key ? `/api/park/cam/picture/${picture_key}` : undefined,
        }))
    },
  },

  'POST /park/cam/alarm/handle': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session }, body) {
      const [alarm] = await sql<{ camera: number }>`
        select camera from camera_alarms where company = ${session.company} and id = ${body.id}`
      if (!alarm) refuse('告警不存在')
      // Whoever looks at a camera has seen what it told before.
      await settleAlarms({ sql, session }, alarm.camera, body.id)
    },
  },

  'GET /park/cam/picture/:key': {
    right: 'everyone',
    async run({ sql, params }) {
      const [alarm] = await sql<{ picture: Uint8Array }>`
        select picture from camera_alarms where picture_key = ${params.key}`
      return alarm ? new File(typeOf(alarm.picture), alarm.picture) : refuse('图片不存在', 404)
    },
  },
}

/** Keeps `online` true to life, and compares what each watching camera sees with what it saw in the round before. */
export async function patrol(database: Database) {
  const cameras = await database.sql<CameraRow>`select * from cameras`
  await inTurns(
    cameras.filter((camera) => isPatrolled(camera) && !isDemo(camera)),
    async (camera) => {
      const still = await sharedStill(database, camera)
      if (camera.ai_enabled)
        await lookForMotion(database, camera, still instanceof Refusal ? undefined : still)
    },
  )
}

async function lookForMotion(
  { change }: Database,
  { company, id, name, location, last_greys }: CameraRow,
  still?: Buffer,
) {
  const read = still && (await orRefusal(greysOf(still)))
  const greys = read instanceof Refusal ? undefined : read
  if (!greys && !last_greys) return
  const motion = greys && last_greys ? motionBetween(Buffer.from(last_greys, 'base64'), greys) : undefined
  const picture = motion?.detected && (await smallCopyOf(still!))
  await change(async ({ sql }) => {
    // A camera that was edited or deleted meanwhile begins afresh.
    const [same] = await sql`update cameras set last_greys = ${greys?.toString('base64') ?? ''}
      where company = ${company} and id = ${id} and last_greys = ${last_greys} returning id`
    if (!same || !picture) return
    const [recent] = await sql`select id from camera_alarms
      where company = ${company} and status = 0 and camera = ${id}
        and created_at > ${timeText(Date.now() - QUIET)} and created_at <= ${timeText()}`
    if (recent) return
    const detail = [location, `画面变化 ${motion.score}%`].filter(Boolean).join(' · ')
    await sql`insert into camera_alarms (company, id, camera, title, detail, picture_key, picture, created_at)
      values (${company}, ${newId()}, ${id}, ${`${name} 检测到移动`}, ${detail}, ${newToken()}, ${picture}, ${timeText()})`
  })
}

/** An alarm stays on record; its picture goes after 30 days. */
export function dropOldPictures(sql: Sql, now: number) {
  return sql`update camera_alarms set picture = null, picture_key = null
    where picture_key is not null and created_at < ${timeText(now - 30 * DAY)}`
}

/** A busy workshop moves all day: the alarms of one camera are one thing to look at. */
export const openCameraAlarms: Waiting<'camera'> = {
  type: 'camera',
  icon: '📹',
  name: '监控告警',
  title: '摄像头巡检发现了异常，请查看画面后处理',
  sub: '有监控告警等待处理',
  right: RUNS_PARK,
  async find({ sql, session: { company } }, most) {
    const found = await sql<{ id: number; title: string; times: number; count: number }>`
      select a.id, a.title, newest.times, count(*) over () as count from camera_alarms a
      join (select max(id) as id, count(*) as times from camera_alarms
        where company = ${company} and status = 0 group by camera) newest on newest.id = a.id
      where a.company = ${company} order by a.id limit ${most}`
    return counted(found, ({ id, title, times }) => ({
      id,
      name: times > 1 ? `${title}（${times} 次）` : title,
    }))
  },
}
