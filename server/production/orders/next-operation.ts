/** Tells who goes on with a work order, however the operation before has ended. */
import { figureText } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import { isOpen, sharesOf } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { notify, wasTold } from '../../messaging/notices'
import type { Booker } from '../../warehouse/stock/stock'
import { STEP_DISPATCHES } from '../floor/records'
import { workOrderOf } from './records'

const TURN = '▶ 轮到你的工序'
const currentOf = ({ ops }: WorkOrder) => ops.find(isOpen)

/** `before` is the work order as it stood before what has moved it on. */
export async function tellNext(change: Booker, before: WorkOrder) {
  const now = await workOrderOf(change, before.no)
  const [last, next] = [currentOf(before), currentOf(now)]
  if (!last || !next || !WORK_ORDER_STATES[now.st].open) return
  const shares = sharesOf(now, next)
  if (shares.some(({ id }) => id === last.id)) return
  const dispatched = (await STEP_DISPATCHES.open(change)).filter(
    ({ wo, rt, stepId }) => wo === now.no && rt === next.step?.rt && stepId === next.step.id,
  )
  const people = new Set([
    ...shares.filter(isOpen).map(({ ownerId }) => ownerId),
    ...dispatched.flatMap(({ members }) => members.map(userOf)),
  ])
  const what = `${now.no} 第${next.seq}道 ${next.name} · ${figureText(next.qty)} ${now.unit}`
  for (const user of people)
    if (user && user !== last.ownerId) await notify(change, user, TURN, what, '生产', now.no)
}

/** A report was a mistake, and an earlier operation is open again: whoever was told that it is their turn hears that it isn't. */
export async function tellNotYet(change: Booker, before: WorkOrder) {
  const now = await workOrderOf(change, before.no)
  const [announced, current] = [currentOf(before), currentOf(now)]
  if (!announced || !current || current.seq >= announced.seq || current.name === announced.name) return
  const what = `${now.no} 第${announced.seq}道 ${announced.name}：上道「${current.name}」的报工有误，还没做完`
  for (const user of new Set(sharesOf(now, announced).map(({ ownerId }) => ownerId)))
    if (user && (await wasTold(change, user, TURN, now.no)))
      await notify(change, user, '⏸ 还没轮到你的工序', what, '生产', now.no)
}
