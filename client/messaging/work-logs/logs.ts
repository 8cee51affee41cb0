/** Work logs: the user's own and the department's, one of them, and writing one. */
import { hasDifficulty } from '../../../api/messaging/work-log-rules'
import type { WorkLog } from '../../../api/messaging/work-logs'
import { firstLetters } from '../../../api/texts'
import { shortDay } from '../../../api/times'
import { html, actionBar, adding, button, card } from '../../kit/page'
import { chips } from '../../kit/choices'
import { todayShort } from '../../kit/dates'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { myName, myUser, may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { reachHere } from '../../shell/requests/reach'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, redraw, show } from '../../shell/routing/routing'
import { WORK_LOG_FIELDS } from './template'

/**
 * Empty for the user's own logs, 'team' for the department's. It is kept outside the view, so
 * coming back from a log or from writing one finds the same tab.
 */
let openTab = ''

const toList = (): Promise<void> => show('vWorklog')

export async function vWorklog() {
  // Sets how many logs are requested. `span.more` below is told whether older ones remain by
  // comparing the rows received with the total of the open tab: 50 rows with `mine` at 72 means
  // yes.
  const span = reachHere(50)
  const [{ logs, all, mine, team }] = await ready(
    [WORK_LOG_FIELDS],
    apiGet(`/worklog/list?tab=${openTab}&most=${span.newest}`),
  )
  const tabs: [string, string][] = [
    ['', `我的日志 (${mine})`],
    ['team', `本部门日志 (${team})`],
  ]
  // 'template' never becomes `openTab`, since the back end is asked for a list by that value;
  // choosing this chip leads to another view instead.
  if (may({ role: 'manager', module: 'chat', edit: true })) tabs.push(['template', '⚙️ 模板设置'])
  drawPage(
    {
      title: '📝 工作日志',
      sub: `${all} 篇 · 模板 ${WORK_LOG_FIELDS.length} 项`,
    },
    adding('+ 写今日日志', () => show('vWorklogEdit')),
    chips(tabs, openTab, (tab) => (tab === 'template' ? show('vWorklogTpl') : ((openTab = tab), redraw()))),
    rows(logs, logRow, '还没有日志，点上面按钮写一篇'),
    span.more('更早的日志', logs.length < (openTab ? team : mine)),
  )
}

/**
 * The text of the work done is cut to 60 letters for the list. A log without that value gives an
 * empty text, and one without hours a dash.
 */
function logRow({ id, name, dept, date, values }: WorkLog) {
  return row({
    title: dept ? `${name} · ${dept}` : name,
    text: [
      firstLetters(values.done ?? '', 60),
      `工时 ${values.hours || '—'} h${hasDifficulty(values) ? ' · ⚠️ 有困难' : ''}`,
    ],
    end: shortDay(date),
    open: () => show('vWorklogView', id),
  })
}

export async function vWorklogView(id: number) {
  const [log] = await ready([WORK_LOG_FIELDS], apiGet(`/worklog/detail?id=${id}`))
  const { name, dept, date, values } = log
  // Labels that came with the log take precedence over the template. Without them the present
  // template decides, and a value whose key it no longer holds isn't shown, because the cards
  // below are made from the labels.
  const labels = log.labels ?? Object.fromEntries(WORK_LOG_FIELDS.map(({ key, label }) => [key, label]))
  const escalate = () =>
    saved(apiPost('/worklog/escalate', { id }), { alert: true, done: `已提醒 ${name} 的上级关注该问题` })
  drawPage(
    {
      back: ['返回列表', toList],
      title: html`${name} 的工作日志`,
      sub: html`${dept} · ${shortDay(date)} · 工时 ${values.hours || '—'}h`,
    },
    Object.entries(labels).map(
      ([key, label]) => values[key] && card(label, html`<p class="lines">${values[key]}</p>`),
    ),
    hasDifficulty(values) && actionBar(button('⚠️ 上报困难给上级', escalate, 'main')),
  )
}

export async function vWorklogEdit() {
  // The form is built once from the template, so its fields must have arrived before the next
  // statement.
  await ready([WORK_LOG_FIELDS])
  // Each entry is filed under its template key, and `vWorklogView` looks the values up by the same
  // keys. A required field passes its message as `required`, an optional one a falsy value.
  const fields = form(
    Object.fromEntries(
      WORK_LOG_FIELDS.map(({ key, label, ph, rows: lines, req }) => [
        key,
        field.text(label, { hint: ph, lines, required: req && `请填写：${label}`, max: 10_000 }),
      ]),
    ),
  )
  const saveWorklog = (values: WorkLog['values']) =>
    saved(apiPost('/worklog/save', { values }), { alert: true, done: '日志已提交', next: toList })
  drawPage(
    {
      back: ['返回', toList],
      title: '写今日工作日志',
      sub: html`${myName()} · ${myUser().dept} · ${todayShort()}`,
    },
    fields.panel('提交日志', saveWorklog),
  )
}
