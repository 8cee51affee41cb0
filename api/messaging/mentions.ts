/** "@" and a name of two to four letters. Splitting a text by it leaves the names at the odd places. */
const MENTION = /@([\u4e00-\u9fa5A-Za-z]{2,4})/

export const splitAtMentions = (text: string) => text.split(MENTION)

export const mentionsOf = (text: string) => splitAtMentions(text).filter((_, at) => at % 2)
