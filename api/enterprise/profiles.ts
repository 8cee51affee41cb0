import { type Static, Type } from '@sinclair/typebox'
import type { Edit } from '../edits'
import { Filled, Mobile, Picture, Text } from '../schemas'
import type { Company, User } from '../shell/session'

/** What everyone owns in their profile. Without `avatar` the stored one stays. */
export const ProfileEdit = Type.Object({
  name: Type.String({ title: '昵称' }),
  avatar: Type.Optional(Picture('头像')),
})
export type ProfileEdit = Static<typeof ProfileEdit>

/** What a company keeps about itself. `industry` is its own text, apart from the industry it was registered for. */
const details = {
  license_no: Text('统一社会信用代码'),
  industry: Text('所属行业'),
  scale: Text('企业规模'),
  contact_name: Text('联系人'),
  contact_phone: Text('联系电话'),
  address: Text('企业地址', 200),
}

export const CompanyFields = Type.Object({
  name: Filled('企业名称'),
  shortName: Text('企业简称', 50),
  ...details,
  logo: Picture('Logo'),
})
export type CompanyFields = Static<typeof CompanyFields>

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
  'POST /company/profile': { body: Edit<CompanyFields>; data: { user: User; company: Company } }
  'POST /sms/send': { body: TestSms; data: null }
}
