/** What forms and repeating rows do with a set of fields. */
import { html, type View } from './page'

/** `Value` is what a checked form hands over, `Draft` what may stand there before. */
export interface Field<Value, Draft = Value> {
  label: string
  required: boolean
  note?: View | (() => View)
  when?: () => boolean
  /** A group of controls under one label, or a switch beside its label. */
  kind?: 'group' | 'switch'
  start: unknown
  /** A value in the form in which the field holds it while the user types. */
  hold(value: any): any
  read(held: any): Draft
  problem(held: any, id: string): Problem | undefined
  control(held: any, hold: (next: unknown) => void, id: string): View
  /** Is never stored on the device. */
  secret?: boolean
  /** Only for the compiler. */
  type?: () => Value
}
export type Fields = Record<string, Field<any, any>>
export type Values<F extends Fields> = {
  [Name in keyof F]: F[Name] extends Field<infer Value, any> ? Value : never
}
export type Draft<F extends Fields> = {
  [Name in keyof F]: F[Name] extends Field<any, infer Draft> ? Draft : never
}

/** What is wrong, for the user, and the id of the control. */
export interface Problem {
  text: string
  id: string
}

/** What the fields hold while the user types, by name. */
export type Held = Record<string, unknown>

export function startOf(fields: Fields, values: Record<string, unknown> = {}): Held {
  return Object.fromEntries(
    Object.entries(fields).map(([name, each]) => [name, each.hold(values[name] ?? each.start)]),
  )
}

export function readAll(fields: Fields, held: Held) {
  return Object.fromEntries(Object.entries(fields).map(([name, each]) => [name, each.read(held[name])]))
}

const isShown = ({ when }: Fields[string]) => when?.() ?? true

export function firstProblem(fields: Fields, held: Held, id: string): Problem | undefined {
  for (const [name, each] of Object.entries(fields)) {
    const wrong = isShown(each) ? each.problem(held[name], `${id}-${name}`) : undefined
    if (wrong) return wrong
  }
  return undefined
}

export function drawFields(
  fields: Fields,
  held: Held,
  changed: () => void,
  id: string,
  names: readonly string[] = Object.keys(fields),
) {
  return names.map((name) => {
    const each = fields[name]!
    if (!isShown(each)) return false
    const own = `${id}-${name}`
    const hold = (next: unknown) => {
      held[name] = next
      changed()
    }
    const must = each.required ? 'must' : ''
    const note = typeof each.note === 'function' ? each.note() : each.note
    return html`<div class="field ${each.kind ?? ''}">
      ${
        each.kind === 'group'
          ? html`<span class="label ${must}" id="${own}-label">${each.label}</span>`
          : html`<label class=${must} for=${own}>${each.label}</label>`
      }
      ${each.control(held[name], hold, own)}${!!note && html`<p class="note">${note}</p>`}
    </div>`
  })
}
