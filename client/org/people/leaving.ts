/** Letting somebody go, or taking them back: the record and the account in one step, and what depends on the person. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Leaving } from '../../../api/org/leaving'
import { dayText } from '../../../api/times'
import { html, actions, button, facts, type View } from '../../kit/page'
import { say, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { canBeAsked, namesOfEmployees } from './choices'
import { workingEmployees, reloadEmployees, type Employee } from './employees'

/** "办理离职" or "办理复职" of the dossier. */
export async function changeWorking(employee: Employee, next: () => unknown) {
  const { no, name, userId } = employee
  const leaves = isWorking(employee)
  const reply = await settled(apiGet(`/hr/emp/duties?no=${encodeURIComponent(no)}`))
  if (!reply.ok) return say(reply.msg || '网络错误')
  const { hasAccount, duties } = reply.data
  // Leaving offers to stop an account that exists; coming back offers to restore one only when the
  // reply says outright `false`. If it says nothing about an account, there is no offer.
  const offersAccount = leaves ? hasAccount : hasAccount === false
  const st = leaves ? '离职' : '在职'
  // Holds all three fields in either case. The sheet below shows only those that apply.
  const choice = form({
    day: field.date(leaves ? '最后工作日' : '复职日期', { value: dayText(), required: true }),
    account: field.toggle(leaves ? '同时停用登录账号' : '同时恢复登录账号', { value: offersAccount }),
    to: successor(duties, userId),
  })
  sheet(`确定将「${name}」办理为 ${st}？`, (box) => [
    html`<p class="note">${leaves ? '离职后不再出现在考勤与排班名单，档案保留' : '复职后恢复考勤与排班'}</p>`,
    choice.fields('day'),
    leaves && listDuties(duties),
    leaves && passing(duties).length > 0 && choice.fields('to'),
    offersAccount && choice.fields('account'),
    actions(
      button('取消', box.close),
      button(
        `确认${st}`,
        () =>
          choice.submit(({ day, account, to }) =>
            saved(apiPost('/hr/emp/state', { no, st, day, account: Boolean(offersAccount && account), to }), {
              alert: true,
              done: `${name} 已办理为 ${st}`,
              async next() {
                box.close()
                // The list is loaded again before `next` runs, so that what it draws already has
                // the person's new state.
                await reloadEmployees()
                await next()
              },
            }),
          ),
        leaves ? 'danger' : 'good',
      ),
    ),
  ])
}

export const passing = (duties: Leaving['duties']) => duties.filter(({ passes }) => passes)

/** The colleague who takes over, where the user may hand over something. */
export function successor(duties: Leaving['duties'], leaver?: number) {
  // `canBeAsked` lets through only people with a `userId`, which the options below rely on. It is
  // also what the leaver is told by, so a namesake can still take over.
  const people = workingEmployees().filter((each) => canBeAsked(each) && each.userId !== leaver)
  // Names are told apart among the people on offer only, so a namesake who can't be chosen adds no
  // department or number.
  const nameOf = namesOfEmployees(people)
  const what = passing(duties).map(({ what }) => what)
  return field.select(
    `${what.join('、')}交接给`,
    people.map((each) => [each.userId!, nameOf(each)] as const),
    { none: '暂不交接' },
  )
}

/** What the person leaves to others. */
export function listDuties(duties: Leaving['duties']): View {
  // `false` draws nothing, so the sheet has no heading over an empty list.
  if (!duties.length) return false
  // The back end may name fewer items than it counts: two names with a count of 5 end in 等, two
  // with a count of 2 don't.
  return html`<p>名下还有以下事项，请安排人接手；待审批单据由主管理员代办：</p>
    ${facts(
      ...duties.map(({ what, names, count }): [string, string] => [
        `${what} ${count}`,
        names.join('、') + (count > names.length ? ' 等' : ''),
      ]),
    )}`
}
