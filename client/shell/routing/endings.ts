/** What must not outlast the session or the page, such as a call or a meeting: whoever starts it enters its end here. */
export const endings = new Set<() => unknown>()

export function endAll() {
  for (const end of endings) end()
}

addEventListener('pagehide', endAll)
