/**
 * Walks through the application as a curious user would: it taps whatever it has not tapped yet. The road looks at
 * each place that it comes to, and the bench times them.
 */
import type { Page } from 'playwright-core'
import { LINKED_SCREENS } from '../../client/shell/routing/linked'
import type { Findings } from './findings'
import { inspector, type Look } from './inspector'
import { type Place, type Walker, walker } from './walker'

declare global {
  var walking: Walker
}

const TABS = ['工作台', '消息', '待办', '通讯录', '我的']
/** These end the session or turn the device into another one. */
const NEVER = /退出登录|切换企业|切换行业|深色|浅色|主题|外观/

/** A tab or a screen that is opened by a link, and the controls that are tapped from there. */
export type Way = string[]

interface Options {
  /** Is called at the first arrival at each place, while the page shows it. */
  atPlace(place: string, seen: Look, way: Way): unknown
  /** With it, every link and every entry of a tab is also opened on a page that has loaded nothing else. */
  atColdPlace?(place: string, seen: Look, way: Way): void
  /** Further controls that are not tapped. */
  spared?: RegExp
}

/** A place, and how it was reached: from another stop by a tap, or else by a tab or a link. */
interface Stop {
  place: Place
  controls: string[]
  seen: Look
  from?: Stop
  by: string
  missed?: boolean
}

/** Begins at each tab of a signed-in page, and then opens cold by a link what no tap has led to. */
export async function walk(page: Page, findings: Findings, { atPlace, atColdPlace, spared }: Options) {
  const known = new Set<string>()
  /** The controls that have been tapped, or that a waiting stop is going to tap. */
  const taken = new Set<string>()
  /** The controls that were gone when they should be tapped. Each gets one more chance, where another way leads to it. */
  const missed = new Set<string>()
  const waiting: Stop[] = []
  const { openCold, take } = await walkingOn(page)
  let lastStep = ''
  page.on('pageerror', ({ message }) => findings.add(lastStep, [message]))

  await openCold('')
  for (const tab of TABS) await arrive(await step(undefined, tab))
  await explore()
  for (const screen of LINKED_SCREENS) {
    if (findings.screens.has(screen) && !atColdPlace) continue
    const stop = await step(undefined, screen)
    atColdPlace?.(stop.place.name, stop.seen, [screen])
    await arrive(stop)
    await explore()
  }

  /** The newest stop comes first: it is the nearest. */
  async function explore() {
    for (let stop; (stop = waiting.pop());) {
      const left = [...stop.controls]
      if (atColdPlace && left.length && isEntry(stop)) {
        await openCold('')
        const again = await step(await step(undefined, stop.from!.by), stop.by)
        atColdPlace(again.place.name, again.seen, wayTo(again))
      }
      while (left.length && (await reach(stop))) {
        const control = left.shift()!
        const next = await step(stop, control)
        if (next.missed) giveBack(keyOf(stop.place, control))
        await arrive(next)
      }
      // The way here no longer works. Another one may still lead to these controls.
      for (const control of left) taken.delete(keyOf(stop.place, control))
    }
  }

  function giveBack(key: string) {
    if (!missed.has(key)) taken.delete(key)
    missed.add(key)
  }

  async function arrive(stop: Stop) {
    const { place, seen } = stop
    if (!known.has(place.name)) await atPlace(place.name, seen, wayTo(stop))
    known.add(place.name)
    const controls = stop.controls.filter(
      (each) => !taken.has(keyOf(place, each)) && !NEVER.test(each) && !spared?.test(each),
    )
    for (const control of controls) taken.add(keyOf(place, control))
    waiting.push({ ...stop, controls })
  }

  async function step(from: Stop | undefined, by: string): Promise<Stop> {
    const way = from ? [...wayTo(from), by] : [by]
    lastStep = way.join(' › ')
    const arrival = await take(way)
    findings.note(arrival.place.name, arrival.seen)
    return { ...arrival, from, by }
  }

  async function reach(stop: Stop) {
    return (await backTo(stop)) || retrace(stop)
  }

  function backTo({ place, by }: Stop) {
    return page.evaluate(({ place, by }) => walking.back(place, by), { place, by })
  }

  /** Goes the way to a stop once more, from its tab or link. */
  async function retrace(stop: Stop): Promise<boolean> {
    if (stop.from && !(await retrace(stop.from))) return false
    await step(stop.from, stop.by)
    return backTo(stop)
  }
}

/** Puts the walker into a signed-in page, and answers how to go there. */
export async function walkingOn(page: Page) {
  const home = new URL('local.html', page.url())
  const stored = await page.evaluate(() => ({ ...localStorage }))
  await page.addInitScript(`if (window === top) walking = (${walker})(inspecting = (${inspector})())`)

  /** The page begins anew. The browser keeps its scripts. */
  async function openCold(link: string) {
    await page.evaluate((stored) => window.walking?.leave(stored), stored)
    await page.goto(`${home}?${link}`)
    return page.evaluate(() => walking.arrival())
  }

  /** The last step of a way. The first is a tab or a link, and each further one a tap. */
  function take(way: Way) {
    const by = way.at(-1)!
    if (way.length > 1) return page.evaluate((control) => walking.tap(control), by)
    return TABS.includes(by) ? page.evaluate((tab) => walking.openTab(tab), by) : openCold(`fn=${by}`)
  }

  return { openCold, take }
}

/** A button is the same on every tab of its screen, and a list's row is not. */
const keyOf = ({ name }: Place, control: string) =>
  `${control.startsWith('row of') ? name : name.split(' ')[0]} ${control}`

const isEntry = ({ from }: Stop) => from !== undefined && !from.from && TABS.includes(from.by)

const wayTo = ({ from, by }: Stop): Way => (from ? [...wayTo(from), by] : [by])
