/** What a walk has seen: which screens were opened, and what looked wrong on them. */
import { join } from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { type Inspector, inspector } from './inspector'

declare global {
  var inspecting: Inspector
}

export type Look = Awaited<ReturnType<Inspector['look']>>
export type Inspection = ReturnType<typeof inspection>

/** Brings the inspector into a page. It is gone when the page loads again. */
export async function watch(page: Page) {
  await page.evaluate(`${axe.source}; window.inspecting = (${inspector})()`)
}

/** `unwanted` answers what must not show at a place. With `PICTURES` set to a folder, each place leaves a picture. */
export function inspection(name: string, unwanted: (look: Look, place: string) => string[] = () => []) {
  const screens = new Set<string>()
  const faults = new Set<string>()
  const add = (place: string, found: string[]) => found.forEach((fault) => faults.add(`${place}: ${fault}`))

  /** The quick checks, which follow every tap. */
  function note(place: string, look: Look) {
    for (const screen of look.opened) screens.add(screen)
    add(place, look.faults)
    add(
      place,
      look.failures.map((text) => `fails with "${text}"`),
    )
    add(
      place,
      unwanted(look, place).map((words) => `shows "${words}"`),
    )
  }

  /** The slow checks, once for each place. */
  async function examine(page: Page, place: string, withBars = false) {
    add(place, await page.evaluate((withBars) => inspecting.barriers(withBars), withBars))
    if (process.env.PICTURES)
      await page.screenshot({ path: join(process.env.PICTURES, name, `${place.replaceAll('/', '')}.png`) })
  }

  /** All checks on the screen that a road has led to. */
  async function check(page: Page, screen: string) {
    await page.waitForSelector(`#content[data-opened="${screen}"]`, { state: 'attached' })
    if (!(await page.evaluate(() => 'inspecting' in window))) await watch(page)
    note(screen, await page.evaluate(() => inspecting.look()))
    await examine(page, screen)
  }

  return { name, screens, faults, add, note, examine, check }
}
