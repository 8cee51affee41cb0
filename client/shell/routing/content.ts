/** What stands in the content area, and what "加载中…" has replaced there for as long as a screen loads. */
import { nothing } from 'lit-html'
import { $ } from '../../kit/dom'
import { following } from '../../kit/following'
import { render } from '../../kit/render'
import type { Opening } from './openings'
import { trail } from './trail'

/** The view, or the function that draws it, and its opening. */
let sight: { opening?: Opening; view?: unknown } = {}
let replaced:
  (typeof sight & { steps: typeof trail; scrollY: number; hasNoBar: HTMLElement['hidden'] }) | undefined

export const isInSight = (opening?: Opening) => sight.opening === opening

/** Drawing for the same opening again updates the page in place. */
export function drawContent(opening: Opening | undefined, view: unknown, screen = '') {
  const content = $('#content')!
  // The page before is emptied first, so that its parts hear that they have gone; `keyed` wouldn't tell them.
  if (!isInSight(opening)) render(nothing, content)
  sight = { opening, view }
  replaced = undefined
  render(drawn(view), content)
  content.dataset.screen = screen
}

const drawn = (view: unknown) => (typeof view === 'function' ? view() : view)

following.add(() => typeof sight.view === 'function' && render(sight.view(), $('#content')!))

/** Draws something in the place of the screen that `bringBack` returns, unless another one is drawn first. */
export function drawInstead(draw: () => void) {
  const before = replaced ?? { ...sight, steps: [...trail], scrollY, hasNoBar: $('#bottom')!.hidden }
  draw()
  replaced = before
}

export function bringBack() {
  if (!replaced) return
  const { opening, view, steps, scrollY, hasNoBar } = replaced
  trail.splice(0, trail.length, ...steps)
  drawContent(opening, view, steps.at(-1)?.name)
  $('#bottom')!.hidden = hasNoBar
  scrollTo(0, scrollY)
}
