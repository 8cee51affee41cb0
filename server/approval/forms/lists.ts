/** A company's templates, flows and design rights, with the rows that it begins with. */
import { claimNodes } from '../../../api/approval/claims'
import type {
  ApprovalRights,
  Condition,
  Field,
  FieldType,
  Flow,
  FlowNode,
  Template,
} from '../../../api/approval/model'
import { DEFAULT_LIMIT, namesOf, nodeOf, untilChosen } from '../../../api/approval/flows'
import type { Who } from '../../../api/org/who'
import { BUILT_IN, type BuiltInTemplate } from '../../../api/approval/templates'
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { demoWho } from '../../../api/org/demo-employees'
import type { Hears } from '../../base/hears'
import { type InCompany, list, type Owner } from '../../base/lists'

/**
 * Serves twice: as the first stored row, and as the answer of approvalRights when no row is found.
 * The id is the key by which that function looks the row up.
 */
const FIRST_RIGHTS: ApprovalRights = {
  id: 'rights',
  roles: ['admin'],
  users: [],
  viewRoles: ['admin', 'manager'],
}

export const TEMPLATES = list('templates', { read: 'member', initial: firstTemplates })

export const FLOWS = list('flows', {
  read: 'member',
  // Only the id and name are handed on, so no other property of the owner can reach a stored flow.
  // Without a cast, firstFlows names the owner wherever it needs an approver.
  initial: ({ id, name }) => firstFlows({ id, name }),
  demo: demoFlows,
})

/**
 * Looks only at nodes of atype 'role': posts left on a node of another atype are passed over, and
 * a node without posts adds nothing. A post used by two nodes comes back twice.
 */
export const postsInFlows: Hears['postsAsked'] = async (reading) =>
  (await FLOWS.all(reading)).flatMap(({ nodes }) =>
    nodes.flatMap(({ atype, posts = [] }) => (atype === 'role' ? posts : [])),
  )

export const APPROVAL_PERM = list('approvalRights', {
  read: 'member',
  initial: () => [FIRST_RIGHTS],
  // The copy leaves FIRST_RIGHTS itself without onBehalf, which matters because approvalRights
  // falls back on it.
  demo: () => [{ ...FIRST_RIGHTS, onBehalf: DEMO_PEOPLE[0]!.id }],
})

export async function approvalRights(reading: InCompany): Promise<ApprovalRights> {
  return (await APPROVAL_PERM.get(reading, 'rights')) ?? FIRST_RIGHTS
}

/**
 * The industry decides one thing only, the choices of 采购类别 in the purchase template.
 */
function firstTemplates({ industry }: Owner): Template[] {
  const goods = industry === 'print' ? '纸张/油墨/版材/设备配件/其他' : '原料/辅料/包装/设备配件/其他'
  const must = (l: string, t: FieldType, more?: Partial<Field>): Field => ({ l, t, req: true, ...more })
  const may = (l: string, t: FieldType, more?: Partial<Field>): Field => ({ l, t, req: false, ...more })
  const templates: [BuiltInTemplate, ...Field[]][] = [
    [
      'leave',
      must('请假类型', '下拉', { opt: '事假/病假/年假/调休' }),
      must('开始日期', '日期'),
      must('结束日期', '日期'),
      must('请假天数', '数字'),
      must('请假事由', '多行文本'),
    ],
    ['overtime', must('加班日期', '日期'), must('加班时长', '数字'), must('加班事由', '多行文本')],
    [
      'transfer',
      must('调岗员工', '人员'),
      must('原部门岗位', '单行文本'),
      must('调入部门岗位', '单行文本'),
      must('生效日期', '日期'),
      may('调岗原因', '多行文本'),
    ],
    [
      'claim',
      must('报销类型', '下拉', { opt: '差旅费/办公用品/业务招待/交通费/通讯费/其他' }),
      may('关联订单/项目', '订单'),
      may('关联客户', '客户'),
      must('费用发生日期', '日期'),
      must('费用明细', '明细', { cols: ['日期', '费用项目', '金额'] }),
      must('报销金额', '金额'),
      may('发票/凭证', '附件', { acc: 'jpg,png,pdf', size: 10, max: 10 }),
      must('收款方式', '下拉', { opt: '工资卡/现金/对公转账' }),
      may('备注', '多行文本'),
    ],
    [
      'quote',
      must('关联客户', '客户'),
      must('产品', '单行文本'),
      must('成本', '金额'),
      must('实际报价', '金额'),
      may('备注', '多行文本'),
    ],
    [
      'purchase',
      must('采购类别', '下拉', { opt: goods }),
      may('关联供应商', '供应商'),
      must('采购明细', '明细', { cols: ['物料名称', '规格', '数量', '单价', '金额'] }),
      must('采购总金额', '金额'),
      may('期望到货日期', '日期'),
      must('采购事由', '多行文本'),
    ],
    [
      'circular',
      must('来文单位', '单行文本'),
      must('文件标题', '单行文本'),
      may('文号', '单行文本'),
      must('收文日期', '日期'),
      must('紧急程度', '下拉', { opt: '普通/加急/特急' }),
      may('传阅说明', '多行文本'),
      may('附件', '附件', { acc: 'jpg,png,pdf,doc,docx', size: 10, max: 5 }),
    ],
  ]
  // The place in the array becomes the order: leave gets 0, circular gets 6, and a template added
  // next gets 7 from lastPlace. Moving an entry therefore changes the order of a new company's
  // templates.
  return templates.map(([id, ...fields], order) => ({ id, name: BUILT_IN[id], order, fields }))
}

