/** The way out for whoever has mistyped a report of work. */
import { nothing } from 'lit-html'
import { editOf } from '../../api/edits'
import { sum } from '../../api/money'
import { typedNumber } from '../../api/numbers'
import { PLANNING } from '../../api/production/duties'
import type { ListedReport } from '../../api/production/floor/reports'
import type { Shift } from '../../api/production/floor/shifts'
import { isOwnOfToday } from '../../api/production/structure/log-rules'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { link } from '../kit/buttons'
import { askText, say } from '../kit/dialogs'
import { fmt } from '../kit/figures'
import type { View } from '../kit/page'
import { toast } from '../kit/toast'
import { myUser } from '../shell/company'
import { may } from '../shell/may'
import { apiPost } from '../shell/rest'
import { saved } from '../shell/saving'
import { takeBack } from '../shell/taking-back'

type Logged = NonNullable<ListedReport['log']>

/** Asks for the right quantity, which counts in place of the mistyped one. */
export async function correctReport(log: Logged, reload: () => unknown) {
  const { no, wo, order = wo, by, step, unit, within = {} } = log
  const elsewhere = sum(Object.values(within))
  const qty = sum([log.qty, elsewhere])
  const note = elsewhere ? `（其中 ${fmt(elsewhere)} ${unit} 记在 ${Object.keys(within).join('、')}）` : ''
  const what = `${[no, order].filter((each) => each !== '—').join(' · ')} · ${by} · ${step} ${fmt(qty)} ${unit}${note}`
  const answer = await askText(`${what}\n正确的数量是多少${unit}？没有做过的，留空即可撤回`)
  if (answer === null) return undefined
  const right = answer.trim() ? typedNumber(answer) : 0
  if (!(right >= 0)) return say('请输入有效数量')
  if (right && right === qty) return toast('数量没有变化', false)
  return saved(apiPost('/proc/undo', { no, qty: right }), {
    done(now) {
      if (now.qty > right) return `同事也报过其中 ${fmt(now.qty)} ${unit}，这部分保留`
      return right ? '已更正' : '已撤回'
    },
    next: reload,
  })
}

/** The same for what was made in a shift. */
export async function correctShift({ id, by, step, outQty = 0, unit = '' }: Shift, reload: () => unknown) {
  const answer = await askText(`${by} · ${step} ${fmt(outQty)} ${unit}\n正确的产出是多少${unit}？`)
  if (answer === null) return undefined
  const right = typedNumber(answer)
  if (!answer.trim() || !(right >= 0)) return say('请输入有效数量')
  const edit = editOf({ outQty }, { outQty: right })
  return saved(apiPost('/floor/end-report/correct', { id, ...edit }), { done: '已更正', next: reload })
}

const correction = (log: Logged, reload: () => unknown) => link('撤回', () => correctReport(log, reload))

/** Whoever has entered it, on the same day; later, and for others, a planner. */
export const mayTakeBack = (entered: Parameters<typeof isOwnOfToday>[0]) =>
  may(PLANNING) || (may('mes.edit') && isOwnOfToday(entered, myUser().id))

/** For a table of the log of work. */
export function undoColumn(
  reload: () => unknown,
): [heading: string, cell: (log: ProcessLog) => View, is: 'acts'] {
  return ['操作', (log) => (mayTakeBack(log) ? correction(log, reload) : nothing), 'acts']
}

/** For a worker's report, which may still wait for its confirmation. */
export function undoReport({ id, mayWithdraw, log }: ListedReport, reload: () => unknown) {
  if (mayWithdraw) return takeBack(() => apiPost('/prodreport/withdraw', { id }), reload, '这条报工')
  return log ? correction(log, reload) : nothing
}
