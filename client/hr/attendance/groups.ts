/** Attendance groups: who punches when and where. */
import type { AttGroup } from '../../../api/hr/attendance'
import { OFFICE_HOURS } from '../../../api/hr/office-hours'
import { isCoord } from '../../../api/hr/attendance-rules'
import { html, actionBar, adding, button, buttons, callout, card, note, stack } from '../../kit/page'
import { toggle } from '../../kit/choices'
import { askText, say } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { locate } from '../../kit/position'
import { loadEmployees } from '../../org/people/choices'
import { workingEmployees, EMPLOYEES } from '../../org/people/employees'
import { begunBy, may } from '../../shell/session/user'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, show } from '../../shell/routing/routing'
import { peopleField } from '../people-picker'
import { backToHr } from '../employees-in-sight'
import { onMap, plant } from '../position'

/**
 * Shows the attendance groups and edits their hours, place, limits and members. The overview page
 * draws a card for each group, with a switch and a way into the form; the form page works on an
 * existing group or on the defaults in NEW_GROUP and returns to the overview once saved. The
 * coordinate can be located, typed through a prompt or entered in its field, and the page keeps
 * track of where a located one came from.
 */
const ATTENDANCE_GROUPS = mirror('attGroups')

/**
 * The id of 0 marks a group not yet stored: it selects the page title and keeps an id out of the
 * saved data. Its own entries come after the office hours so that they win over entries of the
 * same name there.
 */
const NEW_GROUP = { ...OFFICE_HOURS, id: 0, name: '', flex: 0 }

export async function vAttGroup() {
  await ready([ATTENDANCE_GROUPS], loadEmployees())
  drawPage(
    { back: backToHr(), title: '考勤组设置', sub: '时间 · 地点 · 人员 · 迟到/旷工标准' },
    callout('📍 每个考勤组可单独标注打卡位置（地图坐标 + 有效范围），员工打卡时按此校验'),
    html`<div class="two">${ATTENDANCE_GROUPS.map(groupCard)}</div>`,
    begunBy(
      'hr.edit',
      adding('+ 新增考勤组', () => show('vAttGroupEdit')),
    ),
  )
}

/**
 * The position in the list matters here: the card at 0 carries the note that employees in no group
 * punch by this one, so the list's order decides which group that is.
 */
function groupCard(group: AttGroup, at: number) {
  const { id, name, rest, flex, place, range, users, late, latePen, absent, absentPen, on } = group
  // Only the first three members are named, and a number without a matching employee is shown as
  // it is. With five members the line gives the count 5, three names and 等.
  const names = users.slice(0, 3).map((emp) => EMPLOYEES.find(({ no }) => no === emp)?.name ?? emp)
  const switchGroup = () => saved(apiPost('/att/group/switch', { id, on: !on }))
  const lines = [
    `🕐 考勤时间：${group.in} - ${group.out}（午休 ${rest}${flex ? `，弹性 ${flex} 分钟` : ''}）`,
    `📍 考勤地点：${place}（范围 ${range} 米）`,
    `👥 考勤人员：${users.length} 人${users.length ? ` · ${names.join('、')}` : ''}${users.length > 3 ? ' 等' : ''}`,
    `⚠️ 迟到：超 ${late} 分钟 · ${latePen}`,
    `🚫 旷工：超 ${absent} 分钟未打卡 · ${absentPen}`,
  ]
  return card(
    name,
    stack(
      html`<p class="lines">${lines.join('\n')}</p>`,
      !at && note('不在任何考勤组的员工按本组打卡'),
      may('hr.edit') && buttons(button('编辑规则', () => show('vAttGroupEdit', id), 'small')),
    ),
    [
      tag(on ? '已启用' : '已停用', on ? 'green' : 'gray'),
      may('hr.edit') && toggle(`启用${name}`, on, switchGroup),
    ],
  )
}

/**
 * A missing id and an id that no longer exists both open the form for a new group.
 */
