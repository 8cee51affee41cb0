/**
 * Vouchers that may book one event twice. Whoever can't read vouchers learns nothing of them: their entry is booked, and the
 * accountant says here whether it was the same.
 */
import { type Alike, type AlikeApi, Decided } from '../../../api/finance/ledger/alike'
import { toYuan } from '../../../api/money'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { EDIT, READ } from './requests'
import { type Booked, givesWay, twinKey, twinOf } from './same-voucher'
import { giveWay, linesOf } from './vouchers'

/**
 * Reads the open pairs from `fin_alike` and settles them one at a time. `alikeVouchers` serves
 * both endpoints: a row is the later voucher, with `earlier` holding the id of the other. The list
 * loads that other voucher to show the two side by side. The decision rebuilds the later voucher
 * as a draft, puts the answer into the entry before `twinOf` looks at it, and then drops the pair.
 */
type Pair = Booked & { earlier: number }

/** The pairs that both still stand, the later voucher of each. */
export const alikeVouchers = ({ sql, session }: InCompany) => sql<Pair>`
  select voucher.id, voucher.vno, voucher.vdate, voucher.summary, voucher.source, voucher.source_key, voucher.names,
    voucher.by_id, voucher.by_name, voucher.road, earlier
  from fin_alike as pair join fin_vouchers as voucher on voucher.company = pair.company and voucher.id = pair.voucher
  join fin_vouchers as other on other.company = pair.company and other.id = pair.earlier
  where pair.company = ${session.company} and voucher.undone = 0 and other.undone = 0 order by voucher.id desc`

export const alike: Endpoints<AlikeApi> = {
  'GET /fin/alike': {
    right: READ,
    async run(reading) {
      const { sql, session } = reading
      const pairs: Alike[] = []
      for (const later of await alikeVouchers(reading)) {
        const [earlier] =
          await sql<Booked>`select id, vno, vdate, summary, source, source_key, by_name from fin_vouchers
          where company = ${session.company} and id = ${later.earlier}`
        // The amount shown is the largest single debit of the later voucher, not its total: debits
        // of 90,000 and 11,700 show as 90,000.
        const held = (await linesOf(reading, later.id)).map(({ debit }) => debit)
        const entries = [earlier!, later].map(({ id, vno, vdate, summary, by_name }) => {
          return { id, vno, vdate, summary, by_name }
        }) as Alike['entries']
        pairs.push({ id: later.id, amount: toYuan(Math.max(...held)), entries, givesWay: givesWay(earlier!) })
      }
      return pairs
    },
  },

  'POST /fin/alike/decide': {
    right: EDIT,
    body: Decided,
    async run(change, { id, same }) {
      // Searches the same rows as the list, so a pair that was decided meanwhile, or of which one
      // voucher was undone, is refused.
      const pair = (await alikeVouchers(change)).find((each) => each.id === id) ?? refuse('这两笔已经处理过')
      const { source, vno, vdate: date, summary, earlier } = pair
      const draft = { source, date, summary, names: JSON.parse(pair.names), lines: await linesOf(change, id) }
      const answers = { [twinKey(earlier)]: same ? ('same' as const) : ('other' as const) }
      const entry = { ...change.entry!, answers }
      const twin = await twinOf({ ...change, entry }, draft, earlier)
      // The callback hands over the later voucher, which is already booked, instead of posting
      // another.
      if (twin) await giveWay(change, twin, draft, async () => ({ id, vno }))
      // Runs for either answer. Otherwise a pair that was found to be different would come back to
      // the list.
      await change.sql`delete from fin_alike where company = ${change.session.company} and voucher = ${id}`
      await audit(change, same ? '合并重复凭证' : '确认不是重复凭证', `${vno} ${summary}`)
    },
  },
}
