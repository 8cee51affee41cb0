/** Changing templates one step at a time. Each step starts from the stored template, so two editors don't undo each other. */
import { conditionsOf } from '../../../api/approval/conditions'
import type { Field, Flow, Template } from '../../../api/approval/model'
import { flowOf } from '../../../api/approval/flows'
import { nodeFault } from '../../../api/approval/forms/rules'
import {
  ByField,
  ByTemplate,
  NewField,
  NewTemplate,
  Renaming,
  type TemplatesApi,
} from '../../../api/approval/forms/templates'
import { BUILT_IN, claimFormFault, firstFields } from '../../../api/approval/templates'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { checkedName } from '../../org/people'
import { renameDocuments } from '../documents/store'
import { newFlow } from './flows'
import { FLOWS, TEMPLATES } from './lists'
import { guardFlow } from './rights'

const MOST_TEMPLATES = 500
const MOST_FIELDS = 100

type Steps = `POST /approval/${`template/${'add' | 'rename' | 'delete'}` | `field/${'add' | 'delete'}`}`

export const templates: Endpoints<Pick<TemplatesApi, Steps>> = {
  'POST /approval/template/add': {
    right: 'member',
    body: NewTemplate,
    async run(change, body) {
      await guardFlow(change)
      const name = checkedName(body.name, '单据名称')
      const all = await TEMPLATES.all(change)
      if (all.some((each) => each.name === name)) refuse('该类型已存在')
      await TEMPLATES.put(change, newTemplate(all, name))
    },
  },

  'POST /approval/template/rename': {
    right: 'member',
    body: Renaming,
    async run(change, body) {
      const template = await editable(change, body.id)
      const name = checkedName(body.name, '单据名称')
      const all = await TEMPLATES.all(change)
      if (all.some((each) => each.name === name)) refuse('已存在同名模板')
      await moveFlow(change, all, template, name)
      const id = freeId(all, name) ?? template.id
      refuseFor(claimFormFault({ id, name }, template.fields))
      if (id !== template.id) await TEMPLATES.remove(change, template.id)
      await TEMPLATES.put(change, { ...template, id, name })
      await renameDocuments(change, template.name, name)
      await audit(change, '重命名模板', `${template.name} → ${name}`)
    },
  },

  'POST /approval/template/delete': {
    right: 'member',
    body: ByTemplate,
    async run(change, body) {
      const { id, name } = await editable(change, body.id)
      await TEMPLATES.remove(change, id)
      await audit(change, '删除单据模板', name)
    },
  },

  'POST /approval/field/add': {
    right: 'member',
    body: NewField,
    async run(change, body) {
      const template = await editable(change, body.id)
      const { field } = body
      if (template.fields.length >= MOST_FIELDS) refuse(`一个模板最多 ${MOST_FIELDS} 个字段`)
      await TEMPLATES.put(change, { ...template, fields: checkedFields([...template.fields, field]) })
      await audit(change, '新增单据字段', `${template.name} · ${field.l}（${field.t}）`)
    },
  },

  'POST /approval/field/delete': {
    right: 'member',
    body: ByField,
    async run(change, { id, label }) {
      const template = await editable(change, id)
      const fields = template.fields.filter(({ l }) => l !== label)
      if (fields.length === template.fields.length) refuse('字段不存在，可能已被删除')
      refuseFor(claimFormFault(template, fields))
      await checkFlowKeepsItsFields(change, template, fields)
      await TEMPLATES.put(change, { ...template, fields })
    },
  },
}

async function editable(change: Acting, id: string) {
  await guardFlow(change)
  return (await TEMPLATES.get(change, id)) ?? refuse('模板不存在，可能已被删除')
}

/** A template that stands behind all others. */
export function newTemplate(all: readonly Template[], name: string): Template {
  if (all.length >= MOST_TEMPLATES) refuse(`最多 ${MOST_TEMPLATES} 个模板`)
  const id = freeId(all, name) ?? `t${newId()}`
  return { id, name, order: lastPlace(all), fields: firstFields({ id, name }) }
}

/** A template that takes the name of a built-in one, after that was deleted, is what other subsystems file by. */
function freeId(all: readonly Template[], name: string) {
  const id = Object.entries(BUILT_IN).find(([, each]) => each === name)?.[0]
  return all.some((each) => each.id === id) ? undefined : id
}

export const lastPlace = (all: readonly Template[]) => Math.max(-1, ...all.map(({ order }) => order)) + 1

/** A document keeps its values by label, so two fields of one label would lose one of them. */
export function checkedFields(entered: readonly Field[]) {
  const fields = entered.map((field) => ({ ...field, l: checkedName(field.l, '字段名称') }))
  const twice = fields.find(({ l }, at) => fields.findIndex((other) => other.l === l) < at)
  return twice ? refuse(`字段已存在：${twice.l}`) : fields
}

/** Refuses to drop a field by which the template's flow chooses its way or its people: documents would pass that node by. */
export async function checkFlowKeepsItsFields(
  reading: InCompany,
  template: Template,
  remaining: readonly Field[],
) {
  const before = template.fields
  const isDropped = (label: string) =>
    before.some(({ l }) => l === label) && !remaining.some(({ l }) => l === label)
  for (const node of flowOf(await FLOWS.all(reading), template.name)?.nodes ?? []) {
    const used = conditionsOf(node).find(({ field }) => isDropped(field))
    if (used) refuse(`字段「${used.field}」是流程节点「${node.name}」的条件\n请先修改审批流程`)
    const fault = !nodeFault(node, before) && nodeFault(node, remaining)
    if (fault) refuse(`流程节点「${node.name}」：${fault}\n请先修改审批流程`)
  }
}

/** Whether the flow was made for a template. Payroll and lent files have flows of their own, without one. */
const isOfTemplate = ({ id }: Flow) => Object.hasOwn(BUILT_IN, id) || id.startsWith('f')

/** The template keeps its approvers under its new name, and so does every other template that shares its flow. */
async function moveFlow(change: InCompany, all: Template[], { id, name: oldName }: Template, type: string) {
  const flows = await FLOWS.all(change)
  const flow = flowOf(flows, oldName)
  if (!flow || flow.type === type) return
  const leftOver = flows.find((other) => other.type === type)
  if (leftOver) {
    const isServing = all.some((other) => other.id !== id && flowOf(flows, other.name) === leftOver)
    if (isServing || !isOfTemplate(leftOver)) refuse('已有同名的审批流程，请换一个名称')
    await FLOWS.remove(change, leftOver.id)
  }
  const isShared = all.some((other) => other.id !== id && flowOf(flows, other.name) === flow)
  await FLOWS.put(change, { ...flow, ...(isShared ? newFlow(type) : { type }) })
}
