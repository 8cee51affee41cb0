/** Hints that name other screens. */
import { html, button, link, type View } from '../../kit/page'
import { type PlainScreen, type ScreenName, to } from '../routing/routing'

/** A text in which each 「…」 leads to the screen that it names, in their order, for who may open that. */
export function leading(text: string, ...screens: ScreenName[]): View {
  const parts = text.split(/(「[^「」]+」)/).map((part, at) => {
    const open = at % 2 && to(screens[(at - 1) / 2] as PlainScreen)
    return open ? link(part, open) : part
  })
  return html`<span>${parts}</span>`
}

/** The note of a field that has nothing to offer yet: the way to where its choices are entered comes first then. */
export function enteredIn(what: string, screen: PlainScreen, choices: readonly unknown[]): View {
  if (choices.length) return undefined
  const open = to(screen)
  return open ? button(`先建${what}`, open, 'small main') : `请先建立${what}`
}
