import { type Static, Type } from '@sinclair/typebox'

/** The server's role of a member: what it may do beyond its permissions. */
export const SERVER_ROLES = ['admin', 'manager', 'staff'] as const
export type ServerRole = (typeof SERVER_ROLES)[number]

export interface Company {
  id: number
  name: string
  shortName: string
  logo: string
  industry: string
  isPlatform: boolean
}

export interface User {
  id: number
  name: string
  /** The address of a picture; empty while there is none. */
  avatar: string
  role: ServerRole
  account: string
  phone: string
  /** A number that a colleague has entered. It signs the user in only once they have confirmed it. */
  newPhone?: string
  dept: string
  pos: string
  /** The password is an initial one, which the person is still to replace. */
  mustChange: boolean
  /** An administrator has let the user see prices, costs and amounts. Administrators always do. */
  seePrice?: boolean
  /** 1 while the legal name is under review, 2 once it is verified. */
  realname?: number
  realnameName?: string
}

export interface Session {
  token: string
  company: Company
  user: User
}

interface CompanyChoice {
  id: number
  name: string
  shortName: string
  role: ServerRole
  isDefault: boolean
}

/** A user of several companies picks one; the ticket stands for the password that was just checked. */
export interface ChoiceNeeded {
  needSelect: true
  ticket: string
  companies: CompanyChoice[]
}

export interface Invite {
  /** Works once; empty, like all the rest, until an SMS code has proven that the phone is the invited person's. */
  id: string
  company: string
  dept?: string
  name?: string
  /** The invited person has an account with a password of their own, and needs no new one. */
  known?: boolean
}

const device = {
  device_type: Type.Union([Type.Literal('phone'), Type.Literal('tablet'), Type.Literal('pc')]),
  device_id: Type.String({ maxLength: 100 }),
  device_name: Type.String({ maxLength: 100 }),
}
export const Device = Type.Object(device)
export type Device = Static<typeof Device>

export const Login = Type.Union([
  Type.Object({
    loginType: Type.Literal('password'),
    account: Type.String({ minLength: 1, maxLength: 100, title: '账号' }),
    password: Type.String({ minLength: 1, maxLength: 200, title: '密码' }),
    ...device,
  }),
  Type.Object({
    loginType: Type.Literal('sms'),
    phone: Type.String({ maxLength: 20 }),
    code: Type.String({ maxLength: 20 }),
    ...device,
  }),
])
export type Login = Static<typeof Login>

export const Pick = Type.Object({ ticket: Type.String(), companyId: Type.Integer(), ...device })
export type Pick = Static<typeof Pick>

export const Accept = Type.Object({
  inviteId: Type.String(),
  /** For the account that the invited person doesn't have yet. */
  password: Type.Optional(Type.String({ minLength: 6, maxLength: 200, title: '密码' })),
})
export type Accept = Static<typeof Accept>

export const Switch = Type.Object({ companyId: Type.Integer() })
export type Switch = Static<typeof Switch>

interface MyCompany {
  id: number
  name: string
  role: ServerRole
  officialTag: string
  /** Above 0 for a service provider's company. */
  agentId: number
  /** 2 once the company is verified. */
  verifyStatus: number
}

export interface SessionApi {
  'POST /auth/login': {
    open: true
    body: Login
    data: Session | ChoiceNeeded
    beside: { needJoin: true; invite: Invite }
  }
  'POST /auth/pick': { open: true; body: Pick; data: Session }
  'POST /invite/accept': { open: true; body: Accept; data: Session }
  'POST /auth/switch': { body: Switch; data: Session }
  'POST /auth/logout': { data: null }
  'GET /auth/mycompanies': { data: MyCompany[] }
  'GET /me': { data: { user: User; company: Company } }
}
