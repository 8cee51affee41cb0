/** The management's cockpit: risks first, then the company's figures, then the ways to their details. */
import type { Cockpit, Named } from '../../../api/workbench/cockpit'
import { today } from '../../kit/dates'
import { entrances, fmt, kpis, tag, row, rows, kpi, rateText } from '../../kit/records'
import { callout, card, locked, type View } from '../../kit/page'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, to, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { isDemoCompany } from '../../shell/storage/lists'
import { inLargeUnit, percent, sum } from '../../../api/money'
import { isDueSoon } from '../../../api/sales/customers/contract-rules'
import { goodRate, together, type Tried } from '../../../api/warehouse/units'
import { checkedEver, QUALITY_LOG } from '../../equipment/quality/records'
import { amountsText, kpiOf } from '../../kit/amounts'
import {
  FINISHED_GOODS,
  isLocked,
  PLANNED_ORDERS,
  SEMI_FINISHED,
} from '../../production/orders/schedule/records'
import { CONTRACTS, daysToEnd, isCarriedOut } from '../../sales/customers/contracts/register-rows'
import { made } from '../../shell/words/industry-words'

/**
 * The right is checked before anything is requested, so others get the locked page and `/cockpit`
 * is not called for them. For an administrator `service` loads the figures and hands them to
 * `content`, where one answer feeds all sections. Parts that have nothing to show return `false`
 * or an empty list.
 */
export function vExecDash(): void | Promise<void> {
  const head = {
    title: '📊 管理层驾驶舱',
    sub: `全局经营 · 生产 · 库存 · 数据安全 ｜ ${today()}`,
  } as const
  if (!may({ role: 'admin', module: 'dashboard' })) return drawPage(head, locked('管理层驾驶舱仅管理层可见'))
  return service({
    head,
    load: () => apiGet('/cockpit'),
    content: (figures) => [
      callout(
        'ℹ️ 数据来源：订单 / 合同 / 客户 / 工单 / 产线 / 设备 / 库存 / 账号 / 审计日志等业务模块实时汇总，随业务操作即时更新，非静态示例值。',
      ),
      riskList(figures),
      section('全局经营分析', business(figures)),
      section('生产情况', production(figures)),
      section('库存健康度', stockHealth(figures)),
      toReplenish(figures),
      section('组织活跃度（近 7 天）', activity(figures)),
      section('数据安全', security(figures)),
      isDemoCompany() && demoBaseline(),
      card(
        '快速下钻',
        entrances(
          ['📋', '经营明细', '订单 / 客户 / 合同', to('vErp')],
          ['🏭', '生产明细', '排程 / 工单 / 质检', to('vMes')],
          ['📦', '库存明细', '物料 / 成品 / 盘点', to('vWms')],
          ['🔐', '审计日志', '操作留痕', to('vAuditLog')],
        ),
      ),
    ],
  })
}

/**
 * An empty array gives no card at all, heading included. Entries that are `undefined` or `false`
 * are dropped afterwards, so a builder may write `sales && kpi(...)` without caring for gaps.
 */
function section(title: string, cards: View[]) {
  return cards.length > 0 && card(title, kpis(cards.filter(Boolean)))
}

/**
 * The number in the heading counts kinds of risk, not items: three broken devices and five goods
 * that run low make 2.
 */
function riskList(figures: Cockpit) {
  const found = risks(figures)
  if (!found.length) return false
  return card(
    `⚠ 风险预警 ${found.length} 项`,
    rows(found, (risk) => row({ ...risk, edge: 'red' })),
  )
}

/**
 * At most six goods are listed, while the risk list above names the full count. With nine low
 * goods it says 9 and this card shows the first six, each leading to the same screen.
 */
function toReplenish({ stock }: Cockpit) {
  if (!stock?.low.length) return false
  const lines = stock.low.slice(0, 6).map((low) => {
    const { qty, min, unit } = low
    return row({
      title: low.name,
      end: `${fmt(qty)}${unit} / 安全 ${fmt(min)}${unit}`,
      open: to('vReplenish'),
    })
  })
  return card('⚠ 待补货物料', rows(lines))
}

/** Nothing measures these, so no other company sees them. */
function demoBaseline() {
  // The keys are the titles on the page and are drawn in the order in which they stand here.
  const marks = {
    数据库自动备份: '✓ 每日执行',
    操作审计留痕: '✓ 全量记录',
    敏感数据加密: '✓ 手机号等脱敏',
    权限分级: '✓ 管理层/中层/员工',
    登录保护: '✓ 失败锁定 + 验证码',
  }
  return card(
    '🔐 安全基线',
    rows(Object.entries(marks), ([title, mark]) => row({ title, end: tag(mark, 'green') })),
    '演示数据',
  )
}

/** Those that are left out stand as `undefined`. */
type Cards = (View | undefined)[]

