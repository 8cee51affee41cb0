import { refuse } from '../base/endpoints'

/** The most records of one kind in a reply. What is still open comes along, however old it is. */
export const MOST_LISTED = 100_000

const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function found<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
}
