/** The list of assessments, one of them, and the user's own. */
import type { Assessment, Position } from '../../../api/hr/assessments'
import { signed } from '../../../api/money'
import { shortTime } from '../../../api/times'
import { html, actions, adding, button, ways, callout, card, facts, notes, twoLines } from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import { menu } from '../../kit/dialogs'
import { kpi, kpis, tag, toned, row, rows } from '../../kit/records'
import { photoRow } from '../../kit/pictures'
import { loadEmployees } from '../../org/people/choices'
import { EMPLOYEES } from '../../org/people/employees'
import { myRecord } from '../../org/people/myself'
import { may, state } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { backToHr } from '../employees-in-sight'
import { ASSESSMENTS, countOf, isOfThisMonth, points, scoreOf, total, validRecords } from './records'

/**
 * Each key is both the label of a chip and the name of its test. An empty st means that the
 * assessment is valid, so the reward and penalty filters pass over voided ones, while the first
 * two keep them in the list.
 */
const FILTERS = {
  全部: () => true,
  本月: isOfThisMonth,
  奖励: ({ st, result }: Assessment) => !st && result === '奖励',
  处罚: ({ st, result }: Assessment) => !st && result === '处罚',
  已作废: ({ st }: Assessment) => st === '已作废',
}
/**
 * Derived from the keys, so a new filter needs just a new entry above.
 */
type Filter = keyof typeof FILTERS
/**
 * Held outside the page function, so the chosen filter is still set when the user returns to the
 * list.
 */
let filter: Filter = '全部'

/**
 * The figures at the top count this month's valid assessments and are worked out once, before
 * drawing. The list below follows the chosen filter instead, so choosing a chip leaves the figures
 * as they are.
 */
export async function vAssess() {
  await ready([ASSESSMENTS])
  const valid = validRecords().filter(isOfThisMonth)
  // Whatever of this month is missing from valid must be voided: 12 assessments with 10 valid ones
  // give 2.
  const voided = ASSESSMENTS.filter(isOfThisMonth).length - valid.length
  const filters = asOptions(Object.keys(FILTERS) as Filter[])
  // Passes a function rather than finished parts, because filter has to be read anew at each
  // drawing for a chosen chip to show its effect.
  drawPage(() => [
    { back: backToHr(), title: '员工考核', sub: '考核单 · 自动生成奖惩记录' },
    kpis(
      kpi('本月考核', valid.length, '单', `含巡检/日常/纪律${voided ? ` · 作废 ${voided}` : ''}`),
      kpi('奖励', countOf(valid, '奖励'), '单', '加分项'),
      kpi('处罚', countOf(valid, '处罚'), '单', '扣分项', 'wn'),
    ),
    may('hr.edit') && adding('+ 新增考核单', to('vAssessNew')),
    ways(
      button('🏆 月度排名', () => show('vAssessRank')),
      button('⚙️ 规则模板', to('vKRules')),
      button('📊 考核统计', () => show('vAssessStat')),
    ),
    card('考核记录', [
      chips(filters, filter, (chosen) => (filter = chosen)),
      rows(ASSESSMENTS.filter(FILTERS[filter]).toReversed(), recordRow, '暂无考核记录'),
    ]),
  ])
}

/**
 * Voided is tested first, so a voided reward is gray and not green.
 */
const edgeOf = ({ st, result }: Assessment) => (st ? 'gray' : result === '奖励' ? 'green' : 'red')
/**
 * A voided score stays readable but loses its green or red, since it no longer counts in any sum
 * built on validRecords.
 */
const scoreMark = ({ st, score }: Assessment) => (st ? toned(`${signed(score)} 分`, 'gray') : points(score))
const matter = ({ type, item }: Assessment) => html`${tag(type, 'blue')} ${item}`

/**
 * Used for voided records as well: these get a tag, a gray edge and no button for voiding, as
 * mayVoid refuses a record that already has an st.
 */
function recordRow(record: Assessment) {
  const { id, name, dept, date, by, result, note, st } = record
  return row({
    title: `${name} · ${dept}`,
    mark: st && tag(st),
    text: [matter(record), `${date} ｜ 考核人 ${by} ｜ ${result} ｜ 单号 ${id}`, note && `说明：${note}`],
    end: scoreMark(record),
    edge: edgeOf(record),
    open: () => show('vAssessDetail', id),
    buttons: mayVoid(record) && button('作废此单', () => voidAssess(record), 'small danger'),
  })
}

/** Nobody but the owner voids what was written about themselves. */
const mayVoid = ({ emp, st }: Assessment) => !st && may('hr.edit') && (emp !== myRecord().no || may('owner'))

/**
 * Asks first and sends the request only from the menu's confirmation. The list and the detail page
 * share it, and whether the user may void is decided by the callers through mayVoid.
 */
