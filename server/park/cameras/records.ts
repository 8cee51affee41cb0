/** The register of cameras. Their passwords and stream addresses are stored enciphered and never sent back. */
import { isEdit } from '../../../api/edits'
import { type Camera, CameraFields, type CameraRecordsApi } from '../../../api/park/cameras'
import { ById, Saving } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { putRow } from '../../base/rows'
import { encipher } from '../../base/secrets'
import { stopStream } from '../../outside/cameras/streams'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { cameBack } from '../offline-devices'

export const recordsTables = [
  `create table cameras (
    company bigint not null, id bigint not null, name text not null, brand text not null, access_type text not null,
    ip text not null, port bigint not null, username text not null, password text not null, channel bigint not null,
    location text not null, rtsp_url text not null, rtsp_shown text not null, device_serial text not null,
    ai_enabled bigint not null, online bigint not null default 0, last_greys text not null default '',
    primary key (company, id))`,
]

export interface CameraRow extends Required<CameraFields> {
  company: number
  id: number
  /** The stream's address with its secrets hidden. */
  rtsp_shown: string
  online: number
  /** What the last patrol saw, in base 64. */
  last_greys: string
}

/** Clouds count every picture, so the patrol looks through theirs only for motion detection. */
export const isPatrolled = ({ access_type, ai_enabled }: CameraRow) =>
  access_type === 'direct' || ai_enabled === 1

export const records: Endpoints<CameraRecordsApi> = {
  'GET /park/cam/list': {
    right: SEES_PARK,
    async run({ sql, session: { company } }) {
      const rows = await sql<Camera>`
        select id, name, brand, access_type, ip, port, username, channel, location, rtsp_shown as rtsp_url, device_serial,
          ai_enabled, online, password <> '' as has_password
        from cameras where company = ${company} order by id`
      const list = rows.map((row) => ({
        ...row,
        online: Boolean(row.online),
        has_password: Boolean(row.has_password),
      }))
      return { list, unhandled: await countUnhandled(sql, company) }
    },
  },

  'GET /park/cam/stats': {
    right: SEES_PARK,
    async run({ sql, session: { company } }) {
      const [counts] = await sql<{ total: number; online: number; ai: number }>`
        select count(*) as total, count(nullif(online, 0)) as online, count(nullif(ai_enabled, 0)) as ai
        from cameras where company = ${company}`
      return { ...counts!, alarms: await countUnhandled(sql, company) }
    },
  },

  'POST /park/cam/save': {
    right: RUNS_PARK,
    body: Saving(ById.properties, CameraFields),
    async run({ sql, session, after }, body) {
      const old = isEdit(body) ? await cameraOf(sql, session.company, body.id) : undefined
      const listed = old && { ...old, password: '', rtsp_url: old.rtsp_shown }
      const camera = revised(
        old,
        isEdit(body) ? edited(CameraFields, listed!, body) : declared(CameraFields, body),
      )
      const id = old?.id ?? newId()
      if (camera.access_type !== 'direct') {
        const [twin] = await sql<{ name: string }>`
          select name from cameras where company = ${session.company} and id <> ${id} and access_type = ${camera.access_type}
            and device_serial = ${camera.device_serial} and channel = ${camera.channel}`
        if (twin) refuse(`该设备已添加过：${twin.name}`)
      }
      const isSame = old && sourceOf(old) === sourceOf(camera)
      await putCamera(sql, { ...camera, company: session.company, id, online: isSame ? old.online : 0 })
      await audit({ sql, session }, old ? '修改摄像头' : '添加摄像头', camera.name)
      if (!isSame) after(() => stopStream(id))
      return { id }
    },
  },

  'POST /park/cam/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session, after }, body) {
      const { id, name } = await cameraOf(sql, session.company, body.id)
      await sql`delete from cameras where company = ${session.company} and id = ${id}`
      await cameBack(sql, { company: session.company, kind: '摄像头', device: id })
      await settleAlarms({ sql, session }, id)
      await audit({ sql, session }, '删除摄像头', name)
      after(() => stopStream(id))
    },
  },
}

