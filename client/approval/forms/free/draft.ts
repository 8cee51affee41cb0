/** The free designer's one draft. The device keeps it for its author, so it outlives the page. */
import { namedBy } from '../../../../api/approval/conditions'
import type { Field, FlowNode } from '../../../../api/approval/model'
import { DEFAULT_LIMIT } from '../../../../api/approval/flows'
import { FIRST_SETTINGS } from '../../../../api/approval/forms/first-settings'
import type { TemplateSettings } from '../../../../api/approval/forms/settings'
import type { Stored } from '../../../../api/records'
import { drawAgain } from '../../../kit/following'
import { device, personalKey } from '../../../shell/storage/device'
import { onReload } from '../../../shell/storage/lists'
import { keepOnDevice } from '../designing'

export interface Draft extends TemplateSettings {
  name: string
  fields: Field[]
  nodes: FlowNode[]
  limit: number
  /** The template and the flow as they were when the draft was opened from them, or last published. */
  base?: { name: string; templateRev: number; flowRev: number }
  isChanged?: boolean
}

const KEY = 'ly_freedoc_v1'

const read = () => device.read<Draft>(personalKey(KEY), emptyDraft())

export let FREE_DOC = read()
onReload(() => (FREE_DOC = read()))

export function emptyDraft(name = ''): Draft {
  return structuredClone({
    name,
    fields: [],
    nodes: [],
    limit: DEFAULT_LIMIT,
    ...FIRST_SETTINGS,
  })
}

export function draftOf({ name, fields, settings, rev }: Stored<'templates'>, flow?: Stored<'flows'>): Draft {
  const { nodes = [], limit = DEFAULT_LIMIT, rev: flowRev = 0 } = flow ?? {}
  return structuredClone({
    ...emptyDraft(name),
    ...settings,
    fields,
    nodes,
    limit,
    base: { name, templateRev: rev, flowRev },
  })
}

export function useDraft(draft: Draft) {
  FREE_DOC = draft
  keepOnDevice(KEY, draft)
}

export const isUnpublished = () => FREE_DOC.isChanged === true

/** Every edit of the draft goes through here. */
export function change(edit?: () => unknown) {
  edit?.()
  FREE_DOC.isChanged = true
  useDraft(FREE_DOC)
  drawAgain()
}

/** The fields into which somebody can enter something later. */
export const editableLabels = () =>
  FREE_DOC.fields.filter(({ t }) => !['说明文字', '图片', '附件'].includes(t)).map(({ l }) => l)

const conditions = () => FREE_DOC.nodes.flatMap(({ conds = [], bconds = [] }) => [...conds, ...bconds])

/** Conditions that name a field's options follow these when they are renamed. `names` leads from the old to the new ones. */
export function renameOptions(field: Field, names: ReadonlyMap<string, string>) {
  for (const condition of conditions().filter((each) => each.field === field.l)) {
    const named = namedBy(condition, field)
    if (named.some((name) => names.has(name)))
      condition.val = named.map((name) => names.get(name) ?? name).join('、')
  }
}

/** Whatever names a field follows it when it is renamed. */
export function relabel(from: string, to: string) {
  const renamed = (label: string) => (label === from ? to : label)
  for (const condition of conditions()) condition.field = renamed(condition.field)
  for (const node of FREE_DOC.nodes) {
    node.editable &&= node.editable.map(renamed)
    node.hidden &&= node.hidden.map(renamed)
  }
  FREE_DOC.adv.titleField = renamed(FREE_DOC.adv.titleField)
}
