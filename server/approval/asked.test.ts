/** Whatever a condition asks of a field, and whatever is edited afterwards: the drawn approver is asked, or the edit is refused. */
import { beforeAll, expect, test } from 'vitest'
import {
  type Condition,
  type Field,
  type FieldType,
  type FlowNode,
  OPERATORS,
} from '../../api/approval/model'
import type { ApprovalDocument } from '../../api/approval/documents/record'
import { nodeOf } from '../../api/approval/flows'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { templateSettings } from '../testing/template-settings'

const app = await shareTestApp()
/**
 * The SQL below names company 37 again, so the two numbers must agree.
 */
const { post, get, inside } = await openCompany(app, 37)
/**
 * The ids come from the position, so the order matters: the owner is 1, the chief 2 and the worker
 * 3, and the SQL below relies on these numbers.
 */
const [owner, chief, worker] = ['岚峪', '陈国梁', '李小满'].map((name, place) => ({ id: place + 1, name }))

/** A reply's data, or the refusal as a text. */
const tried = (request: Promise<any>) => request.catch((error: Error) => error.message)

/**
 * The revisions that publishing returned are sent again when something is published over the form.
 */
interface Form {
  name: string
  id: string
  templateRev: number
  flowRev: number
}
let drawn = 0

/** Publishes a form, by itself or over an earlier one. Without nodes, the flow stays as it is. */
function publish(fields: Field[], nodes: FlowNode[] | undefined, over?: Form): Promise<Form | string> {
  // A default is worked out only where the value is missing, so the counter moves for new forms
  // alone, and each gets a name of its own. Over an earlier form, its name and revisions are used.
  const { name = `单据${++drawn}号`, templateRev = 0, flowRev = 0 } = over ?? {}
  const settings = templateSettings()
  const body = { name, fields, nodes, limit: 24, settings, templateRev, flowRev }
  return tried(post('/approval/template/publish', body).then((published) => ({ name, ...published })))
}

/** The owner, and the chief only where the condition holds. */
const chiefWhere = (cond: Condition) => [nodeOf('核对', owner!), nodeOf('主管', chief!, { conds: [cond] })]

const file = (form: Form, vals: Record<string, string>): Promise<ApprovalDocument> =>
  post('/approval/docs', { template: form.id, vals }, 'staff')

/** Who has to decide on the document once the owner has; where nobody has to, the last line of its log. */
async function askedAfterOwner({ no, step }: ApprovalDocument) {
  const { nodes, cur, log } = await post('/approval/decide', { no, step, ok: true, op: '' })
  // Looking at the first user is enough, since the nodes in these flows name one person each.
  return nodes[cur]?.users[0].name ?? log.at(-1).op
}

/**
 * The choices are separated by slashes. The samples for 单选, 多选 and 下拉 have to be among them.
 */
const OPTIONS = '公章/合同章/法人章'
/** For each type a value as it is filed, how a designer names it, and something else. */
const SAMPLES: Record<FieldType, [value: string, named: string, other: string]> = {
  单行文本: ['7', '7', '9'],
  多行文本: ['7', '7', '9'],
  数字: ['7', '7', '9'],
  金额: ['7.00', '7', '9'],
  单选: ['公章', '公章', '合同章'],
  多选: ['公章、合同章', '公章', '法人章'],
  下拉: ['公章', '公章', '合同章'],
  日期: ['2026-03-05', '2026-03-05', '2026-03-06'],
  日期区间: ['2026-03-05 至 2026-03-06', '2026-03-05', '2026-04-01'],
  人员: ['陈国梁', '陈国梁', '岚峪'],
  部门: ['生产部', '生产部', '财务部'],
  位置: ['一号仓库 ｜ 照片：a.jpg', '一号仓库', '二号仓库'],
  图片: ['', 'a.jpg', 'b.jpg'],
  附件: ['', 'a.pdf', 'b.pdf'],
  说明文字: ['', '须知', '无'],
  订单: ['SO-1 · 顺达', 'SO-1', 'SO-2'],
  客户: ['顺达纸业（张三 138）', '顺达纸业', '恒通'],
  供应商: ['顺达纸业（张三 138）', '顺达纸业', '恒通'],
  明细: ['打车 ¥80 ｜ 合计 ¥80.00', '打车', '住宿'],
}
/** A condition's value by which it holds for 7. */
const FIGURES: Partial<Record<string, string>> = { '>': '6', '<': '8', '>=': '7', '<=': '7' }

