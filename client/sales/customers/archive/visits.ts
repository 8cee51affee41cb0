/** A record's visits, and a customer's follow-ups. */
import type { PartyFile } from '../../../../api/sales/customers/archive'
import { partyName } from '../../../../api/sales/customers/party-rules'
import { shortTime, timeText } from '../../../../api/times'
import { html, link, minuteOf } from '../../../kit/page'
import { askText } from '../../../kit/dialogs'
import { tag, countedRows, row } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { namesOfEmployees } from '../../../org/people/choices'
import { syncEmployees, workingEmployees } from '../../../org/people/employees'
import { myName } from '../../../shell/session/user'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { backToRecord, foot, type From, openFile, showRecord } from './context'

/**
 * Shows a record's visits and a customer's follow-ups as counted lists, and takes new entries for
 * both. A visit has a screen of its own, which loads the record, posts the form and then returns
 * to the record. A follow-up is only one text, so it is asked for in a dialog without leaving the
 * page. The ways listed here are the choices for a visit, and the first of them is preselected.
 */
const WAYS = ['上门拜访', '电话沟通', '微信', '会议', '其他']

/**
 * The rows come from the file already loaded for the page. Only the link needs the party, whose id
 * the visit's form loads again.
 */
export function visitsSection({ party, visits }: PartyFile, from: From) {
  return countedRows(
    '拜访记录',
    visits,
    ({ type, by, at, txt }) =>
      row({
        title: by,
        mark: tag(type, 'blue'),
        end: shortTime(at),
        text: html`<span class="lines">${txt}</span>`,
      }),
    '暂无拜访记录',
    link('＋ 添加拜访', () => show('vVisitNew', party.id, from)),
  )
}

export async function vVisitNew(id: string, from: From = 'erp') {
  // Both loads run side by side, and both must finish before the form is built, because
  // `workingEmployees()` below is read once for the suggestions.
  const [file] = await Promise.all([openFile(id, from), syncEmployees()])
  if (!file) return
  // The moment field needs a 'T' between day and time, so a text ending in ' 09:30' is changed to
  // end in 'T09:30'. The visitor defaults to the user but stays free text, with employees only
  // suggested.
  const visit = form({
    type: field.one('拜访方式', WAYS, { value: WAYS[0], required: true }),
    at: field.moment('拜访时间', { value: minuteOf(timeText()).replace(' ', 'T'), required: true }),
    by: field.text('拜访人', {
      value: myName(),
      required: true,
      max: 50,
      suggest: workingEmployees().map(namesOfEmployees()),
    }),
    txt: field.text('拜访内容', {
      required: true,
      hint: '沟通事项、客户反馈、达成结论…',
      lines: 3,
      max: 2000,
    }),
  })
  drawPage(
    { back: backToRecord(id, from), title: '＋ 添加拜访记录', sub: partyName(file.party) },
    visit.panel('保存拜访记录', (values) =>
      saved(apiPost('/archive/visit', { party: id, ...values }), {
        done: '拜访记录已保存',
        alert: true,
        // The record is opened anew after saving, so that its list can include the visit just
        // added.
        next: () => showRecord(id, from),
      }),
    ),
    foot(from),
  )
}

/**
 * One leading zero is cut from the time, so a text that starts with '05' starts with '5'; the
 * visits above keep theirs.
 */
export function followsSection({ party, follows }: PartyFile) {
  return countedRows(
    '跟进记录',
    follows,
    ({ by, at, txt }) => row({ title: by, end: shortTime(at).replace(/^0/, ''), text: txt }),
    '暂无跟进记录',
    link('＋ 添加跟进', () => followAdd(party.id)),
    'follows',
  )
}

/** After a refusal the question comes back with what was typed. */
async function followAdd(party: string, typed = ''): Promise<void> {
  // Cancelling gives undefined and blanks trim to '', and either ends the asking without a
  // request. A refused text goes into the next call as `typed`, so this repeats until it is saved
  // or the user gives up.
  const txt = (await askText('添加跟进记录\n请输入跟进内容：', typed))?.trim()
  if (txt && !(await saved(apiPost('/archive/follow', { party, txt }), { alert: true })))
    await followAdd(party, txt)
}
