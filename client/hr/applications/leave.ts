/** Asking for leave, deciding on it, and the company's quotas. */
import type { Status } from '../../../api/approval/documents/record'
import { leaveKinds, QUOTA_KEYS, type QuotaKey, QUOTAS } from '../../../api/hr/choices'
import type { Balance, Leave } from '../../../api/hr/requests'
import { typedNumber } from '../../../api/money'
import { dayText } from '../../../api/times'
import { html, actions, button, callout, card, empty, note } from '../../kit/page'
import { today } from '../../kit/dates'
import { askText, say } from '../../kit/dialogs'
import { kpi, kpis, tag, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may, state } from '../../shell/session/user'
import { mirror, windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, show, to } from '../../shell/routing/routing'
import { TEMPLATES } from '../../approval/forms/records'
import {
  backToHr,
  mayCorrect,
  outcome,
  stateTag,
  verdictButtons,
  waitingAmong,
  waitingTag,
} from '../employees-in-sight'

const LEAVE_QUOTAS = mirror('leaveQuota')
/**
 * Shared by the request and the button for older records in vLeaveApprove, which must work on the
 * same reach.
 */
const leavesReach = reach()
/**
 * quotaCard looks colours up by quota key, so each key in QUOTA_KEYS needs an entry here.
 */
const COLOURS = { annual: 'blue', personal: 'amber', sick: 'green', comp: 'pur' } as const

const yearOf = (day: string) => day.slice(0, 4)
const balanceOf = (year: string) => apiGet(`/hr/balance?year=${year}`)

/**
 * Offers the form for a leave, with the quotas of the years it touches and the user's own requests
 * below.
 */
export async function vLeave() {
  // Proposed as both first and last day. On 31 December it lies in the next year, so the balance
  // loaded first is the next year's.
  const tomorrow = dayText(1)
  const [{ quota }, leaves] = await ready([TEMPLATES], balanceOf(yearOf(tomorrow)), apiGet('/hr/leave/mine'))
  // Holds the quotas by year. It starts with tomorrow's year, and followDates adds others as the
  // dates move.
  const quotas = new Map([[yearOf(tomorrow), quota]])
  // Read only after `ready`, which has been given TEMPLATES to wait for.
  const kinds = leaveKinds(TEMPLATES.by('id').get('leave'))
  const day = (label: string) => field.date(label, { value: tomorrow, required: '请选择请假起止日期' })
  const entry = form(
    {
      type: field.one('请假类型', kinds, { value: kinds[0], required: true }),
      from: day('开始日期'),
      to: day('结束日期'),
      reason: field.text('请假事由', { hint: '请填写请假原因', max: 500 }),
    },
    followDates,
  )
  /** A leave counts against the years in which its days lie. While one is typed, it is the year 2 or 20 for a moment. */
  const years = () => [
    ...new Set([entry.draft.from, entry.draft.to].flatMap((day) => (day && day > '1' ? yearOf(day) : []))),
  ]

  // Fetches the quotas of years not yet held. A leave from 2024-12-30 to 2025-01-02 touches two
  // years, and if 2025 is held only 2024 is requested. A failed reply stores nothing, so a later
  // call asks again.
  async function followDates() {
    for (const year of years()) {
      if (quotas.has(year)) continue
      const reply = await here(balanceOf(year))
      if (reply.ok) quotas.set(year, reply.data.quota)
    }
  }

  // The days left never go below 0: a total of 5 with 7 used shows 0, while the line beneath still
  // gives both numbers.
  function quotaCard(quota: Balance['quota'], key: QuotaKey) {
    const { total, used } = quota[key]
    return kpi(
      QUOTAS[key],
      toned(Math.max(total - used, 0), COLOURS[key]),
      '天',
      `共 ${total} 天 · 已用 ${used}`,
    )
  }
  const ownRow = ({ type, days, st, from, to, reason, no }: Leave) =>
    row({
      title: `${type} · ${days} 天`,
      mark: stateTag(st),
      text: [`${from} 至 ${to} ｜ ${reason}`, `单号 ${no}`],
    })
  // Receives a function and not finished parts, because the quota cards depend on the dates in the
  // draft and on quotas that arrive later.
  drawPage(() => [
    { title: '请假申请', sub: `${today()} · ${state.user}` },
    years().map((year) => {
      const quota = quotas.get(year)
      // The quota of this year hasn't arrived or couldn't be loaded, so its card is left out and
      // the form stays usable.
      if (!quota) return false
      return card(`我的假期额度（${year} 年）`, kpis(...QUOTA_KEYS.map((key) => quotaCard(quota, key))))
    }),
    entry.panel('提交申请', (values) =>
      saved(apiPost('/hr/leave/submit', values), {
        alert: true,
        // Number, type and days are those of the reply; the days aren't counted here.
        done: ({ no, type, days }) => `请假申请已提交\n单号：${no}\n类型：${type}  ${days} 天\n等待审批`,
      }),
    ),
    card('我的请假记录', rows(leaves, ownRow, '暂无请假记录')),
  ])
}

