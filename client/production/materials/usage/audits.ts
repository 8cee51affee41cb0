/** Checks of what was really weighed at a step against its standard. */
import { auditDifference, TOLERANCE } from '../../../../api/production/materials/usage/demand'
import { SHIFT_HOURS, stepLabel } from '../../../../api/production/materials/running/rules'
import type { UsageAudit, Weighed } from '../../../../api/production/materials/usage/usage'
import { shortDay } from '../../../../api/times'
import { inUnit } from '../../../../api/warehouse/units'
import { myConfirm } from '../../../kit/dialogs'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { addingBelow, field, form } from '../../../kit/form'
import { html, callout, card } from '../../../kit/page'
import { table } from '../../../kit/table'
import { enteredIn } from '../../../shell/words/hints'
import { worded } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, redraw } from '../../../shell/routing/routing'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { LINES } from '../../structure/records'
import { headed, nameCell, plus, stacked, toMes } from '../figures-and-marks'
import { loadWeights } from './usage'

/**
 * Kept at module level, so redrawing the page doesn't reset how far back the list goes. Its newest
 * sets the window asked for, and its more draws the control for older audits.
 */
const auditsReach = reach()

type Check = ReturnType<typeof checked>

/**
 * Joins an audit to its material's present weight entry. A material missing from the weights keeps
 * the name in the record and passes no weight per unit to inUnit. The result of auditDifference is
 * spread last, so its fields win over those of the record.
 */
function checked(record: UsageAudit, weights: readonly Weighed[]) {
  const weight = weights.find(({ mat }) => mat === record.mat)
  return {
    ...record,
    name: weight?.name ?? record.name,
    ...auditDifference(record, inUnit(1, record.unit, 'kg', weight?.kg)),
  }
}

export async function vMatAudit() {
  // The two replies differ in scope: the figures count all audits, while the window brings the
  // newest ones. The tiles use the former, the table and the named over-uses the latter.
  const [weights, all, { rows: newest, more }] = await ready(
    [LINES],
    loadWeights(),
    apiGet('/mat/audit/figures'),
    windowOf('usageAudits', { newest: auditsReach.newest }),
  )
  const checks = newest.map((record) => checked(record, weights))
  // A rate is a percentage, printed with % as it stands, so TOLERANCE has to be on the same scale.
  // A rate exactly at the tolerance is not over.
  const over = checks.filter(({ rate }) => rate > TOLERANCE)
  // Over-uses outside the loaded window can't be named, so they are counted: with 12 in all and 5
  // loaded, the last entry speaks of 7 more.
  const overUse = headed(
    '超耗项（需核查）',
    ...over.map(
      ({ line, name, diff, unit, rate, kg }) =>
        `· ${line} ${name} 超 ${fmt(diff)}${unit}（${rate}%，约 ${fmt(Math.abs(kg))} kg）`,
    ),
    ...(all.over > over.length ? [`· 另有 ${fmt(all.over - over.length)} 项在更早的核对中`] : []),
    worded('常见原因：设备漏墨、套印重印、清洗损耗、计量误差'),
  )
  // The red callout hangs on the overall count, so it appears even when the loaded audits hold no
  // over-use and just the remainder can be told.
  drawPage(
    { back: toMes(), title: '⚖️ 用料核对', sub: '标准用量 vs 实称用量 · 超耗分析' },
    callout(
      '标准用量 = 每小时耗量 × 开机小时\n差异 = 实称 − 标准，正数为超耗、负数为节约\n差异率超 ±3% 标红提示',
    ),
    kpis(
      kpi('核对记录', fmt(all.count), '条', '按工序耗材'),
      kpi('超耗项', all.over, '条', '>3%', all.over ? 'wn' : ''),
      kpi('节约项', all.under, '条', '<-3%'),
      kpi('重量差异', plus(all.kg), 'kg', '实称−标准'),
    ),
    card('核对明细', [details(checks), auditsReach.more('查看更早的核对', more)]),
    !!all.over && callout(overUse, 'red'),
    may('mes.edit') && [addingBelow('＋ 新增核对'), card('新增核对', newCheck(weights))],
  )
}

function details(checks: Check[]) {
  // Amount and rate are coloured by different rules. A small surplus within the tolerance has a
  // red amount beside a grey rate, and a difference of zero counts as green.
  return table(
    checks,
    [
      ['日期', ({ date }) => shortDay(date)],
      ['产线/工序', ({ line, step }) => named(line, step)],
      ['耗材', nameCell, 'name'],
      ['开机', ({ runH }) => `${runH}h`, 'n'],
      ['标准', ({ stdQty, unit }) => `${fmt(stdQty)}${unit}`, 'n'],
      ['实称', ({ actQty, unit }) => `${fmt(actQty)}${unit}`, 'n'],
      ['差异', ({ diff }) => toned(plus(diff), diff > 0 ? 'red' : 'green'), 'n'],
      [
        '差异率',
        ({ rate }) =>
          toned(`${plus(rate)}%`, rate > TOLERANCE ? 'red' : rate < -TOLERANCE ? 'green' : 'gray'),
        'n',
      ],
    ],
    { none: '暂无核对记录' },
  )
}

function newCheck(weights: readonly Weighed[]) {
  // A choice means a pair of line and step, so the select's value is the position in this flat
  // list. With two lines of 2 and 3 steps the positions run from 0 to 4, and position 2 is the
  // second line's first step.
  const steps = LINES.flatMap(({ id, name, steps }) =>
    steps.map((step, at) => ({ line: id, step: step.id, text: `${name} → ${stepLabel(step, at)}` })),
  )
  // Materials without a weight, or with a weight of 0, can't be chosen, as the difference is also
  // told in kg.
  const materials = weights
    .filter(({ kg }) => kg)
    .map(({ mat, name, desc }) => [mat, `${name}（${desc}）`] as const)
  const check = form({
    step: field.select(
      '产线 / 工序',
      steps.map(({ text }, at) => [at, text] as const),
      {
        value: steps.length ? 0 : undefined,
        none: !steps.length && (LINES.length ? '产线还没有工序' : '暂无产线'),
        note: enteredIn(LINES.length ? '产线工序' : '产线', 'vLineSetup', steps),
      },
    ),
    mat: field.select('耗材', materials, {
      value: materials[0]?.[0],
      none: !materials.length && '请先维护物料重量规格',
      note: enteredIn('物料重量规格', 'vMatSpecEdit', materials),
    }),
    runH: field.number('开机小时', { value: SHIFT_HOURS, min: 0 }),
    actQty: field.number('实称用量', { hint: '0', min: 0 }),
  })
  return check.view('保存核对', ({ step = 0, mat = '', runH = 0, actQty = 0 }) => {
    const chosen = steps[step] ?? { line: '', step: 0 }
    // The page is redrawn before the dialog opens, so the new audit is already in the table behind
    // it. The saved record goes through checked with the weights loaded when this form was drawn.
    return saved(apiPost('/mat/audit', { line: chosen.line, step: chosen.step, mat, runH, actQty }), {
      next: (record) => redraw().then(() => tellCheck(checked(record, weights))),
    })
  })
}

function tellCheck({ stdQty, actQty, unit, diff, rate, kg }: Check) {
  myConfirm(
    '核对已保存',
    stacked(
      `标准 ${fmt(stdQty)}${unit} → 实称 ${fmt(actQty)}${unit}`,
      html`差异 ${toned(`${plus(diff)}${unit}（${plus(rate)}%）`, diff > 0 ? 'red' : 'green')}`,
      `折重 ${plus(kg)} kg`,
    ),
  )
}
