/** Screens cut pieces out of time texts, so these are in the company's own time: YYYY-MM-DD HH:MM:SS in UTC+8. */
export function timeText(at: number) {
  return new Date(at + 8 * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
}