/**
 * The table by person has a request of its own, whereas the waiting tag counts only among the rows
 * loaded so far.
 */
export async function vLeaveApprove() {
  const [leaves, people] = await ready(
    [],
    windowOf('leaves', { newest: leavesReach.newest }),
    apiGet('/hr/leave/people'),
  )
  drawPage(
    { back: backToHr(), title: '请假审批', tools: waitingTag(waitingAmong(leaves.rows)) },
    may('hr.edit') && actions(button('⚖️ 假期额度设置', () => show('vQuotaMgr'))),
    card(
      '请假按人汇总',
      table(people, [
        ['姓名', ({ name }) => name],
        ['部门', ({ dept }) => dept],
        ['次数', ({ count }) => count, 'n'],
        ['总天数', ({ days }) => `${days} 天`, 'sum'],
        ['待审批', ({ waiting }) => (waiting ? tag(`${waiting} 单`, 'amber') : '')],
      ]),
    ),
    rows(
      leaves.rows,
      leaveRow,
      empty('暂无请假申请', [
        note('员工提交的请假单在这里审批'),
        button('请假申请', to('vLeave'), 'small main'),
      ]),
    ),
    leavesReach.more('查看更早的记录', leaves.more),
  )
}

/**
 * A `reason` of undefined means it is withheld from this viewer, which differs from an empty one.
 * The button to correct the days is considered only where verdictButtons yields null or undefined.
 */
function leaveRow(leave: Leave) {
  const { no, name, dept, st, type, from, to, days, reason } = leave
  const told = (st: Status) => outcome(`${name} 的请假单`, st)
  return row({
    title: `${name} · ${dept}`,
    mark: stateTag(st),
    text: [
      `${type}　${from} 至 ${to}　共 ${days} 天`,
      reason === undefined ? '事由仅审批人和人事可见' : `事由：${reason}`,
      `单号 ${no}`,
    ],
    buttons:
      verdictButtons(leave, '/hr/leave/decide', told) ??
      (mayCorrect(leave) && button('更正天数', () => correctDays(leave), 'small')),
  })
}

/** Somebody came back early, or came to work after all. */
async function correctDays({ no, name, days }: Leave) {
  const answer = await askText(`${name} 实际休假几天？（原 ${days} 天，未休填 0）`)
  // Blank and dismissed answers end here without a message. Zero is a valid answer, so it has to
  // be typed.
  if (!answer?.trim()) return
  const taken = typedNumber(answer)
  // A correction can only shorten a leave: of 5 days, 0 to 4 are accepted, while 5 and 2.5 are
  // refused. For a leave of one day only 0 remains.
  if (!Number.isInteger(taken) || taken < 0 || taken >= days) return say(`请填写 0 到 ${days - 1} 的整数`)
  await saved(apiPost('/hr/leave/end', { no, days: taken }), {
    done: `已更正为 ${taken} 天，其余天数已退回额度`,
  })
}

/**
 * Builds a record with one value for each quota key, used for the form's fields and again for the
 * request. The cast restores the key type, which Object.fromEntries loses.
 */
const ofEachQuota = <Value>(valueOf: (key: QuotaKey) => Value) =>
  Object.fromEntries(QUOTA_KEYS.map((key) => [key, valueOf(key)])) as Record<QuotaKey, Value>

export async function vQuotaMgr() {
  // Must finish before the form is built, since each field takes its starting value from
  // LEAVE_QUOTAS at that moment. Without a stored record the fields start empty.
  await ready([LEAVE_QUOTAS])
  const total = (key: QuotaKey) =>
    field.number(`${QUOTAS[key]} · 年度总额（天）`, {
      value: LEAVE_QUOTAS[0]?.[key],
      min: 0,
      max: 366,
      whole: true,
    })
  const edit = form(ofEachQuota(total))
  // A field that was cleared is sent as 0, so the request carries a number for each quota.
  const saveQuota = () =>
    saved(
      apiPost(
        '/hr/leave/quota',
        edit.edit((days) => ofEachQuota((key) => days[key] ?? 0)),
      ),
      { alert: true, done: '假期额度已保存' },
    )
  const hint = html`额度设置后员工在「请假申请」页实时看到剩余天数；提交请假时若超出剩余额度将提示。<br />已使用天数按各人的请假单统计。`
  drawPage(
    {
      back: backTo('返回请假审批', 'vLeaveApprove'),
      title: '假期额度设置',
      sub: '年假 · 事假 · 病假 · 调休',
    },
    edit.panel('保存额度', saveQuota, { live: () => callout(hint) }),
  )
}
