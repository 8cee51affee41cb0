/** The part of a walk that runs in the page: it tells where it is and what can be tapped there, and taps. */
import type { Inspector } from './inspector'

export type Walker = ReturnType<typeof walker>

/** A screen with its open tabs and the sheet over it, and the tabs and chips that are chosen there. */
export interface Place {
  name: string
  chosen: string[]
}

/** The page gets this function as text, so it can use nothing from outside itself. */
export function walker({ all, content, sheet, settled, look }: Inspector) {
  /** Counts and dates change from one drawing to the next. */
  const labelOf = (element?: Element | null) =>
    (element?.ariaLabel ?? element?.textContent ?? '').replace(/[\d\s.,:+-]/g, '').slice(0, 20)
  const choices = (state = '') => all(`:is(.tab, .chip)${state}:not(form *, .field *)`, sheet() ?? content())

  // Changes meet no network, so that every tap finds the records as they were.
  let changeTried = false
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    if (!options?.method || options.method === 'GET') return send(address, options)
    changeTried = true
    throw new TypeError('Failed to fetch')
  }
  // No tap leads to another page, a download or a print.
  const stay = (event: NavigateEvent) => event.destination.sameDocument || event.preventDefault()
  navigation.addEventListener('navigate', stay)
  window.open = () => null
  window.print = () => void dispatchEvent(new Event('afterprint'))

  function place(): Place {
    const over = sheet()
    const heading = over && (labelOf(over.querySelector('h1, h2, .menu-item')) || over.className)
    const tabs = all('.tab.on', over ?? content()).map(labelOf)
    return {
      name: [content().dataset.screen, ...(over ? [`(${heading})`] : []), ...tabs].join(' '),
      chosen: choices('.on').map(labelOf),
    }
  }

  /** Where a step, or the page's link, has led. A failure is no fault after a change that the walk has held back. */
  async function arrival(step?: () => void) {
    const seen = await look(step)
    if (changeTried) seen.failures = []
    changeTried = false
    return { place: place(), controls: [...controls().keys()], seen }
  }

  /** What can be tapped, by name. Of the rows of a list or table, the first stands for all. */
  function controls() {
    const over = sheet()
    const found = new Map<string, HTMLElement>()
    const selector = over
      ? '.menu-item, .tile, .tab, .opens'
      : 'button:not(.back, :disabled, form *, .field *)'
    for (const control of all(selector, over ?? content())) {
      if (!control.checkVisibility()) continue
      const name = nameOf(control)
      if (!found.has(name)) found.set(name, control)
    }
    return found
  }

  function nameOf(control: HTMLElement) {
    const list = control.closest<HTMLElement>('.rows, tbody')
    if (!list || control.matches('.btn')) return labelOf(control)
    // A short list may be a menu, whose rows lead to different screens.
    const isMenu =
      list.matches('.rows') && list.children.length <= 16 && !list.querySelector('.tag, .buttons')
    if (isMenu) return labelOf(control)
    const part = control.matches('.opens') ? (control.closest('td')?.cellIndex ?? '') : labelOf(control)
    return `row of list ${all('.rows, tbody').indexOf(list)} ${part}`
  }

  function closeSheets() {
    for (const each of all('dialog[open]').toReversed()) {
      each.dispatchEvent(new Event('cancel', { cancelable: true }))
      each.remove()
    }
  }

  /** `missed` says that the control was gone. */
  async function tap(name: string) {
    const control = controls().get(name)
    return { ...(await arrival(() => control?.click())), missed: !control }
  }

  function openTab(tab: string) {
    closeSheets()
    const button = all('#bottom button').find(({ textContent }) => textContent.includes(tab))!
    return arrival(() => button.click())
  }

  /** Unlike the browser's Back, a swipe never leaves the application. */
  function swipeBack() {
    for (const [type, clientX] of Object.entries({ touchstart: 5, touchmove: 200, touchend: 200 })) {
      const touches = [new Touch({ identifier: 0, target: document.body, clientX })]
      document.dispatchEvent(new TouchEvent(type, { touches }))
    }
  }

  /** A screen remembers its tab and its filter, and a tab may be another screen: the wanted ones are chosen again. */
  async function choose({ name, chosen }: Place) {
    for (const label of chosen) {
      const choice = choices().find((each) => labelOf(each) === label)
      if (!choice || place().chosen.includes(label)) continue
      choice.click()
      await settled()
    }
    return place().name === name
  }

  const WAYS_BACK = [swipeBack, () => all('.back', content())[0]?.click()]

  /** Tries to return to a place by Back or by the page's back link, and to a sheet by the tap that opened it. */
  async function back(wanted: Place, lastTap: string) {
    if (await choose(wanted)) return true
    if (sheet()) {
      closeSheets()
      await settled()
    }
    for (const goBack of WAYS_BACK) {
      if (content().dataset.screen === wanted.name.split(' ')[0]) break
      goBack()
      await settled()
    }
    if (await choose(wanted)) return true
    if (!wanted.name.startsWith(`${content().dataset.screen} (`)) return false
    await tap(lastTap)
    return choose(wanted)
  }

  /** Lets the page go, and leaves in the device's storage what it held at the beginning. */
  function leave(stored: Record<string, string>) {
    navigation.removeEventListener('navigate', stay)
    localStorage.clear()
    Object.assign(localStorage, stored)
  }

  return { leave, arrival, openTab, tap, back }
}
