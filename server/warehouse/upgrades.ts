/** Brings the stock of older versions into today's form. */
import { renewRows, type Upgrade } from '../base/upgrades'
import { WAREHOUSES } from './masters/warehouses'

/** For which work order material had left was once told by its text alone. */
export const recordsOfPapers: Upgrade = async ({ sql, session: { company } }) => {
  const rowsOf = async (list: string) =>
    (
      await sql<{ data: string }>`select data from list_rows
        where company = ${company} and list = ${list} and data is not null`
    ).map(({ data }): Record<string, string | undefined> => JSON.parse(data))
  const orders = new Map<string | undefined, string | undefined>()
  for (const { no, order } of await rowsOf('workOrders')) orders.set(no, order)
  for (const { wo_no, order_no } of await rowsOf('chainWorkOrders')) orders.set(wo_no, order_no)
  const picked = new Map<string | undefined, string | undefined>()
  for (const { no, report, wo } of await rowsOf('picks')) picked.set(no, wo).set(report, wo)
  const papers = await sql<{ id: number; no: string; undo: string; reason: string }>`
    select id, no, undo, reason from stock_docs where company = ${company} and moved <> 0 and undo <> ''`
  for (const { id, no, undo, reason } of papers) {
    const [, named = ''] = undo.split(' ')
    const record = reason === 'issue' ? (picked.get(no) ?? picked.get(named)) : named
    if (record)
      await sql`update stock_docs set record = ${record}, order_no = ${orders.get(record) ?? ''}
        where company = ${company} and id = ${id}`
  }
}

/** Whether an invoice has told another price than the order was once not kept. */
export const pricesOfInvoices: Upgrade = async ({ sql, session: { company } }) => {
  await sql`update stock_invoiced set told = bought where company = ${company} and voucher in (
    select own.voucher from stock_invoiced as own
    join fin_invoices as paper on paper.company = own.company and paper.id = own.voucher
    where own.company = ${company} group by own.voucher, total_cents having min(sku) <> '' and sum(bought) <> total_cents)`
}

/** What suppliers are called on their invoices once stood in the register alone. */
export const sellersOfInvoices: Upgrade = async ({ sql, session: { company } }) => {
  const invoices = await sql<{ id: number; data: string }>`select id, data from fin_invoices
    where company = ${company} and id in (select voucher from stock_invoiced where company = ${company})`
  for (const { id, data } of invoices)
    await sql`update stock_invoiced set seller = ${JSON.parse(data).seller} where company = ${company} and voucher = ${id}`
}

/** Stores for bad goods were once known by their names alone. */
export const badByName: Upgrade = (change) =>
  renewRows(change, WAREHOUSES, ({ bad = undefined as boolean | undefined, ...store }) =>
    bad === undefined
      ? { ...store, bad: /不良|不合格|次品|废品|报废|退货|召回|待检|隔离([品货仓库区]|$)/.test(store.name) }
      : undefined,
  )
