/** The small forms of the sign-in card. What was typed stays while a form is closed. */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busy, type View } from '../../kit/page'
import { type Layer, layer } from '../../kit/dialogs'
import { $ } from '../../kit/dom'

const typed = new Map<string, string>()

/** What stands in a field, by the field's id. */
export function entry(id: string) {
  return typed.get(id) ?? ''
}

export function setEntry(id: string, text: string) {
  typed.set(id, text)
}

export function clearEntries(...ids: string[]) {
  for (const id of ids) typed.delete(id)
}

interface Form {
  id: string
  title: string
  /** What the main button says and does. It rests until the work is done. */
  submit: readonly [text: string, act: (form: Layer) => unknown]
  /** Lines under the button. */
  foot?: View
}

export function entryForm({ id, title, submit: [text, act], foot }: Form, fields: (form: Layer) => View) {
  const shown = layer(
    (form) => {
      const remember = ({ target }: Event) => {
        const { id, value } = target as HTMLInputElement
        typed.set(id, value)
      }
      const submit = (event: SubmitEvent) => {
        event.preventDefault()
        void busy(event.submitter, () => act(form))
      }
      return html`<form class="box-body" novalidate @submit=${submit} @input=${remember}>
        <div class="sheet-head">
          <h2>${title}</h2>
          <button type="button" class="icon" aria-label="关闭" @click=${form.close}>✕</button>
        </div>
        ${fields(form)}
        <button class="btn main">${text}</button>
        ${foot ? html`<p class="note entry-foot">${foot}</p>` : nothing}
      </form>`
    },
    { id, as: 'box' },
  )
  $(`#${id} input`)!.focus()
  return shown
}

interface Field {
  hint?: string
  max?: number
  /** What the device may fill in, which also tells what is typed there. */
  fill?: 'name' | 'organization' | 'new-password' | 'tel' | 'one-time-code'
  /** A button at the right of the field. */
  button?: View
}

export function field(id: string, label: string, { hint = '', max = 100, fill, button }: Field = {}) {
  const input = html`<input
    id=${id}
    type=${fill === 'new-password' ? 'password' : 'text'}
    placeholder=${hint}
    maxlength=${max}
    inputmode=${fill === 'tel' || fill === 'one-time-code' ? 'numeric' : 'text'}
    autocomplete=${fill ?? 'off'}
    .value=${live(entry(id))}
  />`
  return html`<div class="field">
    ${fieldLabel(id, label)} ${button ? html`<div class="with-button">${input}${button}</div>` : input}
  </div>`
}

/** A "*" at the end of the label marks what must be filled in. */
export function fieldLabel(id: string, label: string) {
  const must = label.endsWith(' *')
  return html`<label for=${id} class=${must ? 'must' : ''}>${must ? label.slice(0, -2) : label}</label>`
}
