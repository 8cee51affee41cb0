/** Flows, templates and documents under way go on meaning whom they meant when departments join or a post is renamed. */
import type { Condition } from '../../api/approval/model'
import { namedBy } from '../../api/approval/conditions'
import { DOCUMENT_STATES } from '../../api/approval/documents/record'
import type { Hears } from '../base/hears'
import { states } from '../base/database'
import { renewRows } from '../base/upgrades'
import { FLOWS, TEMPLATES } from './forms/lists'

export const moveForms: Hears['departmentsJoined'] = async (change, gone, into) => {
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
  await sql`update claim_figures set filer_dept_id = ${into} where company = ${company} and filer_dept_id = ${gone}`
  // A document under way names its department in its contents, too.
  const open = await sql<{ id: number; data: string }>`
    select d.id, c.data from approval_documents d
    join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.dept_id = ${into} and d.st not in ${states(DOCUMENT_STATES, 'passed')}`
  for (const { id, data } of open) {
    const doc = JSON.stringify({ ...JSON.parse(data), deptId: into })
    await sql`update approval_contents set data = ${doc} where company = ${company} and doc = ${id}`
  }
}

/** Forms and flows go on asking for whom they asked for. */
export const renameInForms: Hears['postRenamed'] = async (change, from, to, isLeft) => {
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
}
