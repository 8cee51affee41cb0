/** The lists that a user may take out of the system, and what a line of each one's CSV holds. */
import type { Reply } from '../../../api/contract'
import type { Cell } from '../../../api/csv'
import type { StockDocument } from '../../../api/warehouse/stock'
import { loadLists } from '../../shell/requests/mirrors'
import { EMPLOYEES, reloadEmployees } from '../people/employees'
import { loadEmployees } from '../people/choices'
import { DEVICES } from '../../equipment/devices/records'
import { WORKORDERS } from '../../production/orders/records'
import { CUSTOMERS } from '../../sales/customers/records'
import { ORDERS } from '../../sales/orders/records'
import { PURCHASES, SUPPLIER_QUOTATIONS } from '../../purchasing/records'
import { loadDocuments } from '../../warehouse/stock/goods-and-papers'
import { MATERIALS } from '../../warehouse/materials/records'
import { categoryName, WSTOCK } from '../../warehouse/stock/records'

/** A field, where needed with what stands for a missing one, or what is made of a row. */
type Column<Row> = keyof Row | [field: keyof Row, missing: Cell] | ((row: Row) => Cell)

export interface Module {
  name: string
  /** Its name in the file that holds them all. */
  as: string
  /** Brings the list up to date. */
  load: () => Promise<Reply>
  /** The rows as they leave the system. */
  rows: () => readonly object[]
  /** The lines of its CSV. */
  lines: () => Cell[][]
}

function module<Row extends object>({
  columns,
  only,
  rows,
  ...module
}: Omit<Module, 'rows' | 'lines'> & {
  rows: () => readonly Row[]
  columns: Column<Row>[]
  /** Only the fields in `columns` leave the system. */
  only?: true
}): Module {
  const cellOf = (row: Row, column: Column<Row>) => {
    if (typeof column === 'function') return column(row)
    const [field, missing] = Array.isArray(column) ? column : [column]
    return (row[field as keyof Row] as Cell) ?? missing
  }
  return {
    ...module,
    rows: () =>
      only
        ? rows().map((row) => Object.fromEntries(columns.map((field) => [field, cellOf(row, field)])))
        : rows(),
    lines: () => rows().map((row) => columns.map((column) => cellOf(row, column))),
  }
}

export const MODULES = [
  module({
    name: '人员组织',
    as: 'employees',
    rows: () => EMPLOYEES,
    // Unlike `loadEmployees`, the second load tells when it fails.
    load: () => loadEmployees().then(reloadEmployees),
    columns: ['no', 'name', 'dept', 'pos'],
  }),
  module({
    name: '销售订单',
    as: 'orders',
    rows: () => ORDERS,
    load: () => loadLists(ORDERS),
    columns: ['id', 'cus', 'prod', 'qty', ['amount', 0], 'del', 'st'],
  }),
  module({
    name: '客户档案',
    as: 'customers',
    rows: () => CUSTOMERS,
    load: () => loadLists(CUSTOMERS),
    columns: ['id', 'name', 'level', 'credit', 'term'],
  }),
  module({
    name: '生产工单',
    as: 'workorders',
    rows: () => WORKORDERS,
    load: () => loadLists(WORKORDERS),
    columns: ['no', 'order', 'prod', 'qty', 'done', 'st'],
    only: true,
  }),
  module({
    name: '库存明细',
    as: 'stock',
    rows: () => WSTOCK,
    load: () => loadLists(WSTOCK),
    columns: ['sku', 'name', 'qty', 'unit', 'min', ['wh', 'WH-01'], 'loc'],
  }),
  module({
    name: '采购订单',
    as: 'purchases',
    rows: () => PURCHASES,
    load: () => loadLists(PURCHASES),
    columns: ['no', 'vendor', 'mat', 'qty', 'price', 'st'],
  }),
  module({
    name: '原料档案',
    as: 'materials',
    rows: () => MATERIALS,
    load: () => loadLists(MATERIALS),
    columns: ['sku', 'name', categoryName, 'spec', 'unit', 'price', 'min'],
  }),
  module({
    name: '供应商报价',
    as: 'quotes',
    rows: () => SUPPLIER_QUOTATIONS,
    load: () => loadLists(SUPPLIER_QUOTATIONS),
    columns: ['id', 'vendor', 'mat', 'price', 'taxRate', 'valid'],
  }),
  module({
    name: '设备台账',
    as: 'devices',
    rows: () => DEVICES,
    load: () => loadLists(DEVICES),
    columns: ['id', 'name', 'model', 'line', 'st', 'next'],
  }),
  module({
    name: '流水记录',
    as: 'docs',
    rows: () => documents,
    load: loadAllDocuments,
    columns: ['no', 'kind', 'mat', 'qty', 'by', 'at'],
  }),
]

let documents: StockDocument[] = []

async function loadAllDocuments() {
  documents = []
  for (const all: StockDocument[] = []; ;) {
    const reply = await loadDocuments({ limit: 5000, before: all.at(-1)?.id ?? 0 })
    all.push(...(reply.data?.list ?? []))
    if (reply.ok && reply.data.list.length === 5000) continue
    documents = all.toReversed()
    return reply
  }
}
