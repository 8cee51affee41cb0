/** What the routings' screens draw alike. */
import { html, nothing } from 'lit-html'
import { yuan } from '../../../../api/money'
import type { ProcessLog } from '../../../../api/production/structure/process-logs'
import type { Routing } from '../../../../api/production/structure/routings'
import { fmt } from '../../../kit/figures'
import type { View } from '../../../kit/page'
import { routingOf } from '../records'

/**
 * One line of text for a routing, such as "RT-1 · 3 道工序 · 基准 10000 件", with the base as fmt writes
 * it.
 */
export function routingFacts({ code, steps, base, unit }: Routing) {
  return `${code} · ${steps.length} 道工序 · 基准 ${fmt(base)} ${unit}`
}

type Column = [heading: string, cell: (log: ProcessLog) => View, is?: 'n' | 'name' | 'sum']

/**
 * The caller names the quantity column; the other headings are fixed.
 */
export function logColumns(quantity: string): Column[] {
  return [
    ['单号', ({ no }) => no],
    ['工序', ({ seq, step }) => `${seq}.${step}`, 'name'],
    [quantity, ({ qty, unit }) => `${fmt(qty)} ${unit}`, 'n'],
    ['计价', pricing],
    ['工资', ({ wage }) => yuan(wage), 'sum'],
  ]
}

function pricing({ rt, stepId, mode, rate }: ProcessLog) {
  // Looks the step up by its id in the routing as it is held now. If either is gone, the
  // comparison is false and the mark is left out.
  const makesNothing = routingOf(rt)?.steps.find(({ id }) => id === stepId)?.outKind === 'none'
  // The rate is by the hour unless the mode is 计件. `nothing` is needed because lit-html would
  // write out a plain false as text.
  return html`${mode}
  ¥${rate}${mode === '计件' ? '' : '/时'}${makesNothing ? html`<small class="under toned amber">仅加工</small>` : nothing}`
}
