/** Rules of the community and the work logs that both sides run. */

/** "@" and a name of two to four letters. Splitting a text by it leaves the names at the odd places. */
const MENTION = /@([\u4e00-\u9fa5A-Za-z]{2,4})/

export const splitAtMentions = (text: string) => text.split(MENTION)

export const mentionsOf = (text: string) => splitAtMentions(text).filter((_, at) => at % 2)

export const hasDifficulty = ({ issue }: Record<string, string>) => Boolean(issue) && issue !== '无'

/** The height of a work log's field, from what was typed for it. */
export const rowsOf = (answer: string) => Math.max(1, Number.parseInt(answer, 10) || 3)
