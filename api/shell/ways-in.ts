import { type Static, Type } from '@sinclair/typebox'
import { Mobile } from '../schemas'
import { Device, type Session } from './session'

const phone = Mobile
const code = Type.String({ pattern: '^\\d{6}$', title: '短信验证码' })

export const Phone = Type.Object({ phone })
export type Phone = Static<typeof Phone>

export const NewPassword = Type.Object({
  phone,
  code,
  password: Type.String({
    minLength: 8,
    maxLength: 200,
    pattern: '[A-Za-z].*\\d|\\d.*[A-Za-z]',
    title: '新密码',
  }),
})
export type NewPassword = Static<typeof NewPassword>

export const NewPhone = Type.Object({ oldCode: code, newPhone: phone, newCode: code })
export type NewPhone = Static<typeof NewPhone>

/** Whether the number that a colleague has entered is the user's own. */
export const PhoneAnswer = Type.Object({ phone, mine: Type.Boolean() })
export type PhoneAnswer = Static<typeof PhoneAnswer>

/** The device that asks to be signed in, as its session will be listed. */
export const WaitingDevice = Type.Partial(Device)
export type WaitingDevice = Static<typeof WaitingDevice>

export const Scanned = Type.Object({ ticket: Type.String({ maxLength: 200 }) })
export type Scanned = Static<typeof Scanned>

export const Registration = Type.Object({
  companyName: Type.String({ minLength: 1, maxLength: 100, title: '企业名称' }),
  /** A code of the industry list; empty when none was chosen. */
  industry: Type.String({ maxLength: 20 }),
  scale: Type.String({ maxLength: 50, title: '规模' }),
  phone,
  code,
  password: Type.String({ minLength: 6, maxLength: 200, title: '密码' }),
  name: Type.String({ minLength: 1, maxLength: 50, title: '管理员姓名' }),
  /** The service provider who brought the company. */
  agentCode: Type.String({ maxLength: 50, title: '推荐码' }),
  province: Type.String({ minLength: 1, maxLength: 20, title: '所在省份' }),
  city: Type.String({ maxLength: 50, title: '城市/区县' }),
  ...Type.Partial(Device).properties,
})
export type Registration = Static<typeof Registration>

export interface WaysInApi {
  /** Sends a six-digit code that lives for five minutes and works once. `msg` says where it is, if not on the phone. */
  'POST /auth/sendcode': { open: true; body: Phone; data: null; beside: { msg: string } }
  'POST /auth/resetpwd': { open: true; body: NewPassword; data: null }
  'POST /auth/changephone': { body: NewPhone; data: { phone: string } }
  'POST /auth/newphone': { body: PhoneAnswer; data: null }

  'POST /qrlogin/new': { open: true; body: WaitingDevice; data: { ticket: string } }
  /** `?t=` names the ticket. The picture holds what the phone confirms it by, not the ticket itself. */
  'GET /qrlogin/qr': { open: true; data: Blob }
  /** `?ticket=`; the token comes once, after the phone has confirmed. */
  'GET /qrlogin/poll': {
    open: true
    data: { status: 'ok'; token: string } | { status: 'waiting' | 'expired' }
  }
  'POST /qrlogin/scan': { body: Scanned; data: null }

  'POST /company/register': {
    open: true
    body: Registration
    data: Session & {
      /** No service provider brought the company, and the operator is to find it one. */
      inPool: boolean
      /** The phone had an account already, which keeps its password. */
      known: boolean
      agentName: string
    }
  }
}
