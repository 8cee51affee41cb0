/** What the pages of one step share: the step, the device, the worker at it, and quantities typed into a table. */
import { inCheckInOrder } from '../../../../api/production/floor/crews'
import { storeOf } from '../../../../api/production/floor/needs'
import type { StepInput } from '../../../../api/production/structure/routings'
import { typed } from '../../../kit/drawing'
import { field } from '../../../kit/form'
import { typing } from '../../../kit/half-written'
import { typedNumber } from '../../../../api/money'
import { html, toast } from '../../../kit/page'
import { show } from '../../../shell/routing/routing'
import { device } from '../../../shell/storage/device'
import { onReload } from '../../../shell/storage/lists'
import { heldFor } from '../../goods'
import { workerChoices, WORKERS } from '../people'
import { ON_DUTY, type Station } from '../records'

export const backToStep = (code: string) => ['返回扫码页', () => show('vStepScan', code)] as const

/** What every form of a step sends: the step, and the quantities of its inputs. */
export function sentFrom({ code, step }: Station, entered: readonly number[]) {
  const inputs = step.ins.map(({ sku, name, unit }, at) => ({ sku, name, unit, qty: entered[at]! }))
  return { code, inputs }
}

export const stockOf = (input: StepInput) => heldFor(input, storeOf(input))

export function devId() {
  const kept = device.get('wdev_id')
  if (kept) return kept
  const random = [...crypto.getRandomValues(new Uint32Array(8))].map((n) => (n % 36).toString(36))
  const id = `DEV-${random.join('').toUpperCase()}`
  return device.set('wdev_id', id) === 'kept' ? id : 'DEV-LOCAL'
}

/** The oldest check-in from this device that hasn't ended. */
export function devOnDuty() {
  const id = devId()
  return inCheckInOrder(ON_DUTY).find(({ dev }) => dev === id)
}

/** The worker who was last chosen on this device. Several workers may share one. */
export const atDevice: { worker?: string } = {}
onReload(() => delete atDevice.worker)

/** A choice among the company's people that begins with the worker at the device, or else with the user. */
export function workerField(label: string, note?: () => string | undefined) {
  const first = WORKERS.find(({ id }) => id === atDevice.worker) ?? WORKERS[0]
  return field.select(label, workerChoices(), { value: first?.id, required: true, note })
}

/** A column of quantity fields. Each shows what `suggest` gives for its line, until the user types into it. */
export function quantities<Line>(
  lines: readonly Line[],
  label: (line: Line) => string,
  suggest: (line: Line) => number,
) {
  /** By label, as it is kept while somebody types. */
  const entered: Record<string, string> = {}
  const entry = typing(
    () => entered,
    (before) => void Object.assign(entered, before),
  )
  const textOf = (line: Line) => entered[label(line)] ?? String(suggest(line))
  const values = () => lines.map((line) => Math.max(0, typedNumber(textOf(line)) || 0))
  const type = (line: Line) => (event: Event) => {
    entered[label(line)] = (event.target as HTMLInputElement).value
    entry.touch()
  }
  return {
    field: (line: Line) =>
      html`<input
        id="${entry.id}-${lines.indexOf(line)}"
        class="cell"
        inputmode="decimal"
        aria-label=${label(line)}
        .value=${typed(textOf(line))}
        @input=${type(line)}
      />`,

    /** Blank, negative and what is no number count as 0. */
    values,

    /** As `values`, but a text that is no number is told, and then nothing comes back. */
    read() {
      const wrong = lines.find((line) => !Number.isFinite(typedNumber(textOf(line))))
      return wrong ? void toast(`${label(wrong)}请填数字`, false) : values()
    },
  }
}
