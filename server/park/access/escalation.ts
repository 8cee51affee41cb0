/**
 * A host who doesn't read the notice of a visit gets an SMS, and later a message in the WeCom group. When the host
 * doesn't decide in time, the gate is reminded that somebody waits.
 */
import { USUAL_MINUTES } from '../../../api/park/access/labels'
import {
  type Escalation,
  type EscalationApi,
  EscalationFields,
  type Sent,
} from '../../../api/park/access/visitors'
import { Editing } from '../../../api/schemas'
import { DAY, MINUTE } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import type { Change, Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, Refusal, refuse } from '../../base/endpoints'
import type { Job } from '../../base/jobs'
import { putRow } from '../../base/rows'
import { decipher, encipher } from '../../base/secrets'
import { checkWebhook, tellRobot } from '../../outside/robots'
import { sendSms } from '../../outside/sms'
import { shownSecret } from '../gateway-key'
import { RUNS_PARK } from '../rights'
import { type Hosted, tellGate, visitText, withHostToday } from './visits'

export const escalationTables = [
  `create table visitor_escalations (
    company bigint primary key, sms_after_min bigint not null, wechat_after_min bigint not null,
    wait_remind_min bigint not null, sms_sign text not null, sms_tpl text not null, wecom_webhook text not null,
    enabled bigint not null)`,
]

/**
 * Twelve hours. The search in escalateVisits reaches back 25 hours from now by due_at, so even the
 * longest wait before the gate is reminded fits in.
 */
const MOST_MINUTES = 720

export const escalation: Endpoints<EscalationApi> = {
  'GET /park/access/notify/rule': {
    right: RUNS_PARK,
    async run({ sql, session }) {
      const rule = await ruleOf(sql, session.company)
      return rule ? { ...rule, wecom_webhook: shownSecret(rule.wecom_webhook) } : {}
    },
  },

  'POST /park/access/notify/rule/save': {
    right: RUNS_PARK,
    body: Editing({}, EscalationFields),
    async run({ sql, session: { company } }, body) {
      const next = edited(EscalationFields, asTyped(await ruleOf(sql, company)), body)
      // The form sends minutes as text. 0 and 720 are taken; an empty field, -5, 1.5 and 721 are
      // refused under the field's own title.
      const minutes = (name: keyof typeof USUAL_MINUTES) => {
        const typed = next[name].trim()
        if (/^\d+$/.test(typed) && Number(typed) <= MOST_MINUTES) return Number(typed)
        return refuse(`${EscalationFields.properties[name].title}请填 0 到 ${MOST_MINUTES} 的整数`)
      }
      const webhook = next.wecom_webhook.trim()
      if (webhook) checkWebhook('wecom', webhook)
      // The numbers and the enciphered address come after the spread because they have to replace
      // the typed texts of the same names.
      await putRow(
        sql,
        'visitor_escalations',
        { company },
        {
          ...next,
          sms_after_min: minutes('sms_after_min'),
          wechat_after_min: minutes('wechat_after_min'),
          wait_remind_min: minutes('wait_remind_min'),
          wecom_webhook: encipher(webhook),
        },
      )
    },
  },

  'POST /park/access/notify/test': {
    right: RUNS_PARK,
    async steps({ sql, change, session }) {
      await countAttempt(change, `visitor test by ${session.user}`, { most: 10, minutes: 60 })
      const rule = (await ruleOf(sql, session.company)) ?? {}
      const [me] = await sql<{ phone: string | null }>`select phone from users where id = ${session.user}`
      const text = '这是一条访客通知的测试消息，无需操作'
      // outcomeOf turns refusals into answers, so an SMS that is refused does not hide how the
      // group message went. The rule is used here even when it is not enabled.
      const [sms, wecom] = await Promise.all([
        outcomeOf(textHost(rule, me?.phone, session.name, text)),
        outcomeOf(tellGroup(rule, session.name, text)),
      ])
      return { phone: me?.phone || '(无)', sms, wecom }
    },
  },
}

/**
 * A visit joined with its company's rule. escalated counts the steps taken: 0 none, 1 the SMS, 2
 * the group message as well. host_phone is null for a host who is no longer an active member, and
 * is_read when there is no notice.
 */
interface Waiting extends Hosted, Escalation {
  told_at: number
  due_at: number
  escalated: number
  gate_reminded: number
  host_phone: string | null
  is_read: number | null
}