function voidAssess({ id, name, type, score }: Assessment) {
  const doVoidAssess = () =>
    saved(apiPost('/hr/assess/void', { no: id }), {
      alert: true,
      done: `考核单已作废\n${id} ｜ ${name}`,
      // Leads to the list even when started from the detail page.
      next: () => show('vAssess'),
    })
  const lines = html`${name} ｜ ${type} ｜ ${signed(score)} 分<br />作废后不计入排名与档案奖惩，记录保留可查`
  menu(twoLines(`确定作废考核单 ${id}？`, lines), [['确认作废', doVoidAssess, 'danger']])
}

/**
 * Shows one record together with a summary of the same employee. The summary draws on valid
 * records alone, so a voided record shown here is missing from its own employee's totals.
 */
export async function vAssessDetail(id: string) {
  await ready([ASSESSMENTS], loadEmployees())
  const back = backTo('返回考核记录', 'vAssess')
  const record = ASSESSMENTS.by('id').get(id)
  // An id that is not in the mirror still gets a page with a way back.
  if (!record) return drawPage({ back }, callout('考核单不存在', 'gray'))
  const { emp, name, dept, type, item, date, by, result, note, imgs, loc, st } = record
  // The record carries a department but the post is looked up among the employees, so it is the
  // present one. If the employee is not found, a dash is shown.
  const pos = EMPLOYEES.find(({ no }) => no === emp)?.pos
  // validRecords gives the newest first, and filter keeps that order; the card of recent records
  // relies on it when it takes the first five.
  const theirs = validRecords().filter((each) => each.emp === emp)
  drawPage(
    { back, title: '考核详情' },
    rows([
      row({
        title: name,
        text: `${dept || '—'} · ${pos || '—'} · 单号 ${id}`,
        end: twoLines(scoreMark(record), st ? `${result} · ${st}` : result),
        edge: edgeOf(record),
      }),
    ]),
    card(
      '考核信息',
      facts(
        ['考核类型', tag(type, 'blue')],
        ['考核事项', item],
        ['考核日期', date],
        ['考核人', by],
        ['考核结果', result],
        ['状态', st ? tag(st) : tag('有效', 'green')],
      ),
    ),
    note && card('说明', html`<p class="lines">${note}</p>`),
    imgs.length > 0 && card(`现场照片（${imgs.length}）`, photoRow(imgs)),
    loc && card('考核定位', place(loc)),
    card(
      '该员工考核汇总',
      kpis(
        kpi('有效考核', theirs.length),
        kpi('累计得分', total(scoreOf(theirs))),
        kpi('奖励次数', countOf(theirs, '奖励')),
      ),
    ),
    card(
      '最近记录',
      rows(theirs.slice(0, 5), (each) =>
        row({ title: matter(each), text: `${each.date} ｜ ${each.by}`, end: points(each.score, '') }),
      ),
    ),
    mayVoid(record) && actions(button('作废此单', () => voidAssess(record), 'danger')),
  )
}

/**
 * A position marked mock is labelled as simulated, so that it is not taken for a real fix. A
 * missing time becomes a dash.
 */
const place = ({ addr, lat, lng, at, mock }: Position) =>
  twoLines(`📍 ${addr}${mock ? '（模拟位置）' : ''}`, `定位时间 ${shortTime(at) || '—'} ｜ ${lat}, ${lng}`)

/**
 * Splits the user's valid records into this month and the rest. The figures cover this month only;
 * the other months get a card of their own, and only if there are any.
 */
export async function vMyAssess() {
  await ready([ASSESSMENTS], loadEmployees())
  const { no } = myRecord()
  const all = validRecords().filter(({ emp }) => emp === no)
  const mine = all.filter(isOfThisMonth)
  const earlier = all.filter((record) => !isOfThisMonth(record))
  // Scores of +5 and -2 give 3. Zero, which is also the sum of no records, still reads as a good
  // month; the warning begins below zero.
  const score = scoreOf(mine)
  const ownRow = (record: Assessment) =>
    row({
      title: record.type,
      text: [record.item, `${record.date} ｜ 考核人 ${record.by}${record.note && ` ｜ ${record.note}`}`],
      end: points(record.score),
      edge: edgeOf(record),
    })
  drawPage(
    { back: backTo('返回我的', 'vMine'), title: '我的考核', sub: `${state.user} · 本月得分` },
    kpis(
      kpi('本月得分', signed(score), '分', score >= 0 ? '表现良好' : '需改进', score < 0 ? 'wn' : ''),
      kpi('考核单', mine.length, '单', '本月'),
      kpi('奖励', countOf(mine, '奖励'), '次', '加分'),
      kpi('处罚', countOf(mine, '处罚'), '次', '扣分'),
    ),
    card('考核明细', rows(mine, ownRow, '本月暂无考核记录')),
    earlier.length > 0 && card('其他月份', rows(earlier, ownRow)),
    notes('考核结果自动计入档案奖惩记录，影响月度绩效与评优。'),
  )
}
