/** What the routings' screens draw alike. */
import { html, nothing } from 'lit-html'
import { yuan } from '../../../../api/money'
import type { ProcessLog } from '../../../../api/production/structure/process-logs'
import type { Routing } from '../../../../api/production/structure/routings'
import { PLANNING } from '../../../../api/production/duties'
import { dayText } from '../../../../api/times'
import { fmt } from '../../../kit/figures'
import type { View } from '../../../kit/page'
import { myUser } from '../../../shell/company'
import { may } from '../../../shell/may'
import { apiPost } from '../../../shell/rest'
import { takeBack } from '../../../shell/taking-back'
import { routingOf } from '../records'

export function routingFacts({ code, steps, base, unit }: Routing) {
  return `${code} · ${steps.length} 道工序 · 基准 ${fmt(base)} ${unit}`
}

type Column = [heading: string, cell: (log: ProcessLog) => View, is?: 'n' | 'name' | 'sum']

/** The way out for whoever has mistyped a report: its own user on the same day, or who plans production. */
export const undoColumn = (reload: () => unknown): Column => [
  '操作',
  ({ no, by, step, qty, unit, filedBy, report, at }) => {
    const isOwn = filedBy === myUser().id && !report && at?.startsWith(dayText())
    if (!may(PLANNING) && !(isOwn && may('mes.edit'))) return nothing
    return takeBack(() => apiPost('/proc/undo', { no }), reload, ` ${no} ${by} ${step} ${fmt(qty)} ${unit}`)
  },
]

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
  const makesNothing = routingOf(rt)?.steps.find(({ id }) => id === stepId)?.outKind === 'none'
  return html`${mode}
  ¥${rate}${mode === '计件' ? '' : '/时'}${makesNothing ? html`<small class="under toned amber">仅加工</small>` : nothing}`
}
