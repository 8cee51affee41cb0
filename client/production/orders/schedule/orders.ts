/** What a planner does to the schedule's orders. */
import { ask } from '../../../kit/dialogs'
import { ymd } from '../../../kit/dates'
import { field, form } from '../../../kit/form'
import { toast } from '../../../kit/page'
import { asStored } from '../../../shell/words/demo-words'
import { worded } from '../../../shell/words/industry-words'
import { loadLists } from '../../../shell/requests/mirrors'
import { here } from '../../../shell/routing/routing'
import { remove } from '../../../shell/storage/only-here'
import { DEVICES } from '../../../equipment/devices/records'
import { firstOf } from '../fields-and-marks'
import { finish } from './on-this-device'
import {
  addFinished,
  addSemiFinished,
  FINISHED_GOODS,
  LOCAL_MATERIALS,
  moveMaterial,
  nextNo,
  PLANNED_ORDERS,
  saveAll,
  saveMaterials,
  SEMI_FINISHED,
} from './records'
import type { PlannedOrder, ScheduleStatus } from './types'

const GONE = '未找到工单'

const OPERATIONS = ['印刷', '烫金', '模切', '装订', '裁切', '烘干']
const REASONS = ['原料缺料', '设备故障', '人员不足', '客户改单', '质量返工', '产能冲突', '其他']

/**
 * After the first step the states go round: 生产中, 已完成, 已延期 and again 生产中. No entry leads back to
 * 排产中. The Record type demands an entry for each status, so a new one can't be forgotten here.
 */
export const NEXT_STATUS: Record<ScheduleStatus, ScheduleStatus> = {
  排产中: '生产中',
  生产中: '已完成',
  已完成: '已延期',
  已延期: '生产中',
}

/**
 * The devices are loaded before the form is built, because its choices are fixed from the list at
 * that point. If the list is empty, one sample device is offered instead.
 */
export async function openOrderForm() {
  await here(loadLists(DEVICES))
  const entry = form({
    product: field.text('产品名称 *', { hint: worded('如 精装画册 A4'), max: 60 }),
    qty: field.number('数量 *', { hint: '如 20000', whole: true }),
    due: field.text('交期 *', { hint: '如 12-10', max: 40 }),
    dev: firstOf(
      '关联设备',
      DEVICES.length ? DEVICES.map(({ id, name }) => [id, `${id} ${name}`]) : [asStored('EQ-01 印刷机')],
    ),
    line: firstOf('工序类型', OPERATIONS.map(asStored)),
    mat: field.select(
      '关联物料（报工自动扣库存）',
      LOCAL_MATERIALS.map(({ name }) => name),
      { none: '不关联' },
    ),
    outputType: field.select('产出类型（半成品入线边仓 / 成品入成品仓）', ['成品', '半成品', '纯消耗'], {
      value: '成品',
      none: false,
    }),
    note: field.text('备注', { hint: '客户/交期要求等', max: 200 }),
  })
  // Without a chosen material, mat becomes an empty string, which saveReport takes as "consumes
  // nothing". Testing qty against undefined also narrows its type for addOrder.
  entry.sheet('＋ 新建生产工单', '创建工单', ({ qty, mat = '', ...values }, box) => {
    if (!values.product || qty === undefined || !values.due) return toast('请填写产品、数量、交期', false)
    return finish(box, addOrder({ ...values, qty, mat }), '工单已创建')
  })
}

/**
 * Builds the code from year, month and number: a day written 2031-04-09 and number 5 give
 * WO-3104-005. Numbers above 999 simply grow longer, as padStart only fills up.
 */
export function addOrder(entered: Omit<PlannedOrder, 'no' | 'code' | 'done' | 'st' | 'created'>) {
  const codeOf = (no: number) => `WO-${ymd().slice(2, 7).replace('-', '')}-${String(no).padStart(3, '0')}`
  // The goods of a deleted order keep its code, and must not pass for the new order's.
  const inUse = new Set([...FINISHED_GOODS, ...SEMI_FINISHED].map(({ code }) => code))
  // The next number is one above the highest in the list, so deleting the newest order frees its
  // number. The loop then steps past each number whose code is still on goods: with order 5
  // deleted and its goods in store, the new order becomes 6. Number and code rise together.
  let no = nextNo(PLANNED_ORDERS)
  while (inUse.has(codeOf(no))) no++
  PLANNED_ORDERS.unshift({ ...entered, no, code: codeOf(no), done: 0, st: '排产中', created: ymd() })
  return saveAll(PLANNED_ORDERS)
}

