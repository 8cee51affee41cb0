/** Fields that are typed into: texts, numbers, days and times. */
import { html } from '../page'
import { nothing } from 'lit-html'
import { round } from '../../../api/money'
import { numberIn, unitOf } from '../../../api/measures'
import { isPhone, plainPhone } from '../../../api/phones'
import { typed } from '../drawing'
import type { Field } from '../fieldset'
import { type Choices, listed, make, type Options, type Required } from './make'

interface Typed<Value> extends Options<Value> {
  /** Stands grey in the empty field. */
  hint?: string
}

interface Text extends Typed<string> {
  /** More than one makes a text area. */
  lines?: number
  /** Code keeps the blanks with which its first line begins. */
  as?: 'text' | 'tel' | 'password' | 'email' | 'url' | 'code'
  /** Is never stored on the device, though it is shown: a first password, an address with a key. */
  secret?: true
  /** A phone shows its keypad of digits. */
  keys?: 'numeric'
  /** What the device may fill in. */
  fill?: 'name' | 'organization' | 'one-time-code'
  /** Most characters. */
  max?: number
  /** Offered while the user types; any other text is taken too. */
  suggest?: Choices<string> | (() => Choices<string>)
}

/** A text without blanks at its ends; a password stays as it was typed. */
export function text(label: string, options: Text = {}): Field<string> {
  const { hint = '', lines = 1, as = 'text', secret, keys, max, fill, suggest } = options
  return make<string, string>(label, options, '请填写', {
    start: '',
    secret: secret || as === 'password',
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
        : input(as, held, hold, id, { hint, keys, max, fill, suggest }),
    read(held) {
      if (as === 'password') return held
      if (as === 'code') return held.replace(/^\s*\n/, '').trimEnd()
      return as === 'tel' ? plainPhone(held) : held.trim()
    },
  })
}

/** Shown as dots, kept as it was typed, and never stored on the device. */
export const password = (label: string, options: Text = {}) => text(label, { ...options, as: 'password' })

/** A whole mobile number. Who enters none, or another one, reads `wrong`. */
export const phone = (label: string, wrong = '请输入正确的 11 位手机号', options: Text = {}) =>
  text(label, {
    as: 'tel',
    max: 20,
    required: wrong,
    ...options,
    check: (typed) => !isPhone(typed) && wrong,
  })

interface Figure extends Typed<number> {
  min?: number
  max?: number
  /** The value has to be larger. */
  above?: number
  whole?: boolean
  /** Most decimals. */
  digits?: number
  /** In what it is entered, where the label doesn't say so. Another unit is converted or refused. */
  unit?: string
}

export function number(label: string, options: Figure & Required): Field<number, number | undefined>
export function number(label: string, options?: Figure): Field<number | undefined>
export function number(label: string, options: Figure = {}): Field<any, number | undefined> {
  const {
    hint = '',
    min = -Infinity,
    max = Infinity,
    above = -Infinity,
    whole,
    digits,
    unit = unitOf(label),
  } = options
  const parse = (held: string) => numberIn(held, unit)
  return make<number | undefined, string>(label, options as Options<number | undefined>, '请填写', {
    start: undefined,
    hold: (value) => String((value && digits !== undefined ? round(value, digits) : value) ?? ''),
    control: (held, hold, id) =>
      input('text', held, hold, id, { hint, keys: whole && min >= 0 ? 'numeric' : 'decimal' }),
    read: (held) => (held.trim() && Number.isFinite(parse(held)) ? parse(held) : undefined),
    wrong(held) {
      const value = parse(held)
      if (!Number.isFinite(value)) return `${label}请填数字`
      if (whole && !Number.isInteger(value)) return `${label}请填整数`
      if (digits !== undefined && round(value, digits) !== value) return `${label}最多 ${digits} 位小数`
      if (value <= above) return `${label}要大于 ${above}`
      if (value < min) return `${label}不能小于 ${min}`
      return value > max && `${label}不能大于 ${max}`
    },
    isEmpty: (held) => !held.trim(),
  })
}

/** An amount of money. It has cents and nothing smaller, so that what was typed is what gets booked. */
export const amount = ((label: string, options: Figure = {}) =>
  number(label, { unit: '元', ...options, digits: 2 })) as typeof number

interface Day extends Options<string> {
  min?: string
  max?: string
}

/** A day, as 2026-12-26. */
export function date(label: string, options: Day = {}) {
  return dated('date', /^\d{4}-\d\d-\d\d$/, '2026-12-26', label, options)
}
/** A month, as 2026-12. */
export function month(label: string, options: Day = {}) {
  return dated('month', /^\d{4}-(0[1-9]|1[0-2])$/, '2026-12', label, options)
}
/** A time of day, as 08:30. */
export function time(label: string, options: Day = {}) {
  return dated('time', /^([01]\d|2[0-3]):[0-5]\d$/, '08:30', label, options)
}
/** A day and a time, as 2026-12-26T08:30. */
export function moment(label: string, options: Day = {}) {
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

const valueOf = (event: Event) => (event.target as HTMLInputElement).value

interface Input {
  hint?: string
  keys?: string
  fill?: string
  max?: string | number
  min?: string
  suggest?: Text['suggest']
}

function input(
  as: string,
  held: string,
  hold: (next: string) => void,
  id: string,
  { hint, keys, fill, min, max, suggest }: Input,
) {
  const isText = typeof max === 'number'
  return html`<input
      id=${id}
      type=${as}
      placeholder=${hint || nothing}
      inputmode=${keys ?? nothing}
      autocomplete=${fill ?? nothing}
      maxlength=${isText ? max : nothing}
      min=${min || nothing}
      max=${(!isText && max) || nothing}
      list=${suggest ? `${id}-list` : nothing}
      .value=${typed(held)}
      @input=${(event: Event) => hold(valueOf(event))}
    />${suggest && html`<datalist id="${id}-list">${fitting(suggest, held).map(([key, text]) => html`<option value=${key}>${text}</option>`)}</datalist>`}`
}

/** Of a longer list, only so many suggestions are drawn: those that fit what is typed. */
const MOST_SUGGESTED = 100

function fitting(suggest: NonNullable<Text['suggest']>, held: string) {
  const all = listed(suggest)
  if (all.length <= MOST_SUGGESTED) return all
  const wanted = held.trim().toLowerCase()
  const fits = ([key, text]: (typeof all)[number]) => `${key} ${String(text)}`.toLowerCase().includes(wanted)
  return all.filter(fits).slice(0, MOST_SUGGESTED)
}
