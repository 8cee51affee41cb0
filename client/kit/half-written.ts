/**
 * Forms that somebody is filling in. What they have typed is stored while they type, so that a sign-out, a reload or a
 * power cut empties no form: opened again, it is filled in as it was. Whoever leaves a form gives it up.
 */
import type { Held } from './fieldset'

export interface Store {
  /** Tells one form from another that has the same fields: the screen, and its record. */
  place(): string
  find(key: string): Held | undefined
  keep(key: string, held: Held | undefined): void
  /** A form has been filled in again. */
  restored(key: string): void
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
  fill(held: Held): void
}

/** The forms on the page, each with the key of its place. */
const keys = new Map<HalfWritten, string>()
const changed = new Set<HalfWritten>()

/** Once the form is on the page: fills in what its user had typed before the page ended. */
export async function takeUp(form: HalfWritten) {
  await keepAll()
  const store = await stored
  const field = fieldOf(form)
  if (!field) return
  const key = keyOf(form, field, store)
  const held = store.find(key)
  if (!held || changed.has(form)) return
  form.fill(held)
  store.restored(key)
}

export function noteTyping(form: HalfWritten) {
  changed.add(form)
}

/** It is being sent: filled in once more, it could be entered twice. */
export async function handOver(form: HalfWritten) {
  changed.delete(form)
  const key = keys.get(form)
  if (key !== undefined) (await stored).keep(key, undefined)
}

async function keepAll() {
  if (!keys.size && !changed.size) return
  const store = await stored
  for (const [form, key] of keys) {
    if (fieldOf(form)) continue
    store.keep(key, undefined)
    keys.delete(form)
  }
  for (const form of changed) {
    const field = fieldOf(form)
    if (!field) continue
    store.keep(keyOf(form, field, store), form.typed())
  }
  changed.clear()
}
setInterval(keepAll, 1000)
addEventListener('pagehide', () => void keepAll())

/** Where a page has several forms that begin alike, such as the steps of a routing, their order tells them apart. */
function keyOf(form: HalfWritten, field: Element, store: Store) {
  let key = keys.get(form)
  if (key !== undefined) return key
  key = `${store.place()} ${textAround(field)} ${withoutTimes(form.start)}`
  while ([...keys.values()].includes(key)) key += '+'
  keys.set(form, key)
  return key
}

const fieldOf = ({ id }: HalfWritten) => document.querySelector(`[id^="${id}-"]`)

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
