/** Adding a line with its machines and capacity, and editing those. */
import { field, form } from '../../../kit/form'
import { card, page } from '../../../kit/page'
import { loadEmployees } from '../../../org/people/choices'
import { activeEmps } from '../../../org/people/employees'
import { _indT } from '../../../shell/industry-words'
import { ready } from '../../../shell/ready'
import { apiPost } from '../../../shell/rest'
import { backTo, c, show } from '../../../shell/routing'
import { saved } from '../../../shell/saving'
import { state } from '../../../shell/state'
import { gone } from '../pieces'
import { lineOf, LINES } from '../records'

const TYPES = ['胶印', '烫金', '模切', '装订', '包装']
const TEAMS = ['印刷一班', '印刷二班', '烫金班', '模切班', '装订班', '包装班']

export async function vLineNew() {
  state.v = 'line'
  await ready([], loadEmployees())
  const line = form({
    name: field.text('产线名称', { hint: _indT('如 五号胶印线'), required: '请输入产线名称', max: 40 }),
    type: firstOf(
      '产线类型',
      TYPES.map((type) => _indT(type)),
    ),
    machines: field.text(_indT('配置机台（逗号分隔）'), { value: _indT('#01 胶印,#02 胶印') }),
    leader: firstOf('班组长', employeeNames()),
    team: firstOf(
      '班组',
      TEAMS.map((team) => _indT(team)),
    ),
    cap: field.number('日产能', { value: 10, required: '请输入日产能' }),
  })
  const vLineSave = line.view('保存产线', (values) =>
    saved(apiPost('/line/new', { ...values, machines: machinesOf(values.machines) }), {
      alert: true,
      done: ({ id, name, cap }) => `产线已创建\n${id} · ${name}\n日产能：${cap} 万印`,
      next: () => show('vLines'),
    }),
  )
  c(
    page(
      { back: backTo('返回产线', 'vLines'), title: '新增产线', sub: _indT('配置机台与产能') },
      card('', vLineSave),
    ),
  )
}

export async function vLineEdit(id: string) {
  state.v = 'line'
  await ready([LINES], loadEmployees())
  const before = lineOf(id)
  if (!before) return gone('产线')
  const line = form({
    name: field.text('产线名称', { value: before.name, max: 40 }),
    machines: field.text(_indT('配置机台'), { value: before.machines.join(',') }),
    // The present leader stays on offer, also when they are no employee.
    leader: firstOf('班组长', [before.leader, ...employeeNames()]),
    cap: field.number('日产能', { value: before.cap }),
  })
  const back = () => show('vLineDetail', id)
  const vLineEditSave = line.view('保存修改', ({ name, machines, leader, cap = 0 }) =>
    saved(apiPost('/line/edit', { id, name, leader, cap, machines: machinesOf(machines) }), {
      alert: true,
      done: `已保存\n${name || before.name}`,
      next: back,
    }),
  )
  c(page({ back: ['返回产线', back], title: '编辑产线', sub: id }, card('', vLineEditSave)))
}

const employeeNames = () => activeEmps().map(({ name }) => name)

function firstOf(label: string, choices: string[]) {
  return field.select(label, [...new Set(choices)], { value: choices[0], required: true })
}

function machinesOf(text: string) {
  return text
    .split(/[,，]/)
    .map((machine) => machine.trim())
    .filter(Boolean)
}
