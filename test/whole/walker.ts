/** The part of a walk that runs in the page: it tells where it is, what can be tapped there, and what looks wrong. */
import type axe from 'axe-core'

export type Walker = ReturnType<typeof walker>

/** The page gets this function as text, so it can use nothing from outside itself. */
export function walker() {
  const all = (selector: string, within: ParentNode = document) => [
    ...within.querySelectorAll<HTMLElement>(selector),
  ]
  const content = () => document.querySelector<HTMLElement>('#content')!
  const sheet = () => all('dialog[open]').at(-1)
  const pause = (ms: number) => new Promise((go) => setTimeout(go, ms))
  /** Counts and dates change from one drawing to the next. */
  const labelOf = (element?: Element | null) =>
    (element?.ariaLabel ?? element?.textContent ?? '').replace(/[\d\s.,:+-]/g, '').slice(0, 20)

  // Changes meet no network, so that every tap finds the records as they were.
  let requests = 0
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    if (options?.method && options.method !== 'GET') throw new TypeError('Failed to fetch')
    requests++
    try {
      const response = await send(address, options)
      await response.clone().arrayBuffer()
      return response
    } finally {
      requests--
    }
  }
  // The walk stays in this page: no other page, download or print.
  navigation.addEventListener('navigate', (event) => event.destination.sameDocument || event.preventDefault())
  window.open = () => null
  window.print = () => void dispatchEvent(new Event('afterprint'))

  async function settled() {
    const until = performance.now() + 15_000
    for (let calm = 0; calm < 2 && performance.now() < until;) {
      await pause(4)
      calm = requests || content().ariaBusy === 'true' || document.querySelector('.spinner') ? 0 : calm + 1
    }
  }

  /** The screen, its open tab, and the sheet over it. */
  function place() {
    const over = sheet()
    const heading = over && (labelOf(over.querySelector('h1, h2, .menu-item')) || over.className)
    const tabs = [content(), ...(over ? [over] : [])].flatMap((part) => all('.tab.on', part)).map(labelOf)
    return [content().dataset.screen, ...(over ? [`(${heading})`] : []), ...tabs].join(' ')
  }

  /** What can be tapped, by name. Of the rows of a list or table, the first stands for all. */
  function controls() {
    const over = sheet()
    const found = new Map<string, HTMLElement>()
    const selector = over
      ? '.menu-item, .tile, .tab, .opens'
      : 'button:not(.back, .chip, .icon, :disabled, form *, .field *)'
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
    const part = control.closest('td')?.cellIndex ?? (control.matches('.opens') ? '' : labelOf(control))
    return `row of list ${all('.rows, tbody').indexOf(list)} ${part}`
  }

  function closeSheets() {
    for (const each of all('dialog[open]').toReversed()) {
      each.dispatchEvent(new Event('cancel', { cancelable: true }))
      each.remove()
    }
  }

  async function tap(name: string) {
    controls().get(name)?.click()
    await settled()
    return place()
  }

  /** Unlike the browser's Back, a swipe never leaves the application. */
  function swipeBack() {
    for (const [type, clientX] of Object.entries({ touchstart: 5, touchmove: 200, touchend: 200 })) {
      const touches = [new Touch({ identifier: 0, target: document.body, clientX })]
      document.dispatchEvent(new TouchEvent(type, { touches }))
    }
  }

  /** Tries to return to a place by Back, and by the tap that led to it where that only opened a tab or a sheet. */
  async function back(wanted: string, lastTap: string) {
    if (place() === wanted) return true
    const isElsewhere = () => content().dataset.screen !== wanted.split(' ')[0]
    closeSheets()
    await settled()
    if (isElsewhere()) swipeBack()
    await settled()
    if (place() !== wanted && !isElsewhere()) await tap(lastTap)
    return place() === wanted
  }

  async function begin(tab: string) {
    closeSheets()
    all('#bottom button')
      .find((button) => button.textContent!.includes(tab))!
      .click()
    await settled()
    return place()
  }

  async function faults(unwanted: string[]) {
    const part = sheet() ?? content()
    const text = [
      part.innerText,
      ...all('input, textarea', part).map((field) => (field as HTMLInputElement).value),
    ].join(' ')
    const found = [
      ...(text.match(/.{0,12}(undefined|NaN|\bnull\b|\bfalse\b|Infinity|\[object|Invalid Date).{0,12}/g) ??
        []),
      ...unwanted.filter((word) => text.includes(word)),
    ].map((words) => `shows "${words}"`)
    if (!text.trim() && !part.querySelector('img, video, canvas, iframe')) found.push('shows nothing')
    if (
      [document.documentElement, part].some(
        (box) => box.scrollWidth > Math.min(box.clientWidth, screen.width) + 1,
      )
    )
      found.push('scrolls sideways')

    for (const animation of document.getAnimations())
      if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(part, {
      preload: false,
      resultTypes: ['violations'],
    })
    for (const { id, impact, nodes } of violations)
      if (impact === 'serious' || impact === 'critical')
        found.push(
          `${id}: ${nodes[0]!.html.replace(/<!--.*?-->|\s+/g, ' ').slice(0, 140)} ${nodes[0]!.any[0]?.message ?? ''}`,
        )
    return found
  }

  return { begin, back, tap, place, faults, settled, controls: () => [...controls().keys()] }
}
