/** People and companies prove who they are. The platform's operator decides. */
import { type Static, Type } from '@sinclair/typebox'
import { Picture, Text } from '../schemas'

export const RealNameClaim = Type.Object({ name: Text('真实姓名', 50), idno: Text('身份证号', 30) })
export const Face = Type.Object({ img: Picture('人脸照片') })

/** A picture that isn't sent stays as it is on file. */
export const Papers = Type.Object({
  bizLicenseImg: Type.Optional(Picture('营业执照', 8_000_000)),
  authLetterImg: Type.Optional(Picture('授权书', 8_000_000)),
})

export interface RealName {
  /** 0 not verified, 1 under review, 2 verified. */
  status: number
  name: string
  /** When it was verified. */
  at: string
  /** Why the last claim was refused. */
  remark: string
  /** The platform has an operator who decides. */
  enabled: boolean
}

export interface VerificationApi {
  'GET /me/realname': { data: RealName }
  'POST /me/realname': { body: Static<typeof RealNameClaim>; data: null }
  'GET /me/face': { data: { has: boolean } }
  'POST /me/face': { body: Static<typeof Face>; data: null }
  'POST /company/verify': { body: Static<typeof Papers>; data: null }
}
