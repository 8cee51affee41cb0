/** The schemas of what the designers send. These objects are stored as they come, so they take no further fields. */
import { type TProperties, type TSchema, Type } from '@sinclair/typebox'
import { Filled, OneOf, Text } from '../../schemas'
import { type Field, type FlowNode, OPERATORS } from '../model'
import { ALL_FIELD_TYPES, APPROVER_TYPES } from './rules'

/**
 * An object with a key that isn't among `fields` doesn't match, so a property added to the model
 * has to be added to its schema here too before a designer can send it.
 */
export const Exact = <Fields extends TProperties>(fields: Fields, title: string) =>
  Type.Object(fields, { additionalProperties: false, title })
export const ListOf = <Item extends TSchema>(item: Item, title: string, maxItems: number) =>
  Type.Array(item, { maxItems, title })
export const YesOrNo = (title: string) => Type.Boolean({ title })
const Whole = (title: string, maximum: number) => Type.Integer({ minimum: 0, maximum, title })
const { Optional } = Type

/** The version of a row that the sender has seen; 0 when there was none. */
export const Rev = Type.Integer({ minimum: 0, title: '版本' })
/**
 * Zero doesn't match but fractions do: 0.5 is half an hour.
 */
export const Hours = Type.Number({ exclusiveMinimum: 0, maximum: 10_000, title: '审批时限' })
export const Label = Filled('字段名称', 40)
export const TemplateName = Filled('单据名称', 40)

/**
 * Zero has to match, since a department among `Members` carries the id 0. Above the maximum, a
 * number no longer holds every integer exactly.
 */
const IdOf = (title: string) => Whole(title, Number.MAX_SAFE_INTEGER)
/**
 * Kept as bare properties, not as a schema, so that `Members` can spread them and add `dept`. In a
 * `People` list, an entry with `dept` doesn't match.
 */
const PERSON = { id: IdOf('人员'), emp: Optional(Text('工号', 20)), name: Filled('姓名', 60) }
export const People = (title: string) => ListOf(Exact(PERSON, '人员'), title, 500)

/** People and departments in one list. A department has its own number beside the id 0. */
export const Members = (title: string) =>
  ListOf(Exact({ ...PERSON, dept: Optional(IdOf('部门')) }, '人员'), title, 500)

/**
 * Only the shape is checked here. An empty `val` matches, for example, and it is `conditionFault`
 * in the rules that finds it can't be used.
 */
export const CONDITION = {
  field: Label,
  op: OneOf('条件', OPERATORS),
  val: Type.Union([Type.Number(), Type.String({ maxLength: 200 })], { title: '条件的值' }),
  people: Optional(People('条件里的人员')),
  depts: Optional(ListOf(Exact({ id: IdOf('部门'), name: Filled('部门', 60) }, '部门'), '条件里的部门', 500)),
  parties: Optional(
    ListOf(
      Exact({ party: Filled('档案编号', 20), name: Filled('名称', 200) }, '客户或供应商'),
      '条件里的客户和供应商',
      500,
    ),
  ),
}
const Conditions = ListOf(Exact(CONDITION, '条件'), '条件', 20)
const Logic = OneOf('条件关系', ['and', 'or'])

/**
 * `Unsafe` states the type without comparing it to the schema, so a change to `Field` must be
 * repeated here by hand. A `size` or `max` of 0 matches, and `attachmentLimits` reads it as 10 MB
 * or 5 files.
 */
export const FormField = Type.Unsafe<Field>(
  Exact(
    {
      l: Label,
      t: OneOf('控件类型', ALL_FIELD_TYPES),
      req: YesOrNo('是否必填'),
      opt: Optional(Text('选项', 2000)),
      acc: Optional(Text('允许格式', 200)),
      size: Optional(Type.Number({ minimum: 0, maximum: 1000, title: '单文件上限' })),
      max: Optional(Whole('最多上传文件数', 100)),
      cols: Optional(ListOf(Filled('明细列', 40), '明细列', 20)),
    },
    '字段',
  ),
)
export const Fields = ListOf(FormField, '字段', 100)

/**
 * These become the only keys that `perms` may have. Each is optional, and one left out counts as
 * allowed, so a ban must be sent as false.
 */
const OPERATIONS = 'view edit agree transfer addSign returnBack comment recall progress fill'.split(' ')

/**
 * `undrawn` is left out because it belongs to a document's nodes, so a designer's node that
 * carries it doesn't match. The schema can't see how long the list is: with 5 nodes, a `target` of
 * 5 matches here, and `jumpFault` finds that positions end at 4.
 */
const Node = Exact(
  {
    name: Filled('节点名称', 40),
    kind: OneOf('节点类型', ['审批', '处理', '传阅', '抄送']),
    mode: OneOf('审批方式', ['单人', '多人会签', '多人或签', '依次审批']),
    users: People('节点人员'),
    standIns: Optional(ListOf(IdOf('代审人'), '代审人', 500)),
    atype: Optional(OneOf('审批人类型', Object.keys(APPROVER_TYPES))),
    posts: Optional(ListOf(Filled('角色', 60), '角色', 100)),
    emptyAction: Optional(OneOf('审批人为空时', ['auto', 'admin'])),
    approveType: Optional(OneOf('审批类型', ['manual', 'autoPass', 'autoReject'])),
    pays: Optional(YesOrNo('打款节点')),
    conds: Optional(Conditions),
    logic: Optional(Logic),
    action: Optional(OneOf('满足时', ['enter', 'approve', 'reject'])),
    elseAction: Optional(OneOf('不满足时', ['skip', 'reject'])),
    bconds: Optional(Conditions),
    blogic: Optional(Logic),
    branch: Optional(Type.Union([Exact({ target: Whole('跳到节点', 1000) }, '分支跳转'), Type.Null()])),
    editable: Optional(ListOf(Label, '可修改的字段', 100)),
    hidden: Optional(ListOf(Label, '隐藏的字段', 100)),
    perms: Optional(
      Exact(Object.fromEntries(OPERATIONS.map((key) => [key, Optional(YesOrNo('操作权限'))])), '操作权限'),
    ),
    pickNext: Optional(YesOrNo('可指定下一级审批人')),
    nextScope: Optional(OneOf('可选范围', ['all', 'dept', 'sub', 'list', 'role_admin', 'role_manager'])),
    nextUsers: Optional(People('可指定的人员')),
    limit: Optional(Hours),
    lanes: Optional(
      ListOf(
        Exact({ group: Filled('分支', 40), col: Whole('分支', 1000), parallel: YesOrNo('并行') }, '分支'),
        '分支层数',
        20,
      ),
    ),
    parallel: Optional(YesOrNo('平级并行')),
  },
  '节点',
)
/**
 * The order of the list carries meaning, as `branch.target` is a position in it. `Unsafe` leaves
 * it to the maintainer to keep `Node` and `FlowNode` alike.
 */
export const Nodes = ListOf(Type.Unsafe<FlowNode>(Node), '节点', 300)
