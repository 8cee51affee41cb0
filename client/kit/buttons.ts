import { html, type TemplateResult } from 'lit-html'
import type { View } from './page'
import { toast } from './toast'

type Look = '' | 'main' | 'danger' | 'good' | 'small' | 'small main' | 'small danger' | 'small current'

/** What a tap does. A way that is closed to the user (`to` of the shell) does nothing, and isn't drawn. */
export type Act = (() => unknown) | undefined

/** A button that rests until what it started has finished: a double tap does nothing twice. */
export function button(text: View, act: Act, look: Look = '', meanwhile?: string): TemplateResult {
  if (!act) return html``
  return html`<button
    type="button"
    class="btn ${look}"
    @click=${(event: MouseEvent) => busy(event.currentTarget as HTMLElement, act, meanwhile)}
  >
    ${text}
  </button>`
}

/** As `button`, with the look of a link within a text or at the right of a card's title. */
export function link(text: View, act: Act): TemplateResult {
  if (!act) return html``
  return html`<button
    type="button"
    class="link"
    @click=${(event: MouseEvent) => busy(event.currentTarget as HTMLElement, act)}
  >
    ${text}
  </button>`
}

/** What can be done with a table's record: a link, or a button where it is what comes next. */
export const step = (text: View, act: Act, isNext: boolean): TemplateResult =>
  isNext ? button(text, act, 'small main') : link(text, act)

/** Several links beside each other, in a table's cell or at the right of a card's title. */
export function links(...each: View[]): TemplateResult {
  return html`<span class="links">${each.filter((view) => view !== false)}</span>`
}

/** Runs the work while the element is marked busy, showing `meanwhile` in its place; ignored if it is busy. */
export async function busy(element: HTMLElement | null, act: () => unknown, meanwhile = '') {
  if (element?.ariaBusy === 'true') return
  const work = act()
  if (!(work instanceof Promise)) return
  if (element) {
    element.ariaBusy = element.ariaDisabled = 'true'
    element.dataset.busy = meanwhile
  }
  try {
    await work
  } catch (error) {
    toast('操作没有完成，请重试', false)
    throw error
  } finally {
    if (element) {
      element.ariaBusy = element.ariaDisabled = null
      delete element.dataset.busy
    }
  }
}

type Answer = readonly [text: View, act: () => unknown]

/**
 * The two answers to a request, in the same places on every screen: no at the left, yes at the right. So nobody rejects
 * by habit what they mean to approve.
 */
export function decision(no: Answer, yes: Answer, look: '' | 'small' | 'link' = ''): TemplateResult[] {
  if (look === 'link') return [link(...no), step(...yes, true)]
  return look
    ? [button(...no, 'small danger'), button(...yes, 'small main')]
    : [button(...no, 'danger'), button(...yes, 'main')]
}

/** Buttons of any number, which wrap. On a phone, the large ones of a page stand in two even columns. */
export function buttons(...each: View[]): TemplateResult {
  return html`<div class="buttons">${each}</div>`
}

/** Buttons side by side, sharing the width. */
export function actions(...buttons: View[]): TemplateResult {
  return html`<div class="actions">${buttons}</div>`
}

/** A list's buttons and ways to other screens above it: small, in one line, so that its first records are in sight. */
export function ways(...buttons: View[]): TemplateResult {
  return html`<div class="chips ways">${buttons}</div>`
}

/**
 * A page's way to something new. It stands in the line of the title, whichever part of the page draws it. A page has one,
 * or an `actionBar`.
 */
export function adding(text: View, act: Act, meanwhile?: string): TemplateResult {
  if (!act) return html``
  return html`<div class="adding">${button(text, act, 'small main', meanwhile)}</div>`
}

/** The last part of a page: its buttons stay in sight at the bottom while the page scrolls. */
export function actionBar(...buttons: View[]): TemplateResult {
  return html`<div class="actions bar-below">${buttons}</div>`
}

/** "↑" and "↓" of an entry in a list that the user arranges. `name` tells those of one entry from the others'. */
export function moveButtons<T>(list: T[], at: number, name: string, moved: () => unknown): TemplateResult {
  const move = (by: 1 | -1) => {
    list.splice(at + by, 0, ...list.splice(at, 1))
    moved()
  }
  return html`<button class="icon" aria-label="上移${name}" ?disabled=${!at} @click=${() => move(-1)}>
      ↑
    </button>
    <button class="icon" aria-label="下移${name}" ?disabled=${at === list.length - 1} @click=${() => move(1)}>
      ↓
    </button>`
}
