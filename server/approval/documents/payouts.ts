/** What was paid too little gets the rest. */
import { unpaidRest } from '../../../api/approval/claims'
import type { DecisionsApi } from '../../../api/approval/documents/decisions'
import { type Payout, RestOfPayout } from '../../../api/approval/documents/payouts'
import { round, yuan } from '../../../api/money'
import { instantOf, timeText } from '../../../api/times'
import { keepPictures } from '../../base/files'
import type { Acting } from '../../base/lists'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { notify } from '../../messaging/notices'
import { tellPayout } from './door'
import { saveDocument, withHours } from './store'
import { readerOf, seenDocument, shownTo } from './who-sees'

export const payouts: Endpoints<Pick<DecisionsApi, 'POST /approval/pay-rest'>> = {
  'POST /approval/pay-rest': {
    right: 'member',
    body: RestOfPayout,
    limit: 14_000_000,
    // The amount is the total paid so far, first payment and later ones together. Without a
    // `payProof` the answer is falsy.
    async stands(change, { no }) {
      const { payProof } = await seenDocument(change, no)
      return payProof && { amt: payProof.amt, why: `该单据已打款 ${yuan(payProof.amt)}` }
    },
    async run(change, body) {
      const { user, name: by } = change.session
      const before = await seenDocument(change, body.no)
      const { no, type, byId, payProof, log } = before
      const unpaid = unpaidRest(before, user)
      if (!payProof || !unpaid) return refuse('没有您要补付的金额')
      const paid = { ...(await proofOf(change, body.proof)), by }
      // `proofOf` has already rounded the amount, so with 400 unpaid, 400 passes and 400.01 is
      // refused.
      if (paid.amt > unpaid) refuse(`只差 ${yuan(unpaid)} 没有打款，不能多付`)
      // Only the sum and the pictures grow: 600 and then 400 give 1000. Date, way, serial and
      // payer remain those of the first payment, so this one's are kept in the log entry below.
      const all = { ...payProof, amt: round(payProof.amt + paid.amt), imgs: [...payProof.imgs, ...paid.imgs] }
      const op = `补付 ${yuan(paid.amt)}，${paid.way} ${paid.date} ${paid.serial}`.trim()
      const entry = { node: '补付', user: by, userId: user, ok: true, op, at: timeText() }
      // The entry has to go last, because `saveDocument` stores only the steps beyond the number
      // it already has.
      const doc = withHours({ ...before, payProof: all, log: [...log, { kind: 'decision', ...entry }] })
      await saveDocument(change, doc)
      // This gets the new payment alone, not the total in `doc`.
      await tellPayout(change, doc, paid)
      await notify(change, byId, `💰 《${type}》已补付 ${yuan(paid.amt)}`, `单号 ${no}`, '审批', no)
      await audit(change, '补付余款', `${no} ${yuan(paid.amt)}`)
      return shownTo(await readerOf(change), doc)
    },
  },
}

/**
 * Properties are evaluated in order, so a missing date or an amount that rounds to zero is refused
 * before any picture is stored.
 */
export async function proofOf(change: Acting, { amt, date, way, serial, imgs }: Payout) {
  if (!instantOf(date)) refuse('请填写打款日期')
  return {
    amt: round(amt) || refuse('请填写实付金额'),
    date,
    way,
    serial,
    imgs: await keepPictures(change, imgs),
  }
}
