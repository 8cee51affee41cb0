/** Rules of the work logs that both sides run. */

export const hasDifficulty = ({ issue }: Record<string, string>) => Boolean(issue) && issue !== '无'

/** The height of a work log's field, from what was typed for it. */
export const rowsOf = (answer: string) => Math.max(1, Number.parseInt(answer, 10) || 3)
