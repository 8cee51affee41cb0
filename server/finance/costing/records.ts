/** The lists of costing. Whatever holds an amount needs the price right beside the finance right. */
import { adviceOf } from '../../../api/finance/costing/choices'
import { FIRST_LINE, stepsOf, COST_TEMPLATES } from '../../../api/finance/costing/templates'
import type { Lists } from '../../../api/records'
import { thisMonth } from '../../../api/times'
import { list } from '../../base/lists'

export const FINANCE = { module: 'fin' } as const
export const FINANCE_EDIT = { module: 'fin', edit: true } as const
export const COSTS = { ...FINANCE, prices: true } as const
export const COSTS_EDIT = { ...FINANCE_EDIT, prices: true } as const

/** Who follows a work order through the segments of its line. The amounts are for who has the price right too. */
export const SEGMENTS = { module: ['fin', 'mes'] } as const
export const SEGMENTS_EDIT = { ...SEGMENTS, edit: true } as const

/** The key of a list's only row. */
export const ONLY = 1

export const CONFIG = list('costConfig', {
  read: FINANCE,
  demo: () => [
    {
      id: ONLY,
      industry: 'print' as const,
      ...adviceOf('print'),
      wip_method: 'none' as const,
      wizard_done: true,
    },
  ],
})

export const LINE = list('costLine', {
  read: COSTS,
  demo: () => [{ id: ONLY, line: FIRST_LINE, ops: stepsOf(COST_TEMPLATES.print, FIRST_LINE, 'm') }],
})

export const SEGMENT_RUNS = list('segmentRuns', { key: 'wo_no', read: COSTS })
export const WORK_COSTS = list('workCosts', { key: 'wo_no', read: COSTS })

/**
 * An earlier month's closing has put it into a cost sheet, which holds it as it was. What was summed up before its own month
 * was over still lacks costs.
 */
export const isHeld = ({ settled, summed }: Pick<Lists['workCosts'], 'settled' | 'summed'>) =>
  Boolean(settled) && (summed ? summed > settled! && summed < thisMonth() : settled! < thisMonth())

export const SHEETS = list('costSheets', { key: 'key', read: COSTS, of: ({ period }) => period })
