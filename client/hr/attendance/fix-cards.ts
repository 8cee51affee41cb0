/** Fix cards: asking to have a missed punch counted. */
import type { Status } from '../../../api/approval/documents/record'
import { button, card, empty, note } from '../../kit/page'
import { FIX_PERIODS } from '../../../api/hr/choices'
import type { FixCard } from '../../../api/hr/punch-requests'
import { dayText } from '../../../api/times'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, to } from '../../shell/routing/routing'
import { mayCorrect, stateTag, verdictButtons, waitingAmong } from '../employees-in-sight'

/**
 * Lets employees ask for a missed punch to be counted, and lets approvers decide on such requests
 * or correct them afterwards. The first page posts a request and lists the user's own; the second
 * lists a window of requests that can be extended backwards, with the buttons of each row
 * depending on the request.
 */
export async function vFixCard() {
  const [mine] = await ready([], apiGet('/att/fix/mine'))
  // Today is both the starting date and the latest one allowed, since a punch cannot have been
  // missed in the future.
  const entry = form({
    date: field.date('补卡日期', { value: dayText(), max: dayText(), required: true }),
    period: field.one('补卡时段', FIX_PERIODS, { value: '上班卡', required: true }),
    reason: field.text('补卡原因', { hint: '如 忘记打卡 / 手机没电', max: 500, required: true }),
  })
  const ownRow = ({ date, period, st, reason, id }: FixCard) =>
    row({ key: id, title: `${date} · ${period}`, mark: stateTag(st), text: `原因：${reason} ｜ 单号 ${id}` })
  drawPage(
    { back: backTo('返回考勤', 'vAtt'), title: '补卡申请', sub: '漏打卡申诉 · 需审批' },
    entry.panel('提交补卡申请', (values) =>
      saved(apiPost('/att/fix/submit', values), {
        alert: true,
        done: ({ id }) => `补卡申请已提交\n单号 ${id}\n等待审批`,
      }),
    ),
    card(`我的补卡记录（${mine.length}）`, rows(mine, ownRow, '暂无补卡记录')),
  )
}

/**
 * Shared across visits to the approval page: its newest value sets how much is asked for, and its
 * more method draws the button for going further back.
 */
const cardsReach = reach()

/**
 * The waiting count in the heading covers the rows loaded in the present window.
 */
export async function vFixApprove() {
  const [cards] = await ready([], windowOf('fixCards', { newest: cardsReach.newest }))
  drawPage(
    {
      back: backTo('返回考勤统计', 'vAttStat'),
      title: '补卡审批',
      sub: `待审批 ${waitingAmong(cards.rows)} 单`,
    },
    rows(
      cards.rows,
      cardRow,
      empty('暂无补卡记录', [
        note('员工提交的补卡申请在这里审批'),
        button('补卡申请', to('vFixCard'), 'small main'),
      ]),
    ),
    cardsReach.more('查看更早的记录', cards.more),
  )
}

/**
 * The correction button is a second choice: it is considered only when verdictButtons returns null
 * or undefined, and then needs mayCorrect.
 */
function cardRow(fix: FixCard) {
  const { id, name, dept, st, date, period, reason } = fix
  // Takes the state as a parameter of its own, so the message can name the new verdict instead of
  // the state the row was drawn with.
  const told = (st: Status) => `${st}：${name} ${date}`
  return row({
    key: id,
    title: `${name} · ${dept}`,
    mark: stateTag(st),
    text: [`${date} ｜ 补${period} ｜ 原因：${reason}`, `单号 ${id}`],
    buttons:
      verdictButtons(fix, '/att/fix/decide', told) ??
      (mayCorrect(fix) && button('更正', () => correctCard(fix), 'small')),
  })
}

/**
 * The date is deliberately not required: clearing it says that no punch was missed, as the note
 * under the field explains. The period must still be chosen.
 */
function correctCard({ id, name, date, period }: FixCard) {
  const right = form({
    date: field.date('补卡日期', { value: date, max: dayText(), note: '没有漏打卡的，清空日期' }),
    period: field.one('补卡时段', FIX_PERIODS, { value: period, required: true }),
  })
  right.sheet(`更正 ${name} 的补卡`, '保存', (values) =>
    saved(apiPost('/att/fix/correct', { id, ...values }), { done: '已更正' }),
  )
}
