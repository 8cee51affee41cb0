/** A company's accounts with the camera clouds, one for each provider. */
import { type CameraCloudsApi, CloudAccess, CloudFields } from '../../../api/park/cameras'
import { type Cloud, CLOUDS } from '../../../api/park/cameras/catalogue'
import { Editing } from '../../../api/schemas'
import type { Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { decipher, encipher } from '../../base/secrets'
import { type Account, cloudCameras, cloudLive } from '../../outside/cameras/clouds'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { cameraOf } from './records'

export const cloudsTables = [
  `create table camera_clouds (
    company bigint not null, provider text not null, app_key text not null, secret text not null,
    saved_at bigint not null, primary key (company, provider))`,
]

export const clouds: Endpoints<CameraCloudsApi> = {
  'GET /park/cam/cloud/config': {
    right: RUNS_PARK,
    async run({ sql, session }) {
      const stored = await sql<{ provider: Cloud; app_key: string; secret: string }>`
        select provider, app_key, secret from camera_clouds where company = ${session.company} order by saved_at desc`
      const accountAt = (provider: Cloud, console: string) => {
        const account = stored.find((each) => each.provider === provider)
        return { appKey: account?.app_key ?? '', configured: Boolean(account?.secret), console }
      }
      const accounts = {
        ezviz: accountAt('ezviz', process.env.EZVIZ_CONSOLE || 'open.ys7.com'),
        lechange: accountAt('lechange', process.env.IMOU_CONSOLE || 'open.imou.com'),
      }
      return { provider: stored[0]?.provider ?? 'ezviz', accounts }
    },
  },

  'POST /park/cam/cloud/config': {
    right: RUNS_PARK,
    body: Editing(CloudAccess.properties, CloudFields),
    async run({ sql, session }, body) {
      const { provider, appSecret } = body
      const [stored] = await sql<{ appKey: string }>`
        select app_key as "appKey" from camera_clouds where company = ${session.company} and provider = ${provider}`
      const { appKey } = edited(CloudFields, stored ?? { appKey: '' }, body)
      const key = appKey.trim() || refuse(`请填写 ${CLOUDS[provider].key}`)
      await sql`insert into camera_clouds (company, provider, app_key, secret, saved_at)
        values (${session.company}, ${provider}, ${key}, ${encipher(appSecret.trim())}, ${Date.now()})
        on conflict (company, provider) do update set app_key = excluded.app_key, saved_at = excluded.saved_at,
          secret = coalesce(nullif(excluded.secret, ''), camera_clouds.secret)`
      await audit({ sql, session }, '修改摄像头云平台设置', CLOUDS[provider].name)
    },
  },

  'GET /park/cam/cloud/devices': {
    right: RUNS_PARK,
    steps: async ({ sql, session, query }) =>
      cloudCameras(
        await accountOf(sql, session.company, query.provider === 'lechange' ? 'lechange' : 'ezviz'),
      ),
  },

  'GET /park/cam/cloud/live': {
    right: SEES_PARK,
    async steps({ sql, session }, query) {
      const { company, access_type, device_serial, channel } = await cameraOf(sql, session.company, query.id)
      if (access_type === 'direct') refuse('该摄像头不是云平台设备')
      return { url: await cloudLive(await accountOf(sql, company, access_type), device_serial, channel) }
    },
  },
}

export async function accountOf(sql: Sql, company: number, provider: Cloud): Promise<Account> {
  const [row] = await sql<{ app_key: string; secret: string }>`
    select app_key, secret from camera_clouds where company = ${company} and provider = ${provider}`
  const { name, key, secret } = CLOUDS[provider]
  if (!row?.secret) refuse(`${name}未配置，请先在「云平台设置」保存 ${key} 与 ${secret}`)
  return { provider, key: row.app_key, secret: decipher(row.secret) }
}
