/** The question "是同一批吗？", for whoever enters pieces that may stand in earlier reports. */
import { bareName } from '../../../api/names'
import { figureText } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { shortTime } from '../../../api/times'
import { isSame, isToldApart, tellApart } from '../../base/twins'
import { memberById } from '../../org/people'
import type { Booker } from '../../warehouse/stock/stock'
import { piecesOf } from '../orders/at-step'

interface Question {
  /** The user whose pieces are entered. */
  filedBy: number
  /** In which the earlier pieces are named. */
  unit: string
  /** So many of the entered pieces are new, and count after a yes as well. Below 0, the user has entered so many of them before. */
  rest?: number
  /** After a yes, nothing of the request is booked, and only `note` is kept. */
  drops?: boolean
  note?: (change: Pick<Booker, 'sql'>) => Promise<unknown>
}

/** Whether the pieces of these reports are those that are entered now, or are among them. */
export async function isSameBatch(change: Booker, logs: readonly ProcessLog[], asked: Question) {
  const { unit, rest = 0, drops, note, filedBy: user } = asked
  const newest = logs.at(-1)!
  const { no, worker, filedBy, step, at } = newest
  const by = [...new Set(logs.map((log) => log.by))].join('、')
  const isOwn = worker && filedBy === userOf({ id: worker, name: by })
  const filer = isOwn ? '' : bareName((await memberById(change, filedBy))?.name ?? '')
  const who = filer && worker ? `${filer} 已为 ${by} 报过` : `${filer || by} 已报过`
  const number = logs.length > 1 ? `${no} 等 ${logs.length} 次` : no
  const where = [number, newest.order ?? newest.wo, at && shortTime(at)].filter(
    (each) => each && each !== '—',
  )
  const pieces = piecesOf(logs, unit)
  const label = `${step} ${figureText(pieces || newest.qty)}${pieces ? unit : newest.unit}（${where.join('，')}）`
  const only = rest < 0 ? '连同此前另报的 # 只计一次' : '只计多出的 #'
  const more = rest ? `\n是的话，${only.replace('#', figureText(Math.abs(rest)) + unit)}` : ''
  const question = `${who} ${label}。是同一批吗？${more}`
  const id = idOf(newest, asked)
  if (change.entry?.answers[id] === 'other') await tellApart(change, habitOf(user))
  return isSame(change, { id, question, ...(drops && { drops, note }) })
}

/** Whether one of these users has said last time that they enter other pieces than their colleagues. */
export async function enterOthers(change: Booker, users: readonly number[]) {
  for (const user of users) if (await isToldApart(change, habitOf(user))) return true
  return false
}

const habitOf = (user: number) => `work ${user}`

/** Whether the user has said that this report is of another batch. */
export const isOtherBatch = (change: Booker, log: ProcessLog, asked: Pick<Question, 'filedBy'>) =>
  isToldApart(change, idOf(log, asked))

/** Who says that it is another batch speaks for themselves: a colleague may still enter the same. */
const idOf = ({ no }: ProcessLog, { filedBy }: Pick<Question, 'filedBy'>) => `work ${no} ${filedBy}`
