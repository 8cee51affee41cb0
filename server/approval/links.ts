/** Keeps flows, templates and documents under way in step with how records know people, departments and forms. */
import type { Condition, FlowNode, Template } from '../../api/approval/model'
import { formOf, namedBy } from '../../api/approval/conditions'
import type { ApprovalDocument } from '../../api/approval/documents/record'
import { untilChosen } from '../../api/approval/flows'
import { templateOf } from '../../api/approval/templates'
import type { Who } from '../../api/org/who'
import type { InCompany } from '../base/lists'
import { renewRows, type Upgrade } from '../base/upgrades'
import { departmentId } from '../org/department-ids'
import { onDepartmentsJoined, onPostRenamed } from '../org/departments'
import { onlyOneNamed } from '../org/people'
import { colleagues } from '../org/typed-names'
import { conditionsMeant } from './forms/flows'
import { FLOWS, TEMPLATES } from './forms/lists'
import { withDepartments } from './forms/publishing'

export const linkFlows: Upgrade = async (change) => {
  const people = await colleagues(change)
  const linked = (all: Who[]) =>
    all.map((who) => (who.id || who.emp ? who : (onlyOneNamed(people, who.name) ?? who)))
  const templates = await TEMPLATES.all(change)
  const meant = await conditionsMeant(change, onlyOneNamed)
  await renewRows(change, FLOWS, (flow) => {
    const fields = templateOf(templates, flow.type)?.fields
    return {
      ...flow,
      readers: linked(flow.readers),
      ccs: linked(flow.ccs),
      nodes: flow.nodes.map((node) => ({
        ...node,
        users: linked(node.users),
        nextUsers: node.nextUsers && linked(node.nextUsers),
        conds: node.conds?.map((each) => meant(each, fields)),
        bconds: node.bconds?.map((each) => meant(each, fields)),
      })),
    }
  })
}

export const linkTemplates: Upgrade = async (change) => {
  const { sql, session } = change
  for (const template of await TEMPLATES.all(change)) {
    const { filers, settings } = template
    if (!filers && !settings) continue
    const depts: number[] = []
    for (const dept of (filers?.depts ?? []) as (string | number)[])
      depts.push(typeof dept === 'string' ? await departmentId(sql, session.company, dept) : dept)
    const renewed: Template = { ...template, filers: filers && { ...filers, depts } }
    if (settings) renewed.settings = { ...settings, perm: await withDepartments(change, settings.perm) }
    await TEMPLATES.put(change, renewed)
  }
}

/** A document that is still to be decided or filed again knows its department. Its approvers stay who they are. */
export const linkDocuments: Upgrade = async ({ sql, session: { company } }) => {
  const depts = await sql<{ dept: string }>`
    select distinct dept from approval_documents where company = ${company} and dept <> '' and dept_id = 0`
  for (const { dept } of depts) {
    const id = await departmentId(sql, company, dept)
    await sql`update approval_documents set dept_id = ${id} where company = ${company} and dept = ${dept}`
    await sql`update claim_figures set dept_id = ${id} where company = ${company} and dept = ${dept}`
  }
  await renewOpen({ sql, session: { company } }, (_, deptId) => ({ deptId }))
}

/** The documents that are still to be decided or filed again learn what their forms asked for. */
export const keepForms: Upgrade = async (change) => {
  const forms = new Map((await TEMPLATES.all(change)).map(({ id, fields }) => [id, formOf(fields)]))
  await renewOpen(change, ({ template = '' }) => ({ form: forms.get(template) }))
}

/** In a flow that nobody has given people yet, the owner only stands in. */
export const markStandIns: Upgrade = async (change) => {
  const [owner] = await change.sql<{ id: number }>`
    select user_id as id from members where company = ${change.session.company} and owner = 1`
  const isOwner = ({ users }: FlowNode) => users.length === 1 && users[0]!.id === owner?.id
  await renewRows(change, FLOWS, (flow) =>
    flow.nodes.length > 1 && flow.nodes.every(isOwner)
      ? { ...flow, nodes: untilChosen(flow.nodes, flow.nodes[0]!.users[0]!) }
      : undefined,
  )
}

