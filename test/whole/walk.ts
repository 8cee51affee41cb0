/** Walks through the application as a curious user would: it taps whatever it has not tapped yet. */
import type { Page } from 'playwright-core'
import { LINKED_SCREENS } from '../../client/shell/views'
import { type Inspection, watch } from './inspection'
import { type Place, type Walker, walker } from './walker'

declare global {
  const walking: Walker
}

const TABS = ['工作台', '消息', '待办', '通讯录', '我的']
/** These end the session or turn the device into another one. */
const SPARED = /退出登录|切换企业|切换行业|深色|浅色|主题|外观/

/** A place, and how it was reached: from another stop by a tap, or else by a tab or a link. */
interface Stop {
  place: Place
  controls: string[]
  from?: Stop
  by: string
}

/** Begins at each tab of a signed-in device, and then opens cold by a link what no tap has led to. */
export async function walk(device: Page, inspection: Inspection) {
  const examined = new Set<string>()
  /** The controls that have been tapped, or that a waiting stop is going to tap. */
  const taken = new Set<string>()
  const waiting: Stop[] = []
  const home = new URL('local.html', device.url())
  let page = device
  let lastStep = ''
  // The house fails the test by such an error too, but can't tell which tap caused it.
  device.context().on('weberror', (error) => inspection.add(lastStep, [error.error().message]))

  await openCold('')
  for (const tab of TABS) await arrive(await step(undefined, tab))
  await explore()
  for (const screen of LINKED_SCREENS) {
    if (inspection.screens.has(screen)) continue
    await arrive(await step(undefined, screen))
    await explore()
  }
  await page.context().close()

  /** The newest stop comes first: it is the nearest. */
  async function explore() {
    for (let stop; (stop = waiting.pop()); ) {
      const left = [...stop.controls]
      while (left.length && (await reach(stop))) await arrive(await step(stop, left.shift()!))
      // The way here no longer works. Another one may still lead to these controls.
      for (const control of left) taken.delete(keyOf(stop.place, control))
    }
  }

  async function arrive(stop: Stop) {
    const { place, from, by } = stop
    if (!examined.has(place.name)) await inspection.examine(page, place.name, !from && TABS.includes(by))
    examined.add(place.name)
    const controls = stop.controls.filter((each) => !taken.has(keyOf(place, each)) && !SPARED.test(each))
    for (const control of controls) taken.add(keyOf(place, control))
    waiting.push({ ...stop, controls })
  }

  async function step(from: Stop | undefined, by: string): Promise<Stop> {
    lastStep = from ? `${from.place.name} → ${by}` : by
    const { place, controls, seen } = await (from
      ? page.evaluate((control) => walking.tap(control), by)
      : TABS.includes(by)
        ? page.evaluate((tab) => walking.openTab(tab), by)
        : openCold(`fn=${by}`))
    inspection.note(place.name, seen)
    return { place, controls, from, by }
  }

  async function reach(stop: Stop) {
    const { place, by } = stop
    return (await page.evaluate(({ place, by }) => walking.back(place, by), { place, by })) || retrace(stop)
  }

  /** Goes the way to a stop once more, from its tab or link. */
  async function retrace({ place, from, by }: Stop): Promise<boolean> {
    if (from && !(await retrace(from))) return false
    await step(from, by)
    return page.evaluate((place) => walking.choose(place), place)
  }

  /** The page begins anew, and of its storage only the session is left. The browser keeps the scripts. */
  async function openCold(link: string) {
    const token = await page.evaluate(() => localStorage.getItem('ly_token')!)
    const context = page.context()
    await page.close()
    page = await context.newPage()
    const tools = await context.newCDPSession(page)
    const storage = { origin: home.origin, storageTypes: 'local_storage,indexeddb' }
    await tools.send('Storage.clearDataForOrigin', storage)
    await page.addInitScript((token) => window === top && localStorage.setItem('ly_token', token), token)
    await page.goto(`${home}?${link}`)
    await page.waitForSelector('#content[data-screen] > *, dialog[open]')
    await watch(page)
    await page.evaluate(`window.walking = (${walker})(inspecting)`)
    return page.evaluate(() => walking.arrival())
  }
}

/** A button is the same on every tab of its screen, and a list's row is not. */
const keyOf = ({ name }: Place, control: string) =>
  `${control.startsWith('row of') ? name : name.split(' ')[0]} ${control}`
