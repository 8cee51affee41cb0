/** The rows of leave, overtime, transfers and quotes as their approvers read them. */
import { valueText } from '../../../../api/approval/documents/overviews'
import type { ApprovalDocument, KindWithScreen } from '../../../../api/approval/documents/record'
import { yuan } from '../../../../api/money'
import { marginText } from '../../../../api/sales/orders/quote-rules'
import { rowOf } from '../../../shell/requests/mirrors'

/** A value with its label on the detail screen and on the flow screen. It isn't shown where its label is empty. */
type Fact = [onDetail: string, onFlow: string, value: string | undefined]

/** An approver who may not read the row itself gets the values of its document. */
export async function recordFacts(kind: KindWithScreen, doc: ApprovalDocument, screen: 0 | 1) {
  const facts = (await FACTS[kind](doc.no, doc))?.filter((fact) => fact[screen])
  return (
    facts?.map((fact) => [fact[screen], fact[2]] as const) ??
    Object.entries(doc.vals).map(([label, text]) => [label, valueText(label, text)] as const)
  )
}

const yuanIfAny = (amount?: number) => (amount === undefined ? undefined : yuan(amount))

const FACTS: Record<KindWithScreen, (no: string, doc: ApprovalDocument) => Promise<Fact[] | undefined>> = {
  async leave(no, { vals }) {
    const { data: row } = await rowOf('leaves', no)
    return (
      row && [
        ['申请人', '申请人', row.name],
        ['部门', '部门', row.dept],
        ['请假类型', '请假类型', row.type],
        ['请假时间', '起止日期', `${row.from} 至 ${row.to}`],
        ['请假天数', '请假天数', `${row.days} 天`],
        ['事由', '请假事由', row.reason ?? vals['请假事由']],
      ]
    )
  },
  async ot(no) {
    const { data: row } = await rowOf('overtime', no)
    return (
      row && [
        ['申请人', '申请人', row.name],
        ['部门', '部门', row.dept],
        ['加班日期', '加班日期', row.date],
        ['加班时长', '加班时长', `${row.hours} 小时`],
        ['事由', '加班事由', row.reason],
      ]
    )
  },
  async transfer(no) {
    const { data: row } = await rowOf('transfers', no)
    return (
      row && [
        ['员工', '调岗员工', row.name],
        ['原岗位', '原部门岗位', row.from],
        ['调入岗位', '调入部门岗位', row.to],
        ['生效日期', '生效日期', row.date],
        ['事由', '调岗原因', row.reason],
        ['发起人', '', row.by],
      ]
    )
  },
  async quote(no) {
    const { data: row } = await rowOf('quotes', no)
    return (
      row && [
        ['客户', '客户', row.cus],
        ['产品', '产品', row.prod],
        ['综合成本', '成本', yuanIfAny(row.cost)],
        ['系统建议', '建议价', yuanIfAny(row.sug)],
        ['实际报价', '实际报价', yuanIfAny(row.real)],
        ['毛利率', '毛利率', row.cost && row.real ? marginText(row.real, row.cost) : undefined],
        ['提交人', '', row.by],
      ]
    )
  },
}
