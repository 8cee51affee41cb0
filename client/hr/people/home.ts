/** The home of human resources, and the list of risks behind its cards. */
import { contractOf, contractState, isWorking } from '../../../api/org/employee-rules'
import { nothing } from 'lit-html'
import { groupBy } from '../../../api/groups'
import type { Risk, Risks } from '../../../api/hr/statistics'
import { monthBefore, thisMonth } from '../../../api/times'
import { html, adding, button, ways, callout, card, stack, twoLines } from '../../kit/page'
import { placeOf } from '../../org/departments/departments'
import { chips } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { toned, type Entrance, kpi, kpis, tag, row, rows, entrances } from '../../kit/records'
import { table } from '../../kit/table'
import { type Employee } from '../../org/people/employees'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, here, show, to } from '../../shell/routing/routing'
import { onReload } from '../../shell/storage/lists'
import {
  backToHr,
  contractTag,
  freshEmployees,
  employeesInSight,
  myScope,
  scopeNotice,
} from '../employees-in-sight'
import { exportEmployees } from './import'

/**
 * Kept outside vHr, so the chosen department outlasts a redraw and a later visit to the page. '全部'
 * stands for no filter here, in the first chip and in the test before the employee table, so the
 * three have to keep the same text.
 */
let chosenDept = '全部'
onReload(() => (chosenDept = '全部'))

/**
 * Waits for the counts and the employees, works out the figures once, and hands drawPage a
 * function. Only what that function reads by itself, such as risks and chosenDept, can differ from
 * one drawing to the next; people, employed and the groups stay as they were when the view was
 * opened.
 */
export async function vHr() {
  const [counts] = await ready([], apiGet('/hr/counts'), freshEmployees())
  const people = employeesInSight()
  const employed = people.filter(isWorking).length
  // Someone who has left is not counted, even if their last contract still gives the state asked
  // for.
  const inState = (cst: string) =>
    people.filter((each) => isWorking(each) && contractState(each) === cst).length
  // Compares the start of the join date with the month, so a day in that month matches whatever
  // the day is. Someone without a join date counts in no month, and whether they still work here
  // plays no part.
  const joinedIn = (month: string) => people.filter(({ join }) => join?.startsWith(month)).length
  // With 5 who joined this month and 3 last month this is 2, and the card writes "+2"; with 3 and
  // 5 it is -2, which brings its own sign. Equal months give "+0".
  const more = joinedIn(thisMonth()) - joinedIn(monthBefore(thisMonth()))
  // Holds only departments that somebody in sight belongs to. If chosenDept was picked earlier and
  // has no one now, the lookup finds nothing and the table gets an empty list instead of failing.
  const depts = groupBy(people, ({ dept }) => dept)
  // Undefined means that the risks have not arrived, which riskCards shows as dashes rather than
  // as zeros.
  let risks: Risks | undefined
  drawPage(() => [
    { title: '智能人事', sub: '档案 · 劳动合同 · 岗位' },
    scopeNotice((dept) => `当前仅显示【${dept}】人员（${employed} 人），其他部门数据不可见`),
    kpis(
      kpi('在职员工', employed, '人', `含试用期 ${inState('试用')} 人`),
      kpi('本月新入职', joinedIn(thisMonth()), '人', `较上月 ${more < 0 ? more : `+${more}`}`),
      kpi('合同即将到期', inState('30天内到期'), '人', '30 天内需续签', 'wn'),
      kpi('合同已过期', inState('已过期'), '人', '需立即处理', 'dn'),
    ),
    card('风险预警', entrances(...riskCards(risks))),
    card(
      '合同到期提醒',
      rows(
        people.filter((each) => isWorking(each) && !['生效', '未登记'].includes(contractState(each))),
        reminder,
        '暂无需要续签的合同',
      ),
    ),
    card(
      '管理入口',
      entrances(
        ['⏰', '考勤统计', '今日到岗 · 部门出勤', to('vAttStat')],
        ['📝', '请假审批', `待批 ${counts.leaves} 单`, to('vLeaveApprove')],
        ['🔄', '调岗申请', `待批 ${counts.transfers} 单`, to('vTransfer')],
        ['⏱', '考勤组设置', `${counts.groups} 个考勤组 · 时间/地点/标准`, to('vAttGroup')],
        ['📊', '员工考核', `本月 ${counts.assess} 单 · 奖惩自动生成`, to('vAssess')],
        ['📁', '档案调出', `调出中 ${counts.archives} 份`, to('vArchive')],
        ['🏢', '组织架构', '公司 · 部门 · 岗位', to('vOrg')],
        ['🏗', '架构管理', '增删部门 / 岗位', to('vOrgMgr')],
        ['🔑', '人员账户', '账号 · 角色 · 状态', to('vAccount')],
        ['🌙', '加班审批', `待批 ${counts.overtime} 单`, to('vOvertime')],
        ['💰', '工资管理', '本月待发放', to('vSalary')],
      ),
    ),
    card(
      '按部门查看',
      chips(
        [
          ['全部', '全部'],
          ...[...depts].map(([dept, { length }]) => [dept, html`${dept}（${length}）`] as const),
        ],
        chosenDept,
        (dept) => (chosenDept = dept),
      ),
    ),
    myScope().all && adding('➕ 新增员工', () => show('vEmpNew')),
    card(
      '员工档案（点击查看）',
      stack(tools(), employeeTable(chosenDept === '全部' ? people : (depts.get(chosenDept) ?? []))),
    ),
  ])
  // Not awaited, so the page stands before the risks are known. The reply only fills the variable
  // that the draw function hands to riskCards.
  void here(apiGet('/hr/risk')).then((reply) => (risks = reply.data))
}

