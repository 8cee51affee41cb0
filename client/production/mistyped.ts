/** The way out for whoever has mistyped a report of work. */
import { editOf } from '../../api/edits'
import { round, typedNumber } from '../../api/money'
import { PLANNING } from '../../api/production/duties'
import type { ListedReport } from '../../api/production/floor/reports'
import type { Shift } from '../../api/production/floor/shifts'
import { enteredQty, isOwnOfToday, takenBackWith } from '../../api/production/structure/log-rules'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { link, type View, toast } from '../kit/page'
import { askText, say } from '../kit/dialogs'
import { fmt } from '../kit/records'
import { field, form } from '../kit/form'
import { myUser, may } from '../shell/session/user'
import { apiPost } from '../shell/requests/rest'
import { here, show } from '../shell/routing/routing'
import { saved } from '../shell/requests/service'
import { takeBack } from '../shell/requests/taking-back'
import { loadWorkers, reporterChoices } from './floor/people'

type Logged = NonNullable<ListedReport['log']>

/** Asks what is right: how much was made, by whom, on which day and, where they are paid, in how many hours. */
export async function correctReport(log: Logged) {
  const { no, wo, order = wo, by, worker = '', step, mode, unit, among, date } = log
  const qty = enteredQty(log)
  const note = among
    ? `（其中 ${fmt(round(qty - log.qty, 6))} ${unit} 记在 ${among.reports.join('、')}）`
    : ''
  const what = `${[no, order].filter((each) => each !== '—').join(' · ')} · ${by} · ${step} ${fmt(qty)} ${unit}${note}`
  await here(loadWorkers())
  // Whoever has left stays in their report.
  const people = [...new Map([[worker, worker ? by : '不计工资'], ...reporterChoices()])]
  const entry = form({
    qty: field.number(`正确的数量是多少${unit}？`, { value: qty, min: 0, note: '没有做过的，留空即可撤回' }),
    // Nobody knows who made a whole order.
    by: field.select('报工人', people, { value: worker, none: false, when: () => step !== '整单报工' }),
    hours: field.number('实际工时', { above: 0, hint: '不改可留空', when: () => mode === '计时' }),
    day: field.date('完成日期', { value: date, note: '工资计入这一天' }),
  })
  entry.sheet(
    what,
    '确定',
    ({ qty: right = 0, by: id = worker, hours, day: on }) => {
      const who = id === worker ? undefined : { id, name: '' }
      const day = on === date ? undefined : on
      if (right && right === qty && !who && !hours && !day) return toast('没有变化', false)
      const isDone = right || hours || (!qty && (who || day))
      return saved(apiPost('/proc/undo', { no, qty: right, by: who, hours, day }), {
        done: isDone ? '已更正' : '已撤回',
      })
    },
    { as: 'box' },
  )
}

/** The same for what was made in a shift. */
export async function correctShift({ id, by, step, outQty = 0, unit = '' }: Shift) {
  const answer = await askText(`${by} · ${step} ${fmt(outQty)} ${unit}\n正确的产出是多少${unit}？`)
  if (answer === null) return undefined
  const right = typedNumber(answer)
  if (!answer.trim() || !(right >= 0)) return say('请输入有效数量')
  const edit = editOf({ outQty }, { outQty: right })
  return saved(apiPost('/floor/end-report/correct', { id, ...edit }), { done: '已更正' })
}

function correction(log: Logged) {
  const record = takenBackWith(log)
  if (record === 'none') return false
  if (record === 'segment')
    return takeBack(() => apiPost('/proc/undo', { no: log.no, qty: 0 }), ` ${log.no} ${log.step}`)
  return link('撤回', () => (record === 'goods' ? leadToGoods() : correctReport(log)))
}

async function leadToGoods() {
  await say('完工入库随入库单撤回：请在出入库记录中撤回对应的入库单，工单随之更正')
  return show('vWInOut')
}

/** Whoever has entered it, on the same day; later, and for others, a planner. */
export const mayTakeBack = (entered: Parameters<typeof isOwnOfToday>[0]) =>
  may(PLANNING) || (may('mes.edit') && isOwnOfToday(entered, myUser().id))

/** For a table of the log of work. */
export const UNDO_COLUMN: [heading: string, cell: (log: ProcessLog) => View, is: 'acts'] = [
  '操作',
  (log) => mayTakeBack(log) && correction(log),
  'acts',
]

/** For a worker's report, which may still wait for its confirmation. */
export function undoReport({ id, mayWithdraw, log }: ListedReport) {
  if (mayWithdraw) return takeBack(() => apiPost('/prodreport/withdraw', { id }), '这条报工')
  return log && correction(log)
}
