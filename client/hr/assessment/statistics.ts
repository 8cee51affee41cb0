/** The month's ranking, and the statistics of all assessments. */
import { groupBy } from '../../../api/groups'
import type { Assessment } from '../../../api/hr/assessments'
import { signed } from '../../../api/money'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import { html, button, card, panel, empty, notes } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { columns, kpi, kpis, progress, toned, row, rows } from '../../kit/records'
import { ready } from '../../shell/requests/service'
import { drawPage, to } from '../../shell/routing/routing'
import { figure, saveTable } from '../employees-in-sight'
import { ASSESSMENTS, backToList, isOfThisMonth, points, scoreOf, total, validRecords } from './records'

/**
 * Sums up the records per employee number, so two people with the same name stay apart. Both pages
 * sort the result in their own way; the array is new on each call, so sorting it disturbs nothing
 * else.
 */
function byPerson(records: Assessment[]) {
  return [...groupBy(records, ({ emp }) => emp).values()].map((theirs) => {
    // A group exists only because a record fell into it, so the first is there. Callers pass the
    // newest first, which makes this the latest name and department.
    const { name, dept } = theirs[0]!
    return {
      name,
      dept,
      count: theirs.length,
      rewards: theirs.filter(({ score }) => score > 0).length,
      score: scoreOf(theirs),
    }
  })
}

/**
 * Ranks the people who have a valid record this month; anyone without one does not appear, rather
 * than standing at 0.
 */
export async function vAssessRank() {
  await ready([ASSESSMENTS])
  // Highest score first, and among equals the one with more assessments: 6 points from 3 records
  // stand above 6 points from 2.
  const ranking = byPerson(validRecords().filter(isOfThisMonth)).sort(
    (a, b) => b.score - a.score || b.count - a.count,
  )
  // Both are undefined in a month without records, hence the 0 and the dash below. With a single
  // person they are the same one.
  const [first, last] = [ranking[0], ranking.at(-1)]
  // Number drops the leading zero, so a month written "03" is shown as 3.
  const [year, month] = thisMonth().split('-').map(Number)
  drawPage(
    { back: backToList(), title: '月度考核排名', sub: `${year} 年 ${month} 月 · 按总分排序` },
    kpis(
      kpi('参与考核', ranking.length, '人', '本月'),
      kpi('最高分', first?.score ?? 0, '分', first?.name ?? '—'),
      kpi('最低分', last?.score ?? 0, '分', last?.name ?? '—', 'wn'),
    ),
    card(
      '排名榜',
      rows(
        ranking,
        ({ name, dept, count, rewards, score }, at) =>
          row({
            icon: ['🥇', '🥈', '🥉'][at] ?? at + 1,
            title: `${name} · ${dept}`,
            text: `考核 ${count} 单 ｜ 奖励 ${rewards} · 处罚 ${count - rewards}`,
            end: score ? points(score, '') : toned(0, 'gray'),
            edge: at < 3 ? 'amber' : undefined,
          }),
        empty('暂无数据', button('＋ 新增考核单', to('vAssessNew'), 'small main')),
      ),
    ),
    notes('排名依据本月所有考核单累计得分；并列同分按考核单数排序。可作为月度评优与绩效依据。'),
  )
}

/**
 * Covers valid records of all months, unlike the ranking. The same array feeds every card and the
 * export, so their figures agree with each other.
 */
export async function vAssessStat() {
  await ready([ASSESSMENTS])
  const valid = validRecords()
  // Divided by the sign of the score and not by the result. A score of 0 falls in neither group
  // but still counts among the valid records.
  const [rewards, penalties] = [
    valid.filter(({ score }) => score > 0),
    valid.filter(({ score }) => score < 0),
  ]
  // Runs from five months back to the present one, so the columns read from oldest to newest. A
  // month without records stays in the chart with an empty label.
  const months = [5, 4, 3, 2, 1, 0].map((back) => monthBefore(thisMonth(), back))
  // Lowest sums first. With few people the five can include sums of 0 or more, which total then
  // colors green.
  const lowest = byPerson(valid)
    .sort((a, b) => a.score - b.score)
    .slice(0, 5)
  drawPage(
    { back: backToList(), title: '考核统计', sub: `有效考核单 ${valid.length} 张（不含作废）` },
    kpis(
      kpi('有效考核', valid.length, '单', '累计记录'),
      kpi('奖励', rewards.length, '单', `合计 +${scoreOf(rewards)} 分`),
      kpi('处罚', penalties.length, '单', `合计 -${Math.abs(scoreOf(penalties))} 分`, 'wn'),
    ),
    panel(
      figure(
        '净得分（奖励 - 处罚）',
        total(scoreOf(valid), ' 分'),
        button('⬆ 导出 CSV', () => exportStatistics(valid), 'small'),
      ),
    ),
    html`<div class="two">
      ${card(
        '按考核类型',
        shares(valid, ({ type }) => type || '其他'),
      )}
      ${card(
        '按部门',
        shares(valid, ({ dept }) => dept || '未分'),
      )}
      ${card(
        '近 6 个月趋势',
        columns(
          months.map((month) => [
            `${month.slice(5)}月`,
            valid.filter(({ date }) => date.startsWith(month)).length,
          ]),
          (count) => count || '',
        ),
      )}
      ${card(
        '扣分最多（前 5）',
        rows(lowest, ({ name, dept, count, score }, at) =>
          row({
            icon: at < 3 ? toned(at + 1, 'red') : at + 1,
            title: name,
            text: `${dept} · ${count} 单`,
            end: total(score),
          }),
        ),
      )}
    </div>`,
  )
}

/**
 * Sorted by size, so the first group is the largest and sets the full length of the bars: beside a
 * group of 8, one of 4 fills half. The first group is read only inside a row, so an empty list is
 * no problem.
 */
function shares(records: Assessment[], keyOf: (record: Assessment) => string) {
  const groups = [...groupBy(records, keyOf)].sort(([, a], [, b]) => b.length - a.length)
  return rows(groups, ([name, some]) =>
    row({
      title: name,
      text: progress(some.length, groups[0]![1].length),
      end: `${some.length} 单 · ${signed(scoreOf(some))} 分`,
    }),
  )
}

/**
 * The keys are the headings of the exported table and the values the fields beneath them; their
 * order here is the order of the columns.
 */
const COLUMNS = {
  单号: 'id',
  员工: 'name',
  部门: 'dept',
  类型: 'type',
  事项: 'item',
  结果: 'result',
  分值: 'score',
  日期: 'date',
  考核人: 'by',
} as const

/**
 * Writes one line for each record, in the order given, below the headings. Headings and cells are
 * both read from COLUMNS, which keeps them aligned.
 */
function exportStatistics(records: Assessment[]) {
  const file = `考核统计-${dayText()}.csv`
  const lines = records.map((record) => Object.values(COLUMNS).map((field) => record[field]))
  saveTable(file, [Object.keys(COLUMNS), ...lines])
  return say(`已导出 ${records.length} 条考核记录\n文件：${file}`)
}
