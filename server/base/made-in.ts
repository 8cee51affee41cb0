/** A step that does nothing: what it did is done in every database that can still be opened. */
export const DONE = 'select 1'

/**
 * The tables that older versions have made in so many steps. Every database that can still be opened has taken those, and a
 * new one makes the tables at once.
 */
export const madeIn = (steps: number, ...tables: string[]) => [
  tables.join(';\n') || DONE,
  ...Array<string>(steps - 1).fill(DONE),
]
