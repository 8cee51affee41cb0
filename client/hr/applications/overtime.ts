/** Overtime: workers ask for it and exchange it for days off, supervisors decide. */
import { type Status, stateOf } from '../../../api/approval/documents/record'
import { HOURS_A_DAY } from '../../../api/hr/choices'
import type { Overtime } from '../../../api/hr/requests'
import { round } from '../../../api/money'
import { dayText } from '../../../api/times'
import { button, card, panel, empty, note, twoLines } from '../../kit/page'
import { menu, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { may, state } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage } from '../../shell/routing/routing'
import { backToHr, figure, mayCorrect, outcome, stateTag, verdictButtons } from '../employees-in-sight'

/**
 * Lives outside vOvertime, so it outlasts a single drawing of the page. Its newest value goes into
 * the request for the window, and its more method draws the control for older records.
 */
const overtimeReach = reach()

/**
 * Serves two kinds of user through one page. Those with 'hr.view' get the window of requests to
 * decide, others their own list. The credit panel and the request form are left out for a decider
 * unless the role is 'staff', so staff who hold 'hr.view' see the approvals and can still ask for
 * overtime themselves.
 */
export async function vOvertime() {
  const decides = may('hr.view')
  const [{ credit }, requests] = await ready(
    [],
    apiGet('/hr/balance'),
    decides ? windowOf('overtime', { newest: overtimeReach.newest }) : ownOvertime(),
  )
  drawPage(
    {
      back: decides ? backToHr() : undefined,
      title: decides ? '加班审批' : '加班申请',
      sub: decides ? '审批加班单' : '提交加班 · 查看记录',
    },
    decides && state.role !== 'staff' ? [] : [creditCard(credit), requestForm()],
    card(
      decides ? '待审批加班单' : '我的加班记录',
      rows(
        requests.rows,
        overtimeRow,
        empty('暂无加班记录', decides && note('员工提交的加班申请在这里审批')),
      ),
    ),
    overtimeReach.more('查看更早的记录', requests.more),
  )
}

/**
 * Gives the user's own list the same shape as a window, rows and more, so that vOvertime can draw
 * either without a further test. more is false because this list comes whole. A failed reply is
 * passed on unchanged for ready to deal with.
 */
async function ownOvertime() {
  const reply = await apiGet('/hr/ot/mine')
  return reply.ok ? { ...reply, data: { rows: reply.data, more: false } } : reply
}

function creditCard(credit: number) {
  // A credit of 20 hours at 8 hours a day shows as 2.5, and 16 hours as 2.0, because toFixed keeps
  // the decimal. The wording names 8 hours outright, so it must be changed together with
  // HOURS_A_DAY.
  const inDays = note(
    `≈ ${round(credit / HOURS_A_DAY, 1).toFixed(1)} 天（8 小时 = 1 天）；已计薪的加班不能再兑换，已兑换的不再计薪`,
  )
  return panel(
    figure(
      '可兑换调休',
      `${credit} 小时`,
      inDays,
      button('兑换调休', () => exchangeOvertime(credit), 'small'),
    ),
  )
}

function requestForm() {
  const entry = form({
    date: field.date('加班日期', { value: dayText(), required: true }),
    hours: field.number('加班时长（小时）', { hint: '如 3', required: '请填写加班时长' }),
    reason: field.text('加班事由', { hint: '如 旺季赶单', max: 500 }),
  })
  return entry.panel('提交加班申请', (values) =>
    saved(apiPost('/hr/ot/submit', values), {
      alert: true,
      done: ({ no, date, hours }) => `加班申请已提交\n单号：${no}\n${date}　${hours} 小时`,
    }),
  )
}

function overtimeRow(request: Overtime) {
  const { no, name, dept, st, date, hours, reason } = request
  // The parameter hides the row's own st on purpose of scope: the message follows the status
  // handed in, not the one the row was drawn with. The hours gained are mentioned only if that
  // status counts as passed.
  const told = (st: Status) =>
    outcome(`${name} 加班单`, st) + (stateOf(st).passed ? `，可兑换调休 +${hours} 小时` : '')
  // The correction button is a fallback: it is considered only where verdictButtons gives null or
  // undefined, and then only if mayCorrect allows it.
  return row({
    title: `${name} · ${dept}`,
    mark: stateTag(st),
    text: [`${date}　${hours} 小时`, reason, `单号 ${no}`],
    buttons:
      verdictButtons(request, '/hr/ot/decide', told) ??
      (mayCorrect(request) && button('更正', () => correctOvertime(request), 'small')),
  })
}

/**
 * Starts from the recorded date and hours and sends both back along with the number, which is not
 * a field of the form. Zero is allowed and means that no overtime was worked.
 */
function correctOvertime({ no, name, date, hours }: Overtime) {
  const right = form({
    date: field.date('加班日期', { value: date, required: true }),
    hours: field.number('加班时长（小时）', { value: hours, min: 0, required: true, note: '没有加班的填 0' }),
  })
  right.sheet(`更正 ${name} 的加班`, '保存', (values) =>
    saved(apiPost('/hr/ot/correct', { no, ...values }), { done: '已更正' }),
  )
}

/**
 * Exchanges whole days only. With 20 hours of credit and 8 hours a day, days is 2, hours is 16 and
 * the menu announces 4 hours left. With 7 hours days is 0, and the user gets a message instead of
 * the menu.
 */
function exchangeOvertime(credit: number) {
  const days = Math.floor(credit / HOURS_A_DAY)
  if (!days) return say(`可兑换调休不足\n当前 ${credit} 小时，至少 8 小时（1 天）才可兑换`)
  const hours = days * HOURS_A_DAY
  // Runs once the menu is confirmed. It sends the days, not the hours, and the closing message
  // takes the remaining credit from the reply, whose credit hides the outer one.
  const doExchange = () =>
    saved(apiPost('/hr/ot/exchange', { days }), {
      alert: true,
      done: ({ quota, credit }) =>
        `已兑换 ${days} 天调休\n当前调休额度：${quota.comp.total} 天\n剩余可兑换：${credit} 小时`,
    })
  return menu(
    twoLines(
      `将 ${hours} 小时加班兑换为 ${days} 天调休？`,
      `兑换后计入调休额度，剩余 ${round(credit - hours)} 小时`,
    ),
    [[`确认兑换 ${days} 天`, doExchange]],
  )
}
