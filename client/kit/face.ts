import { pictureUrl } from './links'
import { html, type View } from './page'

/** A person's picture, or the first character of the name. */
export function face(picture: string | undefined, name: string): View {
  return picture ? html`<img src=${pictureUrl(picture)} alt="" />` : ([...name][0] ?? '-')
}

/** A picture that a tap changes, beside the name of who it shows and a few lines about them. */
export const faceHead = (
  picture: View,
  [label, change]: readonly [string, () => unknown],
  name: View,
  ...lines: View[]
) =>
  html`<div class="face-head">
    <button class="lead face-button" title=${label} aria-label=${label} @click=${change}>${picture}</button>
    <div>
      <h1>${name}</h1>
      ${lines.map((line) => html`<p>${line}</p>`)}
    </div>
  </div>`
