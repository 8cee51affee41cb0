/** The ledger and its reports as files and on paper. */
import { html } from '../../../kit/page'
import type { Cell } from '../../../../api/csv'
import { isUsable } from '../../../../api/equipment/devices/rules'
import { today, todayShort } from '../../../kit/dates'
import { saveCsv } from '../../../kit/files'
import { printPage, printTable } from '../../../kit/print'
import { logAudit } from '../../../shell/session/audit'
import { ready } from '../../../shell/requests/service'
import { simulated } from '../../../shell/session/simulated'
import { powerOf, valueOf, wan } from '../figures'
import {
  brandAndModel,
  categories,
  categoryName,
  deviceName,
  DEVICES,
  lineName,
  MAINTENANCE_LOG,
  REPAIRS,
} from '../records'

/**
 * The headings become the first row of the file. Nothing ties a value to its heading but its
 * position, so both lists must change together.
 */
const downloadCSV = (name: string, head: string[], rows: Cell[][]) => saveCsv(`${name}.csv`, [head, ...rows])

/**
 * Waits for nothing and writes what `DEVICES` holds, so the screen that calls it must have loaded
 * the devices, and the lines for their names.
 */
export function exportLedger() {
  // Split at the spaces to make the header row, so no heading may contain a space: one would push
  // all later headings a column to the right.
  const head =
    '编号 设备名称 分类 品牌 型号 装机功率kW 设备价值万元 关联工序 产线 投产年 稼动率% 状态 运行时长h 点检周期天'
  const rows = DEVICES.map((device) => {
    const { id, name, brand, model, kw, val = 0, step, y, util, st, runH, cycle } = device
    return [
      id,
      name,
      categoryName(device),
      brand,
      model,
      kw,
      wan(val),
      step,
      lineName(device),
      y,
      simulated(`${util}`),
      st,
      runH,
      cycle,
    ]
  })
  // Goes to `saveCsv` directly because this file sets its own line end, which `downloadCSV`
  // doesn't pass on.
  saveCsv(`设备台账-${todayShort()}.csv`, [head.split(' '), ...rows], { lineEnd: '\n' })
}

/**
 * The statistics screen has just a window of the repairs, so the whole list is fetched before the
 * file is written.
 */
export async function exportRepairs() {
  await ready([REPAIRS])
  // `toReversed` makes a new array; reversing in place would turn round the shared list that other
  // screens read. An empty assignee falls back to `by`, as in the ranking of repairers.
  const rows = REPAIRS.toReversed().map((repair) => {
    const { id, fault, assignee, by, st, cost = 0, durH = 0 } = repair
    return [id, deviceName(repair), fault, assignee || by, st, cost, durH]
  })
  downloadCSV('维修明细', ['单号', '设备', '故障', '负责人', '状态', '成本', '工时h'], rows)
  // Logged after the file has been handed over, with the number of repairs and without the header
  // row.
  logAudit('导出维修明细', `${rows.length}条`)
}

export async function exportMaintenance() {
  await ready([MAINTENANCE_LOG])
  // Hours come before cost here, the other way round from the repairs file, in step with the
  // headings below. A missing figure is written as 0.
  const rows = MAINTENANCE_LOG.toReversed().map((entry) => {
    const { id, type, parts, durH = 0, cost = 0 } = entry
    return [id, deviceName(entry), type, parts, durH, cost]
  })
  downloadCSV('保养成本明细', ['单号', '设备', '类型', '备件', '工时h', '成本'], rows)
  logAudit('导出保养成本', `${rows.length}条`)
}

/**
 * One row for each category that has devices. The values are summed first and converted by `wan`
 * afterwards, so the conversion is applied to the category's total and not to each device.
 */
export function exportAssets() {
  const rows = categories().map(({ cat, devices }) => [
    categoryName({ cat }),
    devices.length,
    wan(valueOf(devices)),
    powerOf(devices),
    devices.filter(isUsable).length,
  ])
  downloadCSV('设备资产报表', ['设备分类', '数量', '资产总值万', '总功率kW', '可用台数'], rows)
}

/**
 * Paper has ten columns against the file's fourteen: brand and model share one, and the year,
 * running hours and check cycle are left out.
 */
export function printLedger() {
  const head = ['编号', '设备名称', '分类', '品牌型号', '功率kW', '价值万', '工序', '产线', '稼动', '状态']
  const rows = DEVICES.map((device) => {
    const { id, name, kw, val = 0, step, util, st } = device
    return [
      id,
      name,
      categoryName(device),
      brandAndModel(device),
      kw,
      wan(val),
      step,
      lineName(device),
      simulated(`${util}%`),
      st,
    ]
  })
  printPage(
    '设备台账',
    html`<p>打印时间：${today()} · 共 ${rows.length} 台</p>
      ${printTable([head, ...rows])}`,
  )
}
