/** The boards of hot-foil stamping and die cutting, from which an operator reports with the machine's settings. */
import type { Values, Fields } from '../../../kit/fieldset'
import { PLANNING } from '../../../../api/production/duties'
import type { ListedReport } from '../../../../api/production/floor/reports'
import { REPORT_STATES } from '../../../../api/production/states'
import type { OperationBoard, WaitingOrder } from '../../../../api/production/structure/operation-boards'
import { firstLetters } from '../../../../api/texts'
import { kpiOf } from '../../../kit/amounts'
import { html, button, step, empty, heading, sideBySide, twoLines, dotted, toast } from '../../../kit/page'
import { fmt, kpi, kpis, progress, tag, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { asStored } from '../../../shell/words/demo-words'
import { made, worded } from '../../../shell/words/industry-words'
import { bringIntoSight } from '../../../shell/routing/in-sight'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { saved, service } from '../../../shell/requests/service'
import { countedIn, hoursField, inUnitOf } from '../../floor/labels'
import { waitingKey } from '../../floor/record-keys'
import { firstStep } from '../../orders/fields-and-marks'
import { note, subheading } from '../layout'
import { undoReport } from '../../mistyped'

/**
 * What sets one board apart from the other. openBoard and openReport take the rest from the data,
 * so a further operation needs another such record and a page that opens it.
 */
interface Kind {
  /** The operation's name in routings and reports. */
  op: string
  title: string
  sub: string
  sheetTitle: string
  settings: ReturnType<typeof settingsOf>
}

/** Answers a new form of the machine's settings, which hands over what the report's remark says of them. */
const settingsOf =
  <F extends Fields>(heading: string, fields: F, notesOf: (values: Values<F>) => (string | 0)[]) =>
  () => {
    // Made on each call, so settings typed for one work order do not carry over to the next sheet.
    const typed = form(fields)
    return {
      view: () => [subheading(heading), sideBySide(typed.fields())],
      submit: (act: (notes: (string | 0)[]) => unknown) => typed.submit((values) => act(notesOf(values))),
    }
  }

/**
 * Cleared settings are noted with '-', while foil of 0 gives no note. Left untouched, the form
 * yields '温度180℃', '压力0.4MPa', '车速25m/min' and 0.
 */
const FOIL: Kind = {
  op: '烫金',
  title: worded('🔥 烫金报工'),
  sub: '温度 · 压力 · 车速 · 金箔消耗',
  sheetTitle: worded('🔥 烫金报工'),
  settings: settingsOf(
    '工艺参数（可选）',
    {
      heat: field.number('温度 ℃', { value: 180 }),
      pressure: field.number('压力 MPa', { value: 0.4 }),
      speed: field.number('车速 m/min', { value: 25 }),
      foil: field.number('金箔用量 ㎡', { value: 0, min: 0 }),
    },
    ({ heat = '-', pressure = '-', speed = '-', foil = 0 }) => [
      `温度${heat}℃`,
      `压力${pressure}MPa`,
      `车速${speed}m/min`,
      foil && `金箔${foil}㎡`,
    ],
  ),
}

/**
 * Both notes can fall away: an emptied die number gives an empty text and 0 strokes gives 0. Left
 * untouched, the form yields '刀模DM-01' and 0.
 */
const DIE: Kind = {
  op: '模切',
  title: worded('📦 模切追踪'),
  sub: '批次进度 · 刀模寿命 · 废品率',
  sheetTitle: worded('📦 模切报工'),
  settings: settingsOf(
    worded('模切参数（可选）'),
    {
      die: field.text('刀模编号', { value: 'DM-01' }),
      strokes: field.number(worded('模切次数'), { value: 0, min: 0 }),
    },
    ({ die, strokes = 0 }) => [die && `刀模${die}`, strokes && `${worded('模切')}${strokes}次`],
  ),
}

export const vGoldReport = () => openBoard(FOIL)
export const vDieCutTrack = () => openBoard(DIE)

/**
 * Draws either board from one request: the figures of the day, the orders waiting for the
 * operation, and the latest reports. Each waiting order opens a report sheet of the same kind.
 */
function openBoard(kind: Kind) {
  const { title, sub } = kind
  // The operation's name is needed twice: as stored, for the request, and in the wording of the
  // trade, for the screen. Swapping them could ask the back end for a name it does not hold.
  const [op, word] = [asStored(kind.op), worded(kind.op)]
  return service({
    head: { title, sub },
    // The name is Chinese text and has to be encoded to stand in a query.
    load: () => apiGet(`/prod/op/board?op=${encodeURIComponent(op)}`),
    content: ({ today, orders, recent }) => [
      figures(today),
      heading(`待${word}工单（${orders.length}）`),
      rows(
        orders,
        (order) => orderRow(order, () => openReport(kind, order)),
        empty(`当前没有待${word}的工单`, firstStep()),
      ),
      heading('最近报工记录'),
      rows(recent, (report) => reportRow(report), `还没有${word}报工记录`),
    ],
  })
}

/**
 * The rate is tested against undefined, so a true rate of 0 shows as 0.0 and not as missing. Good
 * and bad are lists of amounts, and an empty bad list leaves its figure without the warning tone.
 */
function figures({ cnt, good, bad, rate }: OperationBoard['today']) {
  return kpis(
    kpi('今日报工', cnt, '笔'),
    kpiOf('良品', made(good)),
    kpiOf('不良', made(bad), '', bad.length ? 'dn' : ''),
    rate === undefined ? kpi('合格率', '—', '', '暂无数据') : kpi('合格率', rate.toFixed(1), '%'),
  )
}

/**
 * The order's progress is renamed to percent because progress is also the function that draws the
 * bar. The percentage is taken as received, not worked out from the two quantities beside it. The
 * mark is forced to a boolean, so 0 bad pieces give false and not a 0.
 */
function orderRow(order: WaitingOrder, report: () => unknown) {
  const { wo_no, product, qty, unit, due, rep_good, rep_bad, progress: percent } = order
  return row({
    title: wo_no,
    mark: !!rep_bad && tag(`不良 ${fmt(rep_bad)} ${unit}`, 'red'),
    text: [
      `${product || '-'} · 计划 ${fmt(qty)} ${unit}${due && ` · 交期 ${due}`}`,
      [progress(percent), `${fmt(rep_good)}/${fmt(qty)}（${percent}%）`],
    ],
    end: may('mes.edit') && button('报工', report, 'small main'),
  })
}

/**
 * Bad pieces take the place of the status tag. A waiting report offers confirmation to those with
 * planning duties, which opens the report page and brings that entry into sight; in other cases
 * undoReport decides what stands there.
 */
function reportRow(report: ListedReport) {
  const { id, wo_no, op_name, user_name, wd, hm, remark, bad_qty, unit, status } = report
  const { tone, waiting } = REPORT_STATES[status]
  return row({
    title: `${wo_no} · ${op_name}`,
    text: dotted(user_name, `${wd} ${hm}`, firstLetters(remark, 24)),
    end: twoLines(html`<b>${countedIn(report)}</b>`, [
      bad_qty ? tag(`不良 ${fmt(bad_qty)} ${unit}`, 'red') : tag(status, tone),
      ' ',
      waiting && may(PLANNING)
        ? step('确认', () => bringIntoSight(show('vReport'), waitingKey(id)), true)
        : undoReport(report),
    ]),
  })
}

/**
 * Combines two forms in one sheet: the report itself and the machine's settings, which end up as
 * text in the remark. The good quantity starts at the full planned quantity, so an operator who
 * finished the order need not type it.
 */
function openReport(kind: Kind, { wo_no, qty, unit, op_seq, asksForHours }: WaitingOrder) {
  const settings = kind.settings()
  const report = form({
    good: field.number('良品数', { value: qty, min: 0, note: inUnitOf(unit) }),
    bad: field.number('不良数', { value: 0, min: 0 }),
    hours: hoursField(() => Boolean(asksForHours)),
    remark: field.text('备注', { hint: '选填' }),
  })
  // Blank quantities count as 0, and their sum must be above 0: 0 good with 5 bad can be reported,
  // 0 with 0 cannot. The settings are submitted inside, so the report is sent only after that form
  // has handed over its notes.
  const opBoardSubmit = ({ good = 0, bad = 0, hours, remark: typed }: typeof report.draft) =>
    good + bad <= 0
      ? toast('请填写完成数量', false)
      : settings.submit((notes) => {
          // The operation goes by its stored name, as in the request for the board, together with
          // its place in the order's routing.
          const named = { wo_no, op_seq, op_name: asStored(kind.op) }
          // Within this function made is a plain record of quantities and hides the imported
          // function of that name.
          const made = { good_qty: good, bad_qty: bad, hours, unit }
          // The settings come before the typed remark, so when the text passes 200 characters it
          // is the end of the operator's own words that is cut.
          const remark = dotted(...notes, typed).slice(0, 200)
          return saved(apiPost('/prodreport/save', { ...named, ...made, remark }), {
            done: `${worded(kind.op)}报工已提交，待确认`,
          })
        })
  // Places the settings between the quantities and the remark. They belong to a form of their own,
  // so the sheet needs this layout to show them at all.
  const laidOut = () => [
    note(`${wo_no} · 计划 ${qty} ${unit}`),
    sideBySide(report.fields('good', 'bad', 'hours')),
    settings.view(),
    report.fields('remark'),
  ]
  report.sheet(kind.sheetTitle, '提交报工', opBoardSubmit, { laidOut })
}
