/**
 * What is typed is read before it is paid. Where it can hardly be right, such as 600 pieces where 60 were planned, or 80 hours in a day,
 * its user is asked, on every screen.
 */
import { figureText } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { type Entering, isSame } from '../../base/same-event'
import type { Booker } from '../../warehouse/stock/stock'
import { dispatchedTo } from '../floor/progress'
import { asOwn } from '../orders/chained'
import { plannedIn } from './count-on-order'
import type { Entered, Target } from './target'
import { toldLately } from './work-moves'

/** Nobody works for more hours on a day. */
const LONGEST_DAY = 16
/** Somewhat more than was planned, or than a worker makes at other times, is usual. The first few reports tell less of that. */
const [USUAL, FEW, AT_FIRST] = [2, 3, 5]

/** Answers what its user has said to be right, though it looks wrong. Whoever confirms a worker's report reads that, too. */
export async function askIfMeant(change: Booker, target: Target, work: Entered) {
  const doubt = change.entry ? await doubtAbout(change, target, work) : ''
  if (doubt) await askIfRight(change, doubt)
  return doubt
}

/** Goes on only where the user says that the doubtful figure is right. */
export async function askIfRight(change: Entering, doubt: string) {
  const asked = {
    id: `doubt ${doubt}`,
    question: `${doubt}。数量填对了吗？`,
    same: '去改正',
    other: '没有填错',
    again: true,
  } as const
  if (await isSame(change, asked)) refuse('还没有提交，请改正后再提交')
}

async function doubtAbout(reading: InCompany, { order, chained, key, ...place }: Target, entered: Entered) {
  const { by, qty, unit, hours = 0, corrects } = entered
  const pieces = (count: number) => figureText(count) + unit
  const { at } = place
  const work = at &&
    by && { rt: at.routing.code, stepId: at.step.id, qty, wo: '', worker: by.id, by: by.name }
  const plan = order ?? (chained && asOwn(chained)) ?? (work && (await dispatchedTo(reading, work)))
  const planned = plan && plannedIn(plan, place, unit)
  const here = { step: key, but: corrects?.no }
  const own = by?.id ? await toldLately(reading, { ...here, worker: by.id }) : []
  const lately = by?.id && own.length <= FEW ? await toldLately(reading, here) : own
  const most = Math.max(0, ...lately)
  // A 0 too many also shows where some reports hold a day's pieces, and others a few.
  const isTenfold = qty > most && qty % 10 === 0 && qty >= 10 * Math.min(...lately)
  const isMore = qty > (lately.length > FEW ? USUAL : AT_FIRST) * most
  const why = [
    planned && qty > USUAL * planned && `计划只有 ${pieces(planned)}`,
    most > 0 && (isMore || isTenfold) && `最近每次最多报 ${pieces(most)}`,
  ].filter(Boolean)
  const doubts = [
    why.length && `本次报 ${pieces(qty)}，${why.join('，')}`,
    by && hours > LONGEST_DAY && `实际工时 ${figureText(hours)} 小时`,
  ]
  return doubts.filter(Boolean).join('；')
}
