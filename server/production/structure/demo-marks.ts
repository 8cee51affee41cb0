/** A device puts demonstration texts into its industry's words, but never what a user typed. */
import type { Stamps } from '../../../api/lists'

/** The row with new values in some fields, which are no demonstration texts any more. */
export function retyped<Row extends Stamps>(row: Row, values: Partial<Row>): Row {
  const marked = row.demo === true ? Object.keys(row) : row.demo
  return { ...row, ...values, demo: marked?.filter((field) => field !== 'demo' && !(field in values)) }
}

export function isDemoText({ demo }: Stamps, field: string) {
  return demo === true || Boolean(demo?.includes(field))
}