export async function vAttGroupEdit(id?: number) {
  await ready([ATTENDANCE_GROUPS], loadEmployees())
  const group = ATTENDANCE_GROUPS.find((each) => each.id === id) ?? NEW_GROUP
  // Used to leave members who are no longer working out of the starting selection.
  const working = new Set(workingEmployees().map(({ no }) => no))
  // The limit of 1440 is the number of minutes in a day.
  const minutes = (label: string, value: number) =>
    field.number(label, { value, min: 0, max: 1440, required: true })
  /** Where the coordinate came from, while the field holds that one. */
  let marked = { coord: '', source: '' }
  const edit = form({
    name: field.text('考勤组名称', { value: group.name, hint: '如 车间早班', max: 50, required: true }),
    in: field.time('上班时间', { value: group.in, required: true }),
    out: field.time('下班时间', { value: group.out, required: true }),
    rest: field.text('午休时间', { value: group.rest, max: 50 }),
    flex: minutes('弹性打卡（分钟）', group.flex),
    place: field.text('打卡地点名称', { value: group.place, hint: '如 厂区大门 / 3 号车间', max: 50 }),
    range: field.number('有效范围（米）', { value: group.range, min: 0, required: true }),
    coord: field.text('📍 打卡点坐标（员工打卡需在此范围内）', {
      value: group.coord,
      hint: '经度,纬度',
      max: 60,
    }),
    late: minutes('迟到判定（超 N 分钟）', group.late),
    latePen: field.text('迟到处罚', { value: group.latePen, max: 100 }),
    absent: minutes('旷工判定（超 N 分钟未打卡）', group.absent),
    absentPen: field.text('旷工处罚', { value: group.absentPen, max: 100 }),
    users: peopleField(
      '考勤人员',
      group.users.filter((no) => working.has(no)),
      {
        required: '请至少选择 1 名考勤人员',
        note: '勾选后该组人员按上述时间与地点打卡',
      },
    ),
  })

  // Uses the plant's coordinate when the device gives none, and says so in the source text. The
  // source is stored before the field changes, so a redraw that follows can already match the two.
  async function takeOwnPlace() {
    const found = await here(locate(4000))
    const coord = found?.coord ?? plant().coord
    if (!coord) return say('定位不可用，请开启定位权限，或手动填写坐标')
    marked = {
      coord,
      source: found
        ? 'GPS 实时定位'
        : `${navigator.geolocation ? '定位不可用' : '设备不支持定位'}，已用厂区默认坐标`,
    }
    edit.set({ coord })
  }

  async function typePlace() {
    const typed = await askText(
      `输入打卡点坐标（经度,纬度）\n例：${plant().coord || '120.38264,36.06708'}`,
      edit.draft.coord,
    )
    if (typed === null) return
    // Whitespace is dropped before the check, so 120.38264, 36.06708 is accepted and stored
    // without the space. An empty answer is accepted too and removes the coordinate, after which
    // punches are made without a position check; only null, a cancelled prompt, changes nothing.
    const coord = typed.replace(/\s/g, '')
    if (coord && !isCoord(coord)) return say('格式应为「经度,纬度」')
    edit.set({ coord })
  }

  const saveGroup = () =>
    edit.submit(() =>
      saved(apiPost('/att/group/save', edit.body(group.id ? { id: group.id } : undefined)), {
        alert: true,
        // The name in is a reserved word and cannot be unpacked into a variable, so the hours are
        // read from the rest object.
        done: ({ name, users, place, coord, range, ...hours }) =>
          `考勤组已保存\n${name}\n时间 ${hours.in}-${hours.out} ｜ 人员 ${users.length} 人\n打卡点：${place}${coord ? `（${coord}）范围 ${range} 米` : '（未标注坐标）'}`,
        next: () => show('vAttGroup'),
      }),
    )
  // Drawn through a function so that the note follows the field. The source is shown only while
  // the field still equals the coordinate it belongs to, so typing another one makes it disappear.
  drawPage(() => {
    const { coord } = edit.draft
    return [
      { back: backTo('返回考勤组', 'vAttGroup'), title: group.id ? '编辑考勤组' : '新增考勤组' },
      section('', edit.fields('name')),
      section('考勤时间', edit.fields('in', 'out', 'rest', 'flex')),
      section(
        '考勤地点（打卡位置）',
        edit.fields('place', 'range', 'coord'),
        buttons(button('📍 标注', takeOwnPlace, 'small', '定位中…'), button('✎ 手动', typePlace, 'small')),
        note(
          coord
            ? html`当前：${coord}${onMap(coord)}${marked.coord === coord ? `（${marked.source}）` : ''}`
            : '未标注，员工打卡将不做位置校验',
        ),
      ),
      section('迟到 / 旷工标准', edit.fields('late', 'latePen', 'absent', 'absentPen')),
      section('', edit.fields('users')),
      actionBar(button('保存考勤组', saveGroup, 'main')),
    ]
  })
}
