/** The invoice ledger: the invoices of payment orders, then the reimbursements with an invoice or without one. */
import { plainInvoiceNo } from '../../../api/approval/documents/invoices'
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import type { Ledger, LedgerApi, LedgerLine } from '../../../api/finance/expenses/reimbursements'
import { sum, toYuan } from '../../../api/money'
import { claimedAmount } from '../../approval/documents/claim-figures'
import { documentOf, type DocumentRow } from '../../approval/documents/store'
import type { Endpoints } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { SUPPLIER_PAYMENTS } from '../../purchasing/hub/records'
import { mostOf } from './records'

export const invoiceLedger: Endpoints<LedgerApi> = {
  'GET /expense/invoices': {
    right: { module: 'fin' },
    async run(reading, query) {
      const { kind = '', search = '' } = query
      const [word, most] = [search.trim().toLowerCase(), mostOf(query)]
      const purchases = reading.session.seesPrices ? await allPurchases(reading) : NO_PURCHASES
      const { lines } = purchases
      const has = ({ no, seller, source }: LedgerLine) =>
        [no, seller, source].some((text) => text.toLowerCase().includes(word))
      const wanted = kind && kind !== '采购发票' ? [] : word ? lines.filter(has) : lines
      const found = [...wanted.slice(0, most + 1), ...(await claimLines(reading, kind, word, most + 1))]
      return { list: found.slice(0, most), more: found.length > most, ...(await figures(reading, purchases)) }
    },
  },
}

const purchaseInvoices = SUPPLIER_PAYMENTS.derived(
  ({ no: source, sup, invoice: { no, amt, date, img } }): LedgerLine => {
    return { kind: '采购发票', no, amt, date, seller: sup || '—', source, imgs: img }
  },
)

const allPurchases = reckonedFrom(['supplierPayments'], async (reading) => {
  const lines = (await purchaseInvoices(reading)).toReversed()
  const numbers = new Set(lines.map(({ no }) => plainInvoiceNo(no)))
  return { lines, numbers, amt: sum(lines, ({ amt }) => amt) }
})
type Purchases = Awaited<ReturnType<typeof allPurchases>>
const NO_PURCHASES: Purchases = { lines: [], numbers: new Set(), amt: 0 }

async function claimLines(
  { sql, session: { company } }: InCompany,
  kind: string,
  word: string,
  most: number,
) {
  const rows = await sql<DocumentRow>`
    select '' as type, c.data from (
      select doc from claim_figures
      where company = ${company} and backing <> '' and handed_on = 0 and (${kind} = '' or backing = ${kind})
        and (${word} = '' or replace(words, ${word}, '') <> words)
      order by doc desc limit ${most}
    ) f join approval_contents c on c.company = ${company} and c.doc = f.doc order by f.doc desc`
  return rows.map(documentOf).map(claimLine)
}

function claimLine(doc: ApprovalDocument): LedgerLine {
  const { no: source, by: seller, invoice, vals, at, st } = doc
  if (invoice) return { kind: '费用发票', ...invoice, seller, source }
  const [reason, amt] = [vals['无票原因'] || '无票', claimedAmount(doc, '无票金额')]
  const date = at.slice(0, 10)
  return { kind: '无票报销', no: '—', reason, st, amt, date, seller, source, imgs: [] }
}

async function figures(
  { sql, session: { company } }: InCompany,
  { lines, numbers, amt }: Purchases,
): Promise<Pick<Ledger, 'totals' | 'repeats'>> {
  const sums = await sql<{ backing: string; count: number; cents: number }>`
    select backing, count(*) as count, cast(sum(backed_cents) as bigint) as cents from claim_figures
    where company = ${company} and handed_on = 0 group by backing`
  const totalOf = (kind: LedgerLine['kind']) => {
    const { count = 0, cents = 0 } = sums.find(({ backing }) => backing === kind) ?? {}
    return { count, amt: toYuan(cents) }
  }
  const claimed = await sql<{ no: string }>`
    select invoice_no as no from claim_figures where company = ${company} and handed_on = 0 and backing = '费用发票'`
  const others = new Set(claimed.map(({ no }) => plainInvoiceNo(no)).filter((no) => !numbers.has(no)))
  return {
    totals: {
      采购发票: { count: lines.length, amt },
      费用发票: totalOf('费用发票'),
      无票报销: totalOf('无票报销'),
    },
    repeats: lines.length + claimed.length - numbers.size - others.size,
  }
}
