/** What several screens of the work orders draw alike. */
import { type TemplateResult } from 'lit-html'
import { entrances, fmt, tag } from '../../kit/records'
import { round, yuan } from '../../../api/money'
import { DISPATCHING } from '../../../api/production/duties'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES, type WorkOrderState } from '../../../api/production/states'
import { html, button, locked } from '../../kit/page'
import { asOptions } from '../../kit/choices'
import { field } from '../../kit/form'
import { DEVICES } from '../../equipment/devices/records'
import { DEPTS } from '../../org/departments/departments'
import { asStored } from '../../shell/words/demo-words'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { backTo, type PlainScreen, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { LINES } from '../structure/records'
import './orders.css'

export const toList = (text = '返回工单') => backTo(text, 'vWorkOrders')

/** Where a sales order is sent to the floor. */
export const toDispatching = () =>
  may(DISPATCHING) ? to('vErp') : may('chain.edit') ? to('vChain', 'so') : undefined

/** The same for whoever finds nothing there yet. */
export function firstStep() {
  const open = toDispatching()
  return open ? button('去安排生产', open, 'small main') : html`<p>订单派工后出现在这里</p>`
}

export const titleLine = ({ no, prod }: Pick<WorkOrder, 'no' | 'prod'>) => `${no} · ${prod}`

export function statusTag({ st }: Pick<WorkOrder, 'st'>) {
  return tag(st, WORK_ORDER_STATES[st].tone)
}

/** A figure for each state of the work orders, in this order. The compiler asks for the one of a new state. */
export const ofEachState = (figures: Record<WorkOrderState, TemplateResult>) => Object.values(figures)

export const wholeYuan = (amount: number) => yuan(round(amount, 0))

export const costsLocked = (...lines: string[]) =>
  locked('成本数据仅管理层可见', ...lines, '需要查看请联系管理员开通「金额权限」。')

export type Entry = readonly [icon: string, title: string, text: string, screen: PlainScreen]

/** Ways into those screens that the user may open, in the industry's words. */
export function entries(list: readonly (Entry | false)[]) {
  return entrances(
    ...list
      .filter((each) => each !== false)
      .map(([icon, title, text, screen]) => [icon, worded(title), worded(text), to(screen)] as const),
  )
}

/** How a report went: it has added less to the progress than was entered where the rest was known, or perhaps nothing. */
export function reportDone(entered: number, counted: number, unit = '', of = '') {
  const withUnit = (qty: number) => [fmt(round(qty, 6)), unit].filter(Boolean).join(' ')
  const what = of && `${of} `
  const isCut = round(entered - counted, 6) > 0
  if (isCut && round(counted, 6) <= 0) return `都已报过，进度不变\n${what}填报 ${withUnit(entered)}`
  const cut = isCut ? `（填报 ${withUnit(entered)}，已报过或超出计划的不计入进度）` : ''
  return `报工成功\n${what}本次 ${withUnit(isCut ? counted : entered)}${cut}`
}

/** A choice that begins with its first entry. */
export function firstOf(label: string, choices: readonly (string | readonly [key: string, text: string])[]) {
  return field.select(label, [...new Set(choices)], { value: [choices[0]].flat()[0], required: true })
}

/** The system's own words as choices. Demonstration rows keep the printing words, and every device puts them its way. */
export function inOwnWords(words: readonly string[]) {
  const choices = words.map((word) => [asStored(word), worded(word)] as const)
  // Another industry may have one word for two of them.
  return choices.filter(([, text], at) => choices.findIndex(([, each]) => each === text) === at)
}

export const machineChoices = () =>
  isDemoCompany()
    ? inOwnWords(['#01 胶印', '#02 烫金', '#03 模切', '#04 装订'])
    : namedOr([...LINES.flatMap(({ machines }) => machines), ...DEVICES.map(({ name }) => name)])

/** Work goes to the teams of the lines, or to a department. */
export function teamChoices() {
  if (isDemoCompany()) return inOwnWords(['印刷一班', '印刷二班', '烫金班', '模切班', '装订班'])
  const teams = namedOr(LINES.map(({ team }) => team))
  const named = new Set(teams.map(([team]) => team))
  return [...teams, ...asOptions(DEPTS.map(({ n }) => n).filter((name) => !named.has(name)))]
}

/** A real company chooses among what its lines name. */
function namedOr(named: string[]) {
  const own = [...new Set(named)].filter((name) => name && name !== '—')
  return asOptions(own.length ? own : ['—'])
}

/** A quantity above 0; `refusal` is what the user reads otherwise. */
export function quantityField(
  label: string,
  refusal: string,
  options: { value?: number; hint?: string; note?: string },
) {
  return field.number(label, { ...options, required: refusal, check: (qty) => qty <= 0 && refusal })
}

/** Beside the hours of work that nobody reports step by step. */
export const HOURS_COST = '计入工单的人工成本，多人的请合计'

export const UNPRICED = '部分物料没有报价，原料档案里也没有单价，未计入材料成本'

/** What costing reckons for a work order: material, labour, energy and overhead. */
export const FULL_COST = '总成本（料+工+费）'

export const ratesLocked = () => costsLocked(worded('材料成本、人工费率、机台费率、毛利属于敏感数据。'))
