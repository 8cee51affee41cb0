/** How the chain counts and takes goods. The one stock decides what is there; batches follow it. */
import { round, sum } from '../../../../api/money'
import type { Shipment } from '../../../../api/sales/orders/desk'
import { RAW_STORE } from '../../../../api/warehouse/rules'
import { refuse } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { dayOf } from '../../../base/twins'
import { bookStock, type Movement, type StockLine } from '../../../warehouse/stock/stock'
import { spoiltNote, takenByDate, usableRowsOf } from '../../../warehouse/stock/usable'
import { inStockUnit } from '../../../warehouse/stock/units'
import { warehouseOf } from '../../../warehouse/masters/warehouses'
import { SHIPMENTS } from '../records'

export const heldIn = (rows: readonly { qty: number }[] = []) => sum(rows, ({ qty }) => qty)

export async function addShipment(change: Acting, shipment: Omit<Shipment, 'no' | 'at'>) {
  const no = await SHIPMENTS.newKey(change, (count) => `S-${2201 + count}`)
  return SHIPMENTS.put(change, { ...shipment, no, at: dayOf(change) })
}

/** What has given way to the goods that leave now was no shipment of its own. */
export async function dropShipments(change: InCompany, replaced: readonly string[]) {
  for (const movement of replaced) {
    const [name, no = ''] = movement.split(' ')
    if (name === 'shipment') await SHIPMENTS.remove(change, no)
  }
}

/** Others of their kind may be worth something: those that were bought, or came back from a customer. */
export const asMade = (line: StockLine) => ({ ...line, paid: 0 })

interface Wanted {
  sku: string
  name: string
  qty: number
  /** As in a line of the stock: its own unit where nobody could name another. */
  unit?: string
}

/**
 * Takes materials by their dates, else from the raw material store, or all from the warehouse `only`. It refuses the whole action
 * with all that is short. Answers what each has cost, and which share of it came from which warehouse.
 */
export async function takeGoods(
  change: Acting,
  wanted: readonly Wanted[],
  only: string | undefined,
  movement: Movement,
) {
  const place = only ? `「${(await warehouseOf(change, only)).name}」` : ''
  const stock = new Map<string, Awaited<ReturnType<typeof usableRowsOf>>>()
  for (const { sku } of wanted)
    stock.set(
      sku,
      (await usableRowsOf(change, sku)).filter(({ wh }) => !only || wh === only),
    )
  const totals = new Map<string, { sku: string; name: string; qty: number }>()
  for (const line of wanted) {
    const { sku, name } = line
    const qty = await inStockUnit(change, line, stock.get(sku)?.[0] ?? {})
    totals.set(sku, { sku, name, qty: round((totals.get(sku)?.qty ?? 0) + qty, 6) })
  }
  const short = [...totals.values()].flatMap(({ sku, name, qty }) => {
    const held = heldIn(stock.get(sku))
    const spoilt = sum(stock.get(sku)!, (row) => row.spoilt)
    return held < qty ? `${name} 需 ${qty}，现有 ${held}${spoiltNote(spoilt)}` : []
  })
  if (short.length) refuse(`${place}库存不足：${short.join('；')}`)

  const lines = []
  for (const { sku, qty } of totals.values())
    lines.push(...(await takenByDate(change, stock.get(sku)!, qty, RAW_STORE)))
  const booked = await bookStock(change, lines, movement)
  const shelves = lines.map(({ sku, wh, qty }) => ({ sku, wh, left: -qty }))
  return wanted.map(({ sku, qty }) => {
    const [own, same] = [
      booked.lines.filter(({ row }) => row?.sku === sku),
      wanted.filter((each) => each.sku === sku),
    ]
    const part = qty / sum(same, (each) => each.qty)
    const whole = totals.get(sku)!.qty
    const from: { wh: string; share: number }[] = []
    let missing = round(whole * part, 6)
    for (const shelf of shelves) {
      const out = shelf.sku === sku ? Math.min(shelf.left, missing) : 0
      if (out <= 0) continue
      shelf.left = round(shelf.left - out, 6)
      missing = round(missing - out, 6)
      from.push({ wh: shelf.wh, share: out / (whole * part) })
    }
    return { cost: round(sum(own, ({ cost = 0 }) => cost) * part, 6), from }
  })
}
