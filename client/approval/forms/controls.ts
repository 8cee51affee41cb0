/**
 * Controls that show a value of a draft and report each change at once. The designers use them where the kit's forms
 * don't fit, because a draft has no moment of submitting.
 */
import { nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { typedNumber } from '../../../api/money'
import { html, actionBar, button, note, spread, type View, toast } from '../../kit/page'
import { layer, sheet } from '../../kit/dialogs'
import { typed } from '../../kit/drawing'
import { row, rows } from '../../kit/records'
import { searchable } from '../../kit/searchable'

export type Options<Key> = readonly (readonly [key: Key, text: View])[]

export const optionsOf = <Key extends string>(texts: Record<Key, View>) =>
  Object.entries(texts) as unknown as Options<Key>

export const LOGICS = optionsOf({ and: '全部满足（且）', or: '任一满足（或）' })

/** The list with the item added at its end, or without it when it was there. */
const toggled = <Item>(list: readonly Item[], item: Item) =>
  list.includes(item) ? list.filter((each) => each !== item) : [...list, item]

/** A caption above controls; `more` stands at its right. */
export function captioned(caption: View, controls: View, more?: View) {
  return html`<div class="field">
    <div class="label">${spread(caption, more)}</div>
    ${controls}
  </div>`
}

interface Box {
  hint?: string
  lines?: number
  /** Brings up the keyboard for numbers. */
  digits?: boolean
}

export function textBox(name: string, value: string, set: (text: string) => unknown, box: Box = {}) {
  const tell = (event: Event) => set((event.target as HTMLInputElement).value)
  if (box.lines)
    return html`<textarea
      aria-label=${name}
      rows=${box.lines}
      .value=${typed(value)}
      @input=${tell}
    ></textarea>`
  return html`<input
    aria-label=${name}
    autocomplete="off"
    placeholder=${box.hint ?? nothing}
    inputmode=${box.digits ? 'decimal' : nothing}
    .value=${typed(value)}
    @input=${tell}
  />`
}

export const textField = (name: string, value: string, set: (text: string) => unknown, box?: Box) =>
  captioned(name, textBox(name, value, set, box))

/** A number that is reported when the field is left. An empty field reports 0, and what is no number changes nothing. */
export function numberBox(name: string, value: number, set: (value: number) => unknown) {
  function tell({ target }: Event) {
    const field = target as HTMLInputElement
    const number = typedNumber(field.value)
    if (Number.isFinite(number)) return set(Math.max(0, number))
    toast(`${name}请填写数字`, false)
    field.value = String(value)
  }
  // A field of the type "number" would drop the comma of "0,5" and report 5.
  return html`<input inputmode="decimal" aria-label=${name} .value=${String(value)} @change=${tell} />`
}

/** A list that folds out. A value that the list doesn't offer is added to it, so that opening an editor loses nothing. */
export function selectBox<Key>(name: string, options: Options<Key>, value: Key, set: (key: Key) => unknown) {
  const list: Options<Key> = options.some(([key]) => key === value) ? options : [...options, [value, value]]
  const tell = (event: Event) => set(list[(event.target as HTMLSelectElement).selectedIndex]![0])
  return html`<select aria-label=${name} @change=${tell}>
    ${list.map(([key, text]) => html`<option .selected=${live(key === value)}>${text}</option>`)}
  </select>`
}

export const selectField = <Key>(
  name: string,
  options: Options<Key>,
  value: Key,
  set: (key: Key) => unknown,
) => captioned(name, selectBox(name, options, value, set))

export function switchRow(text: View, on: boolean, set: (on: boolean) => unknown, disabled = false) {
  return html`<label class="field switch switch-row">
    <span>${text}</span>
    <input
      type="checkbox"
      role="switch"
      class="switch"
      ?disabled=${disabled}
      .checked=${live(on)}
      @change=${() => set(!on)}
    />
  </label>`
}

export function radios<Key>(name: string, options: Options<Key>, value: Key, set: (key: Key) => unknown) {
  return options.map(
    ([key, text]) =>
      html`<label class="tick-line">
        <input type="radio" name=${name} .checked=${live(key === value)} @change=${() => set(key)} />${text}
      </label>`,
  )
}

/** Chips on as many lines as they need. Without `isOn` they are plain buttons. */
export function chipRow<Key>(
  name: string,
  options: Options<Key>,
  tap: (key: Key) => unknown,
  isOn?: (key: Key) => boolean,
) {
  return searchable(
    options,
    isOn ?? (() => false),
    (shown, rest) =>
      html`<div class="chips wrap choice" role="group" aria-label=${name}>
          ${shown.map(
            ([key, text]) =>
              html`<button
                type="button"
                class="chip ${isOn?.(key) ? 'on' : ''}"
                aria-pressed=${isOn?.(key) ?? nothing}
                @click=${() => tap(key)}
              >
                ${text}
              </button>`,
          )}
        </div>
        ${rest && note(rest)}`,
  )
}

export const oneChip = <Key>(name: string, options: Options<Key>, value: Key, set: (key: Key) => unknown) =>
  chipRow(name, options, set, (key) => key === value)

/** Any number of the options; the chosen ones are reported in the order of the options. */
export function manyChips<Key>(
  name: string,
  options: Options<Key>,
  chosen: readonly Key[],
  set: (keys: Key[]) => unknown,
) {
  const tap = (key: Key) =>
    set(options.map(([each]) => each).filter((each) => chosen.includes(each) !== (each === key)))
  return chipRow(name, options, tap, (key) => chosen.includes(key))
}

/** What was chosen, or `none`. With `remove`, each chip has a "✕". */
export function chosenChips<Key>(chosen: Options<Key>, none: string, remove?: (key: Key) => unknown) {
  if (!chosen.length) return note(none)
  return html`<div class="chips wrap">
    ${chosen.map(([key, text]) =>
      remove
        ? html`<button type="button" class="chip on" aria-label="移除${text}" @click=${() => remove(key)}>
            ${text} ✕
          </button>`
        : html`<span class="chip on">${text}</span>`,
    )}
  </div>`
}

interface Ticks<Key> {
  chosen: readonly Key[]
  /** Hears of every tap. */
  changed?: (keys: Key[]) => unknown
  /** Hears of "确定". */
  confirmed?: (keys: Key[]) => unknown
}

/** A sheet in which any number of entries are ticked. */
export function tickSheet<Key>(
  title: string,
  options: Options<Key>,
  { chosen, changed, confirmed }: Ticks<Key>,
) {
  let keys = [...chosen]
  sheet(title, (box) => {
    const tap = (key: Key) => {
      keys = toggled(keys, key)
      changed?.(keys)
    }
    return html`<div class="tick-list">
        ${rows(options, ([key, text]) => row({ title: text, ticked: keys.includes(key), open: () => tap(key) }))}
      </div>
      ${actionBar(
        button('取消', box.close),
        button('确定', () => (box.close(), confirmed?.(keys)), 'main'),
      )}`
  })
}

/** A question in a sheet, before something is removed; true when the user agrees. */
export function confirmSheet(question: string, lines: string[], yes = '确认删除', no = '取消') {
  return new Promise<boolean>((done) => {
    let answer = false
    layer(
      (box) =>
        html`<h2>${question}</h2>
          <div>${lines.map(note)}</div>
          <button class="menu-item danger" @click=${() => ((answer = true), box.close())}>${yes}</button>
          <button class="menu-item cancel" @click=${box.close}>${no}</button>`,
      { closed: () => done(answer) },
    )
  })
}
