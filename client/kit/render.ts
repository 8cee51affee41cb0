import { render as litRender, type RenderOptions } from 'lit-html'
import { html, type View } from './page'

/** How templates are copied into the page; settled before the first screen is drawn. */
export const drawing: RenderOptions = {}

/** Draws into a place of the page, or updates what was drawn there. */
export function render(view: View, place: HTMLElement) {
  litRender(html`${view}`, place, drawing)
}
