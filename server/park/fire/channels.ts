/** Who hears of an alarm and of its outcome: members in the application, and a group through its robot. */
import { GRAVEST } from '../../../api/messaging/notice-kinds'
import { bareName } from '../../../api/names'
import {
  type FireAlarm,
  FireChannels,
  type FireChannelsApi,
  type Robot,
  RobotTest,
} from '../../../api/park/fire'
import { SETTLES_ALARMS } from '../../../api/park/fire/duties'
import { SAFETY_OFFICER } from '../../../api/org/tags'
import { Editing, type Flag } from '../../../api/schemas'
import { countAttempt } from '../../base/attempts'
import type { Change, Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { putRow } from '../../base/rows'
import { decipher, encipher } from '../../base/secrets'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { employeesOf } from '../../org/employees'
import { activeMembers, membersByRole, whoSeesTo } from '../../org/people'
import { checkWebhook, tellRobot } from '../../outside/robots'
import { shownSecret } from '../gateway-key'
import { RUNS_PARK } from '../rights'
import type { Presence } from './presence'

/** `receivers` lists user ids as JSON; `webhook` is enciphered. */
export const channelsTables = [
  `create table fire_channels (
    company bigint not null, channel text not null, enabled bigint not null, receivers text not null default '[]',
    webhook text not null default '', saved_at bigint not null, primary key (company, channel))`,
]

interface Stored {
  channel: 'app' | Robot
  enabled: Flag
  receivers: string
  webhook: string
}

const ROBOTS = ['dingtalk', 'wecom'] as const

export const channels: Endpoints<FireChannelsApi> = {
  'GET /park/fire/notify': {
    right: RUNS_PARK,
    async run({ sql, session: { company } }) {
      const stored = await channelsOf(sql, company)
      const robot =
        stored.find(({ channel }) => channel !== 'app')?.channel === 'wecom' ? 'wecom' : 'dingtalk'
      return { ...asForm(stored, await nameReceivers(sql, company)), robot }
    },
  },

  'POST /park/fire/notify/save': {
    right: RUNS_PARK,
    body: Editing({}, FireChannels),
    async run({ sql, session: { company } }, body) {
      const names = await nameReceivers(sql, company)
      const stored = await channelsOf(sql, company)
      const old = asForm(stored, names)
      const next = edited(FireChannels, old, body)
      const receivers =
        next.targets === old.targets ? stored[0]!.receivers : JSON.stringify(idsOf(names, next.targets))
      const put = ({ channel, ...columns }: Stored) =>
        putRow(sql, 'fire_channels', { company, channel }, { ...columns, saved_at: Date.now() })
      await put({ channel: 'app', enabled: next.app, receivers, webhook: '' })
      for (const channel of ROBOTS) {
        const [enabled, url] = [next[channel], next[`${channel}_url`].trim()]
        if (enabled === old[channel] && url === old[`${channel}_url`]) continue
        if (enabled || url) checkWebhook(channel, url)
        await put({ channel, enabled, receivers: '[]', webhook: encipher(url) })
      }
    },
  },

  'POST /park/fire/notify/test': {
    right: RUNS_PARK,
    body: RobotTest,
    async steps({ change, session }, body) {
      await countAttempt(change, `robot test by ${session.user}`, { most: 20, minutes: 10 })
      await tellRobot(
        body.channel,
        body.webhook_url.trim(),
        `🔥 消防告警（测试）\n${session.name}发送的测试消息，无需处置`,
      )
    },
  },
}

/** An alarm, and who may be in danger, where its device detects fire itself. */
export type Raised = FireAlarm & { presence?: Presence }

/**
 * Tells of the alarms that one report raised. Each gets a notice of its own; a robot gets them in one message, since
 * robots take only a few messages a minute.
 */
export async function announce({ sql, after }: Change, company: number, alarms: Raised[]) {
  const change = { sql, session: { company } }
  const titleOf = ({ level, title }: FireAlarm) =>
    `${level === 'critical' ? GRAVEST : '🔥 '}消防告警 · ${title}`
  for (const { channel, enabled, receivers, webhook } of await channelsOf(sql, company)) {
    if (!enabled) continue
    if (channel === 'app') {
      const named: number[] = JSON.parse(receivers)
      const people = (await activeMembers(change)).map(({ id }) => id).filter((id) => named.includes(id))
      // The others also stand in when everyone who was named has left.
      const chosen = people.length ? people : await caretakers(change)
      for (const alarm of alarms) {
        // Whoever is in danger hears of it, whomever the company has named.
        const to = [...chosen, ...(alarm.presence?.users ?? [])]
        await notify(change, to, titleOf(alarm), alarm.detail, 'fire', alarm.id)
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

/** 管理层, the safety officers, and whoever may settle the alarm. */
async function caretakers(reading: InCompany) {
  const [admins, settling, employees] = await Promise.all([
    membersByRole(reading, 'admin'),
    whoSeesTo(reading, SETTLES_ALARMS),
    employeesOf(reading.sql, reading.session.company),
  ])
  const officers = employees.flatMap(({ userId, tags }) =>
    userId && tags?.includes(SAFETY_OFFICER) ? userId : [],
  )
  return [...admins.map(({ id }) => id), ...settling, ...officers]
}

/** Whoever was told of the alarm may still stand outside. */
export async function tellOutcome(change: Acting, { id, title, detail }: FireAlarm, outcome: string) {
  const { sql, session } = change
  const receivers = await sql<{ id: number }>`select user_id as id from members m
    where company = ${session.company} and user_id <> ${session.user} and exists (
      select 1 from notices n where n.company = m.company and n.user_id = m.user_id and n.id > ${id}
        and n.kind = 'fire' and n.record = ${String(id)})`
  await settleNoticesOf(change, 'fire', id)
  await notify(
    change,
    receivers.map(({ id }) => id),
    `✅ 消防告警${outcome} · ${title}`,
    `${detail.split('\n', 1)[0]}\n处理人：${session.name}`,
    '告警结果',
    id,
  )
}

/** Until the company says otherwise, people are told in the application. */
async function channelsOf(sql: Sql, company: number): Promise<Stored[]> {
  const stored = await sql<Stored>`select channel, enabled, receivers, webhook from fire_channels
    where company = ${company} order by channel <> 'app', enabled desc, saved_at desc`
  if (stored[0]?.channel === 'app') return stored
  return [{ channel: 'app', enabled: 1, receivers: '[]', webhook: '' }, ...stored]
}

/** The setting as its form shows it. */
function asForm(stored: Stored[], names: ReadonlyMap<number, string>): FireChannels {
  const of = (name: Stored['channel']) => stored.find(({ channel }) => channel === name)
  const receivers: number[] = JSON.parse(of('app')!.receivers)
  const targets = [...names].filter(([id]) => receivers.includes(id)).map(([, name]) => name)
  return {
    app: of('app')!.enabled,
    targets: targets.join(','),
    dingtalk: of('dingtalk')?.enabled ?? 0,
    dingtalk_url: shownSecret(of('dingtalk')?.webhook ?? ''),
    wecom: of('wecom')?.enabled ?? 0,
    wecom_url: shownSecret(of('wecom')?.webhook ?? ''),
  }
}

/** What each member is called here: their name, and what tells them apart from a namesake. */
async function nameReceivers(sql: Sql, company: number): Promise<ReadonlyMap<number, string>> {
  const members = await sql<{ id: number; name: string; dept: string; phone: string }>`
    select m.user_id as id, m.name, m.dept, coalesce(u.phone, '') as phone from members m join users u on u.id = m.user_id
    where m.company = ${company} and m.status = 1 order by m.user_id`
  return new Map(
    members.map((member) => {
      const { id, name, dept, phone } = member
      const namesakes = members.filter((each) => each !== member && each.name === name)
      if (!namesakes.length) return [id, name]
      const isOwnDept = dept && !namesakes.some((each) => each.dept === dept)
      return [id, `${name}（${isOwnDept ? dept : `尾号 ${phone.slice(-4) || id}`}）`]
    }),
  )
}

/** A mistyped name is refused, since an alarm would reach nobody, and so is one that two people bear. */
function idsOf(names: ReadonlyMap<number, string>, targets: string) {
  // A department's name in brackets may hold a comma too.
  const typed = targets.split(/[,，、](?![^（]*）)/).map((each) => each.trim())
  return typed.filter(Boolean).map((target) => {
    const meant = [...names].filter(([, name]) => name === target)
    const found = meant.length ? meant : [...names].filter(([, name]) => bareName(name) === bareName(target))
    if (found.length > 1)
      refuse(
        `有 ${found.length} 位成员叫「${target}」，请写明是${found.map(([, name]) => `「${name}」`).join('还是')}`,
      )
    return found[0]?.[0] ?? refuse(`接收人「${target}」不是本企业的成员`)
  })
}