/**
 * Both return a class for the card, or an empty string for none. `danger` takes any value, so a
 * bare count will do: 0 gives no colour, 2 does.
 */
const warning = (holds: boolean) => (holds ? 'wn' : '')
const danger = (holds: unknown) => (holds ? 'dn' : '')
/**
 * Marks a figure that includes entries from this device. Callers pass the number of such entries,
 * and 0 adds nothing.
 */
const partly = (isOnDevice: unknown) => (isOnDevice ? ' · 含本机记录' : '')

/** A figure of the planner's own schedule. While the vault is locked its lists only look empty. */
const onDevice = (label: string, value: number, unit: string, note: string) =>
  isLocked() ? kpi(label, '—', '', '在数据保险箱中') : kpi(label, fmt(value), unit, `${note} · 本机`)

/**
 * Builds one tuple per kind of risk, with its count first, and keeps those whose count is not 0.
 * The order of the tuples is the order on the page.
 */
function risks({ faultyDevices, stock, contracts, accounts }: Cockpit) {
  // `stock` and `contracts` may be missing from the answer; they then count as nothing low and
  // nothing due, and the other risks still appear.
  const low = stock?.low ?? []
  // Contracts kept on this device are unknown to the back end, so whether they end soon is worked
  // out here and they are added to its list.
  const dueOnDevice = CONTRACTS.filter((contract) => isDueSoon(daysToEnd(contract)))
  const due = [...(contracts?.due ?? []), ...dueOnDevice]
  // The screen for contracts depends on where they come from. If the back end reports at least
  // one, `vContractsDue` opens; if all of them are on this device, `vContractsHub` does. The count
  // covers both: 1 from the back end and 2 from here read 3 份.
  const all = [
    [faultyDevices.length, `设备故障 ${faultyDevices.length} 台`, names(faultyDevices), 'vDevices'],
    [low.length, `库存低于安全线 ${low.length} 项`, names(low), 'vReplenish'],
    [
      due.length,
      `合同 30 天内到期 ${due.length} 份`,
      names(due) + partly(dueOnDevice.length),
      contracts?.due.length ? 'vContractsDue' : 'vContractsHub',
    ],
    [accounts.stopped, `账号停用 ${accounts.stopped} 个`, '请在账号管理中复核权限', 'vAccount'],
  ] as const
  return all
    .filter(([count]) => count)
    .map(([, title, text, screen]) => ({ title, text, open: () => show(screen) }))
}

/** Hundreds of names would push the figures off the screen. */
const MOST_NAMES = 20

/**
 * 等 is added only when something was cut: 20 names stand in full, 21 show the first 20 and 等.
 */
const names = (list: Named[]) =>
  list
    .slice(0, MOST_NAMES)
    .map(({ name }) => name)
    .join('、') + (list.length > MOST_NAMES ? ' 等' : '')

/**
 * A section missing from the answer leaves `undefined` in place of its cards, which `section`
 * drops.
 */
function business({ sales, contracts, customers, work }: Cockpit): Cards {
  // Amounts and running contracts are the back end's plus those on this device. The card itself
  // still depends on `contracts`, so device entries alone do not bring it up.
  const amount = sum([contracts?.amount ?? 0, ...CONTRACTS.map(({ amt }) => amt)])
  const running = (contracts?.running ?? 0) + CONTRACTS.filter((contract) => isCarriedOut(contract)).length
  // The 0 only satisfies the type, as no card uses it without `work`. With orders, 5 finished of
  // 10 is 50% and warns below 60; with none the card shows a dash, and `total > 0` keeps it from
  // warning.
  const rate = work ? percent(work.finished, work.total) : 0
  return [
    sales && kpi('累计回款', ...inLargeUnit(sales.received), `已收款笔数 ${sales.payments}`),
    sales && kpi('在手订单额', ...inLargeUnit(sales.inHand), `未完成 ${sales.open} 单`),
    contracts && kpi('合同总额', ...inLargeUnit(amount), `执行中 ${running} 份${partly(CONTRACTS.length)}`),
    customers && kpi('客户总数', fmt(customers.count), '家', `A 级客户 ${customers.gradeA} 家`),
    work &&
      kpi(
        '工单完成率',
        rateText(rate, work.total),
        '',
        `${work.finished} / ${work.total} 单`,
        warning(work.total > 0 && rate < 60),
      ),
    work && onDevice('生产工单', PLANNED_ORDERS.length, '单', '排程在册'),
  ]
}

