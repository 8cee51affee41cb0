/** Cost sheets, the trial costing, and the one editor of the products' bills of materials. */
import type { Static } from '@sinclair/typebox'
import { isEdit } from '../../../api/edits'
import { costOf } from '../../../api/finance/costing/cost-rules'
import { CostSheet, type ListedBill, type SheetsApi, TrialOrder } from '../../../api/finance/costing/sheets'
import { percent, round, sum } from '../../../api/money'
import { BillLine } from '../../../api/sales/orders/mrp'
import { materialFor } from '../../../api/sales/orders/rules'
import { Id, Saving } from '../../../api/schemas'
import { asTyped } from '../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { materialPrices } from '../../production/orders/costs'
import { usualUnit } from '../../shell/industries'
import { billsOf, PRODUCT_BILLS, withPartsOf } from '../../sales/orders/materials/product-bills'
import { declared } from '../../base/edits'
import { deleting } from '../../base/plain-lists'
import { materialsByCode } from '../../warehouse/masters/materials'
import { codeMeant, stockRows } from '../../warehouse/stock/rows'
import { configOf, lineStepsFor } from './config'
import { priced } from './jobs'
import { COSTS, COSTS_EDIT, FINANCE, FINANCE_EDIT, SHEETS } from './records'

/**
 * Lists the cost sheets of a period, costs a product on trial, keeps a trial as a sheet, and
 * maintains the bill lines that a trial starts from. Calculating and saving both go through
 * trialOf, so a sheet is stored with amounts reckoned at that moment, not with those sent in.
 * Sheets are written through keepSheet, which the monthly summing of work orders uses too. A bill
 * line is identified by product and material code, and lineOf looks for an existing one before a
 * line is written.
 */
export const sheets: Endpoints<SheetsApi> = {
  'GET /cost/list': {
    right: COSTS,
    async run(reading, { period }) {
      const stored = await SHEETS.all(reading, { of: period ?? '' })
      const list = stored.toReversed().map(({ detail: _detail, ...sheet }) => sheet)
      // The part completes the field's name, so 'mat' adds up `mat_cost`. The sums cover just the
      // sheets listed.
      const total = (part: 'total' | 'mat' | 'labor' | 'oh') => sum(list, (sheet) => sheet[`${part}_cost`])
      return {
        list,
        sum: {
          count: list.length,
          total: total('total'),
          mat: total('mat'),
          labor: total('labor'),
          oh: total('oh'),
        },
      }
    },
  },

  'POST /cost/calc': {
    right: COSTS,
    body: TrialOrder,
    run: (reading) => trialOf(reading, reading.body),
  },

  'POST /cost/save': {
    right: COSTS_EDIT,
    body: CostSheet,
    async run(change, { period, product_code, qty, oh_cost, ...seen }) {
      if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(period)) refuse('期间格式应为 YYYY-MM')
      const { items, ops, ...trial } = await trialOf(change, { product_code, qty, oh_total: oh_cost })
      // Comparing these two is enough to notice changed wages or speeds as well: the overhead is
      // the user's own figure, so a different labor cost shows in the total.
      if (seen.mat_cost !== trial.mat_cost || seen.total_cost !== trial.total_cost)
        refuse('与现在的试算结果不符：单价、BOM 或核算配置刚有变化，请重新试算')
      // No `summed` is set here. When a month is summed up, keepSheets removes only sheets that
      // have it, so a saved trial stays unless work orders of the same product write a sheet under
      // its key.
      await keepSheet(change, declared(CostSheet, { period, ...trial, detail: { items, ops } }))
      await audit(change, '保存成本单', `${period} ${product_code}`)
    },
  },

  'GET /cost/bom': {
    right: FINANCE,
    async run(reading) {
      const materials = await materialsByCode(reading)
      const bills = await billsOf(reading)
      const stocked = new Set((await stockRows(reading)).map(({ sku }) => sku))
      const list = (await PRODUCT_BILLS.all(reading)).map((line): ListedBill => {
        const known = materials.get(line.sku)
        // A code counts as unknown only if it is in neither the material list, nor the stock, nor
        // the bills. A part made in-house may have just a bill of its own.
        if (!known && !stocked.has(line.sku) && !bills.has(line.sku)) return { ...line, isUnknown: true }
        return { ...line, mat_name: known?.name ?? line.mat_name }
      })
      return { list }
    },
  },

  'POST /cost/bom/save': {
    right: FINANCE_EDIT,
    body: Saving({ id: Id }, BillLine),
    async run(change, body) {
      const entered = isEdit(body)
        ? await PRODUCT_BILLS.edited(change, body.id, BillLine, body)
        : await added(change, { ...body, sku: await codeMeant(change, body.sku) })
      // An edit may have brought in a new code, so it is resolved here before the checks below.
      const line = { ...entered, sku: await codeMeant(change, entered.sku) }
      const twin = await lineOf(change, line)
      // A line that added has merged into an existing one carries that one's id and passes. Only a
      // second line for the same material is refused.
      if (twin && twin.id !== line.id) refuse('该产品已有这种物料')
      // This keeps the bills free of circles. If A is made of B, then B can't take A as a
      // material, because the parts of A already include B.
      if (withPartsOf(await billsOf(change), [line.sku]).includes(line.product_code))
        refuse(`${line.mat_name || line.sku} 本身要用到该产品，不能再作它的物料`)
      await PRODUCT_BILLS.put(change, line)
      await audit(change, '保存 BOM', `${line.product_code} ${line.sku} ${line.qty}`)
      return { id: line.id }
    },
  },

  'POST /cost/bom/del': deleting(PRODUCT_BILLS, {
    right: FINANCE_EDIT,
    what: ' BOM',
    describe: ({ product_code, sku }) => `${product_code} ${sku}`,
  }),
}

