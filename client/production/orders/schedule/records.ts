/**
 * The planner's own schedule and its three small stores. They stay on this device, and never touch the company's work
 * orders, materials or stock.
 */
import { sum } from '../../../../api/money'
import { ymd } from '../../../kit/dates'
import { companyKey, device } from '../../../shell/storage/device'
import { keep, type KeptList } from '../../../shell/storage/lists'
import { demoMaterials, demoOrders } from './demo'
import type { Goods, LocalMaterial, Movement, PlannedOrder } from './types'

/** Newest first. */
export const PLANNED_ORDERS = keep<PlannedOrder>('ly_prod_v1', {
  key: 'no',
  demo: demoOrders,
  neverEmpty: true,
})
export const LOCAL_MATERIALS = keep<LocalMaterial>('ly_mat_v1', {
  key: 'no',
  demo: demoMaterials,
  neverEmpty: true,
})
/** Newest first. */
export const LOCAL_MOVEMENTS = keep<Movement>('ly_matLog_v1', { key: 'no', cap: 200 })
export const FINISHED_GOODS = keep<Goods>('ly_fin_v1', { key: 'no' })
export const SEMI_FINISHED = keep<Goods>('ly_semi_v1', { key: 'no' })

/** The data vault holds the lists back until it has been opened. */
export const isLocked = () => device.isLocked(companyKey('ly_prod_v1'))

/** Stores every one of the lists, and tells whether the device took them all. */
export const saveAll = (...lists: KeptList<any>[]) =>
  lists.map((list) => list.save()).every((kept) => kept === 'kept')

export const saveMaterials = () => saveAll(LOCAL_MATERIALS, LOCAL_MOVEMENTS)

export const nextNo = (list: readonly { no: number }[]) =>
  list.reduce((most, { no }) => Math.max(most, no), 0) + 1

/** Changes a material's stock and logs the movement. The caller has checked the quantity, and saves. */
export function moveMaterial(material: LocalMaterial, type: Movement['type'], qty: number, note: string) {
  material.stock = sum([material.stock, type === 'in' ? qty : -qty])
  LOCAL_MOVEMENTS.unshift({
    no: nextNo(LOCAL_MOVEMENTS),
    name: material.name,
    unit: material.unit,
    qty,
    type,
    note,
    time: ymd(),
  })
}

export const addFinished = (product: string, code: string, qty: number) =>
  push(FINISHED_GOODS, product || '未命名产品', code, qty)
export const addSemiFinished = (product: string, code: string, qty: number) =>
  push(SEMI_FINISHED, product || '未命名半成品', code, qty)

function push(store: KeptList<Goods>, name: string, code: string, qty: number) {
  const held = store.find((row) => row.name === name && row.code === code)
  if (held) Object.assign(held, { qty: held.qty + qty, time: ymd() })
  else store.push({ no: nextNo(store), name, code, qty, time: ymd() })
  return saveAll(store)
}

/** Takes from a row that holds as many. One that is used up goes. */
export function takeOut(store: KeptList<Goods>, row: Goods, qty: number) {
  row.qty -= qty
  if (row.qty <= 0) store.splice(store.indexOf(row), 1)
  return saveAll(store)
}
