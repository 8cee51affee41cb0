/** The patrol plan: its points, who may patrol them, and the form types that give them their check items. */
import type { PatrolForm, PatrolPoint } from '../../../api/equipment/patrols'
import { USUAL_FREQUENCY } from '../../../api/equipment/patrols/rules'
import { groupBy } from '../../../api/groups'
import { html, actionBar, actions, adding, button, card, empty, note, stack, notes } from '../../kit/page'
import { toggle } from '../../kit/choices'
import { askText, menu } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { canBeAsked, loadEmployees, namesOfEmployees } from '../../org/people/choices'
import { calledToday, workingEmployees } from '../../org/people/employees'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { MANAGING, TO_TASKS } from './patrol-places'

/**
 * Both lists are module-wide mirrors. Each screen here waits for the ones it needs through ready
 * before it reads them.
 */
const PATROL_POINTS = mirror('patrolPoints')
const PATROL_FORMS = mirror('patrolForms')

const toPlan = () => backTo('返回计划', 'vInspectPlan')

/**
 * Groups the points by area and draws one card for each, with the number of points in its heading.
 * Points with a blank area share the card 未分区.
 */
export async function vInspectPlan() {
  await ready([PATROL_POINTS])
  const areas = [...groupBy(PATROL_POINTS, ({ area }) => area)]
  drawPage(
    { back: backTo(...TO_TASKS), title: '巡检计划', sub: '按区域分组 · 巡检点 · 频次' },
    areas.length
      ? areas.map(([area, points]) =>
          card(html`${area || '未分区'}（${points.length}）`, rows(points, pointRow)),
        )
      : empty('还没有巡检点。新增后，每天的巡检任务会按频次自动生成'),
    may(MANAGING) && adding('+ 新增巡检点', () => show('vPlanEdit', -1)),
    button('📋 巡检单类型模板管理', to('vTplMgr')),
  )
}

function pointRow({ id, point, on, freq, owner, ownerId, type, checks, users }: PatrolPoint) {
  // Sends the wanted state and not a request to flip it, so sending the same request twice asks
  // for the same result.
  const togglePlan = () => saved(apiPost('/patrol/point/switch', { id, on: !on }))
  return row({
    title: point,
    text: [
      `${freq} ｜ 负责人 ${calledToday(ownerId, owner)}`,
      `${type} ｜ 检查项 ${checks.length} 项 ｜ 可用人员 ${users.length} 人`,
    ],
    end: [
      tag(on ? '已启用' : '已停用', on ? 'green' : 'gray'),
      may(MANAGING) && toggle(`启用${point}`, on, togglePlan),
    ],
    buttons: may(MANAGING) && [
      button('编辑配置', () => show('vPlanEdit', id), 'small'),
      button('可用人员', () => show('vPlanUsers', id), 'small'),
    ],
  })
}

/** Only employees with an account can patrol, or be told of a finding. */
function people() {
  // Called once for the whole list, and the function it returns then gives each employee's label.
  const nameOf = namesOfEmployees()
  return workingEmployees()
    .filter(canBeAsked)
    .map((employee) => {
      // The account's id becomes the id of the person here. Owners and permitted users of a point
      // are stored by that id, which is why the lookups below compare against it.
      const { userId, name, dept, isHead } = employee
      // The assertion on userId relies on the canBeAsked filter above. Without that filter,
      // employees who have no account could enter the list with an undefined id.
      return { id: userId!, name, label: nameOf(employee), dept, isHead }
    })
}

/**
 * The names follow the order of the employee list, not that of the ids. An id that no longer
 * belongs to a working employee with an account is left out.
 */
function namesOf(ids: number[]) {
  const chosen = people().filter(({ id }) => ids.includes(id))
  return chosen.map(({ name }) => name).join('、')
}

