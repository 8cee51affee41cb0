/** Who hears of an alarm: members in the application, and a group through its robot. */
import { bareName } from '../../../api/names'
import {
  type FireAlarm,
  type FireChannel,
  FireChannels,
  type FireChannelsApi,
  RobotTest,
} from '../../../api/park/fire'
import { countAttempt } from '../../base/attempts'
import type { Change, Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { decipher, encipher } from '../../base/secrets'
import { notify, notifyAdmins } from '../../messaging/notices'
import { activeMembers, type Person } from '../../org/people'
import { checkWebhook, tellRobot } from '../../outside/robots'
import { shownSecret } from '../gateway-key'
import { RUNS_PARK } from '../rights'

/** `receivers` lists user ids as JSON; `webhook` is enciphered. */
export const channelsTables = [
  `create table fire_channels (
    company bigint not null, channel text not null, enabled bigint not null, receivers text not null default '[]',
    webhook text not null default '', saved_at bigint not null, primary key (company, channel))`,
]

interface Stored extends Pick<FireChannel, 'channel' | 'enabled'> {
  receivers: string
  webhook: string
}

export const channels: Endpoints<FireChannelsApi> = {
  'GET /park/fire/notify': {
    right: RUNS_PARK,
    async run({ sql, session: { company } }) {
      const members = await activeMembers({ sql, session: { company } })
      return (await channelsOf(sql, company)).map(({ channel, enabled, receivers, webhook }) => ({
        channel,
        enabled,
        targets: among(members, receivers)
          .map(({ name }) => name)
          .join(','),
        webhook_url: shownSecret(webhook),
      }))
    },
  },

  'POST /park/fire/notify/save': {
    right: RUNS_PARK,
    body: FireChannels,
    async run({ sql, session: { company }, body: { items } }) {
      if (items.some(({ channel }) => channel === 'app'))
        await sql`update fire_channels set enabled = 0 where company = ${company}`
      for (const { channel, enabled, targets = '', webhook_url = '' } of items) {
        const webhook = channel === 'app' ? '' : webhook_url.trim()
        if (channel !== 'app') checkWebhook(channel, webhook)
        const receivers =
          channel === 'app' ? idsOf(await activeMembers({ sql, session: { company } }), targets) : []
        await sql`insert into fire_channels (company, channel, enabled, receivers, webhook, saved_at)
          values (${company}, ${channel}, ${enabled}, ${JSON.stringify(receivers)}, ${encipher(webhook)}, ${Date.now()})
          on conflict (company, channel) do update set enabled = excluded.enabled, receivers = excluded.receivers,
            webhook = excluded.webhook, saved_at = excluded.saved_at`
      }
      return null
    },
  },

  'POST /park/fire/notify/test': {
    right: RUNS_PARK,
    body: RobotTest,
    async steps({ change, session, body }) {
      await countAttempt(change, `robot test by ${session.user}`, { most: 20, minutes: 10 })
      await tellRobot(
        body.channel,
        body.webhook_url.trim(),
        `🔥 消防告警（测试）\n${session.name}发送的测试消息，无需处置`,
      )
      return null
    },
  },
}

/**
 * Tells of the alarms that one report raised. Each gets a notice of its own; a robot gets them in one message, since
 * robots take only a few messages a minute.
 */
export async function announce({ sql, after }: Change, company: number, alarms: FireAlarm[]) {
  const change = { sql, session: { company } }
  const titleOf = ({ level, title }: FireAlarm) =>
    `🔥 ${level === 'critical' ? '紧急' : ''}消防告警 · ${title}`
  for (const { channel, enabled, receivers, webhook } of await channelsOf(sql, company)) {
    if (!enabled) continue
    if (channel === 'app') {
      const people = among(await activeMembers(change), receivers).map(({ id }) => id)
      for (const alarm of alarms) {
        // The administrators also stand in when everyone who was named has left.
        if (people.length) await notify(change, people, titleOf(alarm), alarm.detail, 'fire')
        else await notifyAdmins(change, titleOf(alarm), alarm.detail, 'fire')
      }
    } else {
      const lines = alarms
        .slice(0, 5)
        .map((alarm) => `${titleOf(alarm)}\n${alarm.detail}\n${alarm.created_at}`)
      if (alarms.length > lines.length) lines.push(`共 ${alarms.length} 条，请到「消防管理」查看`)
      after(() => tellRobot(channel, decipher(webhook), lines.join('\n\n')))
    }
  }
}

/** Until the company says otherwise, its administrators are told in the application. */
async function channelsOf(sql: Sql, company: number): Promise<Stored[]> {
  const stored = await sql<Stored>`select channel, enabled, receivers, webhook from fire_channels
    where company = ${company} order by channel <> 'app', enabled desc, saved_at desc`
  if (stored[0]?.channel === 'app') return stored
  return [{ channel: 'app', enabled: 1, receivers: '[]', webhook: '' }, ...stored]
}

function among(members: Person[], receivers: string) {
  const ids: number[] = JSON.parse(receivers)
  return members.filter(({ id }) => ids.includes(id))
}

/** A mistyped name is refused, since an alarm would reach nobody. Namesakes are all told. */
function idsOf(members: Person[], targets: string) {
  const names = targets
    .split(/[,，、]/)
    .map(bareName)
    .filter(Boolean)
  const unknown = names.find((name) => !members.some((member) => bareName(member.name) === name))
  if (unknown) refuse(`接收人「${unknown}」不是本企业的成员`)
  return members.filter(({ name }) => names.includes(bareName(name))).map(({ id }) => id)
}
