/** What was reported today already, as a form tells it beside the worker's name: nobody enters the same again unawares. */
import { ifReached } from './records'
import { dayText } from '../../../api/times'
import { sum } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { groupBy } from '../../../api/groups'
import { dotted } from '../../kit/page'
import { fmt } from '../../kit/records'
import { windowOf } from '../../shell/requests/mirrors'

/** Also of earlier days: leaders type the tickets of the last shift in the morning. */
export async function loadReportedToday() {
  const today = dayText()
  const [ofToday, latest] = await Promise.all(
    [{ during: today }, { newest: 100 }].map((window) =>
      ifReached(windowOf('procLogs', window), { rows: [], more: false }),
    ),
  )
  const late = latest!.data.rows.filter(({ date, at }) => date < today && at?.startsWith(today))
  return { ok: true as const, data: { rows: [...ofToday!.data.rows, ...late] } }
}

/** What the worker, of whom a form may know only the name, has at one step of a routing. */
export function reportedToday(
  { rows: logs }: { rows: readonly ProcessLog[] },
  at: Pick<ProcessLog, 'rt' | 'stepId'>,
  worker: { id?: string; name?: string },
) {
  const theirs = logs.filter(
    ({ rt, stepId, qty, worker: id, by }) =>
      qty > 0 && rt === at.rt && stepId === at.stepId && (worker.id ? id === worker.id : by === worker.name),
  )
  const made = [...groupBy(theirs, ({ unit }) => unit)].map(
    ([unit, reports]) => `${fmt(sum(reports, ({ qty }) => qty))} ${unit}`,
  )
  return theirs.length
    ? dotted(`今天已报 ${made.join('、')}`, theirs.map(({ no }) => no).join('、'))
    : undefined
}
