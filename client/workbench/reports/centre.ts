/** The report centre: the company's records as tables, for a spreadsheet program or for the printer. */
import type { Cell } from '../../../api/csv'
import type { ReportKind } from '../../../api/workbench/reports'
import { button, notes } from '../../kit/page'
import { todayShort } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { fmt, row, rows } from '../../kit/records'
import { syncEmployees } from '../../org/people/employees'
import { ready } from '../../shell/requests/service'
import { csvDownload, printReport } from '../../shell/session/reports'
import { apiGet, settled } from '../../shell/requests/rest'
import { drawPage, to } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { isDemoCompany } from '../../shell/storage/lists'

export async function vReports() {
  // Whoever has just joined gets a record first, as on the personnel screens.
  const [kinds] = await ready(
    [],
    syncEmployees().then(() => apiGet('/report/list')),
  )
  drawPage(
    {
      title: '📤 报表中心',
      sub: `${kinds.length} 类报表 · 支持导出 Excel / 打印`,
    },
    rows(kinds, kindRow, '没有你可以查看的报表，请联系管理员'),
    notes(
      '导出为 CSV，Excel / WPS 直接打开，中文不乱码',
      '打印会新开一页排版好的表格，可直接打印或存 PDF',
      isDemoCompany()
        ? '演示数据为模拟值，接真实数据源后自动同步'
        : `考勤按本月统计${state.role === 'admin' ? '' : '；花名册与考勤只含本部门'}`,
    ),
  )
}

function kindRow(kind: ReportKind) {
  return row({
    icon: kind.i,
    title: kind.n,
    text: kind.d,
    end: `${fmt(kind.count)} 行`,
    buttons: [
      button('📥 导出 CSV', () => exportReport(kind), 'small main'),
      button('🖨 打印', () => printRows(kind), 'small'),
      kind.k === 'expense' && button('📊 汇总', to('vExpenseStat'), 'small'),
    ],
  })
}

/** The table as it is at this moment. When it can't be had, the user is told why. */
async function reportRows({ k }: ReportKind): Promise<Cell[][] | undefined> {
  const reply = await settled(apiGet(`/report/table?k=${k}`))
  if (reply.ok) return [reply.data.headings, ...reply.data.rows.map((each) => each.cells)]
  await say(reply.msg || '加载失败')
  return undefined
}

async function exportReport(kind: ReportKind) {
  const table = await reportRows(kind)
  if (!table) return
  const name = `${kind.n}-${todayShort()}.csv`
  csvDownload(name, table)
  await say(`已导出：${name}`)
}

async function printRows(kind: ReportKind) {
  const table = await reportRows(kind)
  if (table) printReport(kind.n, table)
}
