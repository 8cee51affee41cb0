/**
 * Forms. A screen describes its fields once, when it opens; the form keeps what the user types, however often the
 * screen is drawn again, and hands over the values when they are complete.
 *
 *     const out = form({
 *       sku: field.select('物料', skus, { required: true }),
 *       qty: field.number('数量', { required: true, above: 0 }),
 *     })
 *     out.sheet('新增出库', '确认出库', stockOut)
 */
import { type TemplateResult } from 'lit-html'
import type { Edit } from '../../api/edits'
import { html, adding, busy, card, link, panel, type View } from './page'
import { type Layer, type Options, say, sheet } from './dialogs'
import { part } from './drawing'
import { drawAgain } from './following'
import { Editor } from './edits'
import { type Draft, drawFields, type Fields, firstProblem, readAll, startOf, type Values } from './fieldset'
import { endCopy, endSending, typing } from './half-written'
import './styles/form.css'

export { field } from './fields'
export type { Draft, Values } from './fieldset'

interface Around<F extends Fields> {
  /** The fields as this form arranges them, with what stands between them. Otherwise they stand one below the other. */
  laidOut?: () => View
  /** Drawn between the fields and the buttons, anew at each change: a total, a preview. */
  live?: (draft: Draft<F>) => View
  /** Buttons before the main one, such as "取消". */
  beside?: View
}

export interface Form<F extends Fields> {
  /** The fields with their main button, which rests while `submit` runs. */
  view(button: View, submit: (values: Values<F>) => unknown, around?: Around<F>): TemplateResult
  /** As `view`, as a part of a page. */
  panel(...given: Parameters<Form<F>['view']>): TemplateResult
  /** A sheet that holds this form alone. */
  sheet(
    title: View,
    button: View,
    submit: (values: Values<F>, box: Layer) => unknown,
    options?: Around<F> & Options,
  ): Layer
  /** Only the named fields, or all of them, for a page that arranges them itself. */
  fields(...names: (keyof F)[]): View
  /** Hands the values to `act` once they are `complete`. A second call meanwhile does nothing. */
  submit(act: (values: Values<F>) => unknown): Promise<void>
  /**
   * The values, or nothing after telling the first thing that is wrong, be it only in the named fields. For a page that is
   * made of several forms.
   */
  complete(...names: (keyof F)[]): Promise<Values<F> | undefined>
  /**
   * What the user has changed since the form was opened: the body of an edit. `bodyOf` makes the request's fields out of
   * the form's, where these differ.
   */
  edit(): Edit<Values<F>>
  edit<Body extends object>(bodyOf: (values: Values<F>) => Body): Edit<Body>
  /** The body of a request that edits the record with that key, or adds one with all fields where there is no key. */
  body<Key extends object>(key: Key | undefined): Values<F> | (Key & Edit<Values<F>>)
  body<Key extends object, Body extends object>(
    key: Key | undefined,
    bodyOf: (values: Values<F>) => Body,
  ): Body | (Key & Edit<Body>)
  /** What stands there now, complete or not. */
  readonly draft: Draft<F>
  set(values: Partial<Draft<F>>): void
  /** As `set`, for what the user has chosen elsewhere on the page: it is kept like what they type. */
  enter(values: Partial<Draft<F>>): void
  /** After something that its fields are drawn from has changed, such as a list of choices. */
  redraw(): void
  /** Back to how it opened. */
  reset(): void
}

/** As `adding`, where the form for something new stands below a page's records: leads into its first field. */
export function addingBelow(text: View) {
  return adding(text, () => {
    const field = document.querySelector<HTMLElement>('.page .form :is(input, select, textarea)')
    field?.focus({ preventScroll: true })
    field?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  })
}

/** Parts spaced like the fields of a form: one below the other, short fields in pairs where there is room. */
export const fieldStack = (...parts: View[]) => html`<div class="form">${parts}</div>`

/** A card of fields, with what stands between them, on a page whose button sends several such cards. */
export const section = (title: View, ...parts: View[]) => card(title, fieldStack(...parts))

