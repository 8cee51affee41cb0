/** The plant's overall equipment effectiveness, as the back end works it out. */
import type { OeeBoard, OeeFigures } from '../../../api/equipment/boards'
import { shortDay } from '../../../api/times'
import type { Amount } from '../../../api/warehouse/units'
import { amountsText, figuresText } from '../../kit/amounts'
import { adding, card, empty, notes, panel, stack, spread } from '../../kit/page'
import { barRow, fmt, tag, toned, row, rows, kpi, kpis } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { myUser, may } from '../../shell/session/user'
import { leading } from '../../shell/words/hints'
import { made, worded } from '../../shell/words/industry-words'
import { ready, saved, service } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { takeBack } from '../../shell/requests/taking-back'
import { gradeOf } from '../devices/figures'
import { DEVICES } from '../devices/records'
import { bars, RECORDING, sizesOf, small } from '../actions-and-people'

export function vOEE() {
  return service({
    head: { title: '📈 OEE 设备看板', sub: '时间开动率 × 性能 × 合格率 · 数据来自报工' },
    // The summary's heading names the `days` that the reply carries, so a change to the 14 here
    // needs no change to the labels.
    load: () => apiGet('/oee/board?days=14'),
    content: (board) => boardContent(board),
  })
}

function boardContent({ days, total, items, trend, manual }: OeeBoard) {
  // One size per day of the trend, in the same order, because days may have output in several
  // units and a bar needs a single number.
  const sizes = sizesOf(trend.map(({ out }) => out))
  // An empty trend makes this -Infinity, which does no harm: there are no bars to draw then, and
  // the card is left out.
  const most = Math.max(...sizes)
  // The bars are made before the list is cut to its last 10, so that `at` still points to the same
  // day in `sizes`. Cut first, a trend of 14 days would give its fifth day the size of its first.
  const lastDays = trend
    .map(({ d, out, qual }, at) => barRow(d, sizes[at]!, most, 'blue', `${amountsText(out)} · ${qual}%`))
    .slice(-10)
  // The total decides how the amounts in the table are written: once it has more than one unit,
  // each row uses amountsText, even a row whose own output has a single unit.
  return [
    summary(days, total),
    card('三要素拆解', factors(total)),
    card(
      `分工序 OEE（${items.length}）`,
      items.length
        ? operations(items, total.output.length > 1 ? amountsText : figuresText)
        : empty('暂无报工数据', small(leading('去「生产工单」报工后这里会自动计算', 'vWorkOrders'))),
    ),
    trend.length > 0 && card('产量与合格率趋势', bars(lastDays, true)),
    may(RECORDING) && adding('＋ 录入设备停机记录', () => enterDay(made(total.output))),
    manual.length > 0 &&
      card(
        '停机记录',
        rows(manual, (record) => downtimeRow(record)),
      ),
  ]
}

function summary(days: number, { oee, run_h, plan_h, output, good, bad }: OeeFigures) {
  const { grade, colour } = gradeOf(oee, '世界级')
  // Without planned hours there is nothing to divide by, so a dash replaces the figure, and the
  // percent sign and grade go too. An OEE of 0 with planned hours is a real result and keeps its
  // grade, the lowest one.
  const isKnown = plan_h > 0
  return panel(
    stack(
      kpis(
        kpi(
          `综合 OEE（近 ${days} 天）`,
          isKnown ? oee : '—',
          isKnown && '%',
          isKnown ? [tag(grade, colour), ` · 运行 ${run_h}h / 计划 ${plan_h}h`] : '没有运行时长',
        ),
      ),
      spread(`产量 ${figuresText(output)}`, `良品 ${figuresText(good)}`, `不良 ${figuresText(bad)}`),
    ),
  )
}

/**
 * Each bar needs the figure it is divided by: planned hours for availability, running hours for
 * performance, output for quality. `!!` turns a count of 0 into false, so the number itself
 * doesn't end up in the list of bars. Where `rated` is false, a further note says that performance
 * was taken as 100%.
 */
