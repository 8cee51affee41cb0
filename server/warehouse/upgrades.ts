/** Brings the stock of older versions into today's form. */
import type { Upgrade } from '../base/upgrades'

/** What suppliers are called on their invoices once stood in the register alone. */
export const sellersOfInvoices: Upgrade = async ({ sql, session: { company } }) => {
  const invoices = await sql<{ id: number; data: string }>`select id, data from fin_invoices
    where company = ${company} and id in (select voucher from stock_invoiced where company = ${company})`
  for (const { id, data } of invoices)
    await sql`update stock_invoiced set seller = ${JSON.parse(data).seller} where company = ${company} and voucher = ${id}`
}