/** Each step is noted in the same change that takes it, so it is taken once, by one back end. */
export const escalateVisits: Job = {
  every: 15_000,
  async run(change, now) {
    // The left joins keep visits whose host has left, since the gate still has to be reminded. A
    // visit drops out once it is decided, once both escalations and the gate's reminder are done,
    // or 25 hours after due_at.
    const waiting = await change.sql<Waiting>`
      select v.*, e.*, m.name as host_today, u.phone as host_phone, n.is_read from visitors v
      join visitor_escalations e on e.company = v.company and e.enabled = 1
      left join members m on m.company = v.company and m.user_id = v.host_id and m.status = 1
      left join users u on u.id = m.user_id
      left join notices n on n.company = v.company and n.user_id = v.host_id and n.id = v.notice_id
      where v.approve_status = 0 and v.due_at > ${now - DAY - 60 * MINUTE} and (v.escalated < 2 or v.gate_reminded = 0)`
    for (const visit of waiting) await escalate(change, visit, now)
  },
}

async function escalate({ sql, after }: Change, waiting: Waiting, now: number) {
  const visit = withHostToday(waiting)
  const { company, id, host, escalated } = visit
  const text = `访客 ${visitText(visit)}，正在等待您确认接待`
  // Both waits are counted from told_at, the second on top of the first: with 5 and 10 minutes the
  // SMS goes after 5 and the group message after 15. If both are overdue, one run takes the SMS
  // and the next the group message.
  const delay = visit.sms_after_min + (escalated ? visit.wechat_after_min : 0)
  // Who has left the company hears no more of its visitors; the gate does.
  if (waiting.host_today && !visit.is_read && escalated < 2 && now >= visit.told_at + delay * MINUTE) {
    // The step is noted before the outcome is known, so a message that is refused is logged and
    // not sent again. The callback uses the count as read before this update: 0 sends the SMS, 1
    // the group message.
    await sql`update visitors set escalated = escalated + 1 where company = ${company} and id = ${id}`
    after(async () => {
      const sent = await outcomeOf(
        escalated ? tellGroup(visit, host, text) : textHost(visit, visit.host_phone, host, text),
      )
      if (!sent.ok) console.warn(`企业 ${company} 的访客通知没有发出：${sent.msg}`)
    })
  }
  // This reminder depends neither on the notice being read nor on the steps above; its own flag
  // limits it to one.
  if (!visit.gate_reminded && now >= visit.due_at + visit.wait_remind_min * MINUTE) {
    await sql`update visitors set gate_reminded = 1 where company = ${company} and id = ${id}`
    await tellGate(
      sql,
      visit,
      '⏳ 有访客在门外等待',
      `${visitText(visit)}\n${host}还没有确认接待，请电话联系`,
    )
  }
}

async function textHost(
  rule: Partial<Escalation>,
  phone: string | null | undefined,
  name: string,
  content: string,
) {
  // An empty sign or template becomes undefined, and the text then opens with the default sign.
  // The refusal for a missing phone happens while the arguments are worked out, before sendSms is
  // called, and reaches the caller as a rejected promise.
  const sender = { sign: rule.sms_sign || undefined, template: rule.sms_tpl || undefined }
  await sendSms(
    phone || refuse('账号没有绑定手机号'),
    `【${sender.sign ?? '岚峪'}】${name}，${content}。`,
    { name, content },
    sender,
  )
}

async function tellGroup({ wecom_webhook = '' }: Partial<Escalation>, name: string, content: string) {
  await tellRobot('wecom', decipher(wecom_webhook), `🚪 ${name}，${content}。`)
}

async function outcomeOf(sending: Promise<void>): Promise<Sent> {
  try {
    await sending
    return { ok: true, msg: '' }
  } catch (error) {
    // Errors other than refusals are passed on, so a programming error doesn't look like a failed
    // delivery.
    if (error instanceof Refusal) return { ok: false, msg: error.msg }
    throw error
  }
}

/** The rule as its form shows it. */
function asTyped(rule?: Escalation): EscalationFields {
  // The usual minutes stand in until a rule is saved. In the object below, defaults come before
  // the rule and the converted fields after it, as later ones win.
  const { sms_after_min, wechat_after_min, wait_remind_min } = { ...USUAL_MINUTES, ...rule }
  return {
    sms_sign: '',
    sms_tpl: '',
    enabled: 0,
    ...rule,
    wecom_webhook: shownSecret(rule?.wecom_webhook ?? ''),
    sms_after_min: String(sms_after_min),
    wechat_after_min: String(wechat_after_min),
    wait_remind_min: String(wait_remind_min),
  }
}

/** The robot's address stays enciphered. */
async function ruleOf(sql: Sql, company: number) {
  const [rule] = await sql<Escalation>`
    select sms_after_min, wechat_after_min, wait_remind_min, sms_sign, sms_tpl, wecom_webhook, enabled
    from visitor_escalations where company = ${company}`
  return rule
}
