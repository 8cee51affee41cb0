import { ById } from '../../api/schemas'
import type { Reminder } from '../../api/workbench/workbench'
import { audit, refuse, type Right } from '../base/endpoints'
import type { Acting } from '../base/lists'

/** The most records of one kind in a reply. What is still open comes along, however old it is. */
export const MOST_LISTED = 100_000

const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function mustFind<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
}

/** Customers wait for their goods from the agreed day on. The first to wait comes first. */
export function waitSince(
  due: readonly { customer: string; order_no: string; day: string }[],
  what: string,
  { icon, view }: Pick<Reminder, 'icon' | 'view'>,
): Reminder | undefined {
  if (!due.length) return undefined
  const lines = due.slice(0, 3).map(({ customer, order_no, day }) => `${customer} ${order_no}（${day}）`)
  return { icon, title: `${due.length} ${what}到了交期`, lines, view }
}

type Deletion = Acting & { body: ById }

/** The endpoint by which `remove` deletes a row. The audit log calls it by the name that this answers. */
export const deletion = <Who extends Right>(
  right: Who,
  what: string,
  remove: (change: Deletion) => Promise<{ name: string }[]>,
) => ({
  right,
  body: ById,
  run: async (change: Deletion) => audit(change, what, mustFind(await remove(change)).name),
})
