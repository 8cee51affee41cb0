/** Whether a document meets the conditions of a node. */
import { numberWithUnit, typedNumber } from '../money'
import type { Who } from '../org/who'
import type {
  Condition,
  Field,
  FieldType,
  FlowNode,
  FormField,
  Logic,
  Meant,
  Operator,
  Template,
} from './model'
import { choicesOf, EMPTY, isChoice, templateOf } from './templates'
import { narrow } from '../narrow'

export const namesFiler = ({ field }: Pick<Condition, 'field'>) => field === '提交人' || field === '发起人'
export const namesFilersDept = ({ field }: Pick<Condition, 'field'>) =>
  field === '提交部门' || field === '发起人部门'
/** Whether the condition asks about the filer, whom every document has. */
export const isOfFiler = (condition: Pick<Condition, 'field'>) =>
  namesFiler(condition) || namesFilersDept(condition) || condition.field === '发起人职务'
export const needsFigure = ({ op }: Condition) => ['>', '<', '>=', '<='].includes(op)

/** The conditions by which a node is entered, and those by which it jumps. */
export const conditionsOf = ({ conds = [], bconds = [], branch }: FlowNode) => [
  ...conds,
  ...(branch ? bconds : []),
]

export const formOf = (fields: readonly Field[]): FormField[] =>
  fields.map(({ l, t, opt }) => ({ l, t, opt }))

/** What conditions can ask of a document. */
export interface Facts {
  by: string
  byId?: number
  dept: string
  deptId?: number
  pos: string
  vals: Record<string, string>
  /** Whom the values of fields for people, departments, customers and suppliers mean, by label. */
  means?: Record<string, Meant>
  /** The fields of its form. A request that no template describes has none. */
  form?: FormField[]
}

/**
 * Whether the document meets these conditions; without any, it does. Undefined where that can't be decided, because a
 * value was left empty or can't be compared: then the conditions must not skip anybody.
 */
export function evalConds(doc: Facts, conds: readonly Condition[] = [], logic: Logic = 'and') {
  const results = conds.filter(({ field }) => field).map((each) => holds(each, doc))
  // One that fails settles an "and", and one that holds an "or".
  const settling = logic === 'or' && results.length > 0
  if (results.includes(settling)) return settling
  return results.includes(undefined) ? undefined : !settling
}

function holds(condition: Condition, doc: Facts): boolean | undefined {
  const { field, op } = condition
  const [text, wanted] = [condValue(doc, field)?.trim() || EMPTY, String(condition.val).trim()]
  if (text === EMPTY && wanted !== EMPTY && !isOfFiler(condition)) return undefined
  const formField = doc.form?.find(({ l }) => l === field)
  if (needsFigure(condition))
    return formField && isChoice(formField) && !isMeasured(formField)
      ? undefined
      : compared(figureIn(text), op, figureIn(wanted))

  const name = nameFor(condition, doc, text)
  const values = name === undefined ? [] : namesIn(name, condition, formField?.t)
  const isMet =
    op === '包含'
      ? values.some((value) => value.includes(wanted))
      : values.some((value) => namedBy(condition, formField).some((each) => isSame(value, each)))
  // An option that the form doesn't offer may be another one's former name.
  if (!isMet && formField && isChoice(formField) && wanted !== EMPTY && text !== EMPTY) {
    const options = choicesOf(formField)
    if (missingOption(condition, formField) !== undefined || values.some((value) => !options.includes(value)))
      return undefined
  }
  return op === '≠' || op === '不属于' ? !isMet : isMet
}

function condValue({ by, dept, pos, vals }: Facts, field: string) {
  if (namesFiler({ field })) return by
  if (namesFilersDept({ field })) return dept
  if (field === '发起人职务') return pos
  return Object.hasOwn(vals, field) ? vals[field] : undefined
}

/**
 * The name by which the condition knows the person, the department, the customer or the supplier in the field. Where
 * that is another one, who has only taken a name that the condition uses, it answers nothing.
 */
function nameFor(condition: Condition, doc: Facts, text: string) {
  const { people = [], depts = [], parties = [] } = condition
  const inField: Partial<Meant> | undefined = namesFiler(condition)
    ? { id: doc.byId }
    : namesFilersDept(condition)
      ? { id: doc.deptId }
      : doc.means?.[condition.field]
  const isTaken = (named: { name: string }[]) =>
    named.some(({ name }) => name === (inField?.party ? withoutContact(text) : text))
  if (inField?.party && parties.length)
    return parties.find(({ party }) => party === inField.party)?.name ?? (isTaken(parties) ? undefined : text)
  const named: Who[] = [...people, ...depts]
  if (!named.length || !(inField?.id || inField?.emp)) return text
  const isMeant = ({ id, emp }: Who) => (id ? id === inField.id : emp !== undefined && emp === inField.emp)
  return named.find(isMeant)?.name ?? (isTaken(named) ? undefined : text)
}

