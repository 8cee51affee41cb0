/** What several screens of the material side draw alike. */
import { type TemplateResult } from 'lit-html'
import { round } from '../../../api/money'
import type { AssemblyRouting, FinishedGood } from '../../../api/production/materials/assembly/routings'
import type { RunState } from '../../../api/production/materials/running/rules'
import { fmt, toned } from '../../kit/records'
import { html, button, panel, empty, type View } from '../../kit/page'
import { backTo, to } from '../../shell/routing/routing'
import { may } from '../../shell/session/user'
import { MATERIALS } from '../../warehouse/materials/records'
import { RUN_COLOURS } from './records'
import '../../warehouse/warehouse.css'
import './materials.css'

export const toMes = () => backTo('返回 MES 生产', 'vMes')
export const toLineWork = () => backTo('返回线边仓作业', 'vLineWork')
export const toMaster = () => backTo('返回原料档案', 'vMaterials')

/** With exactly so many decimals. */
export function fixed(value: number, digits: number) {
  return round(value, digits).toLocaleString('zh-CN', {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
}

export const money = (yuan: number, digits = 2) => `¥${fixed(yuan, digits)}`

/** In whole yuan, but what goes into one loaf costs cents. */
export const costText = (yuan: number) => money(yuan, yuan < 100 ? 2 : 0)

/** With a "+" before what is above 0. */
export const plus = (value: number) => `${value > 0 ? '+' : ''}${fmt(value)}`

/** The price of a material in the master, and a figure that follows from such prices: hidden without the right. */
export const masterPrice = (sku: string) => MATERIALS.by('sku').get(sku)?.price ?? 0
export const priced = (figure: string) => (may('prices') ? figure : '🔒')

export const goodsChoices = (goods: readonly FinishedGood[]) =>
  goods.map(({ sku, name }) => [sku, `${sku} · ${name}`] as const)

/** What an assembly routing puts together in an hour. */
export const hourly = ({ prod, speed }: AssemblyRouting, goods: readonly FinishedGood[]) =>
  `${fmt(speed)} ${goods.find(({ sku }) => sku === prod)?.unit ?? '件'}/小时`

const enterRecipe = () => button('录入产品用料（BOM）', to('vCostSheet'), 'small main')

export const noRegister = (): TemplateResult =>
  panel(empty('暂无可组装的成品', [enterRecipe(), button('成品组装入库', to('vAsmNew'), 'small')]))

export const noRecipes = (): TemplateResult => panel(empty('暂无 BOM 配方', enterRecipe()))

export const stateDot = (st: RunState) => toned(`● ${st}`, RUN_COLOURS[st])

/** A step's state in small print: only running stands out. */
export const runningOrNot = (st: RunState) => toned(st, st === '运行' && 'green')

export const lacking = (gap: number) => (gap > 0 ? toned(`缺 ${fmt(gap)}`, 'red') : toned('充足', 'green'))

/** Lines one below the other. */
export const stacked = (...lines: View[]) => lines.map((line) => html`<div>${line}</div>`)

/** A heading and its lines, for a callout. */
export const headed = (title: View, ...lines: View[]) => [html`<b>${title}</b>`, stacked(...lines)]

/** A cell that wraps, so that the figures beside it stay in sight. */
export const nameCell = ({ name }: { name: string }) => html`<span class="wraps">${name}</span>`
