/** What the routings' screens draw alike. */
import { unitYuan, yuan } from '../../../../api/money'
import type { ProcessLog } from '../../../../api/production/structure/process-logs'
import type { Routing } from '../../../../api/production/structure/routings'
import { SEES_WAGES } from '../../../../api/production/duties'
import { fmt } from '../../../kit/records'
import { html, callout, type View } from '../../../kit/page'
import { may } from '../../../shell/session/user'
import { routingOf } from '../records'

export function routingFacts({ code, steps, base, unit }: Routing) {
  return `${code} · ${steps.length} 道工序 · 基准 ${fmt(base)} ${unit}`
}

/** Tells whoever sees nobody else's wages that they don't see the reports with them, either. */
export const ownReportsOnly = () =>
  !may(SEES_WAGES) && callout('这里只有你自己的报工。同事的报工连着工资，由主管查看', 'gray')

/** "2.装配". What was reported on a whole work order is no operation, and has no place among them. */
export const stepText = ({ seq, step }: Pick<ProcessLog, 'seq' | 'step'>) => (seq ? `${seq}.${step}` : step)

/** What a leader counts, and what comes into the store, pays nobody. */
const isUnpaid = ({ by }: Pick<ProcessLog, 'by'>) => by === '—'

type Column = [heading: string, cell: (log: ProcessLog) => View, is?: 'n' | 'name' | 'sum']

export function logColumns(quantity: string): Column[] {
  return [
    ['单号', ({ no }) => no],
    ['工序', stepText, 'name'],
    [quantity, ({ qty, unit }) => `${fmt(qty)} ${unit}`, 'n'],
    ['计价', pricing],
    ['工资', ({ by, wage }) => (isUnpaid({ by }) ? '—' : yuan(wage)), 'sum'],
  ]
}

function pricing({ rt, stepId, mode, rate, by }: ProcessLog) {
  if (isUnpaid({ by })) return '—'
  const makesNothing = routingOf(rt)?.steps.find(({ id }) => id === stepId)?.outKind === 'none'
  return html`${mode}
  ${unitYuan(rate)}${mode === '计件' ? '' : '/时'}${makesNothing && html`<small class="under toned amber">仅加工</small>`}`
}
