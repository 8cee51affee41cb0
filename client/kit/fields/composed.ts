/** Fields that hold other pieces: photos, a signature, rows of fields, a screen's own control. */
import {
  type Draft,
  drawFields,
  type Field,
  type Fields,
  firstProblem,
  type Held,
  readAll,
  startOf,
  type Values,
} from '../fieldset'
import { html, type View } from '../page'
import { photoStrip } from '../pictures'
import { type Signature, signaturePad } from '../signature'
import { make, type Options } from './make'

/** Photos, scaled to fit into a record. */
export function photos(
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
export function signature(label = '签名', options: Options<string> = {}): Field<string> {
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
export function rows<F extends Fields>(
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

/**
 * A control of the screen's own, such as a choice of people. `draw` shows the value and is given what changes it. Without
 * it, the screen shows the value elsewhere, and changes it by the form's `enter`.
 */
export function custom<Value>(
  label: string,
  value: Value,
  draw: (value: Value, change: (next: Value) => void) => View = () => false,
  options: Omit<Options<Value>, 'value'> = {},
): Field<Value> {
  return make<Value, Value>(label, options, '请选择', { kind: 'group', start: value, control: draw })
}