onDepartmentsJoined(async (change, gone, into) => {
  const { sql, session } = change
  const present = (id: number) => (id === gone ? into : id)
  const placed = <Each extends { dept?: number }>(entries: Each[]) =>
    entries.map((each) => (each.dept ? { ...each, dept: present(each.dept) } : each))
  const conditions = (conds?: Condition[]) =>
    conds?.map((each) => ({ ...each, depts: each.depts?.map((dept) => ({ ...dept, id: present(dept.id) })) }))
  await renewRows(change, FLOWS, (flow) => ({
    ...flow,
    nodes: flow.nodes.map((node) => ({
      ...node,
      conds: conditions(node.conds),
      bconds: conditions(node.bconds),
    })),
  }))
  await renewRows(change, TEMPLATES, ({ filers, settings, ...template }) => ({
    ...template,
    filers: filers && { ...filers, depts: filers.depts.map(present) },
    settings: settings && {
      ...settings,
      perm: {
        ...settings.perm,
        visible: { ...settings.perm.visible, list: placed(settings.perm.visible.list) },
        groups: settings.perm.groups.map((group) => ({ ...group, members: placed(group.members) })),
      },
    },
  }))
  const { company } = session
  await sql`update approval_documents set dept_id = ${into} where company = ${company} and dept_id = ${gone}`
  await sql`update claim_figures set dept_id = ${into} where company = ${company} and dept_id = ${gone}`
  await renewOpen(change, (_, deptId) => ({ deptId }))
})

/** Forms and flows go on asking for whom they asked for. */
onPostRenamed(async (change, from, to, isLeft) => {
  const present = (posts: string[]) =>
    posts.includes(from)
      ? [...new Set(posts.flatMap((post) => (post !== from ? post : isLeft ? [from, to] : to)))]
      : posts
  const condition = (each: Condition): Condition => {
    const named = namedBy(each)
    if (each.field !== '发起人职务' || each.op === '包含' || !named.includes(from)) return each
    const posts = present(named)
    const severally = { '=': '属于', '≠': '不属于' } as const
    const op = posts.length > 1 && (each.op === '=' || each.op === '≠') ? severally[each.op] : each.op
    return { ...each, op, val: posts.join('、') }
  }
  await renewRows(change, FLOWS, (flow) => ({
    ...flow,
    nodes: flow.nodes.map((node) => ({
      ...node,
      posts: node.posts && present(node.posts),
      conds: node.conds?.map(condition),
      bconds: node.bconds?.map(condition),
    })),
  }))
  await renewRows(change, TEMPLATES, ({ filers, settings, ...template }) => {
    const visible = settings?.perm.visible
    const list = visible && present(visible.list.map(({ name }) => name)).map((name) => ({ id: 0, name }))
    return {
      ...template,
      filers: filers && { ...filers, positions: present(filers.positions) },
      settings:
        visible?.type === 'role'
          ? { ...settings!, perm: { ...settings!.perm, visible: { ...visible, list: list! } } }
          : settings,
    }
  })
})

/** Adds something to each document that isn't approved yet. */
async function renewOpen(
  { sql, session: { company } }: InCompany,
  more: (doc: ApprovalDocument, deptId: number) => Partial<ApprovalDocument>,
) {
  const open = await sql<{ id: number; dept_id: number; data: string }>`
    select d.id, d.dept_id, c.data from approval_documents d
    join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.st <> '已通过'`
  for (const { id, dept_id: deptId, data } of open) {
    const doc: ApprovalDocument = JSON.parse(data)
    await sql`update approval_contents set data = ${JSON.stringify({ ...doc, ...more(doc, deptId) })}
      where company = ${company} and doc = ${id}`
  }
}
