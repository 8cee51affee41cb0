/** The kinds of fields that a form is made of. */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { plainPhone } from '../../api/phones'
import { dropDown } from './drop-down'
import { typed } from './drawing'
import {
  type Draft,
  drawFields,
  type Field,
  type Fields,
  firstProblem,
  type Held,
  type Problem,
  readAll,
  startOf,
  type Values,
} from './fieldset'
import type { View } from './page'
import { photoStrip } from './pictures'
import { type Signature, signaturePad } from './signature'
import { worded } from './words'

interface Options<Value> {
  /** What stands there at first. */
  value?: Value
  /** Has to be filled in; a text is the message when it isn't. */
  required?: boolean | string
  /** A grey line under the field. */
  note?: View
  /** Answers what is wrong with a value that was filled in. */
  check?: (value: Value) => string | false | undefined
  /** Shows the field only at times; one that isn't shown isn't checked. */
  when?: () => boolean
}
interface Typed<Value> extends Options<Value> {
  /** Stands grey in the empty field. */
  hint?: string
}
type Required = { required: true | string }

type Choices<Key> = readonly (Key | readonly [key: Key, text: View])[]
function listed<Key>(choices: Choices<Key> | (() => Choices<Key>)): (readonly [key: Key, text: View])[] {
  const list = typeof choices === 'function' ? choices() : choices
  return list.map((each) => (Array.isArray(each) ? each : [each, each]) as readonly [Key, View])
}

export const field = {
  text,
  number,
  date,
  month,
  time,
  moment,
  select,
  one,
  many,
  toggle,
  photos,
  signature,
  rows,
  custom,
}

interface Text extends Typed<string> {
  /** More than one makes a text area. */
  lines?: number
  as?: 'text' | 'tel' | 'password' | 'email' | 'url'
  /** A phone shows its keypad of digits. */
  keys?: 'numeric'
  /** Most characters. */
  max?: number
  /** Offered while the user types; any other text is taken too. */
  suggest?: Choices<string> | (() => Choices<string>)
}

/** A text without blanks at its ends; a password stays as it was typed. */
function text(label: string, options: Text = {}): Field<string> {
  const { hint = '', lines = 1, as = 'text', keys, max, suggest } = options
  return make<string, string>(label, options, '请填写', {
    start: '',
    control: (held, hold, id) =>
      lines > 1
        ? html`<textarea
            id=${id}
            rows=${lines}
            placeholder=${hint}
            maxlength=${max ?? nothing}
            .value=${typed(held)}
            @input=${(event: Event) => hold(valueOf(event))}
          ></textarea>`
        : input(as, held, hold, id, { hint, keys, max, suggest }),
    read: (held) => (as === 'password' ? held : as === 'tel' ? plainPhone(held) : held.trim()),
  })
}

interface Figure extends Typed<number> {
  min?: number
  max?: number
  /** The value has to be larger. */
  above?: number
  whole?: boolean
  /** Passes over what is typed beside the digits, so that 18吨 is 18. */
  withUnit?: boolean
}

/** The number in a typed text, or NaN. Digits typed with a Chinese keyboard count too. */
export function typedNumber(text: string) {
  return Number(text.normalize('NFKC').replaceAll('。', '.').replace(/[,\s]/g, ''))
}

function number(label: string, options: Figure & Required): Field<number, number | undefined>
function number(label: string, options?: Figure): Field<number | undefined>
function number(label: string, options: Figure = {}): Field<any, number | undefined> {
  const { hint = '', min = -Infinity, max = Infinity, above = -Infinity, whole, withUnit } = options
  const parse = (held: string) => typedNumber(withUnit ? held.replace(/[^\d０-９.．。]/g, '') || held : held)
  return make<number | undefined, string>(label, options as Options<number | undefined>, '请填写', {
    start: undefined,
    hold: (value) => String(value ?? ''),
    control: (held, hold, id) =>
      input('text', held, hold, id, { hint, keys: whole && min >= 0 ? 'numeric' : 'decimal' }),
    read: (held) => (held.trim() && Number.isFinite(parse(held)) ? parse(held) : undefined),
    wrong(held) {
      const value = parse(held)
      if (!Number.isFinite(value)) return `${label}请填数字`
      if (whole && !Number.isInteger(value)) return `${label}请填整数`
      if (value <= above) return `${label}要大于 ${above}`
      if (value < min) return `${label}不能小于 ${min}`
      return value > max && `${label}不能大于 ${max}`
    },
    isEmpty: (held) => !held.trim(),
  })
}

