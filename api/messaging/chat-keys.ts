/** Under which key the back end carries a chat: `all` is the whole company, `dm:7-12` the chat of the users 7 and 12. */

export const directKey = (one: number, other: number) => `dm:${Math.min(one, other)}-${Math.max(one, other)}`

/** The other person of the user's direct chat; 0 for a group, or for somebody else's chat. */
export function peerIn(ckey: string, user: number) {
  const [, first, second] = /^dm:(\d+)-(\d+)$/.exec(ckey) ?? []
  const [a, b] = [Number(first), Number(second)]
  if (!(a < b)) return 0
  return a === user ? b : b === user ? a : 0
}
