import { type Static, Type } from '@sinclair/typebox'
import { Adding, Filled, Picture, Positive, Text } from '../../schemas'

/** What was paid for a document, with screenshots as the proof. */
export const Payout = Type.Object({
  amt: Positive('实付金额'),
  date: Filled('打款日期', 10),
  way: Filled('付款方式', 20),
  serial: Text('付款流水号'),
  imgs: Type.Array(Picture('打款凭证截图'), { minItems: 1, maxItems: 3, title: '打款凭证截图' }),
})
export type Payout = Static<typeof Payout>

/** `amt` is what the claim has been paid so far. */
export const RestOfPayout = Adding(
  { amt: Type.Number({ title: '已打款' }) },
  Type.Object({ no: Filled('单号'), proof: Payout }),
)
