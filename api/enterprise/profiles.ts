import { type Static, Type } from '@sinclair/typebox'
import { Mobile } from '../schemas'
import type { Company, User } from '../shell/session'

/** A picture that the client has scaled, as a data address. */
export const Picture = (title: string) =>
  Type.String({ pattern: '^data:image/(png|jpeg|webp);base64,', title })

/** What everyone owns in their profile. Without `avatar` the stored one stays. */
export const ProfileEdit = Type.Object({
  name: Type.String({ title: '昵称' }),
  avatar: Type.Optional(Picture('头像')),
})
export type ProfileEdit = Static<typeof ProfileEdit>

const line = (title: string, maxLength = 100) => Type.Optional(Type.String({ maxLength, title }))

/** What a company keeps about itself. `industry` is its own text, apart from the industry it was registered for. */
const details = {
  license_no: line('统一社会信用代码'),
  industry: line('所属行业'),
  scale: line('企业规模'),
  contact_name: line('联系人'),
  contact_phone: line('联系电话'),
  address: line('企业地址', 200),
}

/** Fields that aren't sent stay as they are. */
export const CompanyEdit = Type.Object(
  {
    name: line('企业名称'),
    shortName: line('企业简称', 50),
    ...details,
    logo: Type.Optional(Picture('Logo')),
  },
  { additionalProperties: false },
)
export type CompanyEdit = Static<typeof CompanyEdit>

export interface CompanyProfile extends Record<keyof typeof details, string> {
  name: string
  shortName: string
  logo: string
  /** 0 not verified, 1 under review, 2 verified, 3 refused. */
  verifyStatus: number
  /** Why the verification was refused. */
  verify_remark: string
  verify_at: string
  has_license: boolean
  has_letter: boolean
  /** The platform has an operator who verifies companies. */
  verifyEnabled: boolean
}

/** The gateway's template with its parameters: a code that only tests the way to a phone. */
export const TestSms = Type.Object({
  phone: Mobile,
  params: Type.Object({ code: Type.String({ pattern: '^\\d{6}$', title: '验证码' }) }),
})
export type TestSms = Static<typeof TestSms>

export interface ProfilesApi {
  /** Both changes answer what `GET /me` answers from now on. */
  'POST /me/profile': { body: ProfileEdit; data: { user: User; company: Company } }
  'GET /company/profile': { data: CompanyProfile }
  'POST /company/profile': { body: CompanyEdit; data: { user: User; company: Company } }
  'POST /sms/send': { body: TestSms; data: null }
}
