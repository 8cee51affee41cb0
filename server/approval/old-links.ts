/** Gives flows, templates and documents from before records had ids those of their people, departments and forms. */
import type { FlowNode, Template } from '../../api/approval/model'
import { formOf } from '../../api/approval/conditions'
import { untilChosen } from '../../api/approval/flows'
import { templateOf } from '../../api/approval/templates'
import type { Who } from '../../api/org/who'
import { renewRows, type Upgrade } from '../base/upgrades'
import { departmentId } from '../org/department-ids'
import { onlyOneNamed } from '../org/people'
import { colleagues } from '../org/typed-names'
import { conditionsMeant } from './forms/flows'
import { FLOWS, TEMPLATES } from './forms/lists'
import { withDepartments } from './forms/publishing'
import { renewOpen } from './links'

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
