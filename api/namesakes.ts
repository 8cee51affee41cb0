/** Records of one name in the same choice. The back end reads a chosen text by the rule that wrote it. */
import { groupBy } from './groups'

/**
 * The records' names. Where several share one, each gets the marks that differ among them: "王伟（生产部）",
 * "金桥纸业（尾号 0102 · 义乌市）".
 */
export function toldApart<Row>(
  rows: readonly Row[],
  nameOf: (row: Row) => string,
  ...marks: ((row: Row) => string | undefined)[]
) {
  const sharing = groupBy(rows, (row) => nameOf(row).trim())
  return new Map(
    [...sharing].flatMap(([name, same]) => {
      if (same.length === 1) return [[same[0]!, name] as const]
      const differing = marks.filter((mark) => new Set(same.map(mark)).size > 1)
      return same.map((row) => {
        const marks = differing.flatMap((mark) => mark(row) || [])
        return [row, marks.length ? `${name}（${marks.join(' · ')}）` : name] as const
      })
    }),
  )
}
