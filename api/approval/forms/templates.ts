/** The requests that change templates, and the one that says who may. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Filled, OneOf } from '../../schemas'
import { Fields, FormField, Hours, Label, ListOf, Nodes, People, Rev, TemplateName } from './schemas'
import { TemplateSettings } from './settings'

const id = Filled('模板')

export const NewTemplate = Type.Object({ name: TemplateName })
export const ByTemplate = Type.Object({ id })
export const Renaming = Type.Object({ id, name: TemplateName })
export const NewField = Type.Object({ id, field: FormField })
export const ByField = Type.Object({ id, label: Label })

/** People are known by name only, as the file may come from another company. */
const ImportedTemplate = Type.Object({
  name: TemplateName,
  fields: Fields,
  nodes: Nodes,
  readers: People('传阅人'),
  ccs: People('抄送人'),
  limit: Hours,
  /** The template and the flow of that name that the user has seen, and that this one replaces. */
  templateRev: Rev,
  flowRev: Rev,
})
export type ImportedTemplate = Static<typeof ImportedTemplate>
export const Import = Type.Object({ templates: ListOf(ImportedTemplate, '模板', 200) })

export const Publication = Type.Object({
  name: TemplateName,
  fields: Fields,
  /** Without them, the flow stays as it is. */
  nodes: Type.Optional(Nodes),
  limit: Hours,
  settings: TemplateSettings,
  /** The template and the flow that the publisher has agreed to replace. */
  templateRev: Rev,
  flowRev: Rev,
})
export type Publication = Static<typeof Publication>

const Roles = (title: string) => ListOf(OneOf(title, ['admin', 'manager', 'staff']), title, 3)
export const RightsFields = Type.Object({
  roles: Roles('角色'),
  users: People('人员'),
  viewRoles: Roles('查看范围'),
})

export interface TemplatesApi {
  'POST /approval/template/add': { body: Static<typeof NewTemplate>; data: null }
  'POST /approval/template/rename': { body: Static<typeof Renaming>; data: null }
  'POST /approval/template/delete': { body: Static<typeof ByTemplate>; data: null }
  'POST /approval/field/add': { body: Static<typeof NewField>; data: null }
  'POST /approval/field/delete': { body: Static<typeof ByField>; data: null }
  'POST /approval/template/import': { body: Static<typeof Import>; data: { added: number; updated: number } }
  /** Answers the template's id, and the versions that the next publishing of the same draft replaces. */
  'POST /approval/template/publish': {
    body: Publication
    data: { id: string; templateRev: number; flowRev: number }
  }
  'POST /approval/rights': { body: Editing<object, Static<typeof RightsFields>>; data: null }
}
