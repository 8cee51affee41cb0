/** A record knows another by its id. What somebody typed, and what older rows hold, is a name: here it becomes an id. */
import { groupBy } from '../../api/groups'
import { refuse } from './refusal'

interface Named {
  name: string
}

/**
 * The record that a typed name means. None fits: nothing, and the name stays a text. Several fit: the user is asked to
 * choose, as `what` calls them: "有 2 家供应商叫「金桥纸业」，请从列表中选择".
 */
export function theOneNamed<Row extends Named>(rows: readonly Row[], name: string, what: string) {
  const named = rows.filter((row) => row.name.trim() === name.trim())
  if (named.length > 1) refuse(`有 ${named.length} ${what}叫「${name.trim()}」，请从列表中选择`)
  return named[0]
}

/** The records by name, without those that share theirs: for linking rows that were stored with a name alone. */
export function byOwnName<Row extends Named>(rows: readonly Row[]): ReadonlyMap<string, Row> {
  const named = [...groupBy(rows, ({ name }) => name.trim())]
  return new Map(named.flatMap(([name, same]) => (same.length === 1 ? [[name, same[0]!]] : [])))
}
