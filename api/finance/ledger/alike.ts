/** Vouchers that may book one event twice, entered by people who couldn't be asked. The accountant says what they are. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Id } from '../../schemas'

export const Decided = Type.Object({ id: Id, same: Type.Boolean({ title: '是同一笔' }) })

interface Entered extends ById {
  vno: string
  vdate: string
  summary: string
  by_name: string
}

/** `id` names the later one. */
export interface Alike extends ById {
  amount: number
  entries: [earlier: Entered, later: Entered]
  /** The earlier one was written by hand, and can give way. Else the record of one of them has to be taken back. */
  givesWay: boolean
}

export interface AlikeApi {
  'GET /fin/alike': { data: Alike[] }
  'POST /fin/alike/decide': { body: Static<typeof Decided>; data: null }
}