beforeAll(async () => {
  // The samples and the edits below refer to these departments by name, so they must exist before
  // any form is published.
  for (const name of ['生产部', '财务部', '后道车间', '印刷部']) await post('/dept/save', { name })
  // The worker files the documents, so this department decides whether the conditions on 发起人部门
  // hold.
  await inside(
    ({ sql }) => sql`update members set dept = '后道车间', dept_id = (
      select id from departments where company = 37 and name = '后道车间') where company = 37 and user_id = 3`,
  )
})

test.each(Object.entries(SAMPLES))('every operator on a field %s', async (type, [value, named, other]) => {
  const field: Field = { l: '内容', t: type as FieldType, req: false, opt: OPTIONS }
  // Gathers the combinations that fail, so that one run shows them all and doesn't stop at the
  // first.
  const passedBy: string[] = []
  for (const op of OPERATORS) {
    // Picks a value by which the condition holds for the sample. For 数字, filed as 7, `>` gets 6
    // and `≠` gets 9, while `=` gets 7 itself.
    const val = op === '≠' || op === '不属于' ? other : (FIGURES[op] ?? named)
    const form = await publish([field], chiefWhere({ field: '内容', op, val }))
    if (typeof form === 'string') {
      // An operator that doesn't suit the type may be refused, but only with a message that says
      // why.
      expect(form).toMatch(/只能|不是数字|不能作为条件/)
      continue
    }
    // The field isn't required, so it is filed blank as well. The chief is expected then too: a
    // condition without an answer must not pass them by. Types whose sample is empty are filed
    // blank only.
    for (const filled of value ? [value, ''] : [''])
      if ((await askedAfterOwner(await file(form, { 内容: filled }))) !== chief!.name)
        passedBy.push(`${filled} ${op} ${val}`)
  }
  expect(passedBy).toEqual([])
})

const SEAL: Field = { l: '印章', t: '下拉', req: true, opt: OPTIONS }
const isSeal: Condition = { field: '印章', op: '=', val: '公章' }
const ofDept = (val: string, op: Condition['op'] = '='): Condition => ({ field: '发起人部门', op, val })
/**
 * Looks the department up at each call, because the edits below rename, delete and re-enter
 * departments.
 */
const deptNamed = async (name: string) =>
  (await get('/dept/list')).find((each: { name: string }) => each.name === name)
const renameDept = async (name: string, to: string) =>
  post('/dept/save', { id: (await deptNamed(name)).id, was: { name }, now: { name: to } })

