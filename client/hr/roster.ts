/** The shift roster, and the user's own shifts. */
import { ROSTER_CLASS } from '../../api/hr/choices'
import type { Shift } from '../../api/hr/roster'
import { dayText, isWorkDay } from '../../api/times'
import { html, adding, button, card, panel, empty, note } from '../kit/page'
import { today } from '../kit/dates'
import { ask } from '../kit/dialogs'
import { kpi, kpis, tag, toned, row, rows } from '../kit/records'
import { field, form, section } from '../kit/form'
import { loadEmployees, namesOfEmployees } from '../org/people/choices'
import { workingEmployees } from '../org/people/employees'
import { myRecord } from '../org/people/myself'
import { INDUSTRY } from '../shell/words/industry'
import { begunBy, may, state } from '../shell/session/user'
import { mirror } from '../shell/requests/mirrors'
import { ready, saved } from '../shell/requests/service'
import { apiGet, apiPost } from '../shell/requests/rest'
import { backTo, drawPage, to } from '../shell/routing/routing'
import { onReload } from '../shell/storage/lists'
import { distinct, figure } from './employees-in-sight'
import { shiftColour } from './todays-shift'

/**
 * A function, so that the industry is read when the teams are needed and not while the module
 * loads.
 */
const TEAMS = () => (INDUSTRY === 'print' ? ['印刷组', '装订组', '包装组'] : ['一车间', '二车间', '三车间'])

/**
 * Outlasts the view, so that the choice is still there when somebody comes back to the roster. A
 * missing field means no restriction.
 */
let filter: { date?: string; bz?: string } = {}
onReload(() => (filter = {}))

const ATTENDANCE_GROUPS = mirror('attGroups')

/**
 * Both roster views start here. The employees are loaded alongside, since the form for a new shift
 * suggests their names without loading them itself.
 */
async function loadRoster() {
  const [roster] = await ready([], apiGet('/hr/shifts'), loadEmployees())
  return roster
}

/**
 * Draws the list from shifts loaded once and narrows it in the draw function, so changing a filter
 * needs no new request.
 */
export async function vRosterHome() {
  const { crews, shifts } = await loadRoster()
  // Two separate rights: the first decides on the title and on whether all the usual teams are
  // offered, the second on adding and deleting shifts.
  const [keepsRecords, plans] = [may('hr.view'), may('hr.edit')]
  const dates = distinct(shifts.map(({ date }) => date)).map((date) => [date, dayName(date)] as const)
  // The usual teams are offered even where they have no shift yet, followed by the crews that the
  // back end names. Each choice replaces the whole filter.
  const choice = form(
    {
      date: field.select('日期', dates, { value: filter.date, none: '全部日期' }),
      bz: field.select('班组', distinct([...(keepsRecords ? TEAMS() : []), ...crews]), {
        value: filter.bz,
        none: '全部班组',
      }),
    },
    (chosen) => (filter = chosen),
  )
  const shiftRow = (shift: Shift) =>
    row({
      title: `${shift.who} · ${shift.bz}`,
      mark: classTag(shift),
      text: dayName(shift.date),
      end:
        plans &&
        html`<button class="icon" aria-label="删除排班" @click=${() => deleteShift(shift)}>✕</button>`,
    })
  drawPage(() => {
    // Where nothing is chosen, ?? compares the shift's value with itself, which is true. With only
    // a team chosen, shifts of that team pass on every date.
    const shown = shifts.filter(({ date, bz }) => (filter.date ?? date) === date && (filter.bz ?? bz) === bz)
    return [
      {
        back: backTo('返回', 'vMine'),
        title: keepsRecords ? '🗓 车间排班表' : '🗓 本部门排班表',
        sub: keepsRecords ? '班组 · 人员 · 班次' : '仅显示你所在班组',
      },
      section('', choice.fields()),
      plans && adding('＋ 排班', vRosterNew),
      card(`排班明细（${shown.length}）`, rows(shown, shiftRow, empty('无排班记录', begunBy('hr.edit')))),
    ]
  })
}

