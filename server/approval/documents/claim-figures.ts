/** What finance sums and searches of each expense claim, in columns beside its document. */
import { EMPTY, isClaimDocument } from '../../../api/approval/templates'
import { toCents } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import type { StoredDocument } from '../../../api/approval/documents/record'

// `backing` is the claim's kind in the invoice ledger, or empty; `backed_cents` is the amount that it has there.
// `handed_on` is 1 once the claim's invoice has gone on to a claim that repeats it. `dept_id` is the department that pays, and
// `filer_dept_id` the filer's on the day of the claim; older claims have none.
export const claimFiguresTables = madeIn(
  7,
  `create table claim_figures (
    company bigint not null, doc bigint not null, st text not null, by_id bigint not null, dept text not null,
    kind text not null, project text not null, cents bigint not null, backing text not null, invoice_no text not null,
    backed_cents bigint not null, handed_on bigint not null, words text not null, dept_id bigint not null default 0,
    filer_dept_id bigint not null default 0, primary key (company, doc))`,
  `create index claim_figures_by_project on claim_figures (company, project, doc)`,
  `create index claim_figures_by_filer on claim_figures (company, by_id, doc)`,
  // The invoice ledger adds up and compares them all from this index alone.
  `create index claim_figures_by_backing on claim_figures (company, handed_on, backing, backed_cents, invoice_no)`,
  // Which claim has an invoice, and for how much.
  `create index claim_figures_by_invoice on claim_figures (company, invoice_no, doc, backed_cents)`,
)

/** A claim's value for a label. One that was left out is empty. */
export const filledIn = ({ vals }: Pick<StoredDocument, 'vals'>, label: string) =>
  vals[label] === EMPTY ? '' : (vals[label] ?? '')

/** What is no amount, or too large to be one, counts as 0. */
export function claimedAmount({ vals }: Pick<StoredDocument, 'vals'>, label: string) {
  const amount = Number(vals[label])
  return Math.abs(amount) < 1e12 ? amount : 0
}

export async function keepClaimFigures(
  { sql, session: { company } }: InCompany,
  id: number,
  doc: StoredDocument,
) {
  if (!isClaimDocument(doc)) return
  const { invoice } = doc
  const order = filledIn(doc, '关联订单/项目')
  const project = order.startsWith('（') ? '' : order.split(' · ')[0]!
  const backing = invoice ? '费用发票' : doc.noInv ? '无票报销' : ''
  const words = [invoice?.no ?? '—', doc.by, doc.no].join('\n').toLowerCase()
  await sql`insert into claim_figures (company, doc, st, by_id, dept, dept_id, filer_dept_id, kind, project, cents, backing,
      invoice_no, backed_cents, handed_on, words)
    values (${company}, ${id}, ${doc.st}, ${doc.byId}, ${doc.dept}, ${doc.deptId ?? 0},
      coalesce((select dept_id from members where company = ${company} and user_id = ${doc.byId}), 0),
      ${filledIn(doc, '报销类型')}, ${project},
      ${toCents(claimedAmount(doc, '报销金额'))}, ${backing}, ${invoice?.no ?? ''},
      ${toCents(invoice?.amt ?? claimedAmount(doc, '无票金额'))}, 0, ${words})
    on conflict (company, doc) do update set st = excluded.st, kind = excluded.kind, project = excluded.project,
      cents = excluded.cents, backed_cents = excluded.backed_cents`
}
