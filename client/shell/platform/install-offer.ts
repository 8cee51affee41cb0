/** The browser offers to install the system only once, early in the page's life. The offer waits here for the user. */

interface InstallOffer extends Event {
  prompt(): Promise<void>
  userChoice: Promise<unknown>
}

let _pwaPrompt: InstallOffer | undefined

export function keepInstallOffer() {
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    _pwaPrompt = event as InstallOffer
  })
}

/** Shows the browser's offer. False when it has made none. */
export async function takeInstallOffer() {
  if (!_pwaPrompt) return false
  await _pwaPrompt.prompt()
  await _pwaPrompt.userChoice
  _pwaPrompt = undefined
  return true
}
