/** Assessing one employee, or several alike. */
import type { Assessment, AssessType, Position } from '../../../api/hr/assessments'
import { signed } from '../../../api/money'
import { dayText } from '../../../api/times'
import {
  html,
  actionBar,
  actions,
  button,
  buttons,
  callout,
  card,
  panel,
  empty,
  facts,
  note,
} from '../../kit/page'
import { chips } from '../../kit/choices'
import { say } from '../../kit/dialogs'
import { toned, row, rows } from '../../kit/records'
import { section, field, form } from '../../kit/form'
import { loadEmployees } from '../../org/people/choices'
import { workingEmployees } from '../../org/people/employees'
import { myRecord } from '../../org/people/myself'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { employeesOf, peopleField } from '../people-picker'
import { figure } from '../employees-in-sight'
import { takePosition } from '../position'
import {
  ASSESSMENTS,
  backToList,
  isOfThisMonth,
  TEMPLATES,
  points,
  scoreOf,
  typesInOrder,
  validRecords,
  metaOf,
} from './records'

/**
 * What the drawing function and the two button actions share. loc is kept here and not in the
 * form's draft, so saving has to add it to the values itself.
 */
interface Assessing {
  types: AssessType[]
  entry: ReturnType<typeof assessmentForm>
  /** Where the user has been located. */
  loc?: Position
}

const head = () => ({ back: backToList(), title: '新增考核单', sub: '保存后自动生成奖惩记录' })

/**
 * Builds the form once and then draws from its draft. The drawing function reads the draft and
 * assessing anew each time, so the summary, the rule chips, the score line and the preview follow
 * what has been entered. The templates must be ready first, since the form starts from the first
 * type.
 */
export async function vAssessNew() {
  await ready([ASSESSMENTS, TEMPLATES], loadEmployees())
  const types = typesInOrder()
  // Without a type there is nothing to start the form from: assessmentForm reads types[0] without
  // a test.
  if (!types.length)
    return drawPage(head(), empty('还没有考核类型', button('去添加', to('vKRules'), 'small main')))
  const entry = assessmentForm(types)
  const assessing: Assessing = { types, entry }
  drawPage(() => {
    const { draft } = entry
    // Always found as long as the draft holds the id of one of the types offered, which is how the
    // form starts.
    const type = types.find(({ id }) => id === draft.type)!
    // The sign comes from the result and not from the number typed: 5 points with a penalty give
    // -5, and -5 with a reward gives 5. The final "|| 0" turns the -0 of an empty penalty into a
    // plain 0.
    const score = Math.abs(draft.points ?? 0) * (draft.result === '奖励' ? 1 : -1) || 0
    return [
      head(),
      section(
        '',
        entry.fields('type'),
        note(summaryOf(type)),
        entry.fields('mode', 'emps'),
        scoreLine(type, draft.emps),
      ),
      card('常用规则（点选自动填入）', ruleChips(type, entry)),
      section(
        '',
        entry.fields('item', 'result', 'points', 'date', 'note', 'imgs'),
        buttons(button('📍 获取定位', () => takeLocation(assessing), 'small', '定位中…')),
        note(assessing.loc ? located(assessing.loc) : '未定位'),
      ),
      callout('考核单保存后，将自动写入该员工档案的「奖惩记录」，并计入月度考核得分。'),
      callout(`本次考核：${signed(score)} 分（${draft.result}）`, score > 0 ? 'green' : 'red'),
      actionBar(button('保存考核单', () => saveAssessment(assessing), 'main')),
    ]
  })
}

/**
 * Creates the form with its starting values and keeps the way of choosing in step with the people
 * chosen. The first type and the first eligible employee are chosen beforehand.
 */
function assessmentForm(types: AssessType[]) {
  // The people field reads this through a function, so it sees the current mode although the field
  // is created just once.
  let isMany = false
  // Users cannot pick themselves, as their own number is taken out of the list.
  const others = workingEmployees().filter(({ no }) => no !== myRecord().no)
  const entry = form(
    {
      type: field.one('考核类型', types, { value: types[0]!.id, required: true }),
      mode: field.one('选择方式', ['单选', '多选'], {
        value: '单选',
        required: true,
        note: '多选可批量考核',
      }),
      emps: peopleField(
        '被考核员工',
        others.slice(0, 1).map(({ no }) => no),
        { required: '请从通讯录选择被考核员工', isMany: () => isMany },
      ),
      item: field.text('考核事项', { hint: '如 设备防护罩未复位', max: 200, required: true }),
      result: field.one(
        '考核结果',
        [
          ['处罚', '处罚（扣分）'],
          ['奖励', '奖励（加分）'],
        ],
        { value: '处罚', required: true },
      ),
      points: field.number('分值（正数）', { value: 5 }),
      date: field.date('考核日期', { value: dayText(), required: true }),
      note: field.text('说明', { hint: '如 巡检发现，已限期整改', max: 500 }),
      imgs: field.photos('现场照片', { max: 6 }),
    },
    ({ mode, emps }): void => {
      isMany = mode === '多选'
      // Going back to a single choice keeps the first person: E001 and E002 become E001. The
      // length test leaves a choice of one or none untouched.
      if (!isMany && emps.length > 1) entry.set({ emps: emps.slice(0, 1) })
    },
  )
  return entry
}

/**
 * Fills the form from a template rule. A rule of -5 sets 5 points and a penalty, because the
 * points field holds the size and the result holds the sign. The marked chip is found by comparing
 * names with the item, so rewording the item by hand unmarks it.
 */