function demoFlows() {
  const [boss, supervisor, worker] = DEMO_PEOPLE.map(({ id, name }) => ({ id, name }))
  const [accountant, sales] = [DEMO_STAFF.accountant, DEMO_STAFF.sales].map(demoWho)
  return firstFlows(boss!, { supervisor, worker, accountant, sales })
}

/** In a new company the owner approves everything, and nobody reads along. */
function firstFlows(
  boss: Who,
  cast: Partial<Record<'supervisor' | 'worker' | 'accountant' | 'sales', Who>> = {},
): Flow[] {
  // Only the supervisor falls back on the boss here. The others stay undefined so that each flow
  // can choose: a missing approver becomes the boss through ??, a missing reader or copy recipient
  // is dropped by some().
  const { supervisor = boss, worker, accountant, sales } = cast
  const some = (...people: (Who | undefined)[]) => people.filter((who) => who !== undefined)
  const above = (field: string, val: number): Condition[] => [{ field, op: '>', val }]
  // One node object that the leave, overtime and quote flows share, so it must not be altered in
  // place.
  const first = nodeOf('一级审批', supervisor)
  const circulation = (name: string, who: Who) => nodeOf(name, who, { kind: '传阅', mode: '多人会签' })

  function flow(id: string, type: string, nodes: FlowNode[], more?: Partial<Flow>): Flow {
    // cond sums up the first node that has conditions: its first condition and, as l2, the names
    // of its users. Leave gets field 请假天数, op '>' and val 3; transfer has no such node and gets
    // null.
    const second = nodes.find(({ conds }) => conds)
    const cond = second ? { ...second.conds![0]!, l2: namesOf(second.users) } : null
    // Asks cast.supervisor, since the local supervisor is never undefined after its default. The
    // demo keeps its nodes as drawn; in a new company they go through untilChosen.
    const drawn = cast.supervisor ? nodes : untilChosen(nodes, boss)
    // more comes last and so wins: overtime replaces the limit with 12, and claim replaces the
    // cond worked out above.
    return { id, type, cond, limit: DEFAULT_LIMIT, readers: [], ccs: [], nodes: drawn, ...more }
  }

  return [
    flow('leave', '请假', [first, nodeOf('二级审批', boss, { conds: above('请假天数', 3) })], {
      readers: some(accountant),
      ccs: some(worker),
    }),
    flow('overtime', '加班', [first, nodeOf('二级审批', boss, { conds: above('加班时长', 4) })], {
      limit: 12,
      readers: some(accountant),
    }),
    flow('transfer', '调岗', [nodeOf('一级审批', boss)], { limit: 48, ccs: some(accountant) }),
    flow(
      'quote',
      '报价',
      [
        first,
        nodeOf('二级审批', boss, {
          mode: '多人会签',
          users: some(boss, sales),
          conds: above('实际报价', 50_000),
        }),
      ],
      { readers: some(accountant), ccs: some(sales, worker) },
    ),
    flow('claim', '费用报销', claimNodes(supervisor, worker ?? boss, accountant ?? boss, boss), {
      cond: { ...above('报销金额', 2000)[0]!, l2: boss.name },
      readers: accountant ? [boss] : [],
      ccs: some(accountant),
    }),
    flow('archive', '档案调出', [nodeOf('一级审批', boss)]),
    flow(
      'circular',
      '来往传阅',
      [
        nodeOf('主要领导审批', boss),
        circulation('分管领导传阅', supervisor),
        circulation('科室负责人传阅', worker ?? boss),
      ],
      { limit: 48 },
    ),
  ]
}
