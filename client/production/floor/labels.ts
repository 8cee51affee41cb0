/** What several of the shop floor's screens draw alike. */
import { yuan } from '../../../api/money'
import type { FieldRecord } from '../../../api/production/floor/field-records'
import type { PickRequest } from '../../../api/production/floor/picks'
import type { Decision, ListedReport } from '../../../api/production/floor/reports'
import type { DutyMode } from '../../../api/production/floor/shifts'
import {
  FIELD_RECORD_STATES,
  type FieldRecordState,
  PICK_STATES,
  REPORT_STATES,
  type ReportState,
} from '../../../api/production/states'
import { dayText, shortDay, shortTime, timeText } from '../../../api/times'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { decision, type View } from '../../kit/page'
import { fmt, tag, toned } from '../../kit/records'
import { field } from '../../kit/form'
import { inTrade } from '../../shell/words/industry-words'
import type { heldFor } from '../goods'
import './floor.css'

export const stepTitle = ({ seq, name }: RoutingStep) => `${seq}. ${name}`

export function capacityOf({ speed, speedUnit }: RoutingStep) {
  return speed ? `${fmt(speed)} ${speedUnit || inTrade('张/小时', '件/小时')}` : undefined
}

export const rateOf = (routing: Routing, step: RoutingStep) =>
  `${yuan(step.rate)}/${step.mode === '计件' ? stepUnit(routing, step) : '小时'}`
export const yuanWithCents = (amount: number) => `¥${amount.toFixed(2)}`

/** HH:MM of a whole time text, with its day where that isn't the day of `beside`. */
export const clockOf = (time: string, beside = timeText()) =>
  time.slice(0, 10) === beside.slice(0, 10) ? time.slice(11, 16) : shortTime(time)

export const quantity = ({ qty, unit }: { qty: number; unit: string }) => fmt(qty) + unit

export function listed(
  lines: readonly ({ qty: number; unit: string } & ({ name: string } | { item: string }))[],
) {
  return lines.map((line) => `${'name' in line ? line.name : line.item} ${quantity(line)}`).join('、')
}

/** For work that is paid by the hour where nobody has planned how long it takes. */
export const HOURS_PAID = { above: 0, required: '本工序按工时计薪，请填写实际工时' }
export const hoursField = (when: () => boolean) => field.number('实际工时 h', { ...HOURS_PAID, when })

/** Beside a quantity that counts as its step does. */
export const inUnitOf = (unit?: string) => unit && `单位：${unit}`

/** What a report has counted. A day of wiring has hours alone. */
export function countedIn({
  good_qty,
  unit,
  hours,
  among,
}: Pick<ListedReport, 'good_qty' | 'unit' | 'hours' | 'among'>) {
  if (among && !good_qty) return '都已报过'
  return good_qty || !hours ? `${fmt(good_qty)} ${unit}` : `${fmt(hours)} 小时`
}

/** What its user reads of a report that holds no pieces, as all that were entered stand in earlier ones. */
export const allKnown = ({ no, qty, unit, among }: ProcessLog) =>
  among && !qty
    ? `都已报过，没有重复计数\n单号：${no}\n填报 ${fmt(among.entered)} ${unit}，已记在 ${among.reports.join('、')}`
    : undefined

/** What a report's answer adds where its pieces moved no work order. */
export const apartNote = ({ apart }: { apart?: true }) =>
  apart ? '\n工单按另一单位计量，无法折算：已计工资，未计入工单进度' : ''

/** What the stock holds, in red when that is less than is needed. */
export function stockCell(held: ReturnType<typeof heldFor>) {
  return toned(quantity(held), held.covers === undefined ? 'amber' : held.covers ? 'green' : 'red')
}

/** The columns of a table of material requests. */
export const PICK_COLUMNS: [heading: string, cell: (request: PickRequest) => View, is?: 'name'][] = [
  ['单号', ({ no }) => no],
  ['工序', ({ step }) => step],
  ['领料人', ({ by }) => by],
  ['物料', ({ items }) => listed(items), 'name'],
]
export const partTimeTag = (mode: DutyMode) => mode === '兼管' && tag('兼管', 'amber')
export const pickTag = ({ st }: PickRequest) => tag(st, PICK_STATES[st].tone)

export function decidedTag(status: ReportState | FieldRecordState) {
  return tag(status, { ...REPORT_STATES, ...FIELD_RECORD_STATES }[status].tone)
}

/** Among today's own records, what was rejected since an earlier day names that. */
export const enteredAt = ({ wd, hm }: Pick<FieldRecord, 'wd' | 'hm'>) =>
  wd === dayText() ? hm : `${shortDay(wd)} ${hm}`

export function decisionButtons(pass: string, decide: (action: Decision['action']) => unknown) {
  return decision(['驳回', () => decide('reject')], [pass, () => decide('pass')], 'small')
}
