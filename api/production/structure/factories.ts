/** The tree of factories, workshops, lines and operations by which unit costs are reckoned. No other record hangs on it. */

export type Level = 'factory' | 'workshop' | 'line' | 'op'

interface Place {
  id: number
  name: string
  remark: string
}

export interface Factory extends Place {
  addr: string
  workshops: FactoryWorkshop[]
}

export interface FactoryWorkshop extends Place {
  lines: FactoryLine[]
}

export interface FactoryLine extends Place {
  ops: FactoryOperation[]
}

export interface FactoryOperation {
  id: number
  seq: number
  name: string
  equip: string
  mat_in: string
  mat_in_qty: number
  mat_in_unit: string
  /** Yuan for one unit of the input. */
  mat_price: number
  mat_out: string
  mat_out_qty: number
  mat_out_unit: string
  /** A percentage. */
  loss_rate: number
  energy_kwh: number
  man_hours: number
  /** Yuan for an hour. */
  man_rate: number
}

export interface FactoryTree {
  /** Yuan for a kWh. */
  energy_price: number
  factories: Factory[]
}
