/** Templates that arrive whole, with their flows: from the free designer, and from a file. */
import type { Condition, Field, Flow, Template } from '../../../api/approval/model'
import { claimFormFault, URGENCY } from '../../../api/approval/templates'
import { flowOf } from '../../../api/approval/flows'
import { type Who, idsOf } from '../../../api/org/who'
import { DEPT_MARK, ownFlowOf } from '../../../api/approval/forms/rules'
import type { Permissions, TemplateSettings } from '../../../api/approval/forms/settings'
import {
  Import,
  type ImportedTemplate,
  Publication,
  type TemplatesApi,
} from '../../../api/approval/forms/templates'
import type { Stored } from '../../../api/records'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { Refusal } from '../../base/refusal'
import { departmentNames } from '../../org/department-ids'
import { activeMembers, checkedName } from '../../org/people'
import { type Design, newFlow, putFlow, snapFlow } from './flows'
import { FLOWS, TEMPLATES } from './lists'
import { guardFlow, peopleCheck } from './rights'
import { checkedFields, checkFlowKeepsItsFields, lastPlace, newTemplate } from './templates'

export const publishing: Endpoints<Pick<TemplatesApi, `POST /approval/template/${'publish' | 'import'}`>> = {
  'POST /approval/template/publish': {
    right: 'member',
    body: Publication,
    async run(change, body) {
      // The right above asks for membership only; who may design is decided here, before anything
      // is changed.
      await guardFlow(change)
      const { nodes, limit, settings, templateRev, flowRev } = body
      const name = checkedName(body.name, '单据名称')
      const drawn = checkedFields(body.fields)
      // Counts the drawn fields, before withUrgency can add one; otherwise an empty form would
      // pass with the urgency field alone.
      if (!drawn.length) refuse('请至少添加 1 个字段')
      const fields = settings.adv.prioTodo ? withUrgency(drawn) : drawn
      const [all, flows] = [await TEMPLATES.all(change), await FLOWS.all(change)]
      const before = all.find((each) => each.name === name)
      let flow = flowOf(flows, name)
      const template = before ?? newTemplate(all, name)
      refuseFor(claimFormFault(template, fields))
      refuseUnseen(name, all, flows, { templateRev, flowRev }, '，草稿已保留')

      if (nodes) {
        // flowOf can answer one flow for several templates, so only the flow that ownFlowOf finds
        // is overwritten. Without one, a new flow is made and the shared one stays as it is.
        const ownFlow = ownFlowOf(flows, all, name)
        // The canvas doesn't show the readers and copy recipients of the whole flow, so they stay.
        const informed = await whoIsInformed(change, before || ownFlow ? flow : undefined)
        // putFlow is given the new fields because the stored template still has its old ones, or
        // doesn't exist yet. The result replaces flow, so that flowRev below is the new revision.
        flow = await putFlow(change, ownFlow ?? newFlow(name), { ...informed, nodes, limit }, fields)
        await snapFlow(change, flow)
      } else if (before) await checkFlowKeepsItsFields(change, before, fields)

      // Spreading template keeps the id of an existing one, but its order is replaced: with places
      // 0 to 6 taken, a republished template moves to 7, behind all others. An import leaves the
      // order alone.
      const saved = await TEMPLATES.put(change, {
        ...template,
        order: lastPlace(all),
        fields,
        ...(await inForce(change, settings)),
      })
      const counts = `${fields.length} 字段${nodes?.length ? ` · ${nodes.length} 节点` : ''}`
      await audit(change, '存为单据模板', `${name} · ${counts}`)
      // The caller needs these revisions for its next publication; 0 stands for no flow, as in
      // refuseUnseen.
      return { id: saved.id, templateRev: saved.rev, flowRev: flow?.rev ?? 0 }
    },
  },

  'POST /approval/template/import': {
    right: 'member',
    body: Import,
    async run(change, { templates }) {
      await guardFlow(change)
      const [all, flows] = [await TEMPLATES.all(change), await FLOWS.all(change)]
      // All entries are compared with the lists as read before the first write. Inside the loop
      // below, an entry could be refused for a change that an earlier entry of the same import
      // made.
      for (const { name, templateRev, flowRev } of templates)
        refuseUnseen(name.trim(), all, flows, { templateRev, flowRev })
      const counts = { added: 0, updated: 0 }
      // One after another: importOne reads the templates anew, so an entry sees those added before
      // it. A name that comes twice is added, then updated. The first failure ends the import.
      for (const entry of templates) {
        const imported = importOne(change, entry).catch((error: unknown) => {
          throw error instanceof Refusal
            ? new Refusal(`「${entry.name}」导入失败\n${error.msg}`, error.status)
            : error
        })
        counts[await imported]++
      }
      await audit(change, '导入单据模板', `新增 ${counts.added} 个，更新 ${counts.updated} 个`)
      return counts
    },
  },
}

/** Whoever replaces a template and its flow as a whole has seen both as they stand. */
function refuseUnseen(
  name: string,
  templates: Stored<'templates'>[],
  flows: Stored<'flows'>[],
  seen: Pick<Publication, 'templateRev' | 'flowRev'>,
  more = '',
) {
  const template = templates.find((each) => each.name === name)
  // A missing template or flow counts as revision 0. Someone who saw neither sends 0 and 0, and is
  // refused if a colleague has since stored the template at, say, revision 3.
  if ((template?.rev ?? 0) !== seen.templateRev || (flowOf(flows, name)?.rev ?? 0) !== seen.flowRev)
    refuse(`「${name}」刚被其他人修改过${more}，请核对后重试`)
}

