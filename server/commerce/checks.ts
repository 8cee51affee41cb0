import { refuse } from '../base/endpoints'

const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function found<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
}
