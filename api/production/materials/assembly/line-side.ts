/** The line-side store: semi-finished goods come in as output, and leave it for an assembly or a step. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../../lists'
import { Adding, type ById, type ByNumber, Filled, Newest, Signed, Text } from '../../../schemas'
import type { StockRow } from '../../../warehouse/stock'
import type { Amount as Quantity } from '../../../warehouse/units'
import type { AssemblyState } from '../../states'
import type { HourlyFigures } from './routings'

export interface Amount {
  name: string
  qty: number
  unit: string
}
export interface Goods extends Amount {
  sku: string
}

export interface SemiOutput extends Goods {
  no: string
  /** The work order's number, or "—". */
  wo: string
  date: string
  /** When it was entered; missing in older ones. */
  at?: string
  /** The name that was typed. */
  by: string
  /** The user who sent it. */
  filedBy: number
  note: string
}

/** An assembly, or the issue of a semi-finished good to a step. */
export interface Assembly {
  /** The key. The issues of one report share their `no`. */
  id: number
  no: string
  wo: string
  /** What was consumed; of several materials the first. */
  semi: Goods
  fg: Goods
  toWh: string
  date: string
  by: string
  /** The user who entered it; missing in older ones. */
  filedBy?: number
  st: AssemblyState
  at: string
  /** Every material, with the warehouse that it left. A simple assembly has none. */
  items?: (Goods & { from: string })[]
  pickSemi?: Amount[]
  pickAux?: Amount[]
  /** The code of the assembly routing that was used, or empty. */
  artCode?: string
  energy?: HourlyFigures
}

export interface LedgerRow extends Goods {
  date: string
  /** An outflow's `qty` is negative. */
  type: 'in' | 'out'
  no: string
  note: string
  /** The key of the assembly that has used it. */
  assembly?: number
  filedBy?: number
}

export const NewOutput = Adding(
  { newest: Newest },
  Type.Object({
    /** Empty for a good that the store doesn't hold yet, which `name` and `unit` then describe. */
    sku: Text('半成品'),
    name: Text('半成品名称', 60),
    unit: Text('单位', 10),
    qty: Signed('产出数量'),
    wo: Text('工单'),
    note: Text('备注', 200),
    by: Text('录入人', 40),
  }),
)
export type NewOutput = Static<typeof NewOutput>

/** An empty `wh` means the company's first finished-goods store. */
export const LineAssembly = Adding(
  { newest: Newest },
  Type.Object({ fg: Filled('成品'), qty: Signed('组装数量'), wh: Text('入库仓库') }),
)
export type LineAssembly = Static<typeof LineAssembly>

export const SimpleAssembly = Adding(
  { newest: Newest },
  Type.Object({
    semi: Text('半成品'),
    used: Signed('消耗数量'),
    fg: Text('成品'),
    made: Signed('产出数量'),
    wh: Text('入库仓库'),
  }),
)
export type SimpleAssembly = Static<typeof SimpleAssembly>

export interface LineSideApi {
  /** The figures of the work page, with the newest six outputs and assemblies. */
  'GET /lineside/work': {
    data: {
      today: Quantity[]
      assembled: Quantity[]
      /** The semi-finished goods in the line-side store. */
      semis: StockRow[]
      outputs: { count: number; newest: (SemiOutput & Stamps)[] }
      assemblies: { count: number; newest: (Assembly & Stamps)[] }
    }
  }
  /** What ever came in and went out, and the newest movements: twenty without a `?limit=`. */
  'GET /lineside/ledger': { data: { in: Quantity[]; out: Quantity[]; count: number; newest: LedgerRow[] } }
  /** `stock` is what the store holds of the good afterwards. */
  'POST /lineside/output': { body: NewOutput; data: { output: SemiOutput & Stamps; stock: number } }
  'POST /asm/line': { body: LineAssembly; data: { assembly: Assembly & Stamps; stock: number } }
  'POST /asm/simple': { body: SimpleAssembly; data: Assembly & Stamps }
  /** Take back what was mistyped. */
  'POST /lineside/output/undo': { body: ByNumber; data: null }
  'POST /asm/undo': { body: ById; data: null }
}