interface Day extends Options<string> {
  min?: string
  max?: string
}

/** A day, as 2026-12-26. */
function date(label: string, options: Day = {}) {
  return dated('date', /^\d{4}-\d\d-\d\d$/, '2026-12-26', label, options)
}
/** A month, as 2026-12. */
function month(label: string, options: Day = {}) {
  return dated('month', /^\d{4}-(0[1-9]|1[0-2])$/, '2026-12', label, options)
}
/** A time of day, as 08:30. */
function time(label: string, options: Day = {}) {
  return dated('time', /^([01]\d|2[0-3]):[0-5]\d$/, '08:30', label, options)
}
/** A day and a time, as 2026-12-26T08:30. */
function moment(label: string, options: Day = {}) {
  return dated('datetime-local', /^\d{4}-\d\d-\d\dT\d\d:\d\d$/, '2026-12-26T08:30', label, options)
}

function dated(as: string, form: RegExp, sample: string, label: string, options: Day): Field<string> {
  const { min = '', max = '' } = options
  return make<string, string>(label, options, '请选择', {
    start: '',
    // A browser without such a field shows a text field, which needs the sample.
    control: (held, hold, id) => input(as, held, hold, id, { hint: sample, min, max }),
    wrong(held) {
      if (!form.test(held)) return `${label}请按 ${sample} 的样子填写`
      if (min && held < min) return `${label}不能早于 ${min}`
      return max !== '' && held > max && `${label}不能晚于 ${max}`
    },
  })
}

interface Select<Key> extends Options<Key> {
  /** What stands there while nothing is chosen, in place of "请选择"; false where one of the choices stands for none. */
  none?: string | (() => string) | false
}

/** One of a list that folds out. A value that the list no longer has stays until another is chosen. */
function select<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Select<NoInfer<Key>> & Required,
): Field<Key, Key | undefined>
function select<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options?: Select<NoInfer<Key>>,
): Field<Key | undefined>
function select<Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Select<Key> = {},
): Field<any, Key | undefined> {
  const { none = '请选择', required } = options
  let query = ''
  return make<Key | undefined, Key | undefined>(label, options as Options<Key | undefined>, '请选择', {
    start: undefined,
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
        query,
        find: (text) => ((query = text), hold(held)),
      })
    },
  })
}