export function form<F extends Fields>(fields: F, changed?: (draft: Draft<F>) => unknown): Form<F> {
  let held = startOf(fields)
  let opened = readAll(fields, held)
  const editor = new Editor()
  let running = false
  let filledIn = ''
  const redraw = () => {
    drawAgain()
    changed?.(self.draft)
    if (entry.state === 'typed') entry.touch()
  }
  const touch = () => {
    entry.touch()
    redraw()
  }
  // A figure is held as the text that is typed, unlike a record's key.
  const isName = ([name, value]: [string, unknown]) =>
    !fields[name]!.secret && /string|number/.test(typeof value) && typeof value === typeof fields[name]!.start
  const entry = typing(
    () => held,
    (typed, was, isCut) => {
      filledIn = `已恢复上次没有提交的内容${isCut ? '，照片请重新添加' : ''}`
      for (const [name, value] of Object.entries(was)) opened[name] = fields[name]!.read(value)
      // As a field comes back, those that follow it are proposed anew, also where something else was typed.
      for (const _ in typed) {
        Object.assign(held, typed)
        touch()
      }
    },
    {
      names: Object.keys(fields).join(),
      about: Object.fromEntries(Object.entries(held).filter(isName)),
      isSecret: (name) => fields[name]!.secret === true,
    },
  )
  const beginAnew = () => filledIn && html`<p class="note">${filledIn} ${link('清空重填', self.reset)}</p>`

  const self: Form<F> = {
    view: (button, submit, { laidOut = self.fields, live, beside } = {}) => {
      const send = (event: SubmitEvent) => {
        event.preventDefault()
        void busy(event.submitter, () => self.submit(submit))
      }
      return html`<form class="form" novalidate autocomplete="off" @submit=${send}>
        ${laidOut()} ${live && part(() => live(self.draft))}
        <div class="actions">${beside}<button class="btn main">${button}</button></div>
      </form>`
    },
    panel: (...given) => panel(self.view(...given)),
    sheet: (title, button, submit, options) =>
      sheet(title, (box) => self.view(button, (values) => submit(values, box), options), options),
    fields(...names) {
      const { id } = entry
      const shown = names.length ? (names as string[]) : Object.keys(fields)
      const isBeginning = shown[0] === Object.keys(fields)[0]
      return part(() => [isBeginning && beginAnew(), drawFields(fields, held, touch, id, shown)])
    },
    async submit(act) {
      if (running) return
      running = true
      try {
        const values = await self.complete()
        if (values) await act(values)
      } finally {
        running = false
        endSending(entry)
      }
    },
    async complete(...names) {
      const checked = Object.entries(fields).filter(([name]) => !names.length || names.includes(name))
      const wrong = firstProblem(Object.fromEntries(checked), held, entry.mark)
      if (!wrong) {
        if (!names.length && entry.state === 'typed') entry.state = 'checked'
        return readAll(fields, held) as Values<F>
      }
      await say(wrong.text)
      const place = document.getElementById(wrong.id)
      const control = 'input, select, textarea, button'
      ;(place?.matches(control) ? place : place?.querySelector<HTMLElement>(control))?.focus()
      return undefined
    },
    edit: (bodyOf: (values: Values<F>) => object = (values) => values) =>
      editor.edit(bodyOf(opened as Values<F>), bodyOf(self.draft as Values<F>)) as Edit<any>,
    body: (key?: object, bodyOf: (values: Values<F>) => object = (values) => values) =>
      (key ? { ...key, ...self.edit(bodyOf) } : bodyOf(self.draft as Values<F>)) as any,
    get draft() {
      return readAll(fields, held) as Draft<F>
    },
    set(values) {
      for (const [name, value] of Object.entries(values)) held[name] = fields[name]!.hold(value)
      redraw()
    },
    enter(values) {
      entry.touch()
      self.set(values)
    },
    redraw,
    reset() {
      held = startOf(fields)
      opened = readAll(fields, held)
      filledIn = ''
      entry.begin()
      endCopy(entry)
      redraw()
    },
  }
  return self
}