/** -1 opens the form for a new point. */
export async function vPlanEdit(id: number) {
  await ready([PATROL_POINTS, PATROL_FORMS], loadEmployees())
  // No point has been found for -1, so before is undefined. From here on that is what marks a new
  // point: it selects the defaults, the title and the kind of request.
  const before = PATROL_POINTS.by('id').get(id)
  const names = people().map(({ id, label }) => [id, label] as const)
  // The head of 生产部 is proposed as owner and first user of a new point. If there is no such
  // person, the owner starts unset and the list of users empty.
  const head = people().find(({ dept, isHead }) => isHead && dept === '生产部')?.id
  // This is a new array, so adding the deleted type below doesn't alter the mirror. The deleted
  // type's items come from the checks stored with the point.
  const types = PATROL_FORMS.map(({ id, name, items }) => ({ id, name, items }))
  // A point whose type has been deleted can keep it.
  if (before && !PATROL_FORMS.by('id').has(before.typeId))
    types.push({ id: before.typeId, name: before.type, items: before.checks })
  // Reads the draft at the moment of the call, so the items on the page follow the type being
  // chosen. It mentions entry before that is declared, and must therefore not be called until the
  // form exists.
  const chosenType = () => types.find((type) => type.id === entry.draft.typeId)

  const entry = form({
    point: field.text('巡检点名称', {
      value: before?.point,
      hint: worded('如 印刷车间 A 区'),
      required: true,
      max: 50,
    }),
    area: field.text('所属区域', { value: before?.area ?? '生产区', max: 50 }),
    freq: field.text('巡检频次', {
      value: before?.freq ?? USUAL_FREQUENCY,
      suggest: [USUAL_FREQUENCY, '每日 2 次', '每周 1 次', '每周 3 次', '每月 1 次'],
      required: true,
      max: 30,
      note: '写作「每日 2 次」「每周 3 次」或「每月 1 次」；其他写法按每日 1 次生成任务',
    }),
    typeId: field.one('巡检单类型', types, { value: before?.typeId ?? types[0]?.id, required: true }),
    ownerId: field.select('负责人', names, { value: before?.ownerId ?? head, required: true }),
    users: field.many('可用人员（谁能用这张巡检单）', names, {
      value: before?.users ?? (head ? [head] : []),
      required: '请至少选择 1 名可用人员',
      note: '只有被勾选的人员能领取并执行该巡检单',
    }),
  })

  // Used for existing points only; a new one sends its plain values. The flag on is that of the
  // point as it was when the form was opened, since before isn't read again.
  function editOf({ id, on }: PatrolPoint) {
    const { was, now } = entry.edit()
    // Saving enables a point that was off, but not one that a colleague is switching off.
    return { id, was, now: on ? now : { ...now, on: true } }
  }

  // The request runs inside submit, which supplies the values. The message looks up names and type
  // from what was just entered.
  const savePlan = () =>
    entry.submit((values) =>
      saved(apiPost('/patrol/point/save', before ? editOf(before) : values), {
        alert: true,
        done: `巡检点已保存\n${values.point}\n类型：${chosenType()?.name}\n可用人员：${namesOf(values.users)}`,
        next: () => show('vInspectPlan'),
      }),
    )
  // Drawing through a function lets the list of items change with the chosen type, while the form
  // keeps its draft because it was created outside.
  drawPage(() => {
    // The defaults cover the case that no type exists yet: the list is then empty and asks the
    // user to add a type first.
    const { name = '', items = [] } = chosenType() ?? {}
    return [
      { back: toPlan(), title: before ? '巡检点配置' : '新增巡检点', sub: '人员 · 类型 · 检查项' },
      section('', entry.fields()),
      card(
        html`检查项（来自「${name}」模板）`,
        rows(
          items,
          (item, at) => row({ title: `${at + 1}. ${item}`, end: tag('标准项') }),
          '请先新增巡检单类型',
        ),
      ),
      actionBar(button('保存配置', savePlan, 'main')),
    ]
  })
}

/**
 * A shorter way to change only who may use a point. Its request carries the id and the edit of
 * that single field, so the other settings stay out of it.
 */
export async function vPlanUsers(id: number) {
  await ready([PATROL_POINTS], loadEmployees())
  const point = PATROL_POINTS.by('id').get(id)
  // The department is added to the label, which helps to tell apart people with the same name.
  const names = people().map((person) => [person.id, `${person.name}（${person.dept}）`] as const)
  const entry = form({
    users: field.many('可用人员', names, { value: point?.users, required: '请至少选择 1 人' }),
  })
  const saveUsers = ({ users }: { users: number[] }) =>
    saved(apiPost('/patrol/point/users', { id, ...entry.edit() }), {
      alert: true,
      done: `已保存：${namesOf(users)}`,
      next: () => show('vInspectPlan'),
    })
  drawPage({ back: toPlan(), title: '可用人员', sub: point?.point }, entry.panel('保存', saveUsers))
}

export async function vTplMgr() {
  await ready([PATROL_FORMS])
  drawPage(
    { back: toPlan(), title: '巡检单类型', sub: `${PATROL_FORMS.length} 种模板` },
    html`<div class="two">${PATROL_FORMS.map(typeCard)}</div>`,
    note('新增的检查项在巡检点重新「保存配置」后生效'),
    may(MANAGING) && adding('+ 新增巡检单类型', addForm),
  )
}

/**
 * Each card lists the items of one type. The buttons to add an item or delete the type are there
 * only for those who manage patrols.
 */
function typeCard(type: PatrolForm) {
  return card(
    type.name,
    stack(
      notes(...type.items),
      may(MANAGING) &&
        actions(
          button('+ 检查项', () => addCheck(type), 'small'),
          button('删除类型', () => deleteForm(type), 'small danger'),
        ),
    ),
    `${type.items.length} 项`,
  )
}

async function addForm() {
  const name = (await askText('新巡检单类型名称：', '如 环保巡检'))?.trim()
  // A cancelled question gives undefined after the optional trim, and a blank answer gives an
  // empty text. Both end here without a request.
  if (!name) return
  await saved(apiPost('/patrol/form/add', { name }), { alert: true, done: `已新增类型：${name}` })
}

/**
 * Adds one item to the type itself. Points keep their own checks, so they take over the new item
 * when their configuration is saved again.
 */
async function addCheck({ id }: PatrolForm) {
  const item = (await askText('新增检查项：'))?.trim()
  if (item) await saved(apiPost('/patrol/form/item', { id, item }))
}

function deleteForm({ id, name }: PatrolForm) {
  // Only defined here and run by the menu's entry, so closing the menu without choosing it deletes
  // nothing. Points that use the type keep their checks, and vPlanEdit offers them the deleted
  // type again.
  const deleteConfirmed = () =>
    saved(apiPost('/patrol/form/del', { id }), { alert: true, done: `已删除类型：${name}` })
  menu(html`确定删除巡检类型「${name}」？<br /><small>已使用该类型的巡检点不受影响</small>`, [
    ['确认删除', deleteConfirmed, 'danger'],
  ])
}
