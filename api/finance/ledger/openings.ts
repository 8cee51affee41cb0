/** The balances with which the books begin, in yuan. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, Text } from '../../schemas'
import type { SubjectCode } from './subjects'

export const OpeningText = Adding(
  {
    debit_total: Type.Number({ title: '期初借方合计' }),
    credit_total: Type.Number({ title: '期初贷方合计' }),
  },
  Type.Object({ text: Text('期初余额', 200_000), replace: Type.Boolean() }),
)

export interface OpeningTotals {
  /** The month with whose first day they belong; empty before there are any. */
  period: string
  debit_total: number
  credit_total: number
  balanced: boolean
  diff: number
}

export interface OpeningsApi {
  'GET /fin/opening/list': {
    data: OpeningTotals & { list: { code: SubjectCode; debit: number; credit: number }[] }
  }
  /** The totals are those of all opening balances after the import. Each line of `miss_list` says why it wasn't taken. */
  'POST /fin/opening/import': {
    body: Static<typeof OpeningText>
    data: OpeningTotals & { imported: number; missed: number; miss_list: string[] }
  }
  /** Makes receivables of what customers owed by then, as far as nobody has entered it there. */
  'POST /fin/opening/bill': { data: { billed: number } }
}
