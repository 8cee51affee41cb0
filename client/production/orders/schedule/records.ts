/**
 * The planner's own schedule and its three small stores. They stay on this device, and never touch the company's work
 * orders, materials or stock.
 */
import { ymd } from '../../../kit/dates'
import { companyKey, device, onUnlock } from '../../../shell/storage/device'
import { firstRows, keep, type KeptList, onReload } from '../../../shell/storage/lists'
import { demoMaterials, demoOrders } from './demo'
import type { Goods, LocalMaterial, Movement, ProdOrder } from './types'

/** Newest first. */
export const PROD_ORDERS = neverEmpty<ProdOrder>('ly_prod_v1', demoOrders)
export const MAT_INV = neverEmpty<LocalMaterial>('ly_mat_v1', demoMaterials)
/** Newest first. */
export const MAT_LOG = keep<Movement>({ key: 'ly_matLog_v1', cap: 200 })
export const FIN = keep<Goods>({ key: 'ly_fin_v1' })
export const SEMI = keep<Goods>({ key: 'ly_semi_v1' })

/** The data vault holds the lists back until it has been opened. */
export const isLocked = () => device.isLocked(companyKey('ly_prod_v1'))

/** Stores every one of the lists, and tells whether the device took them all. */
export const saveAll = (...lists: KeptList<any>[]) =>
  lists.map((list) => list.save()).every((kept) => kept === 'kept')

export const matSave = () => saveAll(MAT_INV, MAT_LOG)

export const nextNo = (list: readonly { no: number }[]) =>
  list.reduce((most, { no }) => Math.max(most, no), 0) + 1

/** Changes a material's stock and logs the movement. The caller has checked the quantity, and saves. */
export function moveMaterial(material: LocalMaterial, type: Movement['type'], qty: number, note: string) {
  material.stock += type === 'in' ? qty : -qty
  MAT_LOG.unshift({
    no: nextNo(MAT_LOG),
    name: material.name,
    unit: material.unit,
    qty,
    type,
    note,
    time: ymd(),
  })
}

export const finPush = (product: string, code: string, qty: number) =>
  push(FIN, product || '未命名产品', code, qty)
export const semiPush = (product: string, code: string, qty: number) =>
  push(SEMI, product || '未命名半成品', code, qty)

function push(store: KeptList<Goods>, name: string, code: string, qty: number) {
  const held = store.find((row) => row.name === name && row.code === code)
  if (held) Object.assign(held, { qty: held.qty + qty, time: ymd() })
  else store.push({ no: nextNo(store), name, code, qty, time: ymd() })
  return saveAll(store)
}

/** A row that is used up goes. */
export function takeOut(store: KeptList<Goods>, row: Goods, qty: number) {
  row.qty -= qty
  if (row.qty <= 0) store.splice(store.indexOf(row), 1)
  return saveAll(store)
}

/** A list that gets its demonstration rows again when it is found empty at a start. */
function neverEmpty<Row>(key: string, demo: () => Row[]) {
  const list = keep<Row>({ key, demo })
  const refill = () => list.length || device.isLocked(companyKey(key)) || list.push(...firstRows({ demo }))
  refill()
  onReload(refill)
  onUnlock(refill)
  return list
}
