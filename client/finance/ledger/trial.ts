/** The trial balance, and the ledger of one of its subjects. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { SubjectLedger, Trial } from '../../../api/finance/ledger/reports'
import { html, link, callout, card, facts, notes, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { row, rows } from '../../kit/records'
import { type Column, table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { newest } from '../../shell/routing/routing'
import { amountText, headLine, signedAmount } from './book-period'

/**
 * What a subject and a part of a subject have in common, so that the trial balance and the
 * breakdown in openLedger can share MOVEMENT.
 */
type Moved = Record<'open' | 'debit' | 'credit', number>

/**
 * The total row in trialBalance is set by position: its six cells match two columns, these three
 * and the closing one. A column added here needs a cell there.
 */
const MOVEMENT: Column<Moved>[] = [
  ['期初', ({ open }) => amountText(open), 'n'],
  ['借方', ({ debit }) => amountText(debit), 'n'],
  ['贷方', ({ credit }) => amountText(credit), 'n'],
]
/**
 * Uses signedAmount, unlike the three columns above. The note under the trial balance explains
 * what a negative closing balance means.
 */
const endOf = ({ end }: { end: number }) => html`<b>${signedAmount(end)}</b>`

/**
 * The verdict comes from `balanced` in the reply. The total row fills in debit and credit only and
 * leaves opening and closing blank.
 */
export function trialBalance({ list, total, balanced }: Trial, period: string) {
  return [
    card('科目余额表', [
      headLine(`${list.length} 个科目`, period, '单位：元'),
      table(
        list,
        [
          ['科目', ({ code }) => code],
          ['名称', ({ code, name }) => link(name, () => openLedger(code, period)), 'name'],
          ...MOVEMENT,
          ['期末', endOf, 'sum'],
        ],
        {
          none: may(BOOKKEEPING) ? '本期无发生额，请先录入凭证' : '本期无发生额',
          total: ['合计', '', '', amountText(total.debit), amountText(total.credit), ''],
        },
      ),
    ]),
    balanced ? callout('✔ 借贷合计相等，账务平衡', 'green') : callout('✖ 借贷不平', 'red'),
    notes('点科目名称查看明细账。期末为负数表示该科目出现逆向余额（如库存商品未录期初却已结转成本）。'),
  ]
}

/**
 * Fetches one subject's entries for the period when its name is clicked. On failure a toast
 * appears and no sheet opens.
 */
async function openLedger(code: string, period: string) {
  const reply = await newest(`ledger ${code}`, apiGet(`/fin/ledger?period=${period}&code=${code}`))
  if (!reply.ok) return toast('加载失败', false)
  const { name, open, list, end, parts } = reply.data
  // The breakdown follows the closing balance only if the subject has parts; a part without a name
  // is listed as 未注明.
  const content = () => [
    headLine(`科目 ${code}`),
    facts(['期初余额', amountText(open)]),
    rows(list, entryRow, '本期无发生'),
    facts(['期末余额', html`<b>${amountText(end)}</b>`]),
    parts.length > 0 &&
      table(parts, [['明细', ({ name }) => name || '未注明', 'name'], ...MOVEMENT, ['期末', endOf, 'sum']]),
  ]
  sheet(`${name} 明细账`, content, { id: 'finLedger' })
}

/**
 * Shows one side of an entry: the debit if it isn't 0, otherwise the credit. A debit of -50
 * therefore still shows as a debit.
 */
function entryRow({ vno, vdate, summary, debit, credit, bal }: SubjectLedger['list'][number]) {
  return row({
    title: `${vno} · ${vdate}`,
    text: [summary || '—', debit ? `借 ${amountText(debit)}` : `贷 ${amountText(credit)}`],
    end: `余 ${amountText(bal)}`,
  })
}
