/** The browser's Back and a swipe from the left edge: both close the topmost sheet, or else go back one screen. */
import { leaveLayer } from '../../kit/dialogs'
import { goBack, stepsBack } from './routing'

const sheets = () => [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')]

export function back() {
  const topmost = sheets().at(-1)
  if (topmost) leaveLayer(topmost)
  else void goBack()
}

/** How many entries of the browser's history this page has added up to the current one. */
const entries = (): number => history.state?.depth ?? 0
const waysBack = () => stepsBack() + sheets().length
/** What `entries` was before the browser moved. */
let depth = 0

/**
 * Gives each way back an entry in the browser's history. Entries are added as the user goes deeper, because browsers
 * skip those that a page adds in answer to Back. Spare entries stay: removing them could cancel a reload.
 */
export function keepHistory() {
  const wanted = waysBack()
  for (depth = entries(); depth < wanted;) history.pushState({ depth: ++depth }, '')
}

/** Some phones report one swipe both as touches and as the browser's Back. Until this time, Back is that swipe. */
let swipeEnds = 0

export function initSystemBack() {
  history.scrollRestoration = 'manual'
  depth = entries()
  new MutationObserver(keepHistory).observe(document.body, { childList: true })
  addEventListener('popstate', () => {
    const wentBack = entries() < depth
    depth = entries()
    if (!wentBack) return
    if (performance.now() < swipeEnds) swipeEnds = 0
    else if (waysBack()) back()
    // Nothing is left to close: Back passes the spare entries, and from the first one it leaves the application.
    else history.go(-depth || -1)
    if (sheets().length) keepHistory()
  })
}

export function initSwipeBack() {
  let start: { x: number; y: number } | undefined
  const passive = { passive: true }
  document.addEventListener(
    'touchstart',
    ({ touches: [finger, second] }) => {
      start = finger && !second && finger.clientX <= 26 ? { x: finger.clientX, y: finger.clientY } : undefined
    },
    passive,
  )
  document.addEventListener(
    'touchmove',
    ({ touches: [finger] }) => {
      if (!start || !finger) return
      const across = finger.clientX - start.x
      const along = Math.abs(finger.clientY - start.y)
      if (along > 60) start = undefined
      else if (across > 70 && across > 1.8 * along) {
        start = undefined
        swipeEnds = Infinity
        back()
      }
    },
    passive,
  )
  const lifted = () => {
    start = undefined
    swipeEnds = Math.min(swipeEnds, performance.now() + 500)
  }
  document.addEventListener('touchend', lifted, passive)
  document.addEventListener('touchcancel', lifted, passive)
}
