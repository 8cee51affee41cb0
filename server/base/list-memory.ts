/**
 * What the back end has in memory of one list: the rows themselves, those that are open, and what is derived from each.
 */
import { groupBy } from '../../api/groups'
import { heldRows, type Origin } from './held-rows'
import { madeOnce } from '../../api/made-once'
import { type InCompany, type Key, type StoredRows } from './list-rows'

interface Kind<Row> {
  /** For a long list that is read whole all day. Shorter ones are held anyway. */
  held?: true
  ownerOf(row: Row): string
  isOpen(row: Row): boolean
}

/** Characters of JSON up to which every list is held. */
const SHORT = 200_000

/** Each answers undefined where the memory doesn't hold what was asked for. */
export function listMemory<Row extends object>(name: string, stored: StoredRows, kind: Kind<Row>) {
  const ifOpen = (row: Row) => (kind.isOpen(row) ? row : undefined)

  const hold = <Kept>(
    reading: InCompany,
    part: string,
    origin: Pick<Origin<Kept>, 'kept'> & Partial<Origin<Kept>>,
  ) =>
    heldRows<Kept>(reading.sql, {
      company: reading.session.company,
      list: name,
      part,
      page: (before, most) => stored.page(reading, { newest: most }, before),
      changes: (since, most) => stored.changes(reading, since, most),
      ...origin,
    })

  /** All that is derived from each row, so that a changed row is read once for all of its readers. */
  const derivations: ((row: Row) => unknown)[] = [ifOpen]
  const hasReaders = () => derivations.length > 1
  const derived = async (reading: InCompany) =>
    hasReaders()
      ? hold(reading, 'derived', { kept: (row: Row) => derivations.map((derive) => derive(row)) })
      : undefined

  function derivedBy<Derived>(at: number) {
    // The rows in memory stay the same array until one changes.
    const answersIn = madeOnce((rows: readonly unknown[][]): readonly Derived[] =>
      rows.map(({ [at]: answer }) => answer as Derived).filter((answer) => answer !== undefined),
    )
    return async (reading: InCompany) => {
      const rows = await derived(reading)
      return rows && answersIn(rows)
    }
  }
  const openOnes = derivedBy<Row>(0)

  return {
    hasReaders,
    /** Reads all that is derived, so that nobody waits for it later. */
    derived,
    /** Takes in another derivation, and answers how to read its results. */
    deriving: <Derived>(derive: (row: Row) => Derived | undefined) =>
      derivedBy<Derived>(derivations.push(derive) - 1),
    count: async (reading: InCompany) => (await derived(reading))?.length,

    async open(reading: InCompany) {
      const known = await openOnes(reading)
      return (
        known ??
        hold(reading, 'open', {
          kept: ifOpen,
          page: (before, most) => stored.open(reading, before, most),
        })
      )
    },

    /** All rows, or those that belong to `of`. */
    async rows(reading: InCompany, of?: Key) {
      if (of !== undefined && !kind.held) return undefined
      return hold(reading, `of ${of}`, {
        kept: (row: Row) => (of === undefined || kind.ownerOf(row) === String(of) ? row : undefined),
        page: (before, most) => stored.page(reading, { of, newest: most }, before),
        most: kind.held ? undefined : SHORT,
      })
    },
  }
}

/**
 * Finds what a `derived` reader has answered by one of its keys. Every row of a page, or everybody's page, asks for their own, so it
 * is sorted out once after each change.
 */
export function sortedOut<Answer, Name extends Key>(keysOf: (answer: Answer) => readonly Name[]) {
  const sorted = madeOnce((answers: readonly Answer[]) => {
    const all = answers.flatMap((answer) => keysOf(answer).map((key) => ({ key, answer })))
    return groupBy(all, ({ key }) => key)
  })
  return (answers: readonly Answer[], name: Name) =>
    (sorted(answers).get(name) ?? []).map(({ answer }) => answer)
}
