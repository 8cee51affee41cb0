/** Walks through the application as a curious user would: it taps whatever it has not tapped yet. */
import { join } from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { LINKED_SCREENS } from '../../client/shell/views'
import { type Walker, walker } from './walker'

declare global {
  const walking: Walker
}

const TABS = ['工作台', '消息', '待办', '通讯录', '我的']
/** These end the session or turn the device into another one. */
const SPARED = /退出登录|切换企业|切换行业|深色|浅色|主题|外观/

/** A tab or a linked screen, and the taps from there. */
type Way = [start: string, ...taps: string[]]

/**
 * Begins at each tab, and then opens cold by a link what no tap has led to. Answers the screens that were seen and
 * what looked wrong on them; `unwanted` are words that must show nowhere. With `PICTURES` set to a folder, a picture of
 * each place is put there.
 */
export async function walk(open: (link: string) => Promise<Page>, name: string, unwanted: string[] = []) {
  const faults = new Set<string>()
  const ways = new Map<string, Way>()
  const waiting: string[] = []
  const screens = new Set<string>()
  const tapped = new Set<string>()
  let at = ''
  let page: Page

  /** Each link gets a device that has seen nothing yet. */
  async function openDevice(link: string) {
    await page?.context().close()
    page = await open(link)
    page.on('pageerror', ({ message }) => faults.add(`${at}: ${message}`))
    await page.evaluate(`${axe.source}; window.walking = (${walker})()`)
  }

  const tap = (control: string) => page.evaluate((control) => walking.tap(control), control)

  async function begin(start: string) {
    at = start
    if (TABS.includes(start)) return page.evaluate((tab) => walking.begin(tab), start)
    await openDevice(`fn=${start}`)
    return page.evaluate(() => walking.settled().then(walking.place))
  }

  async function reach(place: string) {
    const [start, ...taps] = ways.get(place)!
    if (await page.evaluate(([place, last]) => walking.back(place!, last!), [place, taps.at(-1) ?? '']))
      return true
    let reached = await begin(start)
    for (const control of taps) reached = await tap(control)
    return reached === place
  }

  async function arrive(place: string, way: Way) {
    if (ways.has(place)) return
    ways.set(place, way)
    waiting.push(place)
    screens.add(screenOf(place))
    for (const fault of await page.evaluate((unwanted) => walking.faults(unwanted), unwanted))
      faults.add(`${place}: ${fault}`)
    if (process.env.PICTURES)
      await page.screenshot({ path: join(process.env.PICTURES, name, `${place.replaceAll('/', '')}.png`) })
  }

  /** The newest place comes first: it is the nearest. */
  async function explore() {
    for (let place; (place = waiting.pop());) {
      if (!(await reach(place))) continue
      for (const control of await page.evaluate(() => walking.controls())) {
        const key = `${control.startsWith('row of') ? place : screenOf(place)} ${control}`
        if (tapped.has(key) || SPARED.test(control)) continue
        if (!(await reach(place))) break
        tapped.add(key)
        at = `${place} → ${control}`
        await arrive(await tap(control), [...ways.get(place)!, control])
      }
    }
  }

  await openDevice('')
  for (const tab of TABS) await arrive(await begin(tab), [tab])
  await explore()
  for (const screen of LINKED_SCREENS) {
    if (screens.has(screen)) continue
    await arrive(await begin(screen), [screen])
    await explore()
  }
  await page!.context().close()
  return { screens, faults: [...faults] }
}

const screenOf = (place: string) => place.split(' ')[0]!
