/** Hints that name other screens. */
import { html, nothing } from 'lit-html'
import { button, link } from '../kit/buttons'
import type { View } from '../kit/page'
import { type PlainScreen, type ScreenName, show } from './routing'
import { mayOpen } from './screen-rights'

/** A text in which each 「…」 leads to the screen that it names, in their order, for who may open that. */
export function leading(text: string, ...screens: ScreenName[]): View {
  const parts = text.split(/(「.+?」)/).map((part, at) => {
    const screen = at % 2 ? screens[(at - 1) / 2] : undefined
    return screen && mayOpen(screen) ? link(part, () => show(screen as PlainScreen)) : part
  })
  return html`<span>${parts}</span>`
}

/** What an empty screen is filled by, for who may open that. */
export const nextStep = (text: string, screen: PlainScreen): View =>
  mayOpen(screen) ? button(text, () => show(screen), 'small main') : nothing
