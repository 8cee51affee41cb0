import { html } from 'lit-html'
import { pictureUrl } from './links'
import type { View } from './page'

/** A person's picture, or the first character of the name. */
export function face(picture: string | undefined, name: string): View {
  return picture ? html`<img src=${pictureUrl(picture)} alt="" />` : ([...name][0] ?? '-')
}
