/** The report centre: a report goes only to those who may see the records that it is made of. */
import type { ReportKind, ReportsApi } from '../../../api/workbench/reports'
import { mayUse } from '../../base/caller'
import { demand, type Endpoints, refuse } from '../../base/endpoints'
import { REPORTS } from './tables'

/**
 * This opens the report centre only. Each report asks for the right to its source as well.
 */
const right = { module: 'report' } as const

export const reports: Endpoints<ReportsApi> = {
  'GET /report/list': {
    right,
    async run(reading) {
      const kinds: ReportKind[] = []
      for (const { k, n, i, d, source, count, rows } of REPORTS) {
        // A report that the caller may not see is left out without an error, and its records are
        // not counted.
        if (!mayUse(reading.session, source)) continue
        kinds.push({ k, n, i, d, count: count ? await count(reading) : (await rows(reading)).length })
      }
      return kinds
    },
  },

  'GET /report/table': {
    right,
    async run(reading, query) {
      const report = REPORTS.find(({ k }) => k === query.k) ?? refuse('无数据')
      // Checked again here, because a key can be sent without having been listed.
      demand(reading.session, report.source)
      return { headings: report.headings, rows: await report.rows(reading) }
    },
  },
}
