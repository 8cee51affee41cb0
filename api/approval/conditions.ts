/** Whether a document meets the conditions of a node. */
import type { FlowNode } from './flows'
import type { Who } from '../org/who'
import { type Field, type Template, templateOf } from './templates'

export const OPERATORS = ['>', '<', '=', '>=', '<=', '≠', '包含', '属于', '不属于'] as const
export type Operator = (typeof OPERATORS)[number]
export type Logic = 'and' | 'or'

export interface Condition {
  /** A field's label, or 提交人 (发起人), 提交部门 (发起人部门) or 发起人职务. */
  field: string
  op: Operator
  val: number | string
  /** The people and the departments whom the value names. They stay meant, whatever they are called later. */
  people?: Who[]
  depts?: Named[]
}

/** A department as a record keeps it. */
interface Named {
  id: number
  name: string
}

export const namesFiler = ({ field }: Pick<Condition, 'field'>) => field === '提交人' || field === '发起人'
export const namesFilersDept = ({ field }: Pick<Condition, 'field'>) =>
  field === '提交部门' || field === '发起人部门'
export const needsFigure = ({ op }: Condition) => ['>', '<', '>=', '<='].includes(op)

/** The conditions by which a node is entered, and those by which it jumps. */
export const conditionsOf = ({ conds = [], bconds = [], branch }: FlowNode) => [
  ...conds,
  ...(branch ? bconds : []),
]

/** What conditions can ask of a document. */
export interface Facts {
  by: string
  byId?: number
  dept: string
  deptId?: number
  pos: string
  vals: Record<string, string>
  /** Whom the values of fields for people and departments mean, by label. */
  means?: Record<string, Who>
}

/** A list without any condition is met. */
export function evalConds(doc: Facts, conds: readonly Condition[] = [], logic: Logic = 'and') {
  const given = conds.filter(({ field }) => field)
  const holds = (each: Condition) => cmpVal(valueFor(each, doc), each.op, each.val)
  return !given.length || (logic === 'or' ? given.some(holds) : given.every(holds))
}

/**
 * The document's value. Of a person or a department it is the name by which the condition knows them; one that has only
 * taken one of its names is nobody.
 */
function valueFor(condition: Condition, doc: Facts) {
  const { field, people = [], depts = [] } = condition
  const text = condValue(doc, field)
  const meant: Partial<Who> | undefined = namesFiler(condition)
    ? { id: doc.byId }
    : namesFilersDept(condition)
      ? { id: doc.deptId }
      : doc.means?.[field]
  const known: Who[] = [...people, ...depts]
  if (!known.length || !(meant?.id || meant?.emp)) return text
  const isMeant = ({ id, emp }: Who) => (id ? id === meant.id : emp !== undefined && emp === meant.emp)
  return known.find(isMeant)?.name ?? (known.some(({ name }) => name === text) ? '' : text)
}

export function condValue({ by, dept, pos, vals }: Facts, field: string) {
  if (namesFiler({ field })) return by
  if (namesFilersDept({ field })) return dept
  if (field === '发起人职务') return pos
  return Object.hasOwn(vals, field) ? vals[field] : undefined
}

/** Two numbers are compared as numbers. Texts are only ever equal or not, so "2,500" is not above 2000. */
export function cmpVal(actual: string | number | undefined, op: Operator, target: string | number): boolean {
  const [text, wanted] = [String(actual ?? ''), String(target)]
  if (op === '包含') return text.includes(wanted)
  // One choice of a multiple choice among the listed values is enough.
  if (op === '属于') return partsOf(text).some((part) => partsOf(wanted).includes(part))
  if (op === '不属于') return !cmpVal(actual, '属于', target)
  const [a, b] = [Number(actual), Number(target)]
  if (Number.isNaN(a) || Number.isNaN(b)) return op === '=' ? text === wanted : op === '≠' && text !== wanted
  return { '>': a > b, '<': a < b, '=': a === b, '>=': a >= b, '<=': a <= b, '≠': a !== b }[op]
}

/** The single values of a multiple choice, or of a condition's list. */
export const partsOf = (text: string) =>
  text
    .split(/[、,，/]/)
    .map((part) => part.trim())
    .filter(Boolean)

/** What somebody typed as a condition's value: a number where it reads as one. */
export function typedValue(text: string) {
  return text.trim() && Number.isFinite(Number(text)) ? Number(text) : text
}

/** "请假天数 > 3 且 提交部门 = 生产部" */
export function condsText(conds: readonly Condition[] = [], logic: Logic = 'and') {
  return conds.map(({ field, op, val }) => `${field} ${op} ${val}`).join(logic === 'or' ? ' 或 ' : ' 且 ')
}

/** The fields that the conditions of a flow may name. */
export function tplFieldsOf(
  templates: readonly Template[],
  type: string,
): { l: string; t: Field['t'] | '文本' }[] {
  const own = templateOf(templates, type)?.fields ?? []
  return [{ l: '提交人', t: '人员' }, { l: '提交部门', t: '文本' }, ...own.map(({ l, t }) => ({ l, t }))]
}
