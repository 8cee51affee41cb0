/** The short claim form, and the list and the sums of all reimbursement documents. */
import type { ApprovalDocument, Status } from '../../../api/approval/documents/record'
import {
  type GroupSum,
  QuickClaim,
  type Reimbursement,
  type ReimbursementsApi,
} from '../../../api/finance/expenses/reimbursements'
import { quickClaimFault } from '../../../api/finance/expenses/rules'
import { groupBy } from '../../../api/groups'
import { round, sum, toYuan } from '../../../api/money'
import { claimedAmount, filledIn } from '../../approval/documents/claim-figures'
import { fileDocument } from '../../approval/documents/door'
import { claimOf } from '../../approval/documents/filing'
import { claimDocuments } from '../../approval/documents/store'
import { type Endpoints, refuse, refuseFor, type Right } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { monthly, nextCount } from '../../base/numbers'
import { departmentId, departmentNames } from '../../org/department-ids'
import { activeMembers, checkedName } from '../../org/people'
import { keepPictures } from '../../base/files'
import { departmentChoices, itemNamed } from './records'

const READERS = { module: ['fin', 'report'] } satisfies Right

export const reimbursements: Endpoints<ReimbursementsApi> = {
  'POST /expense/reimburse': {
    right: 'member',
    body: QuickClaim,
    limit: 16_000_000,
    async run(change, body) {
      const { dept, item, date, reason, invoice, noInvoice, attach } = body
      refuseFor(quickClaimFault(body))
      if (!invoice && !noInvoice) refuse('请上传发票照片，或选择无票报销')
      if (!(await departmentChoices(change)).includes(dept)) refuse(`部门「${dept}」不存在，请重新选择`)
      if (item) await itemNamed(change, item)
      const amt = round(body.amt)
      const no = monthly('C')(await nextCount(change, 'quickClaims'))
      const claim = await claimOf(change, no, {
        invoice: invoice && { ...invoice, date },
        noInvoice: noInvoice && { ...noInvoice, amt },
      })
      return fileDocument(change, {
        no,
        template: 'claim',
        type: '费用报销',
        deptId: await departmentId(change.sql, change.session.company, dept),
        vals: {
          报销人: checkedName(body.name, '报销人姓名'),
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

  'GET /expense/reimbursements': { right: READERS, run: allReimbursements },

  'GET /expense/summary': {
    right: READERS,
    async run(reading) {
      const { sql, session } = reading
      const deptOf = await filersDepartments(reading)
      // A rejected claim that another one repeats is the same expense.
      const groups = await sql<Group & Filer & { kind: string; st: Status; count: number }>`
        select by_id as "byId", dept, dept_id as "deptId", filer_dept_id as "filerDept", kind, st, count(*) as count,
          cast(sum(case when handed_on = 1 then 0 else cents end) as bigint) as cents from claim_figures
        where company = ${session.company} group by by_id, dept, dept_id, filer_dept_id, kind, st order by max(doc) desc`
      const orders = await sql<Group & { project: string }>`
        select project, cast(sum(case when handed_on = 1 then 0 else cents end) as bigint) as cents from claim_figures
        where company = ${session.company} group by project order by max(doc) desc`
      const countOf = (wanted: Status) => sum(groups, ({ st, count }) => (st === wanted ? count : 0))
      return {
        count: sum(groups, ({ count }) => count),
        passed: countOf('已通过'),
        rejected: countOf('已驳回'),
        amt: amountOf(groups),
        byDept: sumsBy(groups, deptOf),
        byKind: sumsBy(groups, ({ kind }) => kind || '未分类'),
        byOrder: sumsBy(orders, ({ project }) => project || '公共费用').sort((a, b) => b[1] - a[1]),
      }
    },
  },
}

interface Group {
  cents: number
}

const amountOf = (groups: Group[]) => toYuan(sum(groups, ({ cents }) => cents))

function sumsBy<Row extends Group>(groups: Row[], nameOf: (group: Row) => string) {
  return [...groupBy(groups, nameOf)].map(([name, alike]): GroupSum => [name, amountOf(alike)])
}

type Filer = Pick<ApprovalDocument, 'byId' | 'dept' | 'deptId'> & { filerDept: number }

/** Tells a filer's department on the day of the claim. Older claims go by the present one, or where it was filed. */
async function filersDepartments(reading: InCompany) {
  const depts = new Map((await activeMembers(reading)).map(({ id, dept }) => [id, dept]))
  const names = await departmentNames(reading)
  return ({ byId, dept, deptId = 0, filerDept }: Filer) =>
    names.get(filerDept) || depts.get(byId) || names.get(deptId) || dept || '—'
}

export async function reimbursementCount({ sql, session }: InCompany) {
  const [all] = await sql<{ count: number }>`
    select count(*) as count from claim_figures where company = ${session.company}`
  return all!.count
}

/** Newest first. */
export async function allReimbursements(reading: InCompany) {
  const deptOf = await filersDepartments(reading)
  const names = await departmentNames(reading)
  return claimDocuments(reading, (doc, filerDept) =>
    reimbursementOf(doc, {
      dept: deptOf({ ...doc, filerDept }),
      bearer: names.get(doc.deptId ?? 0) ?? doc.dept,
    }),
  )
}

function reimbursementOf(
  doc: ApprovalDocument,
  depts: Pick<Reimbursement, 'dept' | 'bearer'>,
): Reimbursement {
  const { no, by, st, nodes, cur, at } = doc
  return {
    no,
    by,
    ...depts,
    kind: filledIn(doc, '报销类型'),
    order: filledIn(doc, '关联订单/项目'),
    spentOn: filledIn(doc, '费用发生日期'),
    payBy: filledIn(doc, '收款方式'),
    amt: claimedAmount(doc, '报销金额'),
    st,
    node: nodes[cur]?.name ?? '已完成',
    date: at.slice(0, 10),
  }
}