/**
 * The attendance groups have to be loaded before the form is built, because its options are made
 * from them at once.
 */
async function vRosterNew() {
  await ready([ATTENDANCE_GROUPS])
  const nameOf = namesOfEmployees()
  const entry = form({
    date: field.date('日期', { value: dayText(), required: '请填日期' }),
    bz: field.select('班组', TEAMS(), { value: TEAMS()[0], required: true }),
    cls: field.select('班次', ROSTER_CLASS, { value: '早班', required: true }),
    group: field.select(
      '上下班时间',
      ATTENDANCE_GROUPS.map((group) => [group.id, `${group.name} ${group.in}-${group.out}`] as const),
      { none: '自动（按班次匹配考勤组）' },
    ),
    who: field.text('人员姓名', {
      hint: '如 王建国',
      required: '请填人员',
      max: 50,
      suggest: workingEmployees().map(nameOf),
    }),
  })
  entry.sheet(
    '＋ 新增排班',
    '保存排班',
    ({ who, ...shift }) => {
      // Looks the person up by the same nameOf that made the suggestions, so a picked suggestion
      // leads back to its employee. With another function here the match could fail.
      const chosen = workingEmployees().find((each) => nameOf(each) === who)
      // A known employee is saved under their plain name and number. A name that matches nobody is
      // sent as typed, without a number.
      const person = chosen ? { who: chosen.name, emp: chosen.no } : { who }
      return saved(apiPost('/hr/shift/save', { ...shift, ...person }), { done: '已排班' })
    },
    { as: 'box' },
  )
}

/**
 * Nothing is sent unless the question is answered with yes.
 */
async function deleteShift({ id }: Shift) {
  if (await ask('删除该排班？')) await saved(apiPost('/hr/shift/del', { id }))
}

/**
 * Picks the user's shifts by employee number, not by name, so colleagues with the same name don't
 * mix. A day without a shift reads "正常班" on a working day and "今日无排班" otherwise.
 */
export async function vMyRoster() {
  const { shifts } = await loadRoster()
  // filter makes a new array, so sorting leaves the loaded shifts alone. Comparing as text gives
  // the order of time because the dates are written year first.
  const mine = shifts.filter(({ emp }) => emp === myRecord().no).sort((a, b) => a.date.localeCompare(b.date))
  // Takes the first of today's shifts; a second one on the same day appears only in the list
  // below.
  const now = mine.find(({ date }) => date === dayText())
  drawPage(
    {
      back: backTo('返回', 'vMine', { vMytask: '返回工作台' }),
      title: '📅 我的排班',
      sub: `${state.user} · 共 ${mine.length} 条`,
    },
    panel(
      figure(
        `今日排班 · ${today()}`,
        toned(now?.cls ?? (isWorkDay(dayText()) ? '正常班' : '今日无排班'), shiftColour(now?.cls)),
        now && note(`班组：${now.bz}`),
      ),
    ),
    kpis(
      ...ROSTER_CLASS.map((cls) =>
        kpi(cls, toned(mine.filter((shift) => shift.cls === cls).length, shiftColour(cls))),
      ),
    ),
    card(
      '排班明细',
      rows(
        mine,
        (shift) => row({ title: dayName(shift.date), text: shift.bz, end: classTag(shift) }),
        empty(
          '暂无你的排班记录',
          may('hr.edit') ? button('车间排班表', to('vRosterHome'), 'small main') : note('请联系主管安排排班'),
        ),
      ),
    ),
  )
}

/**
 * With a time but no zone the text is read as local time. A bare date would be read as midnight
 * UTC, which west of Greenwich is still the evening before and would name the wrong day.
 */
const dayName = (date: string) => today(new Date(`${date}T12:00`))
const classTag = ({ cls }: Shift) => tag(cls, shiftColour(cls))