function ruleChips({ rules }: AssessType, entry: Assessing['entry']) {
  return chips(
    rules.map((rule) => [rule, html`${rule.name}（${signed(rule.score)}）`] as const),
    rules.find(({ name }) => name === entry.draft.item),
    (rule) =>
      entry.set({
        item: rule!.name,
        points: Math.abs(rule!.score),
        result: rule!.score > 0 ? '奖励' : '处罚',
      }),
  )
}

/**
 * Stores the position in the shared object, from which both the page and saving read it. If none
 * is found, an earlier position stays as it was.
 */
async function takeLocation(assessing: Assessing) {
  const found = await here(takePosition())
  if (!found) return say('定位不可用，请开启定位权限后重试')
  assessing.loc = found
}

/**
 * Sends the points without a sign, 0 if left empty, since the result travels beside them. This is
 * the same reading as in the preview on the page, so the two must be changed together.
 */
const saveAssessment = ({ entry, loc }: Assessing) =>
  entry.submit(({ points = 0, ...values }) =>
    saved(apiPost('/hr/assess/add', { ...values, points: Math.abs(points), loc }), {
      // The reply is a list with a record for each person, even when just one was assessed.
      done: ({ length }) => (length > 1 ? `已保存 ${length} 张考核单` : '考核单已保存'),
      // Hands those records to the page that confirms the saving.
      next: (records) => show('showAssessSaved', records),
    }),
  )

/**
 * metaOf supplies defaults for a type without meta; its department is then worded as all
 * departments.
 */
function summaryOf(type: AssessType) {
  const { dept, cycle, base } = metaOf(type)
  return `📌 ${type.meta ? dept : '全部部门'} · ${cycle} · 基础分 ${base} · ${type.rules.length} 条规则`
}

/**
 * A mock position is openly called a default place, and its accuracy is left out.
 */
const located = ({ mock, addr, lat, lng, acc }: Position) =>
  mock ? `📍 未能定位，使用默认位置：${addr}（${lat}, ${lng}）` : `📍 已定位：${lat}, ${lng}（精度 ${acc}m）`

/** Where the chosen people stand before this assessment. */
function scoreLine(type: AssessType, emps: string[]) {
  // The base is added for display only and is not part of any record's score. With a base of 100
  // and -5 this month, one person's line shows 95 / 100 and a running sum of -5.
  const { base, dept } = metaOf(type)
  const valid = validRecords()
  const people = employeesOf(emps).map((employee) => {
    const theirs = valid.filter(({ emp }) => emp === employee.no)
    // The count spans all months, whereas the score covers this month alone.
    return { ...employee, count: theirs.length, score: scoreOf(theirs.filter(isOfThisMonth)) }
  })
  // For one person the detailed line is drawn; for nobody the map gives an empty list, so nothing
  // appears. From two people on, a joint line is used.
  if (people.length < 2) {
    return people.map(({ score, count }) =>
      note(
        html`本月得分 ${toned(base + score, score >= 0 ? 'green' : 'red')} / ${base}（累计
        ${score >= 0 ? '+' : ''}${score}）· 历史 ${count} 条`,
      ),
    )
  }
  // People from outside the type's department are named in a warning, which does not prevent
  // saving. A type meant for everyone has no outsiders.
  const strangers = people.filter((each) => dept !== '全部' && each.dept !== dept).map(({ name }) => name)
  return [
    note(
      `共 ${people.length} 人 · 本月得分：${people.map(({ name, score }) => `${name} ${base + score}`).join(' ／ ')}`,
    ),
    strangers.length > 0 &&
      callout(html`⚠️ ${strangers.join('、')} 不属于「${dept}」，仍可考核但请确认`, 'amber'),
  ]
}

/** A notice reaches only an employee who has an account. */
function noticeLines(records: Assessment[]) {
  // Looks among working employees, so a person who is not in that list counts as having no
  // account.
  const hasAccount = ({ emp }: Assessment) =>
    workingEmployees().some(({ no, userId }) => no === emp && userId)
  // In the demo company nobody is reported as unreached.
  const unreached = isDemoCompany() ? [] : records.filter((each) => !hasAccount(each)).map(({ name }) => name)
  // Both lines can appear: with two records and one unreached person, some were notified and one
  // was not. The first line is dropped when no one could be reached.
  return [
    ...(unreached.length < records.length ? ['✓ 已推送消息通知被考核人'] : []),
    ...(unreached.length ? [`⚠ ${unreached.join('、')} 还没有开通账号，收不到通知，请另行告知`] : []),
  ]
}

/**
 * Expects at least one record, and takes the type, date, item, result and score from the first.
 * That holds because the records come from one form and differ only in the person, so the rows add
 * each name, department and number.
 */
export function showAssessSaved(records: Assessment[]) {
  const { type, date, item, result, score } = records[0]!
  drawPage(
    { back: backToList(), title: '考核单已保存' },
    panel(figure('', score > 0 ? '🎉' : '✅', note(`共 ${records.length} 张 ｜ ${type} ｜ ${date}`))),
    panel([
      facts(
        ['考核事项', item],
        ['考核结果', toned(`${result} ${signed(score)} 分`, score > 0 ? 'green' : 'red')],
      ),
      rows(records, ({ name, dept, id }) =>
        row({ title: name, text: `${dept} ｜ ${id}`, end: points(score, '') }),
      ),
    ]),
    callout(
      ['✓ 已写入员工档案「奖惩记录」', '✓ 已计入员工本月考核得分', ...noticeLines(records)].join('\n'),
      'green',
    ),
    actions(
      button('再录一张', to('vAssessNew')),
      button('查看考核记录', () => show('vAssess'), 'main'),
    ),
  )
}
