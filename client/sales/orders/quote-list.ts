/** The submitted quotes. A decision here is the user's step in the quote's approval flow. */
import { QUOTE_DECIDING } from '../../../api/sales/orders/duties'
import { isMyTurn, stateOf } from '../../../api/approval/documents/record'
import { namesOf } from '../../../api/approval/flows'
import type { Stored } from '../../../api/records'
import { roundedYuan } from '../../../api/money'
import { bareName } from '../../../api/names'
import { marginText } from '../../../api/sales/orders/quote-rules'
import { loadDocument } from '../../approval/documents/detail/document'
import { button, decision, callout, empty, dotted } from '../../kit/page'
import { askText, say } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { myName, myUser, may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, show, to } from '../../shell/routing/routing'

/**
 * Lives outside the screen function, so the reach chosen by the user is still known when the
 * screen is drawn again.
 */
const quotesReach = reach()

export async function vQuoteList() {
  const [quotes] = await ready([], windowOf('quotes', { newest: quotesReach.newest }))
  // Counts within the loaded window, so older quotes enter the number only once they are shown.
  const waiting = quotes.rows.filter(({ st }) => stateOf(st).waits).length
  drawPage(
    {
      back: backTo('返回 ERP', 'vErp'),
      title: '报价审批',
      tools: !!waiting && tag(`${waiting} 单待审批`, 'amber'),
    },
    rows(quotes.rows, quoteRow, empty('暂无报价', button('智能报价', to('vQuote'), 'small main'))),
    quotesReach.more('查看更早的报价', quotes.more),
    !may(QUOTE_DECIDING) && callout('审批权限仅管理层拥有，当前为查看模式。', 'gray'),
  )
}

function quoteRow({ no, st, cus, prod, real, cost, by, byId }: Stored<'quotes'>) {
  const decides = may(QUOTE_DECIDING)
  const readsAll = may({ role: 'manager', module: 'appr', edit: true })
  // A row without `byId` can be matched only by the submitter's name, which is first reduced with
  // `bareName`.
  const isMine = byId ? byId === myUser().id : bareName(by) === myName()
  const { colour, waits } = stateOf(st)
  // Cost and margin are for those who may decide. A quote without a recorded cost shows just its
  // price.
  const margin = decides && cost !== undefined && `成本 ${roundedYuan(cost)} · 毛利 ${marginText(real, cost)}`
  // Built for each row but attached only where the user may decide and the quote still waits.
  const answers = decision(
    ['驳回', () => decideQuote(no, false)],
    ['通过', () => decideQuote(no, true)],
    'small',
  )
  return row({
    title: no,
    mark: tag(st, colour),
    text: [`${cus} · ${prod}`, dotted(`实际报价 ${roundedYuan(real)}`, margin), `提交人：${by}`],
    buttons: decides && waits ? answers : undefined,
    // Whoever takes no part in its document can't open it.
    open: decides || readsAll || isMine ? () => show('vDocTrace', no) : undefined,
  })
}

/**
 * Reads the document first, because the row lacks the approval step and the people whose turn it
 * is. A refused load ends here with its message.
 */
async function decideQuote(no: string, ok: boolean) {
  const doc = await here(loadDocument(no))
  if (!doc.ok) return say(doc.msg || '加载失败')
  const { st, nodes, cur } = doc.data
  // The right to decide isn't enough: while the quote waits, it must be this user's turn.
  // Otherwise the message names those it waits for.
  if (stateOf(st).waits && !isMyTurn(doc.data, myUser().id ?? 0))
    return say(`报价单 ${no} 正等待 ${namesOf(nodes[cur]?.users ?? [])} 审批，当前不是由您审批`)
  const op = ok ? '同意' : await askText('驳回原因')
  // `null` means that no reason was given and the refusal is dropped before anything is sent.
  if (op === null) return
  // The step read above goes along, so the decision names the step that the user was shown.
  await saved(apiPost('/approval/decide', { no, step: doc.data.step, ok, op }), {
    alert: true,
    // This `st` is the state after the decision. If it still waits, others have to approve;
    // otherwise the new state itself is the message.
    done: ({ st }) => `报价单 ${no} ${stateOf(st).waits ? '已同意，等待后续审批' : st}`,
  })
}
