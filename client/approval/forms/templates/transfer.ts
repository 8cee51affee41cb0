/** Templates with their flows as a JSON file, in which people are known by name. */
import type { FlowNode } from '../../../../api/approval/model'
import { DEFAULT_LIMIT, flowOf } from '../../../../api/approval/flows'
import type { Who } from '../../../../api/org/who'
import { ALL_FIELD_TYPES } from '../../../../api/approval/forms/rules'
import type { ImportedTemplate } from '../../../../api/approval/forms/templates'
import { today } from '../../../kit/dates'
import { say } from '../../../kit/dialogs'
import { saveFile } from '../../../kit/files'
import { logAudit } from '../../../shell/session/audit'
import { apiPost } from '../../../shell/requests/rest'
import { PRODUCT } from '../../../shell/session/user'
import { saveDesign } from '../designing'
import { FLOWS, TEMPLATES, templatesInOrder } from '../records'

/**
 * Writes people as bare names, because ids mean nothing in another company's data; `peopleOf`
 * reads them back. A template without a flow is exported with no nodes, readers or copies and the
 * default limit.
 */
export function exportTemplates() {
  const names = (people: readonly Who[] = []) => people.map(({ name }) => name)
  const templates = templatesInOrder().map(({ name, fields }) => {
    const flow = flowOf(FLOWS, name)
    // The spread comes first, so that the lists of names replace the lists of people while the
    // rest of the node goes out unchanged.
    const nodes = (flow?.nodes ?? []).map((node) => ({
      ...node,
      users: names(node.users),
      nextUsers: node.nextUsers && names(node.nextUsers),
    }))
    const limit = flow?.limit ?? DEFAULT_LIMIT
    return { name, fields, nodes, readers: names(flow?.readers), ccs: names(flow?.ccs), limit }
  })
  const file = `单据模板备份-${today()}.json`
  const text = JSON.stringify({ app: PRODUCT, ver: 1, at: today(), templates }, null, 2)
  saveFile(file, new Blob([text], { type: 'application/json' }))
  logAudit('导出单据模板', `${templates.length} 个模板`)
  return say(`已导出 ${templates.length} 个模板\n文件名：${file}`)
}

/**
 * Reads the text, checks it and sends it in one request. `next` is handed to the save alone: empty
 * text, broken JSON and a file without entries end in a message and don't call it.
 */
export function importTemplates(text: string, next: (ok: boolean) => unknown) {
  if (!text) return say('请先粘贴模板 JSON')
  let file: Loose
  try {
    file = JSON.parse(text)
  } catch (error) {
    return say(`JSON 格式错误：${(error as Error).message}`)
  }
  // Takes a bare array as well as the exported object with its `templates`. The text "null" is
  // valid JSON too, hence the `?.`, and ends as an empty list.
  const entries = listOf(Array.isArray(file) ? file : file?.templates)
  if (!entries.length) return say('未找到模板数据')
  return saveDesign(
    apiPost('/approval/template/import', { templates: templatesOf(entries).map(withSeen) }),
    ({ added, updated }) => `导入完成\n新增 ${added} 个，更新 ${updated} 个`,
    next,
  )
}

/** An import replaces templates of the same name, as the user has them before their eyes. */
const withSeen = (entry: Omit<ImportedTemplate, 'templateRev' | 'flowRev'>): ImportedTemplate => ({
  ...entry,
  templateRev: TEMPLATES.by('name').get(entry.name.trim())?.rev ?? 0,
  flowRev: flowOf(FLOWS, entry.name.trim())?.rev ?? 0,
})

/** Whatever stood in the pasted text. The back end checks what is made of it. */
type Loose = any

/**
 * Anything but an array counts as empty, and null or other empty elements are dropped, so that the
 * callers can take the rest apart without checking.
 */
const listOf = (value: Loose): Loose[] => (Array.isArray(value) ? value.filter(Boolean) : [])
/**
 * A name alone doesn't tell the account, so everybody starts with the id 0.
 */
const peopleOf = (names: Loose): Who[] => listOf(names).map((name) => ({ id: 0, name }))

/** The words by which other versions name kinds, modes and operators. */
const SAME = new Map([
  ['审批人', '审批'],
  ['抄送人', '抄送'],
  ['处理人', '处理'],
  ['seq', '依次审批'],
  ['all', '多人会签'],
  ['any', '多人或签'],
  ['或签', '多人或签'],
  ['≥', '>='],
  ['≤', '<='],
])
/**
 * A word that isn't in the table passes unchanged, so "≥" becomes ">=" while ">=" and ">" stay.
 */
const inOwnWords = (word: Loose) => SAME.get(word) ?? word

/**
 * An entry needs a name and an array of fields, which may be empty. Revisions aren't read from the
 * file; `withSeen` adds those of the user's own templates and flows. A limit that is missing or 0
 * becomes the default.
 */
export function templatesOf(entries: Loose[]): Omit<ImportedTemplate, 'templateRev' | 'flowRev'>[] {
  return entries
    .filter(({ name, fields }) => name && Array.isArray(fields))
    .map(({ name, fields, nodes, readers, ccs, limit }) => ({
      name,
      fields: listOf(fields).map(({ l, t, req, opt, acc, size, max, cols }) => {
        // An unknown type becomes a single line of text, so the field and its label survive.
        const type = ALL_FIELD_TYPES.includes(t) ? t : '单行文本'
        return { l, t: type, req: Boolean(req), opt, acc, size, max, cols }
      }),
      nodes: listOf(nodes).map(importedNode),
      readers: peopleOf(readers),
      ccs: peopleOf(ccs),
      limit: limit || DEFAULT_LIMIT,
    }))
}

/** A file may also hold a node's one condition as `cond`, or a whole record with `items` there. */
function importedNode({ cond, ...node }: Loose): FlowNode {
  // The list wins, and the single condition counts just when the list is empty. Records with
  // `items` are opened up, and whatever names no field is dropped. So without `conds`, a `cond` of
  // 金额 ≥ 5 gives one condition with ">=". Just the field, operator and value are kept.
  const conditions = (list: Loose, single: Loose) =>
    (listOf(list).length ? listOf(list) : listOf([single]))
      .flatMap((each) => (each.items ? listOf(each.items) : each))
      .filter(({ field }) => field)
      .map(({ field, op, val }) => ({ field, op: inOwnWords(op), val }))
  // The node's own properties come first, so that the ones below replace them. `cond` was taken
  // out in the parameter and doesn't reach the result. A branch keeps just its target, because its
  // condition has moved to `bconds`.
  return {
    ...node,
    ...(cond?.items && { logic: cond.logic, action: cond.action, elseAction: cond.elseAction }),
    kind: inOwnWords(node.kind ?? '审批'),
    mode: inOwnWords(node.mode ?? '单人'),
    users: peopleOf(node.users),
    nextUsers: node.nextUsers && peopleOf(node.nextUsers),
    conds: conditions(node.conds, cond),
    bconds: conditions(node.bconds, node.branch),
    branch: node.branch && { target: node.branch.target },
  }
}
