/** Opens every screen that the workbench's tiles, the tiles and entries of the homes, and links lead to, and times it. */
import { LINKED_SCREENS } from '../../../client/shell/views'
import type { Bench } from '../harness'

const TILES = '#content :is(.tile, .shortcuts button)'
/** The homes of the modules lead on by buttons of many kinds. */
const ENTRIES = '#content button:not(.back, .chip, .icon, :disabled, form *, .field *, table *, .stretch *)'

/** A link, and the labels of the buttons that are tapped from there. */
type Way = [link: string, ...taps: string[]]

interface Opened {
  name: string
  way: string
  time: number
}

declare global {
  const timing: ReturnType<typeof timer>
}

/** Each screen with the time of its first opening, the slowest first. Every home and every link gets a new page. */
export async function timeScreens({ page, visit }: Bench) {
  const screens = new Map<string, Opened>()
  await page.addInitScript(`window.timing = (${timer})()`)
  async function open(link: string) {
    await page.evaluate('window.timing?.letLeave()')
    await visit(link)
    return page.evaluate(() => timing.drawn())
  }
  const tap = (label: string) => page.evaluate((label) => timing.tap(label), label)
  const entries = (selector: string) => page.evaluate((selector) => timing.entries(selector), selector)

  /** Opens the link in a new page and taps its way from there. */
  async function reach([link, ...taps]: Way) {
    let opened = await open(link)
    for (const label of taps) opened = await tap(label)
    return opened
  }

  /** Notes the screen in sight. If it is a new one, taps each of its entries, and each tile of the screens behind them. */
  async function explore(opened: Omit<Opened, 'way'>, way: Way, selector: string) {
    if (screens.has(opened.name)) return
    screens.set(opened.name, { ...opened, way: way.filter(Boolean).join(' › ') })
    for (const label of await entries(selector)) {
      if (!(await page.evaluate((name) => timing.backTo(name), opened.name))) await reach(way)
      await explore(await tap(label), [...way, label], TILES)
    }
  }

  await explore(await open(''), [''], ':not(*)')
  for (const label of await entries(`${TILES}, #bottom button`))
    await explore(await reach(['', label]), ['', label], ENTRIES)
  for (const name of LINKED_SCREENS)
    if (!screens.has(name)) await explore(await open(`fn=${name}`), [`fn=${name}`], TILES)
  return [...screens.values()].toSorted((a, b) => b.time - a.time)
}

/** The page gets this function as text, so it can use nothing from outside itself. */
function timer() {
  const content = () => document.querySelector<HTMLElement>('#content')
  const painted = () => new Promise((go) => requestAnimationFrame(() => setTimeout(go)))
  const labelOf = (button: Element) => button.textContent.replace(/[^\p{L}]/gu, '').slice(0, 12)
  /** A short list may be a menu; a longer one holds records. */
  const buttons = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (button) => button.checkVisibility() && (button.closest('.rows')?.children.length ?? 0) <= 16,
    )

  /** A linked screen is timed from the first answer, which brings the session. */
  let since = 0
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    // Changes meet no network, so that a tap on any button leaves the records as they were.
    if (options?.method && options.method !== 'GET') throw new TypeError('Failed to fetch')
    const response = await send(address, options)
    since ||= performance.now()
    return response
  }
  window.open = () => null
  window.print = () => {}

  /**
   * A screen is timed until it is painted and nothing on it says that it is loading, but for the rest of a long list
   * below its first rows. The next tap waits for that rest too.
   */
  async function drawn() {
    const isDrawn = () =>
      content()?.dataset.screen &&
      content()!.ariaBusy !== 'true' &&
      !content()!.querySelector('.spinner:not([data-rest] *)')
    await new Promise((go) => setTimeout(go))
    await until(isDrawn)
    await painted()
    const time = performance.now() - since
    await until(() => !content()!.querySelector('[data-rest]'))
    return { name: content()!.dataset.screen!, time }
  }

  async function until(holds: () => unknown) {
    while (!holds() && performance.now() - since < 10_000) await new Promise((go) => setTimeout(go, 2))
  }

  /** An entry that leads to another page, or loads this one again, leads nowhere. */
  const stay = (event: NavigateEvent) => event.destination.sameDocument || event.preventDefault()
  navigation.addEventListener('navigate', stay)
  const letLeave = () => navigation.removeEventListener('navigate', stay)

  function tap(label: string) {
    const button = buttons(':is(#content, #bottom) button').find((button) => labelOf(button) === label)
    since = performance.now()
    button?.click()
    return drawn()
  }

  /** Unlike the browser's Back, a swipe never leaves the application. */
  async function backTo(home: string) {
    for (const sheet of document.querySelectorAll('dialog[open]')) {
      sheet.dispatchEvent(new Event('cancel', { cancelable: true }))
      sheet.remove()
    }
    for (let steps = 0; steps < 3 && content()!.dataset.screen !== home; steps++) {
      since = performance.now()
      for (const [type, clientX] of Object.entries({ touchstart: 5, touchmove: 200, touchend: 200 })) {
        const touches = [new Touch({ identifier: 0, target: document.body, clientX })]
        document.dispatchEvent(new TouchEvent(type, { touches }))
      }
      await drawn()
    }
    return content()!.dataset.screen === home
  }

  /**
   * The labels of the buttons, but for those that end the session or turn the device into another one. Exports and
   * prints open no screen, and their work would be counted for the next one.
   */
  const entries = (selector: string) =>
    [...new Set(buttons(selector).map(labelOf))].filter(
      (label) => !/退出|切换|深色|浅色|主题|外观|导出|^打印$|^$/.test(label),
    )

  return { drawn, letLeave, tap, backTo, entries }
}