/** Each edit begins from what the ones before it have left. */
test.each<[string, Condition, (form: Form) => Promise<unknown>, asked: string, seal?: string]>([
  [
    'an option is renamed',
    isSeal,
    (form) => publish([{ ...SEAL, opt: '行政章/合同章' }], undefined, form),
    '没有选项「公章」',
  ],
  [
    'an option is renamed, and the flow comes along as it was',
    isSeal,
    (form) => publish([{ ...SEAL, opt: '行政章/合同章' }], chiefWhere(isSeal), form),
    '没有选项「公章」',
  ],
  [
    'the field is dropped',
    isSeal,
    ({ id }) => tried(post('/approval/field/delete', { id, label: '印章' })),
    '是流程节点「主管」的条件',
  ],
  [
    'several may be chosen',
    isSeal,
    (form) => publish([{ ...SEAL, t: '多选' }], undefined, form),
    '陈国梁',
    '合同章、公章',
  ],
  [
    'the form gets another name',
    isSeal,
    ({ id }) => post('/approval/template/rename', { id, name: '用印登记' }),
    '陈国梁',
  ],
  ['the filer’s department is renamed', ofDept('后道车间'), () => renameDept('后道车间', '装订组'), '陈国梁'],
  ['a part of its name is', ofDept('装订', '包含'), () => renameDept('装订组', '后道车间'), '陈国梁'],
  [
    'it is deleted and entered again',
    ofDept('后道车间'),
    async () => {
      // The row before has renamed 装订组 back, so the department is found under this name again.
      await post('/dept/del', { id: (await deptNamed('后道车间')).id })
      await post('/dept/save', { name: '后道车间' })
    },
    '陈国梁',
  ],
  [
    'it is deleted, and another one takes its name and its people',
    ofDept('后道车间'),
    async () => {
      // Deleting comes first and frees the name for 印刷部. The condition's name then belongs to
      // another department than the one it was published with.
      await post('/dept/del', { id: (await deptNamed('后道车间')).id })
      await renameDept('印刷部', '后道车间')
    },
    '陈国梁',
  ],
  [
    'the filer takes another name, and a colleague theirs',
    { field: '发起人', op: '=', val: worker!.name },
    () =>
      inside(async ({ sql }) => {
        // The condition means user 3, who now files as 小满, while the chief, user 2, takes the name
        // 李小满. It must follow the person and not the name, so the chief is still asked, and the
        // expected `worker!.name` is the chief's new one.
        await sql`update members set name = '小满' where company = 37 and user_id = 3`
        await sql`update members set name = ${worker!.name} where company = 37 and user_id = 2`
      }),
    worker!.name,
  ],
  [
    'the approver leaves',
    isSeal,
    () => inside(({ sql }) => sql`update members set status = 0 where company = 37 and user_id = 2`),
    '本节点由 岚峪 代审，其已同意过本单，自动通过',
  ],
])('after publishing: %s', async (_, cond, edit, asked, seal = '公章') => {
  const form = (await publish([SEAL], chiefWhere(cond))) as Form
  // An edit that is refused gives a string, and `asked` is then a part of that message. After any
  // other result a document is filed, and `asked` must be exactly the next approver's name or the
  // last line of the log.
  const refused = await edit(form)
  if (typeof refused === 'string') expect(refused).toContain(asked)
  else expect(await askedAfterOwner(await file(form, { 印章: seal }))).toBe(asked)
})

test('a document that fits no branch, or that was withdrawn before an approver was drawn, isn’t approved by nobody', async () => {
  // 1000 itself is neither above nor below 1000, so a document for that amount fits neither column
  // of the group.
  const above = (op: '>' | '<') => [{ field: '金额', op, val: 1000 }]
  const lanes = (col: number) => [{ group: 'g', col, parallel: false }]
  const columns = (['>', '<'] as const).map((op, col) =>
    nodeOf(op, owner!, { conds: above(op), lanes: lanes(col) }),
  )
  const form = (await publish([{ l: '金额', t: '金额', req: true }], columns)) as Form
  const doc = await file(form, { 金额: '1000' })
  // `{}` matches any node, but the lengths must agree: both columns stay in the list, and exactly
  // one node, for the owner, is added after them.
  expect(doc).toMatchObject({ st: '待审批', nodes: [{}, {}, { name: '主管理员审批', users: [owner] }] })

  await post('/approval/withdraw', { no: doc.no }, 'staff')
  // Replaces the flow while the document is withdrawn. Sent in again, it must follow the new flow,
  // and the match on a single node proves that none of the old three is left.
  await publish([{ l: '金额', t: '金额', req: true }], [nodeOf('新设', owner!)], form)
  expect(await post('/approval/resubmit', { no: doc.no }, 'staff')).toMatchObject({
    nodes: [{ name: '新设' }],
  })
})
