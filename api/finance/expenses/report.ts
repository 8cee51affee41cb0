/** The ledger of reimbursements, as the report centre and the ledger's summary export and print it. */
import type { Reimbursement } from './reimbursements'

export const EXPENSE_REPORT = '费用报销台账'

export const EXPENSE_HEADINGS =
  '单号 报销人 部门 承担部门 报销类型 关联订单/项目 金额 费用发生日期 收款方式 状态 当前节点 提交日期'.split(
    ' ',
  )

export function expenseCells({
  no,
  by,
  dept,
  bearer,
  kind,
  order,
  amt,
  spentOn,
  payBy,
  st,
  node,
  date,
}: Reimbursement) {
  return [
    no,
    by,
    dept,
    bearer || '—',
    kind || '—',
    order || '（公共费用）',
    amt,
    spentOn || '—',
    payBy || '—',
    st,
    node,
    date,
  ]
}