function factors({ avail, perf, qual, rated, plan_h, run_h, output }: OeeFigures) {
  return [
    bars([
      !!plan_h && barRow('时间开动率（运行/计划）', avail, 100, 'blue', `${avail}%`),
      !!run_h && barRow('性能开动率（实际/理论产能）', perf, 100, 'pur', `${perf}%`),
      output.length > 0 && barRow('合格率（良品/总产量）', qual, 100, 'green', `${qual}%`),
    ]),
    notes(
      'OEE = 时间开动率 × 性能开动率 × 合格率',
      '计划工时 = 有报工天数 × 8h，在岗更久的按在岗工时；录入的停机从当天的运行工时中扣除；理论产能按工序节拍算',
      ...(rated ? [] : ['这些记录没有工序节拍，性能开动率按 100% 计']),
    ),
  ]
}

/** Beside kilograms, pieces are named as such. */
function operations(items: OeeBoard['items'], textOf: typeof amountsText) {
  // Without running hours the OEE is a grey dash instead of 0%. The colours change at 85 and 60
  // only, while gradeOf has a further step at 70: an operation at 65% is blue here, though the
  // summary would show the same figure in amber.
  return table(items, [
    ['工序', ({ op_name, machine }) => [op_name, machine && small(machine)]],
    ['运行h', ({ run_h }) => run_h || '—', 'n'],
    ['产量', ({ output }) => textOf(output), 'n'],
    ['合格', ({ good }) => toned(textOf(good), 'green'), 'n'],
    [
      'OEE',
      ({ run_h, oee }) =>
        run_h ? toned(`${oee}%`, oee >= 85 ? 'green' : oee >= 60 ? 'blue' : 'amber') : toned('—', 'gray'),
      'sum',
    ],
  ])
}

/**
 * Taking back one's own record needs just RECORDING. For a record filed by someone else the
 * manager role is put in front of it; RECORDING is spread last, so an entry of the same name in it
 * would win.
 */
function downtimeRow(record: OeeBoard['manual'][number]) {
  const { id, date, machine, plan_min, down_min, output, unit } = record
  return row({
    title: machine,
    text: `计划 ${plan_min}min · 停机 ${down_min}min · 产出 ${fmt(output)} ${unit}`,
    end:
      may(record.filedBy === myUser().id ? RECORDING : { role: 'manager', ...RECORDING }) &&
      takeBack(() => apiPost('/oee/undo', { id }), ` ${machine} ${shortDay(date)} 的停机记录`),
  })
}

/** Where the plant counts and weighs, the record says which of them the machine does. */
async function enterDay(plant: readonly Amount[]) {
  // The suggestions are mapped from DEVICES once, while the form is being built, so the list has
  // to be loaded before that.
  await ready([DEVICES])
  const units = plant.map(({ unit }) => unit)
  // The plant must have at least one amount, because the first unit serves as the label, as the
  // preset and as the unit that is sent if the form yields none.
  const [usual, another] = units
  // With a single unit the fields name it, as in "产量 个", and the choice of units stays hidden.
  // With two or more the label is left bare, since the unit depends on what is chosen below.
  const label = another ? '' : ` ${usual}`
  const record = form({
    machine: field.text(worded('设备 / 机台'), {
      hint: worded('如：#01 印刷机'),
      required: '请填设备名',
      max: 40,
      suggest: DEVICES.map(({ name }) => name),
    }),
    plan_min: field.number('计划时间 min', { value: 480, min: 0 }),
    down_min: field.number('停机时间 min', { value: 0, min: 0 }),
    output: field.number(`产量${label}`, { value: 0, min: 0 }),
    good: field.number(`良品${label}`, { value: 0, min: 0 }),
    unit: field.select('计量单位', units, { value: usual, required: true, when: () => units.length > 1 }),
  })
  record.sheet(
    '📈 设备停机录入',
    '保存',
    ({ machine, plan_min = 0, down_min = 0, output = 0, good = 0, unit = usual! }) =>
      saved(apiPost('/oee/save', { machine, plan_min, down_min, output, good, unit }), { done: '已保存' }),
  )
}
