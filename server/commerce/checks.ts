import { refuse } from '../base/endpoints'

const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function found<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
}

/** A customer's number without blanks, dashes and +86. Some keyboards type full-width digits. */
export function barePhone(typed = '') {
  return typed
    .normalize('NFKC')
    .replace(/[\s-]/g, '')
    .replace(/^\+?86(?=1\d{10}$)/, '')
}
