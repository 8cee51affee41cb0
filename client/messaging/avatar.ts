import { type TemplateResult } from 'lit-html'
import { html, type View } from '../kit/page'
import { type Chat, colourOf } from './chats/chats'
import './avatar.css'

/** Who writes, or a chat: the first character in its own colour. */
export function avatar(
  { name, color = colourOf(name) }: Pick<Chat, 'name'> & Partial<Pick<Chat, 'color'>>,
  mark?: View,
): TemplateResult {
  return html`<span class="avatar" .style=${`--face: ${color}`}>${[...name][0]}${mark}</span>`
}