async function importOne(change: InCompany, entry: ImportedTemplate) {
  const name = checkedName(entry.name, '单据名称')
  const fields = checkedFields(entry.fields)
  const all = await TEMPLATES.all(change)
  const before = all.find((each) => each.name === name)
  const template = before ?? newTemplate(all, name)
  refuseFor(claimFormFault(template, fields))
  if (entry.nodes.length) {
    const ownFlow = ownFlowOf(await FLOWS.all(change), all, name)
    await putFlow(change, ownFlow ?? newFlow(name), byNames(entry), fields)
  } else if (before) await checkFlowKeepsItsFields(change, before, fields)
  // Unlike a publication, this replaces the fields only: order, settings and filers of an existing
  // template stay.
  await TEMPLATES.put(change, { ...template, fields })
  return before ? 'updated' : 'added'
}

/** An imported flow may come from another company, whose numbers mean nobody here. Its people are found by their names. */
function byNames({ nodes, readers, ccs, limit }: Design): Design {
  // peopleCheck goes by the name only when there is neither an id nor an emp, so the id becomes 0
  // and emp is left out.
  const named = (people: Who[]) => people.map(({ name }) => ({ id: 0, name }))
  // Field, operator and value still hold in another company; people, departments and parties are
  // blanked.
  const condsOf = (conds?: Condition[]) =>
    conds?.map((condition) => ({ ...condition, people: undefined, depts: undefined, parties: undefined }))
  return {
    nodes: nodes.map((node) => ({
      ...node,
      standIns: undefined,
      users: named(node.users),
      nextUsers: node.nextUsers && named(node.nextUsers),
      conds: condsOf(node.conds),
      bconds: condsOf(node.bconds),
    })),
    readers: named(readers),
    ccs: named(ccs),
    limit,
  }
}

/** The readers and copy recipients of a flow who still work here. */
async function whoIsInformed(reading: InCompany, flow: Flow | undefined) {
  const members = new Set(idsOf(await activeMembers(reading)))
  // Someone known by name only has no id to look up, and is kept.
  const present = (people: Who[] = []) => people.filter(({ id }) => !id || members.has(id))
  return { readers: present(flow?.readers), ccs: present(flow?.ccs) }
}

/** The form asks how urgent a document is, unless the designer has drawn such a field. */
const withUrgency = (fields: Field[]): Field[] =>
  fields.some(({ l }) => l === URGENCY)
    ? fields
    : [...fields, { l: URGENCY, t: '下拉', req: false, opt: '普通/加急/特急' }]

/** The designer's settings, and what filing and the engine go by. */
async function inForce(reading: InCompany, settings: TemplateSettings) {
  const checked = await peopleCheck(reading)
  const perm = await withDepartments(reading, settings.perm)
  const { dataScope } = perm
  // Must come after withDepartments, because filersOf tells people from departments by dept alone.
  const filers = filersOf(perm)
  // viewers is set even when undefined, so that a publication overrides those of an earlier custom
  // scope.
  return {
    settings: { ...settings, perm },
    adv: settings.adv,
    filers: filers && { ...filers, users: checked(filers.users) },
    viewers: dataScope.type === 'custom' ? checked(dataScope.users) : undefined,
  }
}

/** A draft that was begun before departments had numbers names them only. */
async function withDepartments(reading: InCompany, perm: Permissions): Promise<Permissions> {
  // Turned round to find a number by its name; if two departments share a name, the later one
  // wins.
  const ids = new Map([...(await departmentNames(reading))].map(([id, name]) => [name, id]))
  const { visible, groups } = perm
  // A number already there wins; 0 or none is looked up, and an unknown name gives undefined.
  const found = (entry: Member, name: string) => ({ ...entry, dept: entry.dept || ids.get(name) })
  return {
    ...perm,
    visible:
      visible.type === 'dept'
        ? { ...visible, list: visible.list.map((entry) => found(entry, entry.name)) }
        : visible,
    groups: groups.map((group) => ({
      ...group,
      members: group.members.map((entry) =>
        entry.name.startsWith(DEPT_MARK) ? found(entry, entry.name.slice(DEPT_MARK.length)) : entry,
      ),
    })),
  }
}

type Member = Permissions['visible']['list'][number]

function filersOf({ visible: { type, list }, groups }: Permissions): Template['filers'] {
  // An empty list gives undefined, just as 'all' does.
  if (type === 'all' || !list.length) return undefined
  const names = list.map(({ name }) => name)
  const nobody = { users: [], depts: [], positions: [] }
  if (type === 'role') return { ...nobody, positions: names }
  const members =
    type === 'group'
      ? groups.filter(({ name }) => names.includes(name)).flatMap((group) => group.members)
      : list
  // With member A without a dept and member B with dept 7, users is [A] and depts is [7].
  return {
    ...nobody,
    users: members.filter(({ dept }) => !dept),
    depts: members.map(({ dept }) => dept ?? 0).filter(Boolean),
  }
}
