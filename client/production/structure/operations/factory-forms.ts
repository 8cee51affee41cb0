/** The dialogs in which the nodes of the factory tree are added and edited. */
import type { FactoryOperation, NewNode, NodeFields } from '../../../../api/production/structure/factories'
import type { ById } from '../../../../api/schemas'
import { button, sideBySide } from '../../../kit/page'
import type { Fields } from '../../../kit/fieldset'
import { field, form } from '../../../kit/form'
import { worded } from '../../../shell/words/industry-words'
import { apiPost } from '../../../shell/requests/rest'
import { redraw, show, isOpen } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { industryLabels } from './industries'

/** Which node is edited, or under which one it is added. */
type Place = Pick<NewNode, 'level' | 'factory_id' | 'workshop_id' | 'line_id'> & Partial<ById>

/**
 * The word and the name hint for each level that `openNodeForm` can handle. Operations are absent
 * because they have their own dialogs with many more fields.
 */
const PLACES = {
  factory: ['工厂', '如：一号厂区'],
  workshop: ['车间', worded('如：印刷车间')],
  line: ['产线', worded('如：1号印刷线')],
} as const

/**
 * Where a dialog leads after saving. An open tree is redrawn in place; from another page, such as
 * a line's, the tree is shown.
 */
export const toTree = () => (isOpen('vFactories') ? redraw() : show('vFactories'))

const text = (label: string, value?: string, hint?: string) => field.text(label, { value, hint, max: 100 })
const nameField = (label: string, value?: string, hint?: string) =>
  field.text(label, { value, hint, max: 100, required: '请填名称' })

/**
 * Adds or edits a factory, workshop or line. With `node` the fields start filled and the title
 * says edit; `place` must then carry the node's id, or the save would count as an addition.
 */
export function openNodeForm(
  place: Place & { level: keyof typeof PLACES },
  node?: { name: string; addr?: string; remark: string },
) {
  const [word, hint] = PLACES[place.level]
  // Only a factory has an address. At the other levels the condition is `false`, and spreading
  // that adds no field.
  const fields = {
    name: nameField(`${word}名称`, node?.name, hint),
    ...(place.level === 'factory' && { addr: text('地址', node?.addr, '可选') }),
    remark: text('备注', node?.remark, '可选'),
  }
  nodeDialog(`${node ? '编辑' : '添加'}${word}`, place, fields, toTree)
}

/**
 * Waits for the industry's own words before opening, so that the hints fit the trade. Each word
 * has its own default, so a partly filled set of labels works too.
 */
export async function addOperation(lineId: number) {
  const {
    op_word = '工序',
    op_example = '开料',
    equip_example = '切纸机',
    mat_example = '白卡纸',
    out_example = '纸板',
  } = await industryLabels()
  // The spread has to come first: the fields after it replace those of the same name, while the
  // figures and units stay as `operationFields` made them.
  const fields = {
    ...operationFields(),
    name: nameField(`${op_word}名称`, '', `如：${op_example}`),
    equip: text('设备', '', `如：${equip_example}`),
    mat_in: text('投入物料', '', `如：${mat_example}`),
    mat_out: text('产出物', '', `如：${out_example}`),
  }
  nodeDialog('添加工序', { level: 'op', line_id: lineId }, fields, toTree)
}

export function editOperation(op: FactoryOperation) {
  nodeDialog('编辑工序', { level: 'op', id: op.id }, operationFields(op), redraw)
}

function operationFields(op: Partial<FactoryOperation> = {}) {
  // Figures can't be negative. The hint is separate from the value, so a quantity of an operation
  // not yet saved starts unset even though 1 is shown as its hint.
  const figure = (label: string, value?: number, hint = '0') => field.number(label, { value, hint, min: 0 })
  return {
    name: nameField('工序名称', op.name),
    equip: text('设备', op.equip),
    mat_in: text('投入物料', op.mat_in),
    mat_in_qty: figure('投入数量', op.mat_in_qty, '1'),
    mat_in_unit: text('投入单位', op.mat_in_unit, 'kg'),
    mat_price: figure('材料单价', op.mat_price),
    mat_out: text('产出物', op.mat_out),
    mat_out_qty: figure('产出数量', op.mat_out_qty, '1'),
    mat_out_unit: text('产出单位', op.mat_out_unit, '件'),
    loss_rate: figure('损耗率%', op.loss_rate),
    energy_kwh: figure('能耗kWh', op.energy_kwh),
    man_hours: figure('人工工时h', op.man_hours),
    man_rate: figure('人工费率', op.man_rate),
  }
}

/**
 * The dialog behind all levels. The caller decides through `place` whether the node is new, and
 * through `next` what is drawn after a successful save.
 */
function nodeDialog(title: string, place: Place, fields: Fields, next: () => unknown) {
  const node = form(fields)
  const savePlace = () => {
    // The id is kept apart from the rest of the place. For an edit it goes in as the body's
    // identity; for an addition there is none, and the level and the parent's id say where the
    // node belongs.
    const { id, ...under } = place
    const body = node.body(id ? { id } : undefined, (values) => ({ ...under, ...textsOf(values) }))
    return saved(apiPost('/fac/save', body), { done: '已保存', next })
  }
  // An operation has many short fields.
  const laidOut = place.level === 'op' ? () => sideBySide(node.fields()) : undefined
  // The cancel button needs an arrow function: `box` has no value until `sheet` returns, so
  // reading `box.close` right here would throw.
  const box = node.sheet(title, '保存', savePlace, {
    as: 'box',
    laidOut,
    beside: button('取消', () => box.close()),
  })
}

/**
 * Turns the form's values into texts for the request: 12.5 becomes "12.5", 0 stays visible as "0",
 * and a field left blank becomes an empty text instead of the word "undefined".
 */
function textsOf(values: Record<string, unknown>) {
  const texts = Object.entries(values).map(([name, value]) => [name, String(value ?? '')])
  return Object.fromEntries(texts) as NodeFields
}
