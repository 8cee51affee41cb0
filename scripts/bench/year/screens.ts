/** Taps its way through the application from the workbench and from every link, and times each screen, tab and sheet. */
import { LINKED_SCREENS } from '../../../client/shell/views'
import type { Bench } from '../harness'
import { type Timer, timer } from './timer'

/** A link, and the labels of the buttons that are tapped from there. */
type Way = [link: string, ...taps: string[]]
type Opened = Awaited<ReturnType<Timer['drawn']>>

declare global {
  const timing: Timer
}

/**
 * Each place with the time of its first opening, the slowest first; the screens among them; and what went wrong on the way. Every entry of the
 * workbench and every link gets a new page. `table` is the built file that holds the screens.
 */
export async function timeScreens({ page, visit }: Bench, table: string) {
  const places = new Map<string, Opened & { way: string }>()
  const screens = new Set<string>()
  const explored = new Set<string>()
  const tapped = new Set<string>()
  const faults = new Set<string>()
  let current: Way = ['']
  const inWords = (way: Way) => way.filter(Boolean).join(' › ')
  const fault = (text: string) => void faults.add(`${inWords(current)}: ${text}`)

  page.on('pageerror', (error) => fault(error.message))
  page.on('response', (reply) => {
    if (reply.status() >= 500) fault(`${new URL(reply.url()).pathname} answers ${reply.status()}`)
  })
  await page.addInitScript(`window.timing = (${timer})()`)

  const tap = (label: string) => page.evaluate((label) => timing.tap(label), label)

  /** Opens the link in a new page and taps its way from there. */
  async function reach([link, ...taps]: Way) {
    await page.evaluate('window.timing?.letLeave()')
    await visit(link)
    let opened: Opened | undefined = await page.evaluate(() => timing.drawn())
    await page.evaluate(`import('./${table}').then(({ screens }) => timing.watch(screens))`)
    for (const label of taps) opened &&= await tap(label)
    return opened
  }

  /** An earlier tap may have folded a button away, and the device remembers that. */
  async function reachAnew(way: Way) {
    await page.evaluate(() => localStorage.clear())
    return reach(way)
  }

  /** Keeps the time of a first opening, or of a slower one on a new page. Answers whether the place is in order. */
  function note(opened: Opened | undefined, isNewPage = false): opened is Opened {
    if (!opened) fault('a button on this way is missing')
    else if (opened.fault && !opened.isExcused) fault(`${opened.place} ${opened.fault}`)
    if (!opened || opened.fault) return false
    screens.add(opened.screen)
    const before = places.get(opened.place)
    if (!before || (isNewPage && opened.time > before.time))
      places.set(opened.place, { ...opened, way: inWords(current) })
    return true
  }

  /** Taps each button of the place in sight, and goes on in every new place behind them. */
  async function explore({ place, screen }: Opened, way: Way, isUnfolded = false) {
    if (explored.has(place) && !isUnfolded) return
    explored.add(place)
    for (const label of await page.evaluate(() => timing.labels())) {
      // The tabs of a screen share most of its buttons.
      if (tapped.has(`${screen} ${label}`)) continue
      tapped.add(`${screen} ${label}`)
      current = [...way, label]
      const isBack = await page.evaluate(([to, by]) => timing.backTo(to!, by!), [place, way.at(-1)])
      const opened = (isBack && (await tap(label))) || (await reach(current)) || (await reachAnew(current))
      // What a link opens is explored from there, so that the ways stay short.
      if (!note(opened) || (opened.screen !== screen && LINKED_SCREENS.has(opened.screen))) continue
      // A tap that stays in its place may have brought further buttons into sight.
      await explore(opened, current, opened.place === place && !isUnfolded)
    }
  }

  const workbench = (await reach(['']))!
  note(workbench)
  explored.add(workbench.place)
  const entries = (await page.evaluate(() => timing.labels())).map((label): Way => ['', label])
  for (current of [...entries, ...[...LINKED_SCREENS].map((name): Way => [`fn=${name}`])]) {
    const opened = await reach(current)
    if (!note(opened, true)) continue
    // A link may open a sheet, which stands under the name of the screen below it.
    if (opened.place !== workbench.place) screens.add(current[0].replace('fn=', ''))
    await explore(opened, current)
  }
  return { places: [...places.values()].toSorted((a, b) => b.time - a.time), screens, faults: [...faults] }
}
