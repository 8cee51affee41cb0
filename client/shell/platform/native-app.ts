/** The app around the page, where there is one: it hears what the page wants by `lanyu://` addresses. */

/** What the app gives the page to recognise it by. */
interface NativeApp {
  isNative?(): boolean
  platform?: string
  /** Leaves the app. */
  exit?(): void
}

declare global {
  interface Window {
    lanyuApp?: NativeApp
  }
}

export function isNativeApp() {
  try {
    const app = window.lanyuApp
    return app?.isNative?.() ?? (app?.platform ?? 'web') !== 'web'
  } catch {
    return false
  }
}

export function isHarmony() {
  return /HarmonyOS|OpenHarmony|ArkWeb/i.test(navigator.userAgent)
}

/** Where the system is also installed as an app, whose builds grow old. */
export function takesUpdates() {
  return isNativeApp() || isHarmony() || /Android/i.test(navigator.userAgent)
}

/** Without leaving the page, as an address of the window would. */
export function tellApp(address: `lanyu://${string}`) {
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = address
  document.body.append(frame)
  setTimeout(() => frame.remove(), 1500)
}

let shownBadge: number | undefined

/** Shows the number on the app's icon. */
export function setAppBadge(count: number | string) {
  if (!isNativeApp()) return
  const next = parseInt(String(count), 10) || 0
  if (next === shownBadge) return
  shownBadge = next
  tellApp(`lanyu://badge?n=${next}`)
}
