import { type Static, Type } from '@sinclair/typebox'
import { Filled, Picture, Positive, Text } from '../../schemas'
import type { ApprovalDocument } from './record'

const Meant = Type.Object({
  id: Type.Integer({ minimum: 0, title: '所选人员' }),
  emp: Type.Optional(Text('工号', 20)),
  party: Type.Optional(Text('档案编号', 20)),
})

export const NewDocument = Type.Object({
  /** The template's id. */
  template: Filled('单据类型'),
  /** By label. A field that is missing was left empty. */
  vals: Type.Record(Type.String(), Text('填写内容', 10_000), { maxProperties: 200, title: '填写内容' }),
  /** Who was chosen in fields for people, departments, customers and suppliers. A name that was typed finds its one bearer. */
  means: Type.Optional(Type.Record(Type.String(), Meant, { maxProperties: 200, title: '所选人员' })),
  coords: Type.Optional(Type.Record(Type.String(), Text('坐标', 60), { maxProperties: 200, title: '坐标' })),
  /** The addresses that `POST /files` answered, with the label of their field. */
  files: Type.Optional(
    Type.Array(Type.Object({ field: Filled('附件字段'), url: Filled('附件') }), {
      maxItems: 200,
      title: '附件',
    }),
  ),
  /** The expense item of a claim, against whose budget it counts. */
  item: Type.Optional(Text('费用科目', 40)),
  /** A claim brings one of these two. */
  invoice: Type.Optional(
    Type.Object({
      no: Filled('发票号码', 40),
      amt: Positive('发票金额'),
      date: Filled('开票日期', 10),
      imgs: Type.Array(Picture('发票照片'), { minItems: 1, maxItems: 5, title: '发票照片' }),
    }),
  ),
  noInvoice: Type.Optional(
    Type.Object({ reason: Filled('无票原因'), amt: Positive('无票金额'), memo: Filled('情况说明', 1000) }),
  ),
  /** The user ids that the filer chose for nodes of the type 发起人自选, by the node's position in the flow. */
  picks: Type.Optional(
    Type.Array(
      Type.Object({
        node: Type.Integer({ minimum: 0, title: '节点' }),
        users: Type.Array(Type.Integer(), { maxItems: 50, title: '审批人' }),
      }),
      { maxItems: 200, title: '自选审批人' },
    ),
  ),
})
export type NewDocument = Static<typeof NewDocument>

export interface FilingApi {
  'POST /approval/docs': { body: NewDocument; data: ApprovalDocument }
  /** `?no=`. Refused unless the caller takes part in the document or may see all. */
  'GET /approval/doc': { data: ApprovalDocument }
}
