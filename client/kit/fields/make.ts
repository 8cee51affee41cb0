/** What all kinds of fields share: their options, and how they are read and checked. */
import type { Field, Problem } from '../fieldset'
import type { View } from '../page'

export interface Options<Value> {
  /** What stands there at first. */
  value?: Value
  /** Has to be filled in; a text is the message when it isn't. */
  required?: boolean | string
  /** A grey line under the field; a function answers it anew as the user types. */
  note?: View | (() => View)
  /** Answers what is wrong with a value that was filled in. */
  check?: (value: Value) => string | false | undefined
  /** Shows the field only at times; one that isn't shown isn't checked. */
  when?: () => boolean
}
export type Required = { required: true | string }

/** Texts that are their own keys, keys with their texts, or records, of which the id is chosen by the name. */
export type Choices<Key> = readonly (Key | readonly [key: Key, text: View] | { id: Key; name: View })[]
export function listed<Key>(
  choices: Choices<Key> | (() => Choices<Key>),
): (readonly [key: Key, text: View])[] {
  const list = typeof choices === 'function' ? choices() : choices
  return list.map((each) => {
    if (Array.isArray(each)) return each as unknown as readonly [Key, View]
    return isRecord(each) ? [each.id, each.name] : [each as Key, each]
  })
}
const isRecord = <Key>(choice: Choices<Key>[number]): choice is { id: Key; name: View } =>
  typeof choice === 'object'

interface Kind<Draft, Held> {
  kind?: 'group' | 'switch'
  secret?: boolean
  start: Draft
  hold?: (value: Draft) => Held
  control: (held: Held, hold: (next: Held) => void, id: string) => View
  read?: (held: Held) => Draft
  isEmpty?: (held: Held) => boolean
  /** What is wrong with something that was filled in. */
  wrong?: (held: Held) => string | false | undefined
  problems?: (held: Held, id: string) => Problem | undefined
}

export function make<Draft, Held, Value = Draft>(
  label: string,
  { value, required = false, note, check, when }: Options<any>,
  please: string,
  kind: Kind<Draft, Held>,
): Field<Value, Draft> {
  const read = kind.read ?? ((held) => held as unknown as Draft)
  const isEmpty =
    kind.isEmpty ??
    ((held) => {
      const now = read(held)
      return now === undefined || now === '' || (Array.isArray(now) && !now.length)
    })
  return {
    label,
    required: required !== false,
    note,
    when,
    kind: kind.kind,
    secret: kind.secret,
    start: value ?? kind.start,
    hold: kind.hold ?? ((value) => value),
    read,
    problem(held, id) {
      if (isEmpty(held)) {
        if (!required) return undefined
        return { text: typeof required === 'string' ? required : askFor(please, label), id }
      }
      const text = kind.wrong?.(held) || check?.(read(held))
      return text ? { text, id } : kind.problems?.(held, id)
    },
    control: kind.control,
  }
}

/** "请选择" and "选择员工" make "请选择员工": a label may begin with the verb itself. */
function askFor(please: string, label: string) {
  return /^请?(选择|填写|输入|添加|上传)./.test(label) ? `请${label.replace(/^请/, '')}` : please + label
}
