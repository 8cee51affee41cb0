/**
 * Forms that somebody is filling in. What they have typed is stored while they type. However they leave the form, by a
 * tap beside it, the phone's Back, a sign-out or a power cut: opened again, it is filled in as it was. That ends when the
 * form has been sent, or its "取消" is pressed.
 */
import type { Held } from './fieldset'

export interface Store {
  /** Tells one form from another that has the same fields: the screen, and its record. */
  place(): string
  /** `isCut` where pictures were left out. */
  find(key: string): { held: Held; isCut?: boolean } | undefined
  keep(key: string, held: Held | undefined): void
}

export let useStore!: (store: Store) => void
const stored = new Promise<Store>((go) => (useStore = go))

export interface HalfWritten {
  /** With which the ids of its fields begin. */
  id: string
  /** How the form began. */
  start: string
  /** What the user has changed, as far as it can be stored. */
  typed(): Held
  fill(held: Held, isCut?: boolean): void
  /** What a screen fills in by itself isn't worth keeping. `checked` is on its way to being sent. */
  state: 'untouched' | 'typed' | 'checked' | 'sent'
  /** Where its text is stored, once it has been on the page. */
  key?: string
}

const onPage = new Set<HalfWritten>()
const changed = new Set<HalfWritten>()

/** Once the form is on the page: fills in what its user had typed when they left it. */
export async function takeUp(form: HalfWritten) {
  await keepAll()
  const store = await stored
  const key = keyOf(form, store)
  const found = key && store.find(key)
  if (found && !changed.has(form)) form.fill(found.held, found.isCut)
}

export function noteTyping(form: HalfWritten) {
  if (form.state === 'typed') changed.add(form)
}

/** A request has it now: filled in once more, it could be entered twice. */
export function handOver(form: HalfWritten) {
  if (form.state !== 'untouched') form.state = 'sent'
  changed.delete(form)
  const { key } = form
  if (key) void stored.then((store) => store.keep(key, undefined))
}

/** It was refused, and stands there as before. */
export function takeBack(form: HalfWritten) {
  if (form.state === 'sent') form.state = 'typed'
  noteTyping(form)
}

/** What the button of a checked form did has ended. Whatever has kept it from being sent, the form stands there still. */
export function endSending(form: HalfWritten) {
  if (form.state !== 'checked') return
  if (fieldOf(form)) form.state = 'typed'
  else handOver(form)
}

/** A request that was carried out, or is kept until it is answered, has the text of the form that it came from. */
export function handOverChecked() {
  for (const form of onPage) if (form.state === 'checked') handOver(form)
}

/** The forms of a sheet, or of the page. */
const formsIn = (place: ParentNode) => [...onPage].filter(({ id }) => place.querySelector(fieldsOf(id)))

/**
 * Those of them that a request sends which was started with this button. A list's row, and a form with a button of its
 * own, send only themselves: what is half-written beside them stays.
 */
export function formsSentBy(button: Element | undefined, place: ParentNode) {
  const forms = formsIn(place)
  if (!button) return forms
  const from = button.closest('tr, .row') ?? (button.isConnected ? place : undefined)
  return forms.filter((form) => {
    if (form.state === 'checked') return true
    const field = from?.querySelector(fieldsOf(form.id))
    const own = field?.closest('form')
    return field && (!own || own === button.closest('form'))
  })
}

async function keepAll() {
  if (!onPage.size && !changed.size) return
  const store = await stored
  for (const form of changed) {
    const key = keyOf(form, store)
    if (key) store.keep(key, form.typed())
  }
  changed.clear()
  for (const form of onPage) if (!fieldOf(form)) onPage.delete(form)
}
setInterval(keepAll, 1000)
// A sheet has done what it was for, or its "取消" was pressed.
addEventListener('finished', ({ target }) => formsIn(target as Element).forEach(handOver), true)
addEventListener('pagehide', () => void keepAll())

/** Where a page has several forms that begin alike, such as the steps of a routing, their order tells them apart. */
function keyOf(form: HalfWritten, store: Store) {
  const field = fieldOf(form)
  if (!field) return form.key
  onPage.add(form)
  if (form.key) return form.key
  let key = `${store.place()} ${textAround(field)} ${withoutTimes(form.start)}`
  while ([...onPage].some((other) => other.key === key)) key += '+'
  return (form.key = key)
}

const fieldsOf = (id: string) => `[id^="${id}-"]`
const fieldOf = ({ id }: HalfWritten) => document.querySelector(fieldsOf(id))

/** The title of the sheet or the page, and what it says of the record. */
function textAround(field: Element) {
  const around = field.closest('dialog') ?? field.closest('.page')?.querySelector('h1')
  const text = around?.cloneNode(true) as Element | undefined
  for (const form of text?.querySelectorAll('.form, .field') ?? []) form.remove()
  return withoutTimes(text?.textContent.replace(/\s+/g, '') ?? '')
}

/** A form that begins with today, or with this minute, is the same one later. */
const withoutTimes = (text: string) => text.replace(/\d{4}-\d\d(-\d\d)?|\d\d:\d\d/g, '')

/** Files and pictures can't be stored as text. */
export function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return typeof value !== 'function'
  const kind = Object.getPrototypeOf(value)
  return (kind === Object.prototype || kind === Array.prototype) && Object.values(value).every(isPlain)
}
