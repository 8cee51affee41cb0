/** Fields whose value is chosen with a tap. */
import { live } from 'lit-html/directives/live.js'
import { monthBefore, monthText, thisMonth } from '../../../api/times'
import { dropDown } from '../drop-down'
import type { Field } from '../fieldset'
import { html, note, type View } from '../page'
import { searchable } from '../searchable'
import { type Choices, listed, make, type Options, type Required } from './make'

interface Select<Key> extends Options<Key> {
  /** What stands there while nothing is chosen, in place of "请选择"; false where one of the choices stands for none. */
  none?: string | (() => string) | false
}

/** One of a list that folds out. A value that the list no longer has stays until another is chosen. */
export function select<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Select<NoInfer<Key>> & Required,
): Field<Key, Key | undefined>
export function select<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options?: Select<NoInfer<Key>>,
): Field<Key | undefined>
export function select<Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Select<Key> = {},
): Field<any, Key | undefined> {
  const { none = '请选择', required } = options
  return make<Key | undefined, Key | undefined>(label, options as Options<Key | undefined>, '请选择', {
    start: undefined,
    // One of the choices may stand for none.
    isEmpty: (held) => held === undefined,
    control(held, hold, id) {
      const list = listed(choices)
      if (held !== undefined && !list.some(([key]) => key === held)) list.push([held, held])
      const asksFirst = none !== false && !(required && held !== undefined)
      return dropDown({
        id,
        choices: list,
        chosen: held,
        choose: hold,
        none: asksFirst && (typeof none === 'function' ? none() : none),
      })
    },
  })
}

/** The month from which a changed fact holds: this one, or an earlier one that was entered wrongly. */
export function fromMonth(note: string) {
  const months = Array.from({ length: 13 }, (_, back) => monthBefore(thisMonth(), back))
  return select(
    '从哪月起',
    months.map((month) => [month, monthText(month)] as const),
    { value: months[0], required: true, note },
  )
}

/** One of a few, all in sight as chips. */
export function one<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Options<NoInfer<Key>> & Required,
): Field<Key, Key | undefined>
export function one<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options?: Options<NoInfer<Key>>,
): Field<Key | undefined>
export function one<Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Options<Key> = {},
): Field<any, Key | undefined> {
  return make<Key | undefined, Key | undefined>(label, options as Options<Key | undefined>, '请选择', {
    kind: 'group',
    start: undefined,
    control: (held, hold, id) =>
      chipBox(
        'radio',
        id,
        listed(choices),
        (key) => key === held,
        (key) => {
          // A second tap takes back what needn't be chosen.
          hold(key === held && !options.required ? undefined : key)
        },
      ),
  })
}

/** Any number of them, as chips; read back in the order of the page. */
export function many<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Options<NoInfer<Key>[]> = {},
): Field<Key[]> {
  return make<Key[], Key[]>(label, options, '请选择', {
    kind: 'group',
    start: [],
    control: (held, hold, id) => {
      const list = listed(choices)
      const toggled = (key: Key) =>
        list.map(([each]) => each).filter((each) => held.includes(each) !== (each === key))
      return chipBox(
        'checkbox',
        id,
        list,
        (key) => held.includes(key),
        (key) => hold(toggled(key)),
      )
    },
  })
}

/** Yes or no. */
export function toggle(label: string, options: Omit<Options<boolean>, 'required'> = {}): Field<boolean> {
  return make<boolean, boolean>(label, options, '请选择', {
    kind: 'switch',
    start: false,
    control: (held, hold, id) =>
      html`<input
        id=${id}
        type="checkbox"
        role="switch"
        class="switch"
        .checked=${live(held)}
        @change=${() => hold(!held)}
      />`,
  })
}

function chipBox<Key>(
  type: 'radio' | 'checkbox',
  id: string,
  list: readonly (readonly [Key, View])[],
  isOn: (key: Key) => boolean,
  tap: (key: Key) => void,
) {
  return searchable(
    list,
    isOn,
    (shown, rest) =>
      html`<div
          id=${id}
          class="chips wrap"
          role=${type === 'radio' ? 'radiogroup' : 'group'}
          aria-labelledby="${id}-label"
        >
          ${shown.map(
            ([key, text]) =>
              html`<label class="chip ${isOn(key) ? 'on' : ''}"
                ><input
                  type=${type}
                  name=${id}
                  .checked=${live(isOn(key))}
                  @click=${() => tap(key)}
                />${text}</label
              >`,
          )}
        </div>
        ${rest && note(rest)}`,
  )
}