/** One of a few, all in sight as chips. */
function one<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options: Options<NoInfer<Key>> & Required,
): Field<Key, Key | undefined>
function one<const Key extends string | number>(
  label: string,
  choices: Choices<Key> | (() => Choices<Key>),
  options?: Options<NoInfer<Key>>,
): Field<Key | undefined>
function one<Key extends string | number>(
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
function many<const Key extends string | number>(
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
function toggle(label: string, options: Omit<Options<boolean>, 'required'> = {}): Field<boolean> {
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

/** Photos, scaled to fit into a record. */
function photos(
  label: string,
  options: Options<string[]> & { max?: number; camera?: boolean } = {},
): Field<string[]> {
  const { max, camera } = options
  return make<string[], string[]>(label, options, '请添加', {
    kind: 'group',
    start: [],
    hold: (value) => [...value],
    control: (held, hold) => photoStrip(held, { max, camera, changed: () => hold(held) }),
    read: (held) => [...held],
  })
}

/** A signature by hand, as a PNG data address. */
function signature(label = '签名', options: Options<string> = {}): Field<string> {
  return make<string, Signature>(label, { required: options.required && '请签名', ...options }, '', {
    kind: 'group',
    start: '',
    hold: (value) => signaturePad({ start: value }),
    control: (held) => held.view(),
    read: (held) => held.data(),
    isEmpty: (held) => !held.data(),
  })
}

interface Lines<Value> extends Options<Value[]> {
  /** The button that adds a row. */
  add?: string
}

/** Rows of the same fields, as many as needed; read back in the order of the screen. */
function rows<F extends Fields>(
  label: string,
  fields: F,
  options: Lines<Values<F>> = {},
): Field<Values<F>[], Draft<F>[]> {
  const { add = '＋ 添加一行' } = options
  return make<Draft<F>[], Held[], Values<F>[]>(label, options as Options<any>, '请添加', {
    kind: 'group',
    start: [],
    hold: (values) => (values.length ? values.map((each) => startOf(fields, each)) : [startOf(fields)]),
    control: (held, hold, id) =>
      html`${held.map(
          (each, at) =>
            html`<div class="line" role="group" aria-label="第 ${at + 1} 行">
              ${drawFields(fields, each, () => hold(held), `${id}-${at}`)}
              <button
                type="button"
                class="off"
                aria-label="删除第 ${at + 1} 行"
                @click=${() => hold(held.filter((other) => other !== each))}
              >
                ×
              </button>
            </div>`,
        )}<button type="button" class="btn small" @click=${() => hold([...held, startOf(fields)])}>
          ${add}
        </button>`,
    read: (held) => held.map((each) => readAll(fields, each) as Draft<F>),
    problems(held, id) {
      for (const [at, each] of held.entries()) {
        const wrong = firstProblem(fields, each, `${id}-${at}`)
        if (wrong) return { text: `第 ${at + 1} 行：${wrong.text}`, id: wrong.id }
      }
      return undefined
    },
  })
}

/** A control of the screen's own, such as a choice of people. `draw` shows the value and is given what changes it. */
function custom<Value>(
  label: string,
  value: Value,
  draw: (value: Value, change: (next: Value) => void) => View,
  options: Omit<Options<Value>, 'value'> = {},
): Field<Value> {
  return make<Value, Value>(label, options, '请选择', { kind: 'group', start: value, control: draw })
}

interface Kind<Draft, Held> {
  kind?: 'group' | 'switch'
  start: Draft
  hold?: (value: Draft) => Held
  control: (held: Held, hold: (next: Held) => void, id: string) => View
  read?: (held: Held) => Draft
  isEmpty?: (held: Held) => boolean
  /** What is wrong with something that was filled in. */
  wrong?: (held: Held) => string | false | undefined
  problems?: (held: Held, id: string) => Problem | undefined
}

function make<Draft, Held, Value = Draft>(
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

const valueOf = (event: Event) => (event.target as HTMLInputElement).value

interface Input {
  hint?: string
  keys?: string
  max?: string | number
  min?: string
  suggest?: Text['suggest']
}

function input(
  as: string,
  held: string,
  hold: (next: string) => void,
  id: string,
  { hint, keys, min, max, suggest }: Input,
) {
  const isText = typeof max === 'number'
  return html`<input
      id=${id}
      type=${as}
      placeholder=${hint || nothing}
      inputmode=${keys ?? nothing}
      maxlength=${isText ? max : nothing}
      min=${min || nothing}
      max=${(!isText && max) || nothing}
      list=${suggest ? `${id}-list` : nothing}
      .value=${typed(held)}
      @input=${(event: Event) => hold(valueOf(event))}
    />${suggest ? html`<datalist id="${id}-list">${listed(suggest).map(([key, text]) => html`<option value=${key}>${text}</option>`)}</datalist>` : nothing}`
}

function chipBox<Key>(
  type: 'radio' | 'checkbox',
  id: string,
  list: readonly (readonly [Key, View])[],
  isOn: (key: Key) => boolean,
  tap: (key: Key) => void,
) {
  return html`<div
    id=${id}
    class="chips wrap"
    role=${type === 'radio' ? 'radiogroup' : 'group'}
    aria-labelledby="${id}-label"
  >
    ${list.map(
      ([key, text]) =>
        html`<label class="chip ${isOn(key) ? 'on' : ''}"
          ><input
            type=${type}
            name=${id}
            .checked=${live(isOn(key))}
            @click=${() => tap(key)}
          />${worded(text)}</label
        >`,
    )}
  </div>`
}
