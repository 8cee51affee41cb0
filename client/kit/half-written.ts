/**
 * Forms that somebody is filling in. What they have typed is stored while they type. However they leave the form, by a
 * tap beside it, the phone's Back, a sign-out or a power cut: opened again, it is filled in as it was. That ends when the
 * form has been sent, or its "取消" is pressed.
 */
import { drawAgain } from './following'

export interface Store {
  /** The screen, and the values with which it was opened. */
  place(): readonly [screen: string, ...values: unknown[]]
  all(): Record<string, Copy>
  keep(key: string, typed: Typed): void
}

export interface Copy {
  typed: Typed
  /** Pictures were left out. */
  isCut?: boolean
}

export let useStore!: (store: Store) => void
const stored = new Promise<Store>((go) => (useStore = go))

/** By field, what stood there and what stands there now: who edits a record changes only what they have seen. */
export type Typed = Record<string, { was?: unknown; now?: unknown }>

interface Options {
  /** Tells it from the other forms of its place. */
  names?: string
  /** What it begins with, where that tells one record from another. */
  about?: object
  /** What is never stored. */
  isSecret?: (name: string) => boolean
}

let typings = 0

/**
 * Something that is being filled in: `now` tells what stands there, by name. The id of one of its controls, or of what is
 * around them, begins with its `id`, and `touch` hears of each change.
 */
export class HalfWritten<Held extends object = any> {
  readonly mark = `typing${++typings}`
  private isDrawn = false
  /**
   * What a screen fills in by itself isn't worth keeping, so a copy begins with `typed`. Then the button was pressed and all
   * values are right (`checked`), and a request has them (`sent`). A refusal leads back to `typed`.
   */
  state: 'untouched' | 'typed' | 'checked' | 'sent' = 'untouched'
  /** Where its text is stored, once it has been on the page. */
  key?: string
  private start!: Held

  /** `fill` lays over how it begins now what its user had changed. Meanwhile, a colleague may have saved the rest. */
  constructor(
    readonly now: () => Held,
    private fill: (typed: Partial<Held>, was: Partial<Held>, isCut?: boolean) => void,
    readonly options: Options = {},
  ) {
    this.begin()
  }

  /** Whoever asks for it draws a control, which is on the page a moment later. */
  get id() {
    if (!this.isDrawn) setTimeout(() => this.takeUp())
    this.isDrawn = true
    return this.mark
  }

  begin() {
    this.start = JSON.parse(JSON.stringify(this.now()))
  }

  /** What the user has changed, as far as it can be stored. */
  typed(): Typed {
    const start: Record<string, unknown> = this.start as {}
    const isTyped = ([name, value]: [string, unknown]) =>
      !this.options.isSecret?.(name) && isPlain(value) && !isSame(value, start[name])
    const typed = Object.entries(this.now()).filter(isTyped)
    return Object.fromEntries(typed.map(([name, now]) => [name, { was: start[name], now }]))
  }

  /** Fills in what its user had typed when they left it. */
  private async takeUp() {
    await keepAll()
    const store = await stored
    const { typed, isCut } = store.all()[keyOf(this, store) ?? ''] ?? {}
    if (!typed || changed.has(this)) return
    const held = this.now() as Record<string, unknown>
    const left = Object.entries(typed).filter(([name, { now }]) => !isSame(now, held[name]))
    // It has been saved since.
    if (!left.length) return endCopy(this)
    const each = (of: 'was' | 'now') =>
      Object.fromEntries(left.map(([name, change]) => [name, change[of]])) as Partial<Held>
    Object.assign(this.start, each('was'))
    this.touch()
    this.fill(each('now'), each('was'), isCut)
    drawAgain()
  }