/**
 * Changes the status alone; the reported quantity, materials and goods stay as they are. The
 * fallback serves a stored status that the table doesn't have.
 */
export function advance(order: PlannedOrder) {
  const held = PLANNED_ORDERS.now(order)
  if (held) held.st = NEXT_STATUS[held.st] ?? '生产中'
  PLANNED_ORDERS.save()
}

/**
 * What the order's reports consumed is not given back, and the goods they posted remain under its
 * code.
 */
export async function deleteOrder(order: PlannedOrder) {
  if (await ask('确认删除该工单？')) remove(PLANNED_ORDERS, order)
}

/**
 * Keeps one text per order, so a later reason replaces the earlier one. The status is not touched.
 */
export function askReason(order: PlannedOrder) {
  const entry = form({
    reason: firstOf('主要原因', REASONS),
    more: field.text('补充说明', { hint: '可选', max: 200 }),
  })
  entry.sheet(`⚠ 延期原因 · ${order.product}`, '保存原因', ({ reason, more }, box) => {
    const held = PLANNED_ORDERS.now(order)
    if (!held) return toast(GONE, false)
    held.delayReason = more ? `${reason} · ${more}` : reason
    return finish(box, saveAll(PLANNED_ORDERS), '延期原因已保存')
  })
}

/**
 * The number entered is the total so far, not the addition, and starts from what is already
 * reported. A fraction is cut off, 8999.9 to 8999, and a negative number becomes 0. After a
 * refusal the box is not closed here.
 */
export function openReport(order: PlannedOrder) {
  const label = `${order.outputType === '纯消耗' ? '消耗数量' : '已完成数量'}（总 ${order.qty}）`
  const entry = form({ total: field.number(label, { value: order.done, hint: '输入已完成数量' }) })
  entry.sheet(`✔ 完成报工 · ${order.product}`, '保存报工', ({ total }, box) => {
    if (total === undefined) return toast('请输入数量', false)
    const booked = saveReport(order, Math.max(Math.trunc(total), 0))
    if ('refusal' in booked) return toast(booked.refusal, false)
    return finish(box, booked.isKept, booked.consumed ? '报工已保存 · 已扣物料' : '报工已保存')
  })
}

/** Books an order's new total: what it adds is consumed and posted, whole or not at all. */
export function saveReport(
  reported: PlannedOrder,
  total: number,
): { refusal: string } | { isKept: boolean; consumed: boolean } {
  // Each refusal comes before the first change, so a refused report leaves order, material and
  // goods untouched.
  const order = PLANNED_ORDERS.now(reported)
  if (!order) return { refusal: GONE }
  const added = total - order.done
  if (added < 0) return { refusal: '数量不能小于已报工' }
  // The material is found by name, and the first match is taken. If nothing was added, none is
  // set, or the name is gone, there is no material and the report goes through without
  // consumption.
  const material = added && order.mat ? LOCAL_MATERIALS.find(({ name }) => name === order.mat) : undefined
  if (material && material.stock < added)
    return { refusal: `物料 ${material.name} 库存不足（剩 ${material.stock} ${material.unit}）` }

  // Reaching or passing the planned quantity completes the order: 9000 of 8500 is 已完成. Below it
  // the status stays, so an order that is 已延期 remains so.
  Object.assign(order, { done: total, preDone: total, st: total >= order.qty ? '已完成' : order.st })
  const kept = [saveAll(PLANNED_ORDERS)]
  if (material) {
    moveMaterial(material, 'out', added, `工单 ${order.code} 报工领料`)
    kept.push(saveMaterials())
  }
  // Only the addition is posted, so sending the same total twice adds no goods. An order without
  // an output type goes to the finished goods. The stores are saved one by one, and isKept is true
  // only if all of them were kept.
  const post = order.outputType === '半成品' ? addSemiFinished : addFinished
  if (added && order.outputType !== '纯消耗') kept.push(post(order.product, order.code, added))
  return { isKept: kept.every(Boolean), consumed: material !== undefined }
}