/**
 * The order of the entries is the order of the cards on both pages. The Record type makes the
 * compiler ask for an entry here as soon as Risk gets another level.
 */
const LEVELS: Record<Risk['level'], [name: string, holds: string, colour: Colour, icon: string]> = {
  high: ['高危', '合同过期 / 30 天内到期', 'red', '🚨'],
  mid: ['关注', '应到未到 / 试用超期', 'amber', '⚠️'],
  low: ['提示', '合同未登记 / 迟到 / 未打下班卡', 'gray', '💡'],
}
/**
 * Object.keys is typed as plain strings, hence the cast. It keeps the order in which the keys are
 * written: high, mid, low.
 */
const levels = Object.keys(LEVELS) as Risk['level'][]

/**
 * Copes with three cases: no reply yet, a working day, and a day off. The attendance card comes
 * last, after one card for each level.
 */
function riskCards(risks?: Risks): Entrance[] {
  // Before the reply the empty object leaves all five undefined, and the first branch below uses
  // none of them.
  const { came, headcount, onDuty, absent, total } = risks?.summary ?? {}
  const [title, line] = !risks
    ? ['出勤 —', '今日在岗情况']
    : risks.isWorkDay
      ? [`出勤 ${came}/${headcount}`, `在岗 ${onDuty} 人 · 应到未到 ${absent} 人`]
      : ['今日休息', `在职 ${headcount} 人 · 共 ${total} 项风险`]
  const cards = levels.map((level): Entrance => {
    const [name, holds, colour, icon] = LEVELS[level]
    const count = risks?.summary[level]
    const counted = `${name} ${count ?? '—'}`
    // A count of 0 stays without colour but is written as "高危 0", because ?? replaces only a
    // missing count; before the reply it reads "高危 —".
    return [icon, count ? toned(counted, colour) : counted, holds, to('vHrRisk')]
  })
  // Compared with 0 exactly, so that an unknown number of absentees, as before the reply, doesn't
  // turn the title green.
  return [...cards, ['🧑‍🏭', absent === 0 ? toned(title, 'green') : title, line, to('vHrRisk')]]
}

/**
 * Asks for the single risks as well as the summary and sorts them into one card per level. A level
 * without risks keeps its card, with a line that says so.
 */
export async function vHrRisk() {
  const [{ list = [], summary }] = await ready([], apiGet('/hr/risk?list=1'), freshEmployees())
  drawPage(
    {
      back: backToHr(),
      title: '人事风险预警',
      sub: `在职 ${summary.headcount} 人 · 共 ${summary.total} 项风险`,
    },
    levels.map((level) => {
      const [name, holds, edge] = LEVELS[level]
      // The name taken from the risk hides the level's name inside this function only; the title
      // of the card below still uses the level's.
      const riskRow = ({ emp, name, dept, text }: Risk) =>
        row({ title: `${name} · ${dept}`, text, edge, open: () => show('openEmp', emp) })
      return card(
        `${name} ${summary[level]}`,
        rows(
          list.filter((risk) => risk.level === level),
          riskRow,
          '暂无此类风险',
        ),
        holds,
      )
    }),
  )
}

function reminder(employee: Employee) {
  const { no, name, dept, pos, cno, ce } = employee
  // One flag decides both the wording and the edge, so that an expired contract is red and asks
  // for haste, and any other is amber.
  const { ended } = contractOf(contractState(employee))
  return row({
    title: `${name}（${placeOf({ dept, pos })}）`,
    mark: contractTag(employee),
    text: `合同 ${cno || '—'} ｜ 到期日 ${ce || '—'} ｜ ${ended ? '已过期，须尽快续签' : '请于到期前完成续签'}`,
    edge: ended ? 'red' : 'amber',
    open: () => show('openEmp', no),
  })
}

/**
 * Whoever doesn't see the whole company gets a notice in place of the buttons. vEmpImport tests
 * the same scope for itself and doesn't rely on its button being hidden.
 */
function tools() {
  if (!myScope().all) return callout('👀 当前为只读视图，员工档案的增删改需管理层权限', 'gray')
  return ways(
    button('📥 批量导入', () => show('vEmpImport')),
    button('📤 导出档案', exportEmployees),
  )
}

function employeeTable(people: Employee[]) {
  // Those who have left stay in the table in gray. For the others lit-html's nothing leaves the
  // class attribute out altogether.
  const dimmed = (employee: Employee, text: string) =>
    html`<span class=${isWorking(employee) ? nothing : 'toned gray'}>${text}</span>`
  return table(
    people,
    [
      ['工号', (each) => dimmed(each, each.no)],
      ['姓名 / 部门', (each) => twoLines(dimmed(each, each.name), each.dept), 'name'],
      ['岗位', (each) => dimmed(each, each.pos)],
      ['状态', (each) => (isWorking(each) ? tag('在职', 'green') : tag('离职'))],
      ['合同', contractTag],
    ],
    { open: ({ no }) => show('openEmp', no), none: '暂无员工' },
  )
}
