/** The products' bills of materials, which the chain and the material planning expand. Costing edits them. */
import { groupBy } from '../../../../api/groups'
import type { ChainOrder, ChainWorkOrder, OrderLine } from '../../../../api/sales/orders/chain'
import type { BillLine } from '../../../../api/sales/orders/mrp'
import { round, sum } from '../../../../api/money'
import { materialFor } from '../../../../api/sales/orders/rules'
import { singleUnit } from '../../../../api/measures'
import { WO_STATES } from '../../../../api/sales/orders/states'
import { asTyped, inUnit } from '../../../../api/warehouse/units'
import type { StockRow } from '../../../../api/warehouse/stock'
import { type InCompany, list } from '../../../base/lists'
import { reckonedFrom } from '../../../base/reports'
import { stockRows } from '../../../warehouse/stock/rows'
import { WEIGHTS } from '../../../warehouse/stock/weights'
import { CHAIN_ORDERS } from '../records'

export const PRODUCT_BILLS = list('productBills', {
  read: { module: 'fin' },
  of: ({ product_code }) => product_code,
  held: true,
  demo() {
    const lines = [
      ['P-001', '铜版纸 250g', 0.02, 4],
      ['P-009', '红色专用油墨', 0.002, 2],
      ['P-018', '装订白乳胶', 0.001, 0],
    ] as const
    return lines.map(([sku, mat_name, qty, loss_pct], at) => {
      return { id: at + 1, product_code: 'P001', product_name: '精装画册', sku, mat_name, qty, loss_pct }
    })
  },
})

/** The lines of every product's bill, by the product's code. */
export const billsOf = reckonedFrom(
  ['productBills'],
  async (reading): Promise<ReadonlyMap<string, BillLine[]>> =>
    groupBy(await PRODUCT_BILLS.all(reading), ({ product_code }) => product_code),
)

/** A product has a bill, or somebody has ordered it. Its order may know it by its name alone. */
export async function takenBy(reading: InCompany, { sku, name }: Pick<StockRow, 'sku' | 'name'>) {
  const bill = billOf(await billsOf(reading), { product_code: sku, product_name: name }) ?? []
  const isThis = ({ product_code, product_name }: Product) =>
    product_code ? product_code === sku : Boolean(name) && product_name === name
  if (!bill.length && !(await CHAIN_ORDERS.open(reading)).some(({ items }) => items.some(isThis)))
    return undefined
  return new Map(bill.map((each) => [each.sku, materialFor(each, asTyped(1))]))
}

type Product = Pick<OrderLine, 'product_code' | 'product_name'>

/** The bill of an order's product: by its code, or else the only one of its name. Goods may have been entered before it, under another code. */
export function billOf(bills: ReadonlyMap<string, BillLine[]>, { product_code, product_name }: Product) {
  const own = bills.get(product_code)
  const [only, another] = own ? [own] : billsNamed(bills, product_name)
  return another ? undefined : only
}

/** The code of the only product that is called so. */
export const codeOfProduct = async (reading: InCompany, product_name: string) =>
  billOf(await billsOf(reading), { product_code: '', product_name })?.[0]!.product_code

export const billsNamed = (bills: ReadonlyMap<string, BillLine[]>, name: string) =>
  [...bills.values()].filter((bill) => bill.some((line) => isNamed(line, name)))

const isNamed = ({ product_name }: BillLine, name: string) =>
  Boolean(name) && product_name.trim() === name.trim()

export interface Need {
  sku: string
  mat_name: string
  qty: number
}

/**
 * Finds how many of a product a quantity in another unit is. A bill speaks of one of them: of 本 where the order counts in
 * 万本, and otherwise of what the stock counts, whose goods may have another code. It answers nothing where no factor is known.
 */
export async function productsIn(reading: InCompany) {
  const rows = (await stockRows(reading)).toReversed()
  const [coded, named] = [
    new Map(rows.map((row) => [row.sku, row])),
    new Map(rows.map((row) => [row.name, row])),
  ]
  const bills = await billsOf(reading)
  const weights = new Map((await WEIGHTS.all(reading)).map(({ sku, kg }) => [sku, kg]))
  return (code: string, qty: number, typed?: string) => {
    const goods = coded.get(code) ?? named.get(bills.get(code)?.[0]!.product_name.trim() ?? '')
    const given = typed ?? goods?.unit ?? ''
    const unit = singleUnit(goods?.unit || given)
    return { qty: inUnit(qty, given, unit, weights.get(goods?.sku ?? code)), unit }
  }
}

