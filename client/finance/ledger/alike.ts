/** Vouchers that may book one event twice: the accountant says whether they do. */
import type { Alike } from '../../../api/finance/ledger/alike'
import { yuan } from '../../../api/money'
import { button, notes, dotted } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { row, rows } from '../../kit/records'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'

/**
 * Shows pairs of vouchers and posts the accountant's answer for each. After an answer the sheet
 * closes and `settleAlike` runs again, so the next list comes fresh from the back end. The round
 * ends when no pair is left, and the page behind is redrawn then.
 */
export async function settleAlike(): Promise<unknown> {
  const pairs = await loaded(apiGet('/fin/alike'))
  if (!pairs) return
  // A colleague has settled them meanwhile.
  if (!pairs.length) return redraw()
  return sheet(
    '是同一笔吗？',
    (box) => {
      const decide = (id: number, same: boolean) =>
        saved(apiPost('/fin/alike/decide', { id, same }), {
          done: same ? '已合并为一笔' : '两笔都保留',
          // The old sheet goes first, because the next round may open another under the same id.
          next: () => (box.close(), settleAlike()),
        })
      return [
        rows(pairs, (pair) => pairRow(pair, decide)),
        notes(
          '同一笔：手工或发票登记的凭证冲销，由单据的凭证代替',
          '两笔都来自单据时，请在原页面撤回重复的那笔',
        ),
      ]
    },
    { id: 'finAlike' },
  )
}

/**
 * Merging is offered only where `givesWay` is set. Any other pair can just be kept as two here,
 * and the notes under the list say where to withdraw a double.
 */
const pairRow = ({ id, amount, entries, givesWay }: Alike, decide: (id: number, same: boolean) => unknown) =>
  row({
    key: id,
    title: yuan(amount),
    text: entries.map(({ vno, vdate, summary, by_name }) => dotted(summary || '凭证', vno, vdate, by_name)),
    buttons: [
      button('另外的', () => decide(id, false), 'small'),
      givesWay && button('同一笔', () => decide(id, true), 'small'),
    ],
  })
