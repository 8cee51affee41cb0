/** The part of the screens' bench that runs in the page: it taps, and times what follows. */
import type { ScreenTable } from '../../../client/shell/routing'

export type Timer = ReturnType<typeof timer>

/** The page gets this function as text, so it can use nothing from outside itself. */
export function timer() {
  const all = (selector: string, within: ParentNode = document) => [
    ...within.querySelectorAll<HTMLElement>(selector),
  ]
  const content = () => document.querySelector<HTMLElement>('#content')!
  const sheet = () => all('dialog[open]').at(-1)
  const inSight = (selector: string) => all(selector, sheet() ?? content())[0]
  const painted = () => new Promise((go) => requestAnimationFrame(() => setTimeout(go)))
  /** Without its digits, a label is the same for records that are alike, and one of them stands for all. */
  const labelOf = (element?: Element | null) =>
    element?.textContent.replace(/[^\p{L}]/gu, '').slice(0, 12) ?? ''

  /** A linked screen is timed from the first answer, which brings the session. */
  let since = 0
  let requests = 0
  const counted = <T>(work: Promise<T>) => (requests++, work.finally(() => requests--))
  let sentChange = false
  let isBarred = false
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    // Changes meet no network, so that a tap on any button leaves the records as they were.
    if (options?.method && options.method !== 'GET') {
      sentChange = true
      throw new TypeError('Failed to fetch')
    }
    const response = await counted(send(address, options))
    const json = response.json.bind(response)
    response.json = () => counted(json())
    isBarred ||= response.status === 403
    since ||= performance.now()
    return response
  }
  window.open = () => null
  window.print = () => {}

  /** An entry that leads to another page, or loads this one again, leads nowhere. */
  const stay = (event: NavigateEvent) => event.destination.sameDocument || event.preventDefault()
  navigation.addEventListener('navigate', stay)
  const letLeave = () => navigation.removeEventListener('navigate', stay)

  /** A screen that is a sheet leaves its name nowhere in the page, so the table tells which one a tap has loaded. */
  let loaded = ''
  function watch(screens: ScreenTable) {
    for (const [name, load] of Object.entries(screens)) screens[name] = () => ((loaded = name), load())
  }

  /** The screen with its open tabs, and the sheet over it. */
  function place() {
    const over = sheet()
    const heading = over ? [`(${labelOf(over.querySelector('h1, h2, .menu-item'))})`] : []
    return [content().dataset.screen, ...heading, ...all('.tab.on', over ?? content()).map(labelOf)].join(' ')
  }

  async function until(holds: () => unknown) {
    while (!holds() && performance.now() - since < 15_000) await new Promise((go) => setTimeout(go, 2))
    return holds()
  }

  /**
   * A place is timed until it is painted and nothing on it says that it is loading, but for the rest of a long list
   * below its first rows. The next tap waits for that rest too.
   */
  async function drawn() {
    // The page stays busy under an alert that a screen opens with.
    const isDrawn = () =>
      content()?.dataset.screen &&
      (sheet() || content().ariaBusy !== 'true') &&
      !inSight('.spinner:not([data-rest] *)')
    let time, first, isWhole
    // A button may wait for an answer or a module before it opens anything. One that waits for the user stays busy.
    const isAtRest = () => sheet() || !inSight('[aria-busy="true"]') || performance.now() - since > 500
    do {
      await new Promise((go) => setTimeout(go))
      await until(isDrawn)
      first = place()
      await painted()
      time = performance.now() - since
      isWhole = await until(() => isDrawn() && !requests && isAtRest() && !inSight('[data-rest]'))
    } while (place() !== first)
    const fault = isWhole ? inSight('.empty.bad')?.innerText.replace(/\s+/g, ' ') : 'is still loading'
    const screen = (sheet() && loaded) || content().dataset.screen!
    // A screen that opens with a change can't be timed, nor one for which the owner lacks the right.
    const isExcused = isWhole && (isBarred || (sentChange && fault?.includes('网络')))
    return { place: first, screen, time, fault, isExcused }
  }

  /**
   * The buttons by their labels, and of a long list those of its first rows. Left out are those that lead back, end the
   * session or turn the device into another one. Exports and prints open no screen, and their work would be
   * counted for the next one.
   */
  function buttons() {
    // Records come first, since a button or a chip may hide them.
    const selectors = sheet()
      ? ['.menu-item, .tile, .tab']
      : [
          '.opens, tr.taps',
          'button:not(.back, .chip, :disabled, .form *, .field *)',
          'button.chip:not(.on, .choice *, :nth-child(n + 9))',
        ]
    const bars = sheet() || content().dataset.screen !== 'vDashboard' ? [] : all('#bottom button')
    const found = new Map<string, HTMLElement>()
    const counts = new Map<Element | null, number>()
    for (const button of [...selectors.flatMap((each) => all(each, sheet() ?? content())), ...bars]) {
      const label = labelOf(button) || button.ariaLabel?.replace(/\d/g, '') || ''
      if (found.has(label) || /^返回|退出|切换|深色|浅色|主题|外观|^导出|导出$|^打印$|^$/.test(label))
        continue
      const list = button.matches('.btn') ? null : button.closest('.rows, table')
      counts.set(list, (counts.get(list) ?? 0) + 1)
      // A short list may be a menu; a longer one holds records.
      const isLong =
        list && (list.matches('table') || list.children.length > 16 || button.closest('.stretch'))
      if (button.checkVisibility() && !(isLong && counts.get(list)! > 2)) found.set(label, button)
    }
    return found
  }

  /** Answers nothing when there is no such button. */
  function tap(label: string) {
    const button = buttons().get(label)
    if (!button) return undefined
    loaded = ''
    sentChange = isBarred = false
    since = performance.now()
    button.click()
    return drawn()
  }

  /** Unlike the browser's Back, a swipe never leaves the application. */
  async function swipeBack() {
    since = performance.now()
    for (const [type, clientX] of Object.entries({ touchstart: 5, touchmove: 200, touchend: 200 })) {
      const touches = [new Touch({ identifier: 0, target: document.body, clientX })]
      document.dispatchEvent(new TouchEvent(type, { touches }))
    }
    await drawn()
  }

  /** Tries to return to a place: by Back, and by the tap that led to it where that only opened a tab or a sheet. */
  async function backTo(wanted: string, lastTap: string) {
    if (place() === wanted) return true
    for (const each of all('dialog[open]').toReversed()) {
      each.dispatchEvent(new Event('cancel', { cancelable: true }))
      each.remove()
    }
    const [screen, ...tabs] = wanted.split(' ')
    for (let steps = 0; steps < 3 && content().dataset.screen !== screen; steps++) await swipeBack()
    for (const label of [...tabs, lastTap])
      if (content().dataset.screen === screen && place() !== wanted) await tap(label)
    return place() === wanted
  }

  return { watch, drawn, letLeave, tap, backTo, labels: () => [...buttons().keys()] }
}
