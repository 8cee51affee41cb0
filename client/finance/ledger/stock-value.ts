/** The voucher that brings 原材料 to what the stock has cost. */
import { REST_SUBJECTS } from '../../../api/finance/ledger/subjects'
import { sum, yuan } from '../../../api/money'
import { ymd } from '../../kit/dates'
import { sheet } from '../../kit/dialogs'
import { seenOf } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { callout, facts, notes } from '../../kit/page'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'

/**
 * Typed by REST_SUBJECTS, so a code added there won't compile until it is described here.
 */
const BELONGS: Record<(typeof REST_SUBJECTS)[number], string> = {
  6401: '主营业务成本（手工出库、客户退货、供应商折让、旧价格）',
  6602: '管理费用（损耗、自用）',
  6711: '营业外支出（火灾、被盗等损失）',
  2202: '应付账款（手工入库的货还没有记账、退回供应商）',
  4104: '利润分配（期初库存没有导入期初余额）',
}

/**
 * Shows how the gap is made up and posts the chosen subject with the gap that was seen. It asks
 * for a subject only if part of the gap has no known cause.
 */
export async function settleStock(): Promise<unknown> {
  const shown = await loaded(apiGet('/fin/stock/gap'))
  if (!shown) return
  const { worth, booked, gap, causes, rests } = shown
  // A colleague has settled it meanwhile.
  if (!causes.length && !rests.length) return redraw()
  // The net of all months, whose sign decides the proposal below. Rests of -300 and 100 give -200,
  // so 6401 is preselected; with a net of 0 or more the user has to choose.
  const rest = sum(rests, ({ amount }) => amount)
  // Names the month only if it is over: in May 2024, an item of 2024-04 carries its month and one
  // of 2024-05 doesn't. Text comparison suffices because year-month strings sort by date.
  const ofMonth = (month: string, what: string) => (month < ymd().slice(0, 7) ? `${month} ${what}` : what)
  const chosen = form({
    rest: field.select(
      '其余部分记入',
      REST_SUBJECTS.map((code) => [code, `${code} ${BELONGS[code]}`] as const),
      { value: rest < 0 ? '6401' : undefined, required: true, when: () => rests.length > 0 },
    ),
  })
  const post = (values: typeof chosen.draft, close: () => void) =>
    saved(apiPost('/fin/stock/settle', { rest: values.rest, seen: seenOf(shown, 'gap') }), {
      done: ({ vnos }) => (vnos.length ? `已生成凭证 ${vnos.join('、')}` : '各项相互抵消，无需凭证'),
      // The old sheet has to go before settleStock loads and opens the next one.
      refused: () => (close(), settleStock()),
    })
  return sheet('库存成本调整', (box) => [
    callout(
      `库存的成本 ${yuan(worth)}，原材料和库存商品科目 ${yuan(booked)}，相差 ${yuan(gap)}。每个月一张凭证记平，差额由这些组成：`,
    ),
    facts(
      ...causes.map(
        ({ month, what, code, subject, amount }) =>
          [ofMonth(month, what), `${yuan(amount)} → ${code} ${subject}`] as const,
      ),
      ...rests.map(({ month, amount }) => [ofMonth(month, '其余部分'), yuan(amount)] as const),
    ),
    chosen.view('生成凭证', (values) => post(values, box.close)),
    notes('已经手工记过的部分不会重复', '以前月份的凭证记在那个月的最后一天，本月的记在今天'),
  ])
}
