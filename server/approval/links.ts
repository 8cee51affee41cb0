/** Flows, templates and documents under way once named people and departments. This gives them their ids. */
import { type Template, templateOf } from '../../api/approval/templates'
import type { Who } from '../../api/org/who'
import { renewRows, type Upgrade } from '../base/upgrades'
import { departmentId } from '../org/department-ids'
import { onlyOneNamed } from '../org/people'
import { colleagues } from '../org/typed-names'
import { conditionsMeant } from './forms/flows'
import { FLOWS, FTEMPLATES } from './forms/lists'
import { withDepartments } from './forms/publishing'

export const linkFlows: Upgrade = async (change) => {
  const people = await colleagues(change)
  const linked = (all: Who[]) =>
    all.map((who) => (who.id || who.emp ? who : (onlyOneNamed(people, who.name) ?? who)))
  const templates = await FTEMPLATES.all(change)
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
  for (const template of await FTEMPLATES.all(change)) {
    const { filers, settings } = template
    if (!filers && !settings) continue
    const depts: number[] = []
    for (const dept of (filers?.depts ?? []) as (string | number)[])
      depts.push(typeof dept === 'string' ? await departmentId(sql, session.company, dept) : dept)
    const renewed: Template = { ...template, filers: filers && { ...filers, depts } }
    if (settings) renewed.settings = { ...settings, perm: await withDepartments(change, settings.perm) }
    await FTEMPLATES.put(change, renewed)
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
  const open = await sql<{ id: number; dept_id: number; data: string }>`
    select d.id, d.dept_id, c.data from approval_documents d
    join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.st <> '已通过'`
  for (const { id, dept_id: deptId, data } of open)
    await sql`update approval_contents set data = ${JSON.stringify({ ...JSON.parse(data), deptId })}
      where company = ${company} and doc = ${id}`
}
