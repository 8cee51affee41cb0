/** The short claim form, and what finance reads from all reimbursement documents and payment orders. */
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import { EMPTY } from '../../../api/approval/templates'
import {
  type LedgerLine,
  QuickClaim,
  type Reimbursement,
  type ReimbursementsApi,
} from '../../../api/finance/expenses/reimbursements'
import { quickClaimFault } from '../../../api/finance/expenses/rules'
import { round } from '../../../api/money'
import { fileDocument } from '../../approval/documents/door'
import { claimOf, keepPictures } from '../../approval/documents/filing'
import { claimDocuments } from '../../approval/documents/store'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { monthly, nextCount } from '../../base/numbers'
import { activeMembers, checkedName } from '../../org/people'
import { PAYS } from '../../purchasing/hub/records'
import { departmentsOf, itemNamed } from './records'

export const reimbursements: Endpoints<ReimbursementsApi> = {
  'POST /expense/reimburse': {
    right: 'member',
    body: QuickClaim,
    limit: 16_000_000,
    async run(change) {
      const { dept, item, date, reason, invoice, noInvoice, attach } = change.body
      const fault = quickClaimFault(change.body)
      if (fault) refuse(fault)
      if (!invoice && !noInvoice) refuse('请上传发票照片，或选择无票报销')
      if (!(await departmentsOf(change)).includes(dept)) refuse(`部门「${dept}」不存在，请重新选择`)
      if (item) await itemNamed(change, item)
      const amt = round(change.body.amt)
      const no = monthly('C')(await nextCount(change, 'quickClaims'))
      const claim = await claimOf(change, no, {
        invoice: invoice && { ...invoice, date },
        noInvoice: noInvoice && { ...noInvoice, amt },
      })
      return fileDocument(change, {
        no,
        template: 'claim',
        type: '费用报销',
        dept,
        vals: {
          报销人: checkedName(change.body.name, '报销人姓名'),
          报销部门: dept,
          费用科目: item,
          报销金额: String(amt),
          费用发生日期: date,
          报销事由: reason.trim(),
          报销类型: item,
          ...claim.vals,
        },
        invoice: claim.invoice,
        attach: await keepPictures(change, attach),
      })
    },
  },

  'GET /expense/reimbursements': {
    right: { module: ['fin', 'report'] },
    run: allReimbursements,
  },

  'GET /expense/invoices': {
    right: { module: 'fin' },
    async run(at) {
      const payments = at.session.seesPrices ? (await PAYS.all(at)).toReversed() : []
      const docs = await claimDocuments(at)
      const repeated = new Set(docs.map(({ resubmitOf }) => resubmitOf))
      return [
        ...payments.map(({ no: source, sup, invoice: { no, amt, date, img } }): LedgerLine => {
          return { kind: '采购发票', no, amt, date, seller: sup || '—', source, imgs: img }
        }),
        // A rejected claim hands its invoice on to the claim that repeats it.
        ...docs.flatMap((doc) => (doc.invoice && repeated.has(doc.no) ? [] : ledgerLines(doc))),
      ]
    },
  },
}

/** Newest first. */
export async function allReimbursements(at: InCompany) {
  const depts = new Map((await activeMembers(at)).map(({ id, dept }) => [id, dept]))
  return (await claimDocuments(at)).map((doc) => reimbursementOf(doc, depts.get(doc.byId) || doc.dept || '—'))
}

function reimbursementOf(
  { no, by, vals, st, nodes, cur, at }: ApprovalDocument,
  dept: string,
): Reimbursement {
  const value = (label: string) => (vals[label] === EMPTY ? '' : (vals[label] ?? ''))
  return {
    no,
    by,
    dept,
    kind: value('报销类型'),
    order: value('关联订单/项目'),
    spentOn: value('费用发生日期'),
    payBy: value('收款方式'),
    amt: Number(vals['报销金额']) || 0,
    st,
    node: nodes[cur]?.name ?? '已完成',
    date: at.slice(0, 10),
  }
}

function ledgerLines({ no: source, by: seller, invoice, noInv, vals, at }: ApprovalDocument): LedgerLine[] {
  if (invoice) return [{ kind: '费用发票', ...invoice, seller, source }]
  if (!noInv) return []
  const [reason, amt] = [vals['无票原因'] || '无票', Number(vals['无票金额']) || 0]
  return [{ kind: '无票报销', no: '—', reason, amt, date: at.slice(0, 10), seller, source, imgs: [] }]
}
