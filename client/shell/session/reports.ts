/** The two ways in which a report leaves the system. The first row of a table holds its headings. */
import { html } from '../../kit/page'
import type { Cell } from '../../../api/csv'
import { saveCsv } from '../../kit/files'
import { printPage, printTable } from '../../kit/print'
import { logAudit } from './audit'
import { myCompany, BRAND } from './user'

type Table = readonly (readonly Cell[])[]

export function csvDownload(name: string, rows: Table) {
  saveCsv(name, rows, { lineEnd: '\n' })
  logAudit('导出报表', name)
}

export function printReport(title: string, rows: Table) {
  printPage(
    title,
    html`<p>${myCompany().name}</p>
      <p class="note">${BRAND} ｜ 导出时间 ${new Date().toLocaleString('zh-CN', { hourCycle: 'h23' })}</p>
      ${printTable(rows)}`,
  )
}
