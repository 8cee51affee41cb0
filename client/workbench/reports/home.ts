/** A summary of what stays on this device: the planner's schedule, its material store and the contract register. */
import { percent, roundedYuan, sum } from '../../../api/money'
import { button, card, notes } from '../../kit/page'
import { today, todayShort } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { kpi, kpis } from '../../kit/records'
import { drawUnlocked } from '../../production/orders/schedule/on-this-device'
import { LOCAL_MATERIALS, PLANNED_ORDERS } from '../../production/orders/schedule/records'
import { CONTRACTS, isCarriedOut } from '../../sales/customers/contracts/register-rows'
import { csvDownload } from '../../shell/session/reports'
import { to, show } from '../../shell/routing/routing'
import { companysOwn } from '../../shell/storage/only-here'

/**
 * The mark reaches the cards only; the exported file leaves it out.
 */
type Figure = [label: string, value: string | number, mark?: 'ok' | 'dn']
type Panel = [icon: string, title: string, figures: Figure[]]

/**
 * The lists are counted inside the callback, so each run of it shows them as they are then.
 */
export function vReportHome() {
  drawUnlocked(() => [
    { back: ['返回', () => show('vMine')], title: '📊 报表中心', sub: '生产 · 物料 · 合同 汇总' },
    companysOwn('📤 公司报表中心', to('vReports')),
    card(`统计截至 ${today()}`, button('⬇ 导出汇总 CSV', exportSummary)),
    panels().map(([icon, title, figures]) => figuresCard(`${icon} ${title}`, figures)),
    notes(
      '报表实时读取各模块本地数据（生产排程/物料库存/合同管理）',
      '点击「导出汇总 CSV」可下载带 BOM 的 CSV，Excel 直接打开',
      '排班/设备等其他模块数据可后续并入',
    ),
  ])
}

function figuresCard(title: string, figures: Figure[]) {
  return card(title, kpis(figures.map(([label, value, mark]) => kpi(label, value, '', '', mark))))
}

/**
 * Counts records in one of the given states: with '排产中' and '生产中', two orders of the first and one
 * of the second give 3.
 */
const inState = (list: readonly { st: string }[], ...states: string[]) =>
  list.filter(({ st }) => states.includes(st)).length

/**
 * Cards and export both take their figures from here. The export calls it anew, so its file may
 * differ from cards drawn before a change.
 */
function panels(): Panel[] {
  // The rate goes by quantity, not by orders: 100 done of 100 and none of 300 make 100 of 400,
  // though half the orders are finished. With nothing planned a dash avoids the division by 0.
  const [done, planned] = [sum(PLANNED_ORDERS, ({ done }) => done), sum(PLANNED_ORDERS, ({ qty }) => qty)]
  // Kept apart because Math.max of an empty list is -Infinity; the length is checked first.
  const prices = LOCAL_MATERIALS.map(({ price }) => price)
  const schedule: Figure[] = [
    ['工单总数', PLANNED_ORDERS.length],
    ['进行中', inState(PLANNED_ORDERS, '排产中', '生产中')],
    ['已完成', inState(PLANNED_ORDERS, '已完成'), 'ok'],
    ['已延期', inState(PLANNED_ORDERS, '已延期'), 'dn'],
    ['整体完成率', planned ? `${percent(done, planned)}%` : '—'],
  ]
  // Stock that just equals its warning level already counts as low.
  const materials: Figure[] = [
    ['物料种类', LOCAL_MATERIALS.length],
    ['库存总值', roundedYuan(sum(LOCAL_MATERIALS, ({ stock, price }) => stock * price))],
    ['库存预警', LOCAL_MATERIALS.filter(({ stock, warn }) => stock <= warn).length, 'dn'],
    ['价格较高', prices.length ? `${Math.max(...prices)} 元/单位` : '–'],
  ]
  const contracts: Figure[] = [
    ['合同总数', CONTRACTS.length],
    ['合同总额', roundedYuan(sum(CONTRACTS, ({ amt }) => amt))],
    ['执行中', CONTRACTS.filter((contract) => isCarriedOut(contract)).length],
    ['已完成', inState(CONTRACTS, '已完成'), 'ok'],
  ]
  return [
    ['🏭', '生产排程', schedule],
    ['📦', '物料库存', materials],
    ['📄', '合同管理', contracts],
  ]
}

function exportSummary() {
  const name = `报表汇总-${todayShort()}.csv`
  // Each line repeats its panel's title, since 已完成 occurs in two panels. Five, four and four
  // figures make 13 lines under the heading.
  const lines = panels().flatMap(([, title, figures]) =>
    figures.map(([label, value]) => [title, label, value]),
  )
  csvDownload(name, [['模块', '指标', '数值'], ...lines])
  return say(`已导出：${name}`)
}
