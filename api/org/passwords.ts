/** The back end takes no shorter password. A device's own policy may ask for more, and may be overruled. */
export const SHORTEST_PASSWORD = 6

export function passwordFault(password: string) {
  return password.length < SHORTEST_PASSWORD ? `密码至少 ${SHORTEST_PASSWORD} 位` : undefined
}
