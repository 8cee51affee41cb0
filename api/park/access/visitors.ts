/** Visits: registered at the gate or through an invitation, decided by the host, let in by the gate. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Flag, Id, type Saving, Text } from '../../schemas'
import type { Decided, Whereabouts } from './labels'

/** The member who is visited: the id, or a name that only one member bears. */
const host = {
  host: Type.Optional(Text('被访人', 60)),
  host_id: Type.Optional({ ...Id, title: '被访人' }),
}

export const VisitorFields = Type.Object({
  name: Text('访客姓名', 60),
  phone: Text('手机号', 30),
  org: Text('来访单位', 60),
  reason: Text('来访事由', 200),
  ...host,
  plate_no: Text('车牌号', 20),
  idcard: Text('身份证号', 30),
})
export type VisitorFields = Static<typeof VisitorFields>

/** A visit as its host sees it. */
export interface Visit extends Omit<VisitorFields, 'host' | 'host_id' | 'idcard'> {
  id: number
  /** YYYY-MM-DD HH:MM */
  visit_at: string
  approve_status: Decided
  approve_by: string
  approve_at: string
  approve_note: string
}

/** A visit as the gate sees it. */
export interface Visitor extends VisitorFields, Pick<Visit, 'id' | 'approve_status'> {
  /** As the host is called today, until the visit is over. */
  host: string
  host_id: number
  status: Whereabouts
  in_time: string
  out_time: string
  /** The pass code. */
  qr: string
  demo: Flag
}

export const PassCode = Type.Object({ qr: Text('通行码', 60) })
export const Decision = Type.Object({ id: Id, pass: Flag })

export interface VisitorsApi {
  'GET /park/access/visitors': { data: Visitor[] }
  /** Only a registration answers a pass code. */
  'POST /park/access/visitor/save': { body: Saving<ById, VisitorFields>; data: ById & { qr?: string } }
  'POST /park/access/visitor/in': { body: ById; data: null }
  'POST /park/access/visitor/out': { body: ById; data: null }
  'POST /park/access/visitor/del': { body: ById; data: null }
  'POST /park/access/visitor/verify': {
    body: Static<typeof PassCode>
    data: { msg: string; visitor: Pick<Visitor, 'name' | 'org' | 'host'> }
  }
  'GET /park/access/visitor/approve/list': { data: { list: Visit[]; pending: number } }
  'POST /park/access/visitor/approve': { body: Static<typeof Decision>; data: null }
}

export const Invitation = Type.Object({
  ...host,
  note: Text('来访说明', 200),
  days: Type.Optional(Type.Integer({ title: '有效天数', minimum: 1, maximum: 9999 })),
})

export interface InvitationsApi {
  /** `url` is a path on the back end. */
  'POST /park/access/visitor/invite': { body: Static<typeof Invitation>; data: { url: string; days: number } }
}

/** The minutes travel as they were typed; an empty text stands for the usual number. */
export const EscalationFields = Type.Object({
  sms_after_min: Text('短信延时', 10),
  wechat_after_min: Text('微信延时', 10),
  wait_remind_min: Text('访客等待提醒', 10),
  sms_sign: Text('短信签名', 60),
  sms_tpl: Text('短信模板', 60),
  wecom_webhook: Text('Webhook 地址', 500),
  enabled: Flag,
})
export type EscalationFields = Static<typeof EscalationFields>

export interface Escalation extends Omit<EscalationFields, `${string}_min`> {
  sms_after_min: number
  wechat_after_min: number
  wait_remind_min: number
}

export interface Sent {
  ok: boolean
  msg: string
}

export interface EscalationApi {
  /** What was never set is left out. */
  'GET /park/access/notify/rule': { data: Partial<Escalation> }
  'POST /park/access/notify/rule/save': { body: Editing<{}, EscalationFields>; data: null }
  'POST /park/access/notify/test': { data: { phone: string; sms: Sent; wecom: Sent } }
}