  touch = () => {
    this.state = 'typed'
    changed.add(this)
  }
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

export const typing = <Held extends object>(...given: ConstructorParameters<typeof HalfWritten<Held>>) =>
  new HalfWritten<Held>(...given)

const onPage = new Set<HalfWritten>()
/** Those whose text has to be stored anew. */
const changed = new Set<HalfWritten>()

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
addEventListener('pagehide', () => void keepAll())

/** Ends the copy, as a request has the text now: filled in once more, it could be entered twice. */
export function endCopy(form: HalfWritten) {
  if (form.state !== 'untouched') form.state = 'sent'
  changed.delete(form)
  const { key } = form
  if (key) void stored.then((store) => store.keep(key, {}))
}

/** The request was refused, and the form stands there as before: its text is stored again. */
export function resumeCopy(form: HalfWritten) {
  if (form.state === 'sent') form.touch()
}

/** What the form's button did is over. If no request took the text and the form is still there, its user goes on typing. */
export function endSending(form: HalfWritten) {
  if (form.state !== 'checked') return
  if (fieldOf(form)) form.state = 'typed'
  else endCopy(form)
}

/**
 * One request may need several sheets, such as a question after a form. These are the forms of those that were closed
 * already: when a later question is cancelled, or the request is refused, the user will need their text again.
 */
let closedBefore: HalfWritten[] = []
// A sheet has done what it was for, or its "取消" was pressed.
addEventListener(
  'finished',
  ({ target }) => {
    const forms = formsIn(target as Element)
    closedBefore.push(...forms.filter(({ state }) => state === 'checked'))
    forms.forEach(endCopy)
  },
  true,
)
addEventListener('cancel', () => closedBefore.forEach(resumeCopy), true)

/**
 * What a button sends: in a list's row only that row, in a form only that form, and anywhere else all that stands on its
 * sheet or page.
 */
export const sentBy = (button: Element | undefined) =>
  button?.closest('form, tr, .row, dialog') ?? (button?.isConnected === false ? button : document)

/** The forms whose text a request has that was started with this button. */
export const formsSentBy = (button: Element | undefined) => [...formsIn(sentBy(button)), ...closedBefore]

const formsIn = (place: ParentNode) => [...onPage].filter(({ mark }) => place.querySelector(fieldsOf(mark)))

/**
 * A copy belongs to its form, to the record that was tapped, and to what the form begins with, such as a customer: figures,
 * days and long texts may be others by now. Where a place has several such forms, their order tells them apart.
 */
function keyOf(form: HalfWritten, store: Store) {
  const field = fieldOf(form)
  if (!field) return form.key
  onPage.add(form)
  if (form.key) return form.key
  const [screen, ...values] = store.place()
  const record = recordOf(field)
  // An amount or a day in the title may have moved since.
  const title = field.closest('dialog, .page')?.querySelector('h1, h2, .lines')?.textContent
  const { names, about = {} } = form.options
  let place = JSON.stringify([screen, values, record, title?.replace(/¥[\d,.]+|\d{4}-\d\d-\d\d/g, ''), names])
  while ([...onPage].some(({ key }) => key?.startsWith(`${place}{`))) place += '+'
  const isName = ([, value]: [string, unknown]) =>
    /^(?!\d{4}-\d\d|\d\d:\d\d).{1,100}$/.test(String(value ?? ''))
  const begun = Object.fromEntries(Object.entries(about).filter(isName))
  const copies = store.all()
  /** What the user has changed in a record, a colleague may have changed, too. */
  const isEdited = (key: string) => {
    if (!key.startsWith(`${place}{`)) return false
    const then = JSON.parse(key.slice(place.length))
    return Object.keys({ ...then, ...begun }).every(
      (name) => then[name] === begun[name] || name in copies[key]!.typed,
    )
  }
  const own = place + JSON.stringify(begun)
  const isKnown = record !== '' || values.some(Boolean)
  return (form.key = (isKnown && !copies[own] && Object.keys(copies).find(isEdited)) || own)
}

const fieldsOf = (mark: string) => `[id^="${mark}-"]`
const fieldOf = ({ mark }: HalfWritten) => document.querySelector(fieldsOf(mark))

/** The record that was tapped last, or the answer that was given: what opens then is about it. */
let tapped = ''
addEventListener(
  'click',
  ({ target }) => {
    if (!(target instanceof Element)) return
    // A row that doesn't say which record it shows is told from the others by its text.
    tapped = recordOf(target) + textOf(target.closest('tr, .row, .menu-item'))
    // A secret answer is in no form that is kept.
    tapped += target.closest('form')?.querySelector<HTMLInputElement>('[id^="typing"] > #answer')?.value ?? ''
    if (!target.closest('.box-body')) closedBefore = []
  },
  true,
)

/** In a sheet, that is also the record from which it was opened. */
function recordOf(element: Element) {
  const sheet = element.closest('dialog')
  const own = element.closest<HTMLElement>('[data-record]')?.dataset.record ?? ''
  return sheet ? (sheet.dataset.about ??= tapped) + own : own
}

function textOf(row: HTMLElement | null) {
  if (!row || row.dataset.record) return ''
  const text = row.cloneNode(true) as Element
  for (const field of text.querySelectorAll('.form, .field, select, textarea')) field.remove()
  return text.textContent.replace(/\s+/g, '')
}

/** Files and pictures can't be stored as text. */
function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return typeof value !== 'function'
  const kind = Object.getPrototypeOf(value)
  return (kind === Object.prototype || kind === Array.prototype) && Object.values(value).every(isPlain)
}
