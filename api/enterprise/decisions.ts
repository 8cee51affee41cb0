/** What waits for the platform's operator: real names, companies and applications to become a service provider. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, OneOf, Text } from '../schemas'

export const Verdict = Type.Object({
  kind: OneOf('类型', ['person', 'company', 'provider']),
  id: Type.Integer(),
  /** As the list gave it. What has changed since then is not decided unseen. */
  version: Text('版本'),
  pass: Type.Boolean(),
  remark: Type.Optional(Text('驳回原因', 200)),
  /** To pass a real name: the number on the card that the reviewer has seen. The stored one is never sent out. */
  idno: Type.Optional(Text('身份证号', 30)),
})
export type Verdict = Static<typeof Verdict>

export interface Case extends Pick<Verdict, 'kind' | 'id' | 'version'> {
  name: string
  at: string
  /** The stage of a provider's application. */
  stage?: string
  facts: [label: string, value: string][]
}

/** A provider's way into the centre. The password is told this once. */
export interface Credentials {
  account: string
  password: string
}

export interface DecisionsApi {
  /** The cases that have waited longest come first. */
  'GET /operator/cases': {
    data: { cases: Case[]; providers: { id: number; name: string; phone: string; code: string }[] }
  }
  /** `?kind=company&id=7`: the pictures that came with a case. */
  'GET /operator/papers': { data: string[] }
  'POST /operator/decide': { body: Verdict; data: Credentials | null }
  'POST /operator/provider/password': { body: ById; data: Credentials }
}