/** The contact that stands behind a customer's or a supplier's name. */
const CONTACT = /（(?:[^（）]|（[^（）]*）)*）$/

export const withoutContact = (text: string) => text.replace(CONTACT, '')

/** The texts by which a condition may name a value. Of several that were chosen, each counts. */
function namesIn(text: string, condition: Condition, type: FieldType = '单行文本') {
  if (type === '多选' || type === '图片' || type === '附件') return text.split('、')
  if (type === '客户' || type === '供应商') return [text, withoutContact(text)]
  if (type === '订单') return [text, text.split(' · ')[0]!]
  // Who lists several things in a text means each of them.
  const isList = condition.op.endsWith('属于') && type.endsWith('文本') && !isOfFiler(condition)
  return isList ? [text, ...partsOf(text)] : [text]
}

/** The values that a condition names: one, or for "属于" any number. */
export function namedBy({ op, val }: Condition, field?: FormField) {
  const text = String(val).trim()
  const isOne = !op.endsWith('属于') || (field && isChoice(field) && choicesOf(field).includes(text))
  return isOne ? [text] : partsOf(text)
}

/** The first value that the condition names and the field doesn't offer. */
export function missingOption(condition: Condition, field: FormField) {
  const options = choicesOf(field)
  const isOffered = (text: string) =>
    condition.op === '包含' ? options.some((option) => option.includes(text)) : options.includes(text)
  return namedBy(condition, field).find((text) => !isOffered(text))
}

/** What makes a figure a range or adds to it: "3天以上", "5000起", "5千", "5w", "3天半", "1万五". */
const VAGUE =
  /[十百千亿佰仟一二两三四五六七八九几半以超过多余近约不于内外上下左右起满至少低高+<>≤≥]|\d\s*[kw]\b/i

/** The figure in a value such as "38098", "¥38,098" or "12 人"; NaN where it isn't clear. */
function figureIn(text: string) {
  if (!Number.isNaN(Number(text))) return Number(text)
  return VAGUE.test(narrow(text)) ? NaN : numberWithUnit(text)
}

/** Whether the options of a choice are figures of one unit: of "3天" and "1周", the smaller figure is the longer time. */
export function isMeasured(field: FormField) {
  const options = choicesOf(field).filter((text) => !Number.isNaN(figureIn(text)))
  const units = options.flatMap((text) => /[\d.,]万?\s*(?!万)(个?(?:[a-z]+|\p{L}))/iu.exec(text)?.[1] ?? [])
  return options.length > 0 && new Set(units).size < 2
}

function compared(a: number, op: Operator, b: number) {
  if (Number.isNaN(a) || Number.isNaN(b)) return undefined
  return { '>': a > b, '<': a < b, '>=': a >= b }[op as string] ?? a <= b
}

/** Two numbers are the same however they are written. */
function isSame(text: string, other: string) {
  return text === other || (text !== '' && other !== '' && typedNumber(text) === typedNumber(other))
}

/** The single values of a multiple choice, or of a condition's list. */
export const partsOf = (text: string) =>
  text
    .split(/[、,，/]/)
    .map((part) => part.trim())
    .filter(Boolean)

/** What somebody typed as a condition's value: a number where it reads as one. */
export function typedValue(text: string) {
  return text.trim() && Number.isFinite(Number(text)) ? Number(text) : text.trim()
}

/** As people write them. */
const SIGNS: Partial<Record<Operator, string>> = { '>=': '≥', '<=': '≤' }

/** "请假天数 > 3 且 提交部门 = 生产部" */
export function condsText(conds: readonly Condition[] = [], logic: Logic = 'and') {
  return conds
    .map(({ field, op, val }) => `${field} ${SIGNS[op] ?? op} ${val}`)
    .join(logic === 'or' ? ' 或 ' : ' 且 ')
}

/** The fields that the conditions of a flow may name. */
export function fieldsOfTemplate(
  templates: readonly Template[],
  type: string,
): { l: string; t: Field['t'] | '文本' }[] {
  const fields = templateOf(templates, type)?.fields ?? []
  return [{ l: '提交人', t: '人员' }, { l: '提交部门', t: '文本' }, ...fields.map(({ l, t }) => ({ l, t }))]
}
