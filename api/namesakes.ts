/** Records of one name in the same choice. The back end reads a chosen text by the rule that wrote it. */
import { groupBy } from './groups'

/** The records' names, where several share one each with what tells it apart: "金桥纸业（尾号 0102 · 义乌市）". */
export function toldApart<Row>(
  rows: readonly Row[],
  nameOf: (row: Row) => string,
  markOf: (row: Row) => string,
) {
  const sharing = groupBy(rows, (row) => nameOf(row).trim())
  return new Map(
    [...sharing].flatMap(([name, same]) =>
      same.map((row) => [row, same.length > 1 ? `${name}（${markOf(row)}）` : name] as const),
    ),
  )
}
