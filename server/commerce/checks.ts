import { ById } from '../../api/schemas'
import { audit, refuse, type Right } from '../base/endpoints'
import type { Acting } from '../base/lists'

/** The most records of one kind in a reply. What is still open comes along, however old it is. */
export const MOST_LISTED = 100_000

const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function mustFind<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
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
