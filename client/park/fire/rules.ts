/** The warning rules, by which readings become alarms. */
import type { FireRule } from '../../../api/park/fire'
import { LEVELS, OPS, RULE_TYPES, TYPE_NAMES } from '../../../api/park/fire/labels'
import { html, adding, button, ways, empty, toast } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { dialog, flag } from '../park-screens'
import { setChannels } from './channels'
import { redraw } from '../../shell/routing/routing'

/**
 * Lists the warning rules and lets holders of park.edit add, change and delete them, or open the
 * notification settings. One form serves both new and existing rules: openRuleForm gets no rule
 * for a new one. Editing goes through a fresh fetch first, so the row passes on only the id and
 * not the rule it was drawn from.
 */
export function rulesTab(list: readonly FireRule[]) {
  return [
    may('park.edit') && [
      adding('＋ 新增规则', () => openRuleForm()),
      ways(button('🔔 告警通知', setChannels)),
    ],
    rows(list, ruleRow, empty('还没有预警规则', html`<p>没有规则时，设备上报不会产生告警</p>`, '📏')),
  ]
}

function ruleRow({ id, name, dev_type, op, threshold, level, enabled }: FireRule) {
  // The request is made only after a yes; a refusal ends the handler with the falsy answer.
  const fireRuleDel = async () =>
    (await ask('确认删除该规则？')) && saved(apiPost('/park/fire/rule/del', { id }), { done: '已删除' })
  return row({
    title: name,
    mark: enabled ? tag('启用', 'green') : tag('停用'),
    text: html`${TYPE_NAMES[dev_type]} · 当前值 ${OPS[op]} ${threshold} ·
      <span class="toned ${level === 'critical' ? 'red' : 'amber'}">${LEVELS[level]}</span>`,
    buttons: may('park.edit') && [
      button('编辑', () => editRule(id), 'small'),
      button('删除', fireRuleDel, 'small danger'),
    ],
  })
}

/** Edits the rule as it is now: a colleague may have changed it since the list was drawn. */
async function editRule(id: number) {
  const data = await loaded(apiGet('/park/fire/rules'))
  // Without data there is nothing to compare, and going on would wrongly report the rule as
  // deleted.
  if (!data) return
  const rule = data.list.find((each) => each.id === id)
  if (rule) return openRuleForm(rule)
  toast('该规则不存在，可能已被删除', false)
  // The list on the screen still shows the deleted rule, so it is drawn anew.
  return redraw()
}

function openRuleForm(rule?: FireRule) {
  const types = RULE_TYPES.map((key) => [key, TYPE_NAMES[key]] as const)
  const levels = Object.entries(LEVELS) as [FireRule['level'], string][]
  const ops = [
    ['gt', '大于'],
    ['lt', '小于'],
  ] as const
  // Each value falls back for a new rule: smoke, warn and gt, with the threshold left empty. The
  // toggle compares with 0 so that a new rule starts switched on, as undefined !== 0 is true.
  const entries = form({
    name: field.text('规则名称', { value: rule?.name, required: true, hint: '如 烟感浓度超限' }),
    dev_type: field.select('设备类型', types, { value: rule?.dev_type ?? 'smoke', required: true }),
    level: field.select('级别', levels, { value: rule?.level ?? 'warn', required: true }),
    op: field.select('条件', ops, { value: rule?.op ?? 'gt', required: true }),
    threshold: field.number('阈值', { value: rule?.threshold, required: true }),
    enabled: field.toggle('启用该规则', { value: rule?.enabled !== 0 }),
  })
  // An existing rule sends its id along, a new one has none. The toggle's value goes through flag,
  // since enabled is kept as a number.
  const body = () =>
    entries.body(rule && { id: rule.id }, ({ threshold, enabled, ...values }) => ({
      ...values,
      threshold,
      enabled: flag(enabled),
    }))
  dialog(rule ? '✎ 编辑规则' : '＋ 预警规则', () =>
    entries.view('保存', () => saved(apiPost('/park/fire/rule/save', body()), { done: '已保存' })),
  )
}
