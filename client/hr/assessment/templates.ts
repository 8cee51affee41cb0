/** The types of assessment and their rules. */
import type { Rule, TypeFields } from '../../../api/hr/assessments'
import { CYCLES } from '../../../api/hr/choices'
import type { Stored } from '../../../api/records'
import { signed } from '../../../api/money'
import { html, adding, button, buttons, link, card, note, notes, stack, twoLines } from '../../kit/page'
import { ask, menu } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { loadEmployees } from '../../org/people/choices'
import { workingEmployees } from '../../org/people/employees'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { distinct } from '../employees-in-sight'
import { backToList, TEMPLATES, metaOf, points, typesInOrder } from './records'

/**
 * Draws the assessment types with their scoring rules and lets a user with the edit right add,
 * change and delete both. Every page waits for TEMPLATES before reading it, and the list page
 * hands a type's id, and for a rule also its position in that type, on to the two form pages.
 * Saves and deletions share one path: a post through saved, then the notice built by reply, which
 * leads back to the list. POOL supplies ready-made rules to both forms, as one-click buttons for a
 * single rule and as a multiple choice when a type is created.
 */
type Type = Stored<'assessTypes'>

/** Offered when a type is created. */
const POOL: Rule[] = Object.entries({
  未戴工牌: -5,
  迟到早退: -10,
  违规操作: -20,
  卫生不达标: -5,
  设备未保养: -10,
  记录不完整: -5,
  安全隐患上报: 8,
  超额完成: 10,
  改善建议: 5,
  全勤: 10,
  零投诉: 10,
}).map(([name, score]) => ({ name, score, note: '' }))
/**
 * Leaves 8 of the 11 pool rules as quick buttons on the rule form; the type form still offers all
 * 11.
 */
const QUICK = POOL.filter(({ name }) => !['记录不完整', '安全隐患上报', '零投诉'].includes(name))

const ruleText = ({ name, score }: Rule) => `${name} ${signed(score)}`
const back = () => backTo('返回考核规则', 'vKRules')
const reply = (done: string) => ({ alert: true, done, next: () => show('vKRules') })

export async function vKRules() {
  await ready([TEMPLATES])
  drawPage(
    {
      back: backToList(),
      title: '考核规则模板',
      sub: `${TEMPLATES.length} 类 · 共 ${TEMPLATES.flatMap(({ rules }) => rules).length} 条规则`,
    },
    html`<div class="two">${typesInOrder().map(typeCard)}</div>`,
    may('hr.edit') && adding('+ 新增考核类型', to('vKTypeNew')),
    notes('规则模板用于「新增考核单」时一键选填；修改后立即生效，不影响已生成的考核单。'),
  )
}

function typeCard(type: Type) {
  const { id, name, rules } = type
  const { dept, cycle, base } = metaOf(type)
  const edits = may('hr.edit')
  // Sorting happens on index and rule pairs, on a copy, so each row keeps the rule's position in
  // the stored list. Scores 5, -10, 8 are shown as -10, 5, 8 with positions 1, 0, 2; deleting or
  // editing by displayed position would hit another rule.
  const byScore = [...rules.entries()].sort(([, a], [, b]) => a.score - b.score)
  const askToDeleteRule = (at: number, { name, score }: Rule) =>
    menu(twoLines(`确定删除规则「${name}（${score}）」？`, '已生成的考核单不受影响'), [
      ['确认删除', () => deleteRule(type, at), 'danger'],
    ])
  return card(
    edits ? link(html`${name} ›`, () => show('vKTypeEdit', id)) : html`${name}`,
    stack(
      type.meta && note(`${dept} · ${cycle} · 基础分 ${base}`),
      rows(
        byScore,
        ([at, rule]) =>
          row({
            title: rule.name,
            mark: points(rule.score, ''),
            text: rule.note,
            end: edits && link('删除', () => askToDeleteRule(at, rule)),
            open: edits ? () => show('vKRuleEdit', id, at) : undefined,
          }),
        '暂无规则',
      ),
      edits && buttons(button('+ 添加规则', () => show('vKRuleNew', id), 'small')),
    ),
    [`${rules.length} 条`, edits && html` · ${link('删除类型', () => deleteType(type))}`],
  )
}

/**
 * Posts the whole rule, not its position; the position only serves to find the rule in the type
 * held here, so it must come from that same type's unsorted list.
 */
function deleteRule({ id, rules }: Type, at: number) {
  return saved(
    apiPost('/hr/assess/rule/del', { type: id, rule: rules[at]! }),
    reply(`已删除规则：${rules[at]!.name}`),
  )
}

/**
 * Takes the number of rules when called, so the question and the final notice name the same count
 * even if the list changes in between.
 */
function deleteType({ id, name, rules: { length } }: Type) {
  const deleteConfirmed = () =>
    saved(apiPost('/hr/assess/type/del', { id }), reply(`已删除考核类型：${name}（含 ${length} 条规则）`))
  menu(
    twoLines(
      `确定删除考核类型「${name}」？`,
      html`该类型下 ${length} 条规则将一并删除<br />已生成的考核单不受影响`,
    ),
    [['确认删除', deleteConfirmed, 'danger']],
  )
}

export const vKRuleNew = (id: number) => ruleForm(id)
export const vKRuleEdit = (id: number, at: number) => ruleForm(id, at)

/**
 * Serves both adding and editing: without a position it adds. Position 0 is a real rule, hence the
 * comparisons with undefined instead of a plain truth test.
 */
