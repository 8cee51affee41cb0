import { html } from 'lit-html'
import { pictureUrl } from '../kit/links'
import type { View } from '../kit/page'
import { BRAND } from '../shell/state'
import './enterprise.css'

/** A person's picture, or the first character of the name. */
export function face(avatar: string | undefined, name: string): View {
  return avatar ? html`<img src=${pictureUrl(avatar)} alt="" />` : [...(name || BRAND)][0]
}
