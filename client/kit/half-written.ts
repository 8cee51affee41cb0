/**
 * Forms that somebody is filling in. What they have typed is stored while they type. However they leave the form, by a
 * tap beside it, the phone's Back, a sign-out or a power cut: opened again, it is filled in as it was. That ends when the
 * form has been sent, or its "取消" is pressed.
 */

export interface Store {
  /** Tells one form from another that has the same fields: the screen, and its record. */
  place(): string
  /** `isCut` where pictures were left out. */
  find(key: string): { typed: Typed; isCut?: boolean } | undefined
  keep(key: string, typed: Typed | undefined): void
}

export let useStore!: (store: Store) => void
const stored = new Promise<Store>((go) => (useStore = go))

/** By field, what stood there and what stands there now: who edits a record changes only what they have seen. */
export type Typed = Record<string, { was?: unknown; now?: unknown }>

export interface HalfWritten {
  /** With which the ids of its fields begin. */
  id: string
  /** The names of its fields tell it from the other forms of its place. */
  names: string
  /** What the user has changed, as far as it can be stored. */
  typed(): Typed
  /** Lays that over how the form begins now. */
  fill(typed: Typed, isCut?: boolean): void
  /** What a screen fills in by itself isn't worth keeping. `checked` is on its way to being sent. */
  state: 'untouched' | 'typed' | 'checked' | 'sent'
  /** Where its text is stored, once it has been on the page. */
  key?: string
}

let typings = 0

/**
 * Keeps what the own controls of a screen change, where it isn't a `form`: the id of one of them, or of what is around
 * them, begins with its `id`, and `touch` hears of each change. Of an object, `fill` gets back only what has changed:
 * meanwhile, a colleague may have saved the rest.
 */
export function typing<Value>(now: () => Value, fill: (typed: Value) => void) {
  const start = JSON.stringify(now())
  const changes = (value: Value) => {
    if (Object.getPrototypeOf(value) !== Object.prototype) return value
    const before = JSON.parse(start)
    const isNew = ([name, each]: [string, unknown]) => JSON.stringify(each) !== JSON.stringify(before[name])
    return Object.fromEntries(Object.entries(value as object).filter(isNew))
  }
  const form = {
    id: `typing${++typings}`,
    names: '',
    state: 'untouched' as HalfWritten['state'],
    typed: (): Typed => (JSON.stringify(now()) === start ? {} : { all: { now: changes(now()) } }),
    fill(typed: Typed) {
      form.touch()
      fill(typed.all!.now as Value)
    },
    touch() {
      form.state = 'typed'
      changed.add(form)
    },
  }
  // It is on the page a moment later.
  setTimeout(() => takeUp(form))
  return form
}

const onPage = new Set<HalfWritten>()
const changed = new Set<HalfWritten>()

/** Once the form is on the page: fills in what its user had typed when they left it. */
export async function takeUp(form: HalfWritten) {
  await keepAll()
  const store = await stored
  const key = keyOf(form, store)
  const found = key && store.find(key)
  if (found && !changed.has(form)) form.fill(found.typed, found.isCut)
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
  const forms = [...formsIn(place), ...answered]
  if (!button) return forms
  const from = button.closest('tr, .row') ?? (button.isConnected ? place : undefined)
  return forms.filter((form) => {
    if (form.state === 'checked' || answered.includes(form)) return true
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
/** Those of the questions and sheets that were closed on the way to a request. */
let answered: HalfWritten[] = []
// A sheet has done what it was for, or its "取消" was pressed.
addEventListener(
  'finished',
  ({ target }) => {
    const forms = formsIn(target as Element)
    answered.push(...forms.filter(({ state }) => state === 'checked'))
    forms.forEach(handOver)
  },
  true,
)
// Whoever leaves the next question will be asked the former ones again.
addEventListener('cancel', () => answered.forEach(takeBack), true)
addEventListener('pagehide', () => void keepAll())

/**
 * A copy belongs to its form and its record, whatever stands in the form by now: other choices, another day, another
 * proposal. Where a place has several such forms, as for the steps of a routing, their order tells them apart.
 */
function keyOf(form: HalfWritten, store: Store) {
  const field = fieldOf(form)
  if (!field) return form.key
  onPage.add(form)
  if (form.key) return form.key
  // An amount or a day in the title may have moved since.
  const title = field.closest('dialog, .page')?.querySelector('h1, h2, .lines')?.textContent
  let key = [
    store.place(),
    recordOf(field),
    title?.replace(/¥[\d,.]+|\d{4}-\d\d-\d\d/g, ''),
    form.names,
  ].join(' ')
  while ([...onPage].some((other) => other.key === key)) key += '+'
  return (form.key = key)
}

const fieldsOf = (id: string) => `[id^="${id}-"]`
const fieldOf = ({ id }: HalfWritten) => document.querySelector(fieldsOf(id))

/** The record that was tapped last: the sheet that opens then is about it. */
let tapped = ''
addEventListener(
  'click',
  ({ target }) => {
    if (!(target instanceof Element)) return
    // A row that doesn't say which record it shows is told from the others by its text.
    tapped = recordOf(target) + textOf(target.closest('tr, .row'))
    if (!target.closest('.box-body')) answered = []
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
export function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return typeof value !== 'function'
  const kind = Object.getPrototypeOf(value)
  return (kind === Object.prototype || kind === Array.prototype) && Object.values(value).every(isPlain)
}
