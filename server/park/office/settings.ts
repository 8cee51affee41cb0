/** A company's settings for the Tuya cloud, Home Assistant, an MQTT broker and an HTTP gateway. */
import type { Edit } from '../../../api/edits'
import { IntegrationsFields } from '../../../api/park/office'
import type { Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { refuse } from '../../base/endpoints'
import { putRow } from '../../base/rows'
import { decipher, encipher } from '../../base/secrets'
import type { Settings } from '../../outside/office/driver'
import { checkTopic } from '../../outside/office/mqtt'

export const settingsTables = [
  `create table office_settings (company bigint primary key, settings text not null default '{}')`,
]

const EMPTY: Settings = {
  tuya_appkey: '',
  tuya_secret: '',
  tuya_region: 'cn',
  hass_base: '',
  hass_token: '',
  mqtt_url: '',
  mqtt_user: '',
  mqtt_pass: '',
  mqtt_prefix: '',
  http_base: '',
  http_token: '',
}

const SECRETS = ['tuya_secret', 'hass_token', 'mqtt_pass', 'http_token'] as const

/** Each typed address, with the secret that is sent to it. */
const PEERS = [
  { address: 'hass_base', secret: 'hass_token', names: ['HA 地址', '长期令牌'], schemes: ['http', 'https'] },
  { address: 'mqtt_url', secret: 'mqtt_pass', names: ['Broker 地址', '密码'], schemes: ['mqtt', 'mqtts'] },
  {
    address: 'http_base',
    secret: 'http_token',
    names: ['网关地址', '网关 Token'],
    schemes: ['http', 'https'],
  },
] as const

/** The settings with their secrets still enciphered. */
export async function storedSettings(sql: Sql, company: number): Promise<Settings> {
  const [row] = await sql<{ settings: string }>`
    select settings from office_settings where company = ${company}`
  return { ...EMPTY, ...JSON.parse(row?.settings ?? '{}') }
}

/** The settings as their form shows them: without the secrets. */
const withoutSecrets = (stored: Settings): Settings => ({
  ...stored,
  ...Object.fromEntries(SECRETS.map((name) => [name, ''])),
})

/** A secret is deciphered when it is used, so one that can't be read stops only its own protocol. */
export async function settingsOf(sql: Sql, company: number): Promise<Settings> {
  const stored = await storedSettings(sql, company)
  const settings = { ...stored }
  for (const name of SECRETS) Object.defineProperty(settings, name, { get: () => decipher(stored[name]) })
  return settings
}

export async function saveSettings(sql: Sql, company: number, edit: Edit<IntegrationsFields>) {
  const old = await storedSettings(sql, company)
  const next = edited(IntegrationsFields, withoutSecrets(old), edit)
  for (const name of Object.keys(EMPTY) as (keyof Settings)[]) next[name] = next[name].trim()
  for (const name of SECRETS) next[name] = encipher(next[name]) || old[name]
  checkTopic(next.mqtt_prefix)
  for (const { address, secret, names, schemes } of PEERS) {
    if (next[address] === old[address]) continue
    const keepsSecret = old[secret] !== '' && next[secret] === old[secret]
    if (!next[address]) {
      if (keepsSecret) next[secret] = ''
      continue
    }
    const url = URL.parse(next[address])
    if (!url?.hostname || !schemes.some((scheme) => url.protocol === `${scheme}:`))
      refuse(`${names[0]}应以 ${schemes[0]}:// 或 ${schemes[1]}:// 开头`)
    if (url.username || url.password) refuse(`${names[0]}里请不要带账号和密码`)
    const before = URL.parse(old[address])
    if (keepsSecret && (before?.host !== url.host || before.protocol !== url.protocol))
      refuse(`${names[0]}已更改，请重新填写${names[1]}`)
  }
  await putRow(sql, 'office_settings', { company }, { settings: JSON.stringify(next) })
}
