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

const MOST_PROPOSED = 3
const bySound = new Intl.Collator('zh').compare

/**
 * The records whose names are most like a typed one that none of them bears: 冯娟 for "冯绢". Of those that share as many
 * signs, the ones that sound alike come first.
 */
export function likeliest<Row extends { name: string }>(rows: readonly Row[], typed: string) {
  const signs = new Set(typed)
  const shared = ({ name }: Row) => [...new Set(name)].filter((sign) => signs.has(sign)).length
  const alike = rows.filter((row) => shared(row) && shared(row) * 2 >= Math.min(signs.size, row.name.length))
  const sounds = [typed, ...alike.map(({ name }) => name)].toSorted(bySound)
  const distance = ({ name }: Row) => Math.abs(sounds.indexOf(name) - sounds.indexOf(typed))
  return alike.toSorted((a, b) => shared(b) - shared(a) || distance(a) - distance(b)).slice(0, MOST_PROPOSED)
}