function production({ work, lines, oee, faultyDevices, quality }: Cockpit): Cards {
  // Only the demonstration's lines have an output of their own, and no line measures its efficiency.
  const isDemo = isDemoCompany()
  // The first and fourth cards have two sources: the demonstration takes them from `lines`, other
  // companies from the last process step and from `oee`. A missing `oee` means that nothing was
  // recorded and gives a dash, whereas a measured 0 is shown and warns like any value below 70.
  return [
    isDemo && lines
      ? kpi('今日产量', lines.out.toFixed(1), '万印', `产能 ${lines.cap} 万印/日`)
      : work && kpiOf('今日产量', made(work.output), '末道工序完成数'),
    work && kpi('在产工单', fmt(work.running), '单', '生产中'),
    lines &&
      kpi(
        '运行产线',
        `${lines.running}/${lines.count}`,
        '条',
        '产线状态',
        warning(lines.running < lines.count),
      ),
    isDemo && lines
      ? kpi('平均稼动率', lines.util, '%', '设备综合效率', warning(lines.util < 70))
      : oee === undefined
        ? kpi('平均稼动率', '—', '', '暂无报工或停机记录')
        : kpi('平均稼动率', oee, '%', '设备综合效率', warning(oee < 70)),
    kpi('设备故障', faultyDevices.length, '台', '故障+维修中', danger(faultyDevices.length)),
    quality && passRate(quality),
  ]
}

/**
 * The amounts inspected are kept apart by unit for the note, but the rate is a single number. 200
 * good pieces of 200 and 9 good kilograms of 10, one report each, come to 95%, which is below 98
 * and warns.
 */
function passRate(counted: Tried[]) {
  const tried = checkedEver(counted)
  const amounts = together(tried.map(({ all: qty, unit }) => ({ qty, unit })))
  // This must come before the rate: without a single inspection there is nothing to divide by, and
  // the card says so with a dash.
  if (!amounts.length) return kpi('质检合格率', '—', '', '暂无质检记录')
  const rate = goodRate(tried)
  return kpi(
    '质检合格率',
    rate,
    '%',
    `抽检 ${amountsText(amounts)}${partly(QUALITY_LOG.length)}`,
    warning(rate < 98),
  )
}

function stockHealth({ stock }: Cockpit): Cards {
  // The empty list makes `section` leave out the heading as well.
  if (!stock) return []
  const { kinds, low, value, finishedGoods } = stock
  // A `value` of `undefined` drops its card, while 0 is a real total and is shown. For finished
  // lots the quantities are added up; if they come to 0 the number of entries stands in, so two
  // entries without a quantity read 2.
  return [
    kpi('库存品类', fmt(kinds), '项', '物料+成品'),
    kpi('低于安全线', low.length, '项', '需补货', danger(low.length)),
    value === undefined ? undefined : kpi('库存总值', ...inLargeUnit(value), '按物料单价估算'),
    kpiOf('成品库存', finishedGoods, '仓库在库'),
    onDevice('半成品', SEMI_FINISHED.length, '批', '线边仓'),
    onDevice('成品批次', sum(FINISHED_GOODS, ({ qty }) => qty) || FINISHED_GOODS.length, '批', '成品仓'),
  ]
}

function activity({ people: { employees, active, depts, activeDepts }, leave }: Cockpit): Cards {
  // 12 active of 30 employees are 40%, which lies under 50 and colours both the card with the head
  // count and the one with the rate.
  const [rate, deptRate] = [percent(active, employees), percent(activeDepts, depts)]
  return [
    kpi('活跃员工', active, '人', `在职 ${employees} 人 · 活跃率 ${rate}%`, warning(rate < 50)),
    kpi('活跃部门', activeDepts, '个', `共 ${depts} 个部门`, warning(deptRate < 50)),
    kpi('员工活跃率', rate, '%', '近 7 天有登录或考勤', warning(rate < 50)),
    kpi('部门活跃率', deptRate, '%', '有活跃员工的部门占比', warning(deptRate < 50)),
    leave && kpi('本月请假', leave.days, '天', `已批准 · ${leave.people} 人`),
  ]
}

function security({ accounts, audit, backups }: Cockpit): Cards {
  // More than three managers' accounts warn: 3 do not, 4 do. The backup cards are spread into the
  // list because each branch yields two. The demonstration shows fixed words there, other
  // companies their real count. The first 16 characters of a written date and time reach as far as
  // the minutes.
  return [
    kpi('账号总数', accounts.count, '个', `启用 ${accounts.enabled} 个`),
    kpi('管理层账号', accounts.admins, '个', '高权限', warning(accounts.admins > 3)),
    kpi('普通员工账号', accounts.staff, '个', '受限权限'),
    kpi('审计日志', fmt(audit.count), '条', `今日 ${audit.ofDay} 条`),
    ...(isDemoCompany()
      ? [kpi('数据备份', '每日', '自动', '凌晨 2:20 / 3:30'), kpi('备份状态', '正常', '', '本地 + 云端双份')]
      : [
          kpi('数据备份', backups.count, '份', '设备数据的云端备份'),
          backups.newest
            ? kpi('备份状态', '已备份', '', `最近 ${backups.newest.slice(0, 16)}`)
            : kpi('备份状态', '未备份', '', '还没有云端备份'),
        ]),
  ]
}