/** Finds what so much of an order's line takes of each material; nothing without a bill, or where its unit doesn't fit. */
export async function needsOf(reading: InCompany) {
  const [bills, products] = [await billsOf(reading), await productsIn(reading)]
  return (line: Product & Pick<OrderLine, 'unit'>, qty: number): Need[] | undefined => {
    const bill = billOf(bills, line)
    const made = bill && products(bill[0]!.product_code, qty, line.unit).qty
    if (made === undefined) return undefined
    return bill!.map((each) => ({ sku: each.sku, mat_name: each.mat_name, qty: materialFor(each, made) }))
  }
}

/** Quantities of materials, by their code. */
export type Quantities = Map<string, number>

export function add(quantities: Quantities, sku: string, qty: number) {
  quantities.set(sku, (quantities.get(sku) ?? 0) + qty)
}

/** These goods and all that they are made of, to any depth. A part comes after whatever it is used in. */
export function withPartsOf(bills: ReadonlyMap<string, BillLine[]>, goods: Iterable<string>) {
  const [seen, partsFirst] = [new Set<string>(), [] as string[]]
  function visit(sku: string) {
    if (seen.has(sku)) return
    seen.add(sku)
    for (const part of bills.get(sku) ?? []) visit(part.sku)
    partsFirst.push(sku)
  }
  for (const sku of goods) visit(sku)
  return partsFirst.toReversed()
}

/** All that is needed where these are: what has a bill of its own is made of its parts, as far as it isn't `there`. */
export async function expanded(reading: InCompany, needs: Quantities, there: (sku: string) => number) {
  const [bills, products] = [await billsOf(reading), await productsIn(reading)]
  const all = new Map(needs)
  for (const sku of withPartsOf(bills, needs.keys())) {
    const short = all.has(sku) ? round(all.get(sku)! - there(sku), 6) : 0
    const made = short > 0 && products(sku, short).qty
    if (made) for (const part of bills.get(sku) ?? []) add(all, part.sku, materialFor(part, made))
  }
  return all
}

/** What a work order makes: its line of the order, or a part of it that the company makes itself. */
export const madeBy = (
  { items }: Pick<ChainOrder, 'items'>,
  { item, part, product_name, unit }: Pick<ChainWorkOrder, 'item' | 'part' | 'product_name' | 'unit'>,
) => (part ? { product_code: part, product_name, unit } : items[item]!)

/** What a work order is to be given. */
export const matsOf = (needs: readonly Need[] = []): ChainWorkOrder['mats'] =>
  [...groupBy(needs, ({ sku }) => sku).values()].map((same) => {
    const { sku, mat_name } = same[0]!
    return { sku, mat_name, need_qty: sum(same, ({ qty }) => qty) }
  })

/**
 * The work orders with what they are to be given, by the bill of today. One that has got all by a wrong bill is open again for
 * what the right one needs more.
 */
export async function withMaterials(reading: InCompany, works: readonly ChainWorkOrder[]) {
  const isDrawing = ({ status }: ChainWorkOrder) => WO_STATES[status].open
  if (!works.some(isDrawing)) return works
  const needsFor = await needsOf(reading)
  const known: ChainWorkOrder[] = []
  for (const work of works) {
    const order = isDrawing(work) ? await CHAIN_ORDERS.get(reading, work.order_id) : undefined
    const needs = order && needsFor(madeBy(order, work), work.qty)
    const mats = matsOf(needs)
    const got = new Map(work.mats.map(({ sku, need_qty }) => [sku, need_qty]))
    const hasAll = work.issued && mats.every(({ sku, need_qty }) => need_qty <= (got.get(sku) ?? 0))
    known.push(needs && !hasAll ? { ...work, mats, issued: false } : work)
  }
  return known
}
