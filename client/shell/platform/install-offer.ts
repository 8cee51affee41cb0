/** The browser offers to install the system only once, early in the page's life. The offer waits here for the user. */

interface InstallOffer extends Event {
  prompt(): Promise<void>
  userChoice: Promise<unknown>
}

let offer: InstallOffer | undefined

export function keepInstallOffer() {
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    offer = event as InstallOffer
  })
}

/** Shows the browser's offer. False when it has made none. */
export async function takeInstallOffer() {
  if (!offer) return false
  await offer.prompt()
  await offer.userChoice
  offer = undefined
  return true
}
