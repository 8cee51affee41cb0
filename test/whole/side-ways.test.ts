/*
 * Opens one shared house and runs one test for each entry of SIDE_WAYS. The entry's `go` drives
 * the pages and calls `check` at each screen, which waits for it, notes its look and examines it.
 * The test fails on any fault gathered, or on a listed screen that was not recorded.
 */
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { type Looks, openHouse } from '../browser'
import { examine } from './examine'
import { findings } from './findings'
import { inspector } from './inspector'
import { SIDE_WAYS } from './side-ways'

const house = await openHouse({
  clock: '2031-12-17 10:00',
  settings: { PLATFORM_COMPANY: '8' },
  flags: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
})

test.each(Object.entries(SIDE_WAYS))('the screens of %s open', async (_, { screens, go }) => {
  const seen = findings()
  // A device that stayed open would run its camera through all later ways.
  async function open(looks?: Looks) {
    const page = await house.open(looks)
    onTestFinished(() => page.context().close())
    return page
  }
  async function check(page: Page, screen: string) {
    await page.waitForSelector(`#content[data-opened="${screen}"]`, { state: 'attached' })
    // `??=` creates the inspector once per document: a check after a tap reuses it, one after
    // `goto` makes a new one.
    await page.evaluate(`void (window.inspecting ??= (${inspector})())`)
    seen.note(screen, await page.evaluate(() => inspecting.look()))
    seen.add(screen, await examine(page, screen, 'side-ways'))
  }
  await go({ ...house, open }, check)
  expect([...seen.faults]).toEqual([])
  expect(screens.filter((screen) => !seen.screens.has(screen))).toEqual([])
})
