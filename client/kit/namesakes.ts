/** Texts for choices that can share their name: two people, two suppliers, two materials. */
import { groupBy } from '../../api/groups'

type Mark<Row> = (row: Row) => string | undefined

/**
 * Answers a function that tells each row's text. Whoever shares a name also gets the marks that differ among the
 * namesakes, such as the department and the phone's end: "王伟（生产部）".
 */
export function toldApart<Row extends { name: string }>(rows: readonly Row[], ...marks: Mark<Row>[]) {
  const named = groupBy(rows, ({ name }) => name)
  return (row: Row) => {
    const others = (named.get(row.name) ?? []).filter((each) => each !== row)
    const differing = marks.filter((mark) => others.some((other) => mark(other) !== mark(row)))
    const told = differing.map((mark) => mark(row)).filter(Boolean)
    return told.length ? `${row.name}（${told.join(' · ')}）` : row.name
  }
}
