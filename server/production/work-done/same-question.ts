/** The question "是同一批吗？", for whoever enters pieces that may stand in earlier reports. */
import { bareName } from '../../../api/names'
import { figureText } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { dayText, instantOf, shortDay, shortTime } from '../../../api/times'
import { isSame, isToldApart, tellApart } from '../../base/same-event'
import { memberById } from '../../org/people'
import type { Booker } from '../../warehouse/stock/stock'
import { piecesOf } from '../orders/at-step'
import type { Entered } from './target'

/** Whether the pieces of these reports are among those that are entered now. The answers may say what then counts. */
export async function isSameBatch(
  change: Booker,
  logs: readonly ProcessLog[],
  { filedBy: user, unit, qty, report, day }: Entered,
  answers?: { same: string; other: string; again: true },
) {
  const newest = logs.at(-1)!
  const { no, worker, filedBy, step, date, at } = newest
  const by = [...new Set(logs.map((log) => log.by))].join('、')
  const isOwn = worker && filedBy === userOf({ id: worker, name: by })
  const filer = isOwn ? '' : bareName((await memberById(change, filedBy))?.name ?? '')
  const who = filer && worker ? `${filer} 已为 ${by} 报过` : `${filer || by} 已报过`
  const number = logs.length > 1 ? `${no} 等 ${logs.length} 次` : no
  // A ticket of an earlier day speaks of that day.
  const when = at?.startsWith(date) ? shortTime(at) : shortDay(date)
  const where = [number, newest.order ?? newest.wo, when].filter((each) => each !== '—')
  const pieces = piecesOf(logs, unit)
  const label = `${step} ${figureText(pieces || newest.qty)}${pieces ? unit : newest.unit}（${where.join('，')}）`
  // Who says that it is another batch speaks for themselves: a colleague may still enter the same. A leader who types for people with
  // phones, or confirms their reports, is asked about each of them once a day, and again where the number is that of one report, or may
  // hold several. Of an earlier day's tickets, the answer is about that day.
  const today = `work ${worker} ${step} ${(!report && day) || dayText()} ${change.session.user}`
  const sizes = logs.map((log) => piecesOf([log], unit))
  const isAlike = sizes.includes(qty) || (sizes.length > 1 && qty >= pieces)
  // An answer at a confirmation says nothing of what was reported later.
  const since = report ? Math.max(...logs.map((log) => instantOf(log.at ?? log.date))) : 0
  if (answers && !isAlike && (await isToldApart(change, today, since))) return false
  const question = `${who} ${label}。是同一批吗？`
  const isTheSame = await isSame(change, { id: `work ${no} ${user}`, question, ...answers })
  if (answers && !isTheSame) await tellApart(change, today)
  return isTheSame
}