async function ruleForm(id: number, at?: number) {
  await ready([TEMPLATES])
  const type = TEMPLATES.by('id').get(id)
  const old = at === undefined ? undefined : type?.rules[at]
  // The type or the rule may be gone by the time the page opens, for instance after a deletion, so
  // the list is shown instead of a form.
  if (!type || (at !== undefined && !old)) return show('vKRules')
  const natureOf = (score: number) => (score > 0 ? '加分' : '扣分')
  let nature: string | undefined = natureOf(old?.score ?? -5)
  const noScore = '请输入非 0 的整数分值'
  const edit = form(
    {
      type: field.one('所属类型', typesInOrder(), { value: id, required: true }),
      name: field.text('规则名称', {
        value: old?.name,
        hint: '如 未戴工牌、超额完成产量',
        max: 50,
        required: true,
      }),
      nature: field.one<string>('规则性质', ['扣分', '加分'], { value: nature, required: true }),
      score: field.number('分值', {
        value: old?.score ?? -5,
        hint: '正数，如 5',
        required: noScore,
        // Tests the truncated score because that is what gets saved: 0.6 would become 0 and is
        // refused, while -3.7 passes and is saved as -3.
        check: (score) => !Math.trunc(score) && noScore,
      }),
      note: field.text('说明（可选）', { value: old?.note, hint: '适用场景、判定标准…', lines: 3, max: 500 }),
    },
    (draft): void => {
      // Acts only when the nature differs from the one last seen, so editing other fields leaves
      // the score alone. The new nature is remembered before the score is set, so a further run
      // finds nothing to do.
      if (draft.nature === nature) return
      nature = draft.nature
      // Keeps the size and takes the sign from the nature: -10 switched to 加分 becomes 10. An empty
      // or zero score counts as 5.
      edit.set({ score: Math.abs(draft.score || 5) * (nature === '加分' ? 1 : -1) })
    },
  )
  // Sets the nature along with the score, so the sign already agrees and the form's change handler
  // leaves the value as it is.
  const fillIn = ({ name, score }: Rule) => edit.set({ name, score, nature: natureOf(score) })
  const vKRuleDel = async () => (await ask(`确认删除规则「${old!.name}」？`)) && deleteRule(type, at!)
  const quick = () => [
    note('常用规则（点击快速填入）'),
    buttons(...QUICK.map((rule) => button(ruleText(rule), () => fillIn(rule), 'small'))),
  ]
  drawPage(
    {
      back: back(),
      title: old ? '编辑考核规则' : '＋ 添加考核规则',
      sub: old ? type.name : html`所属类型：${type.name}`,
    },
    edit.panel(
      old ? '保存修改' : '保存规则',
      (values) => {
        // The old entry names the type the rule came from and its former content, while
        // values.type is the one now chosen, so a rule can be moved between types. For a new rule
        // it is undefined.
        const rule = { ...values, score: Math.trunc(values.score), old: old && { type: id, rule: old } }
        return saved(
          apiPost('/hr/assess/rule/save', rule),
          reply(old ? '规则已更新' : `已添加规则：${rule.name}（${signed(rule.score)}）`),
        )
      },
      old ? { beside: button('删除', vKRuleDel, 'danger') } : { live: quick },
    ),
  )
}

export const vKTypeNew = () => typeForm()
export const vKTypeEdit = (id: number) => typeForm(id)

/**
 * Reduces form values to the five stored fields, which keeps picked out of an edit. A missing base
 * becomes 0, and 85.5 becomes 85.
 */
const typeOf = ({ name, dept, cycle, base = 0, note }: Partial<TypeFields> & Omit<TypeFields, 'base'>) => ({
  name,
  dept,
  cycle,
  base: Math.trunc(base),
  note,
})

/**
 * An id of 0 means a new type; any other id without a matching type returns to the list.
 */
async function typeForm(id = 0) {
  await ready([TEMPLATES], loadEmployees())
  const old = TEMPLATES.by('id').get(id)
  if (id && !old) return show('vKRules')
  const { dept, cycle, base, note } = metaOf(old ?? {})
  // The departments offered come from working employees, plus 全部 and the type's own department, so
  // the latter stays selectable when nobody working belongs to it. The picked values are positions
  // in POOL, turned back into rules on saving, and are asked for only on creation.
  const edit = form({
    name: field.text('类型名称', { value: old?.name, hint: '如 环保考核', max: 50, required: true }),
    dept: field.one(
      '适用部门',
      distinct(['全部', ...workingEmployees().map((each) => each.dept), dept]).filter(Boolean),
      { value: dept, required: true },
    ),
    cycle: field.one('考核周期', CYCLES, { value: cycle, required: true }),
    base: field.number('基础分（满分）', { value: base }),
    note: field.text('说明（可选）', { value: note, hint: '该类型的考核范围与用途…', lines: 3, max: 500 }),
    picked: field.many(
      '初始规则（可多选，创建时一并加入）',
      POOL.map((rule, at) => [at, ruleText(rule)] as const),
      { when: () => !old },
    ),
  })
  drawPage(
    {
      back: back(),
      title: old ? '编辑考核类型' : '＋ 新增考核类型',
      sub: old ? `${old.rules.length} 条规则` : '如 环保考核、节能考核',
    },
    edit.panel(
      old ? '保存修改' : '创建考核类型',
      ({ name, picked, ...values }) =>
        saved(
          apiPost(
            '/hr/assess/type/save',
            old
              ? { id, ...edit.edit(typeOf) }
              : { ...typeOf({ name, ...values }), rules: picked.map((at) => POOL[at]!) },
          ),
          reply(
            old
              ? '考核类型已更新'
              : `已新增考核类型：${name}${picked.length ? `（含 ${picked.length} 条规则）` : ''}`,
          ),
        ),
      { beside: old && button('删除类型', () => deleteType(old), 'danger') },
    ),
  )
}
