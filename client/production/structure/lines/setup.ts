/** Where an administrator sets up workshops and lines. */
import { amountsText } from '../../../kit/amounts'
import { together } from '../../../../api/warehouse/units'
import { lineCapacity } from '../../../../api/production/structure/line-rules'
import type { Line, Workshop } from '../../../../api/production/structure/lines'
import { spread, actions, adding, button, callout, panel, heading, toast } from '../../../kit/page'
import { myConfirm } from '../../../kit/dialogs'
import { fmt, tag, tags, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { inTrade, worded } from '../../../shell/words/industry-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { loadWorkers, nameNow, namesOf, peopleFields, typedName } from '../../floor/people'
import { drawGone } from '../layout'
import { lineOf, LINES, workshopOf, WORKSHOPS } from '../records'

/**
 * Workers are loaded along with both lists because the rows print the present names of managers
 * and leaders through nameNow.
 */
export async function vLineSetup() {
  await ready([WORKSHOPS, LINES], loadWorkers())
  drawPage(
    { back: backTo('返回 MES 生产', 'vMes'), title: '车间产线配置', sub: '车间 · 产线 · 工序 · 生产速度' },
    callout(
      `车间、产线、工序都可以增删改；每道工序可设生产速度（${inTrade('张/小时、副/小时', '件/小时、公斤/小时')} …），产线产能 = 瓶颈工序速度 × 工作小时。`,
    ),
    heading(`车间（${WORKSHOPS.length}）`),
    rows(WORKSHOPS, workshopRow, '还没有车间'),
    actions(
      button('＋ 新增车间', to('vWsEdit')),
      button('查看产线模拟图', () => show('vLineMap')),
    ),
    heading(`生产线（${LINES.length}）`),
    rows(LINES, lineRow, '还没有生产线'),
    adding('＋ 新增生产线', to('vLnEdit')),
  )
}

/**
 * Reads LINES at the time of the call. The workshop's row and the check before its deletion both
 * use it, so the count on screen and the check follow one rule.
 */
const linesIn = (workshop: string) => LINES.filter(({ wsId }) => wsId === workshop)

/**
 * The capacity is gathered from the workshop's lines: lineCapacity gives an amount for each, and
 * together() combines them before they are written out. A workshop without lines shows a count of
 * 0 and '暂无产线' where the names would stand.
 */
function workshopRow({ id, name, mgr, area, note }: Workshop) {
  const lines = linesIn(id)
  return row({
    title: name,
    text: [
      [id, `负责人 ${nameNow(mgr)}`, `${area}㎡`, note].filter(Boolean).join(' ｜ '),
      tags(
        tag(`产线 ${lines.length} 条`, 'blue'),
        tag(`日产能 ${amountsText(together(lines.map((line) => lineCapacity(line))))}`, 'green'),
        tag(lines.map((line) => line.name).join('、') || '暂无产线'),
      ),
    ],
    buttons: [
      button('编辑', to('vWsEdit', id), 'small'),
      button('删', () => deleteWorkshop(id), 'small danger'),
    ],
  })
}

/**
 * A line whose workshop is not found shows a dash, and an empty type is dropped from the first
 * text along with its separator. Steps are numbered from 1 in their stored order; a speed of 0
 * reads as not set instead of as a figure.
 */
function lineRow(line: Line) {
  const { id, name, wsId, type, leader, steps, members } = line
  return row({
    title: name,
    text: [
      [id, workshopOf(wsId)?.name ?? '—', type, `负责人 ${nameNow(leader)}`].filter(Boolean).join(' ｜ '),
      ...steps.map((step, at) =>
        spread(`${at + 1}. ${step.name}`, step.speed ? `${fmt(step.speed)} ${step.unit}` : '未设速度'),
      ),
      tags(
        tag(`日产能 ${amountsText([lineCapacity(line)])}（瓶颈工序×8h）`, 'green'),
        tag(`${members.length} 人`),
      ),
    ],
    buttons: [
      button('配置工序', () => show('vStepCfg', id), 'small main'),
      button('模拟图', () => show('vLineMap', id), 'small'),
      button('编辑', to('vLnEdit', id), 'small'),
      button('删', () => deleteLine(line), 'small danger'),
    ],
  })
}

/**
 * The lines are counted before the question is asked, so a workshop that still has some is refused
 * with their number and no dialog opens.
 */
function deleteWorkshop(id: string) {
  const { length } = linesIn(id)
  if (length) return toast(`该车间下还有 ${length} 条产线，请先移走`, false)
  myConfirm('确认删除车间？', '删除后不可恢复', '删除', () =>
    saved(apiPost('/workshop/del', { id }), { done: '车间已删除' }),
  )
}

/**
 * A line with cur set is refused outright. For the others the request goes out after the user has
 * confirmed.
 */
function deleteLine({ id, cur }: Line) {
  if (cur) return toast('该产线在产中，不能删除', false)
  myConfirm('确认删除生产线？', '删除后不可恢复', '删除', () =>
    saved(apiPost('/line/del', { id }), { done: '产线已删除' }),
  )
}

/**
 * The way back to the setup page, shared by both editors as their back link and as the step after
 * saving.
 */
const next = () => show('vLineSetup')

/**
 * Serves new and existing workshops alike: an empty id means a new one, and leads to blank fields
 * and other titles.
 */
export async function vWsEdit(id = '') {
  await ready([WORKSHOPS], loadWorkers())
  const before = workshopOf(id)
  // A missing record is an error only where an id was given, since a new workshop has none to
  // find.
  if (id && !before) return drawGone('车间')
  const workshop = form({
    name: field.text('车间名称', { value: before?.name, required: true, max: 40 }),
    mgr: field.text('负责人', { value: before && typedName(before.mgr), max: 40 }),
    area: field.number('面积（㎡）', { value: before?.area, min: 0 }),
    note: field.text('说明', {
      value: before?.note,
      hint: inTrade('如 胶印 · 数码印刷', '如 加工 · 包装'),
      max: 200,
    }),
  })
  // Knows the present manager, so that the typed name can be matched to a person when the form is
  // saved.
  const named = peopleFields(before?.mgr)
  const workshopForm = workshop.view('保存', async ({ mgr }) => {
    // Must come before named.leader() below, which turns the typed name into a person. When it
    // answers no, the save stops here and nothing is sent.
    if (!(await named.learn(mgr))) return
    // The id goes along for an existing workshop alone. An area left blank is sent as 0, and the
    // typed manager is replaced by the person found for that name.
    const body = workshop.body(before && { id }, ({ area = 0, ...texts }) => {
      return { ...texts, area, mgr: named.leader(texts.mgr) }
    })
    await saved(apiPost('/workshop/save', body), { done: id ? '车间已更新' : '车间已新增', next })
  })
  drawPage(
    { back: ['返回配置', next], title: id ? '编辑车间' : '新增车间', sub: '车间基础信息' },
    panel(workshopForm),
  )
}

/**
 * Edits a line's name, workshop, type and people. Its steps and speeds are not part of this form;
 * they are set on the page behind '配置工序'.
 */
export async function vLnEdit(id = '') {
  await ready([WORKSHOPS, LINES], loadWorkers())
  const before = lineOf(id)
  if (id && !before) return drawGone('产线')
  // A new line starts in the first workshop. The workshop is required only if there are any, as
  // otherwise a company without workshops could not save a line; wsId is then sent as an empty
  // text.
  const line = form({
    name: field.text('产线名称', {
      value: before?.name,
      hint: inTrade('如 五号数码线', '如 五号线'),
      required: true,
      max: 40,
    }),
    wsId: field.select('所属车间', WORKSHOPS, {
      value: before?.wsId ?? WORKSHOPS[0]?.id,
      required: WORKSHOPS.length > 0,
    }),
    type: field.text('产线类型', { value: before?.type, hint: worded('如 印刷 / 烫金 / 模切'), max: 40 }),
    leader: field.text('负责人', { value: before && typedName(before.leader), max: 40 }),
    members: field.text('人员（逗号分隔）', {
      value: before && namesOf(before.members),
      hint: '如 张三,李四',
    }),
  })
  // Covers the leader and the members together, because both fields hold typed names that have to
  // be turned into people.
  const named = peopleFields(before?.leader, before?.members)
  const lineForm = line.view('保存', async ({ leader, members }) => {
    if (!(await named.learn(leader, members))) return
    // Runs after learn() has accepted the names, and exchanges both texts for people: one leader,
    // and the members from the comma-separated text.
    const body = line.body(before && { id }, ({ wsId = '', ...texts }) => {
      return { ...texts, wsId, leader: named.leader(texts.leader), members: named.members(texts.members) }
    })
    await saved(apiPost('/line/save', body), { done: id ? '产线已更新' : '产线已新增', next })
  })
  drawPage(
    { back: ['返回配置', next], title: id ? '编辑生产线' : '新增生产线', sub: '所属车间 · 类型 · 负责人' },
    panel(lineForm),
  )
}