type Revised = Omit<CameraRow, 'company' | 'id' | 'online' | 'last_greys'>

/** The record as the edit leaves it. A stored password never goes to a new address. */
function revised(old: CameraRow | undefined, edit: CameraFields): Revised {
  const [name, ip, device_serial] = [edit.name.trim(), edit.ip.trim(), edit.device_serial.trim()]
  if (!name) refuse('请填写设备名称')
  if (!ip) refuse('请填写设备 IP')
  if (!/^([\w.-]+|\[[\da-f:]+\])$/i.test(ip)) refuse('设备 IP 格式不正确，如 192.168.1.64')
  if (!/^[ -~]*$/.test(edit.username)) refuse('账号只能包含英文字母、数字和符号')
  if (edit.access_type !== 'direct' && !device_serial) refuse('请填写云平台设备序列号')
  if (edit.access_type === 'direct' && !edit.port) refuse('请填写端口')

  const typed = edit.rtsp_url?.trim() ?? ''
  const keepsStream = old !== undefined && typed === old.rtsp_shown
  const rtsp_shown = keepsStream ? typed : typed && withoutSecrets(typed)
  if (old?.password && !edit.password) {
    const streamHost = URL.parse(rtsp_shown)?.hostname ?? ip
    const knowsHost = [old.ip, URL.parse(old.rtsp_shown)?.hostname].includes(streamHost)
    if (ip !== old.ip || (edit.port !== old.port && old.port !== 0) || !knowsHost)
      refuse('设备地址已更改，请重新填写密码')
  }
  const password = encipher(edit.password) || (old?.password ?? '')
  return {
    ...edit,
    name,
    ip,
    device_serial,
    password,
    rtsp_shown,
    rtsp_url: keepsStream ? old.rtsp_url : encipher(typed),
  }
}

/** Cameras take their login before the host, and some take it in the path or the query. */
function withoutSecrets(address: string) {
  const url = URL.parse(address)
  if (url?.protocol !== 'rtsp:' || !url.hostname) refuse('RTSP 地址应以 rtsp:// 开头')
  if (address.includes('***')) refuse('RTSP 地址已更改，请把其中的 *** 换成账号和密码')
  const rest = (url.pathname + url.search).replace(
    /((?:pass(?:word|wd)?|pwd|token|auth|key)=)[^&]*/gi,
    '$1***',
  )
  return `rtsp://${url.username || url.password ? '***@' : ''}${url.host}${rest}`
}

/** Changes with whatever decides which picture the camera gives. */
export function sourceOf({
  access_type,
  brand,
  ip,
  port,
  username,
  password,
  channel,
  rtsp_url,
  device_serial,
}: Revised) {
  return JSON.stringify([access_type, brand, ip, port, username, password, channel, rtsp_url, device_serial])
}

export const putCamera = (sql: Sql, { company, id, ...camera }: Omit<CameraRow, 'last_greys'>) =>
  putRow(sql, 'cameras', { company, id }, { ...camera, last_greys: '' })

/** `id` may be the text of a query. */
export async function cameraOf(sql: Sql, company: number, id: number | string | undefined) {
  const [camera] =
    await sql<CameraRow>`select * from cameras where company = ${company} and id = ${Number(id ?? 0)}`
  return camera ?? refuse('摄像头不存在', 404)
}

async function countUnhandled(sql: Sql, company: number) {
  const [row] = await sql<{ count: number }>`
    select count(*) as count from camera_alarms where company = ${company} and status = 0`
  return row!.count
}

/** All that the camera had told until that alarm. Who handled one first stays on record. */
export function settleAlarms({ sql, session }: Acting, camera: number, newest = Number.MAX_SAFE_INTEGER) {
  return sql`update camera_alarms set status = 1, handled_by = ${session.user}, handled_at = ${timeText()}
    where company = ${session.company} and camera = ${camera} and id <= ${newest} and status = 0`
}
