/** Adding a line with its machines and capacity, and editing those. */
import type { Worker } from '../../../../api/production/floor/steps'
import { field, form } from '../../../kit/form'
import { panel } from '../../../kit/page'
import { asStored } from '../../../shell/words/demo-words'
import { worded } from '../../../shell/words/industry-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { DEPTS, loadDepts } from '../../../org/departments/departments'
import { isDemoCompany } from '../../../shell/storage/lists'
import { loadWorkers, workerChoices, WORKERS } from '../../floor/people'
import { drawGone } from '../layout'
import { lineOf, LINES } from '../records'
import { firstOf } from '../../orders/fields-and-marks'

/**
 * These go through asStored before they are offered as choices, so the stored wording of a type
 * may differ from what stands here.
 */
const TYPES = ['胶印', '烫金', '模切', '装订', '包装']
/**
 * Offered in the demonstration alone. Elsewhere teams() lists the departments, with '—' in front
 * for a line that belongs to none.
 */
const TEAMS = ['印刷一班', '印刷二班', '烫金班', '模切班', '装订班', '包装班']
/** Only the demonstration has teams of the system's own. */
const teams = () => (isDemoCompany() ? TEAMS : ['—', ...DEPTS.map(({ n }) => n)])

/**
 * Workers and departments must be loaded before the form is built, because leaderField() and
 * teams() read their lists at that moment and would otherwise offer nobody.
 */
export async function vLineNew() {
  await ready([], loadWorkers(), loadDepts())
  const line = form({
    name: field.text('产线名称', { hint: worded('如 五号胶印线'), required: '请输入产线名称', max: 40 }),
    type: firstOf('产线类型', TYPES.map(asStored)),
    machines: field.text(worded('配置机台（逗号分隔）'), {
      value: isDemoCompany() ? '#01 胶印,#02 胶印' : '',
      hint: worded('#01 胶印,#02 胶印'),
    }),
    leader: leaderField(),
    team: firstOf('班组', teams()),
    cap: field.number(worded('日产能（万印）'), { value: 10, required: '请输入日产能' }),
  })
  // The leader's key and the machine text are taken out and converted, while the remaining values
  // go to the back end as the form gives them.
  const save = line.view('保存产线', ({ leader, machines, ...values }) =>
    saved(apiPost('/line/new', { ...values, leader: leaderOf(leader), machines: machinesOf(machines) }), {
      alert: true,
      done: ({ id, name, cap }) => `产线已创建\n${id} · ${name}\n日产能：${cap} ${worded('万印')}`,
      next: () => show('vLines'),
    }),
  )
  drawPage(
    { back: backTo('返回产线', 'vLines'), title: '新增产线', sub: worded('配置机台与产能') },
    panel(save),
  )
}

/**
 * Type and team are not offered here, which is why the departments need not be loaded as they are
 * for a new line.
 */
export async function vLineEdit(id: string) {
  await ready([LINES], loadWorkers())
  const before = lineOf(id)
  if (!before) return drawGone('产线')
  const line = form({
    name: field.text('产线名称', { value: before.name, required: '请输入产线名称', max: 40 }),
    machines: field.text(worded('配置机台'), { value: before.machines.join(',') }),
    leader: leaderField(before.leader),
    cap: field.number(`日产能（${worded(before.unit.replace('/日', ''))}）`, {
      value: before.cap,
      min: 0,
      required: '请输入日产能',
    }),
  })
  const back = () => show('vLineDetail', id)
  const save = line.view('保存修改', ({ name }) => {
    // Passing the present leader to leaderOf hands back the same record when the choice was left
    // alone, even for a leader no longer among the workers.
    const edit = line.edit(({ machines, leader, ...values }) => {
      return { ...values, leader: leaderOf(leader, before.leader), machines: machinesOf(machines) }
    })
    return saved(apiPost('/line/edit', { id, ...edit }), {
      alert: true,
      done: `已保存\n${name}`,
      next: back,
    })
  })
  drawPage({ back: ['返回产线', back], title: '编辑产线', sub: id }, panel(save))
}

/** Somebody without an id, who may be the present leader, is chosen by the name. */
const keyOf = ({ id, name }: Worker) => id || name

/**
 * Builds the choice of leader for both forms. A new line starts on the first worker on offer, an
 * existing one on its present leader. If the leader is {id: '', name: '张三'} and no choice has an
 * empty id, the pair ['张三', '张三'] is put in front and selected.
 */
function leaderField(now?: Worker) {
  const choices = workerChoices()
  // The present leader stays on offer, also when they have left.
  const own = now && !choices.some(([id]) => id === now.id) ? [[keyOf(now), now.name] as const] : []
  const all = [...own, ...choices]
  return field.select('班组长', all, { value: now ? keyOf(now) : all[0]?.[0], required: true })
}

/**
 * Turns the chosen key back into a worker. An unchanged key returns the present leader untouched,
 * which matters where that key is a name and not an id. Another key is looked up among the loaded
 * workers, and one that is not found keeps its id with an empty name.
 */
const leaderOf = (key: string, now?: Worker): Worker =>
  now && key === keyOf(now) ? now : { id: key, name: WORKERS.find(({ id }) => id === key)?.name ?? '' }

/**
 * Splits at the Western and the Chinese comma alike and drops blanks, so '#01 胶印, ，#02 胶印,' gives
 * ['#01 胶印', '#02 胶印'] and an empty text gives an empty list.
 */
function machinesOf(text: string) {
  return text
    .split(/[,，]/)
    .map((machine) => machine.trim())
    .filter(Boolean)
}
