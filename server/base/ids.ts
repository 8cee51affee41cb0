const SINCE = Date.UTC(2026, 0)
let last = 0

/** Rises with time, differs between back ends by its last digits, and stays exact as a number. */
export function newId() {
  const now = (Date.now() - SINCE) * 4096 + Math.floor(Math.random() * 4096)
  return (last = Math.max(now, last + 1))
}

/** No id is below this one that was made at that time or later. */
export const firstIdAt = (time: number) => Math.max(0, (time - SINCE) * 4096)
export const timeOfId = (id: number) => SINCE + Math.floor(id / 4096)