/** What the product costs today. */
async function trialOf(reading: InCompany, { product_code, qty, oh_total }: Static<typeof TrialOrder>) {
  const bill = await PRODUCT_BILLS.all(reading, { of: product_code })
  // The product's name is read from the last bill line further down, which relies on there being
  // one.
  if (!bill.length) refuse('该产品没有 BOM，请先维护')
  const [materials, priceOf] = [await materialsByCode(reading), await materialPrices(reading)]
  const needs = bill.map((line) => {
    // The name comes from the material list, else from the bill line, else it is the code itself.
    // The price is looked up by code and name together.
    const { name = line.mat_name || line.sku, unit = '' } = materials.get(line.sku) ?? {}
    return { ...priced(name, materialFor(line, asTyped(qty)), priceOf({ sku: line.sku, name })), unit }
  })
  // The trial is a work order that has made all its pieces, at the line's speeds.
  const unit = await usualUnit(reading)
  const { mat_cost, labor_cost, detail } = costOf(
    {
      qty,
      done: qty,
      unit,
      finished: true,
      mats: needs,
      booked: [],
      steps: (await lineStepsFor(reading))(unit, product_code),
      reports: [],
    },
    await configOf(reading),
  )
  // The overhead is rounded before it is added, so that the total matches the parts as shown.
  const oh_cost = round(oh_total)
  const total_cost = sum([mat_cost, labor_cost, oh_cost])
  // Unit costs keep four decimals, as a single piece may cost a fraction of a cent: 1000 yuan for
  // 3000 pieces gives 0.3333. With 600 of material, 300 of labor and 100 of overhead the ratios
  // are 60, 30 and 10.
  return {
    product_code,
    product_name: bill.at(-1)!.product_name,
    qty,
    items: needs.map(({ name, qty, ...rest }) => ({ mat_name: name, use_qty: qty, ...rest })),
    ops: detail.labor.map(({ op, hours, wage, amount }) => ({
      name: op,
      std_hours: hours,
      wage,
      amount,
    })),
    total_hours: detail.stdHours,
    mat_cost,
    labor_cost,
    oh_cost,
    total_cost,
    unit_cost: round(total_cost / qty, 4),
    mat_ratio: percent(mat_cost, total_cost, 1),
    labor_ratio: percent(labor_cost, total_cost, 1),
    oh_ratio: percent(oh_cost, total_cost, 1),
  }
}

/**
 * A new line. Where a colleague has entered one for this material since the user looked, the user reads what it says,
 * unless it says the same.
 */
async function added(change: Acting, line: BillLine) {
  const { qty, loss_pct } = line
  const entered = await lineOf(change, line)
  // The empty `was` says that the user has seen no earlier values. Product and material are the
  // same already, so only quantity and loss can differ. A new key is drawn only if there is no
  // such line.
  return entered
    ? PRODUCT_BILLS.edited(change, entered.id, BillLine, { was: {}, now: { qty, loss_pct } })
    : { ...declared(BillLine, line), id: await PRODUCT_BILLS.newKey(change, Number) }
}

async function lineOf(reading: InCompany, { product_code, sku }: Pick<BillLine, 'product_code' | 'sku'>) {
  // Answers undefined if the product has no line for the material. Callers pass a code that
  // codeMeant has resolved, or another spelling would slip past as a second line.
  return (await PRODUCT_BILLS.all(reading, { of: product_code })).find((line) => line.sku === sku)
}

export function keepSheet(change: InCompany, sheet: CostSheet & { summed?: boolean }) {
  // The key allows one sheet per product and period, such as "2030-05 A1". A saved trial and a
  // summed sheet share it, so the later of the two stands.
  return SHEETS.put(change, { ...sheet, key: `${sheet.period} ${sheet.product_code}` })
}
