/**
 * A text as a western keyboard types it: "（Ａ１）" is "(A1)". Sorting the thousands of accents that somebody has put on one
 * letter would take minutes, so a joiner parts them.
 */
export const narrow = (text: string) => text.replace(/\p{M}{30}/gu, '$&\u034f').normalize('NFKC')
