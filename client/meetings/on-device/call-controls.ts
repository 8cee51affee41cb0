/** What calls, meetings and the studio are drawn with. */
import { nothing } from 'lit-html'
import { html, busy, empty, type View } from '../../kit/page'
import './on-device.css'

interface Round {
  /** Set for a switch: whether it is thrown. A thrown switch is red. */
  pressed?: boolean
  look?: 'end' | 'answer' | 'flash' | 'small' | ''
  id?: string
}

/** A round control with a sign; `label` names it for who can't see the sign. */
export function roundButton(
  icon: string,
  label: string,
  act: () => unknown,
  { pressed, look, id }: Round = {},
) {
  return html`<button
    type="button"
    id=${id ? `cb_${id}` : nothing}
    class="round-control ${look ?? ''}"
    title=${label}
    aria-label=${label}
    aria-pressed=${pressed ?? nothing}
    @click=${({ currentTarget }: Event) => busy(currentTarget as HTMLElement, act)}
  >
    ${icon}
  </button>`
}

/** The same with its name below. */
export const namedRound = (icon: string, label: string, act: () => unknown, round?: Round) =>
  html`<label>${roundButton(icon, label, act, round)}${label}</label>`

export function pillButton(text: View, act: () => unknown, colour: 'green' | '' = '') {
  return html`<button type="button" class="pill ${colour}" @click=${act}>${text}</button>`
}

/** A line that runs over the picture. */
export interface Danmu {
  text: string
  colour?: 'blue' | 'green' | 'gray'
}

/** The newest five lines, the last at the bottom. */
export function danmuBox(lines: Danmu[]) {
  return html`<div class="danmu">
    ${lines.slice(-5).map(({ text, colour = '' }) => html`<p class=${colour}>${text}</p>`)}
  </div>`
}

/** The head of a card that reports on something: a sign, what happened, and to what. */
export function reportHead(icon: string, heading: string, title: string) {
  return empty(html`<b>${heading}</b>`, html`<p>${title}</p>`, icon)
}

/** A field with "发送". Blanks alone aren't sent, and stay. */
export function sayField(send: (text: string) => void, beside?: View) {
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    const field = (event.target as HTMLFormElement).querySelector('input')!
    const text = field.value.trim()
    if (!text) return
    field.value = ''
    send(text)
  }
  return html`<form class="say-field" autocomplete="off" @submit=${submit}>
    <input class="search" placeholder="说点什么…" aria-label="说点什么" enterkeyhint="send" />
    <button class="btn main">发送</button>
    ${beside}
  </form>`
}
