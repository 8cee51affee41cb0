/** Reads the page's address: `?go=erp` or `?fn=vAccount` name a screen, and `embed=1` leaves the frame out. */

export function parseQuery(query: string): Record<string, string> {
  const values: Record<string, string> = {}
  for (const part of query.replace(/^\?/, '').split('&')) {
    const [key, value = ''] = part.split('=')
    if (key) values[key] = decodeURIComponent(value)
  }
  return values
}

interface DeepLink {
  open: () => Promise<void>
  /** The service providers' centre has a sign-in of its own, and so needs no session. */
  isPublic: boolean
}

/** Gives the page the embedded look at once; what it answers opens the screen, when the session has started. */
export function readDeepLink(query: string): DeepLink | undefined {
  let values: Record<string, string>
  try {
    values = parseQuery(query)
  } catch {
    return undefined
  }
  const { go = '', fn = '' } = values
  if (!go && !fn) return undefined
  const embedded = values.embed === '1'
  document.documentElement.classList.toggle('embedded', embedded)
  const open = async () => {
    history.replaceState(history.state, '', embedded ? '/factory/?embed=1' : '/factory/')
    const { openLink } = await import('./deep-links')
    await openLink(go, fn, embedded)
  }
  return { open, isPublic: go === 'agent' || fn === 'vAgent' }
}
