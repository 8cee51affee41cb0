/** The slow part of looking at a place: what a phone hides, axe-core and, with `PICTURES` set to a folder, a picture. */
import { join } from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { TAB_SCREENS } from '../../client/shell/routing/views'
import { sight } from './sight'

/** Answers the findings in the topmost sheet or the screen, of axe-core the serious ones; on the screen of a tab, also those in the bars. */
export async function examine(page: Page, place: string, album: string) {
  if (process.env.PICTURES)
    await page.screenshot({ path: join(process.env.PICTURES, album, `${place.replaceAll('/', '')}.png`) })
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  const missed = isPhone(page) ? await page.evaluate(sight) : []
  return [...missed, ...(await page.evaluate(barriers, TAB_SCREENS.includes(place)))]
}

const isPhone = (page: Page) => page.viewportSize()!.width < 600

async function barriers(withBars: boolean) {
  for (const animation of document.getAnimations())
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
  const include = withBars ? document.body : (inspecting.sheet() ?? inspecting.content())
  const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(
    // The watermark is meant to be faint.
    { include, exclude: inspecting.all('#__wm') },
    { preload: false, resultTypes: ['violations'] },
  )
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes: [node] }) => {
      const markup = node!.html.replace(/<!--.*?-->|\s+/g, ' ').slice(0, 140)
      return `${id}: ${markup} ${node!.any[0]?.message ?? ''}`
    })
}
