/** Waits so many milliseconds; without any, it lets the page draw and answer taps. */
export function pause(ms = 0) {
  return new Promise<void>((go) => setTimeout(go, ms))
}
