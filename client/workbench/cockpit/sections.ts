/** The cockpit's figures: what the back end has counted, joined with the lists that stay on this device. */
import { inLargeUnit, percent, sum } from '../../../api/money'
import { isDueSoon } from '../../../api/sales/customers/contract-rules'
import { goodRate, together, type Tried } from '../../../api/warehouse/units'
import type { Cockpit, Named } from '../../../api/workbench/cockpit'
import { checkedEver, QUALITY_LOG } from '../../equipment/quality/records'
import { amountsText, kpiOf } from '../../kit/amounts'
import { fmt, kpi, rateText } from '../../kit/records'
import type { View } from '../../kit/page'
import {
  FINISHED_GOODS,
  isLocked,
  PLANNED_ORDERS,
  SEMI_FINISHED,
} from '../../production/orders/schedule/records'
import { CONTRACTS, daysToEnd, isCarriedOut } from '../../sales/customers/contracts/register-rows'
import { made } from '../../shell/words/industry-words'
import { show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'

/** Those that are left out stand as `undefined`. */
type Cards = (View | undefined)[]

/**
 * Class names for a card, empty when the condition does not hold. `warning` insists on a boolean,
 * so callers have to write out their limit.
 */
const warning = (holds: boolean) => (holds ? 'wn' : '')
/**
 * Accepts a count as it is: 0 leaves the card plain, anything above colours it.
 */
const danger = (holds: unknown) => (holds ? 'dn' : '')
/**
 * Appended to a note or a list of names when part of the figure comes from this device. The
 * callers hand over the length of a local list, so an empty one adds no text.
 */
const partly = (isOnDevice: unknown) => (isOnDevice ? ' · 含本机记录' : '')

/** A figure of the planner's own schedule. While the vault is locked its lists only look empty. */
const onDevice = (label: string, value: number, unit: string, note: string) =>
  isLocked() ? kpi(label, '—', '', '在数据保险箱中') : kpi(label, fmt(value), unit, `${note} · 本机`)

/**
 * Returns rows ready for drawing: title, text and a function that opens the screen where the
 * matter is dealt with. An empty array means that there is no risk, and the caller decides what to
 * show then.
 */
export function risks({ faultyDevices, stock, contracts, accounts }: Cockpit) {
  const low = stock?.low ?? []
  // The back end counts its own contracts; those in `CONTRACTS` live on this device, so their days
  // to the end are checked here.
  const dueOnDevice = CONTRACTS.filter((contract) => isDueSoon(daysToEnd(contract)))
  const due = [...(contracts?.due ?? []), ...dueOnDevice]
  // `as const` keeps each tuple's places and the screen names as literal types, so that the
  // destructuring below and `show` get exact types. Contracts lead to the list of due ones only if
  // the back end has some; when just the device has any, the general contract screen opens.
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
  // The count serves only as the filter, where 0 is falsy, and is skipped when the tuple is taken
  // apart.
  return all
    .filter(([count]) => count)
    .map(([, title, text, screen]) => ({ title, text, open: () => show(screen) }))
}

/** Hundreds of names would push the figures off the screen. */
const MOST_NAMES = 20

/**
 * The text is bounded, not the count: with 25 low goods the title says 25, and 20 names are
 * followed by 等.
 */
const names = (list: Named[]) =>
  list
    .slice(0, MOST_NAMES)
    .map(({ name }) => name)
    .join('、') + (list.length > MOST_NAMES ? ' 等' : '')

/**
 * Each card hangs on its own section of the answer, so a company without `sales` still sees its
 * customers and orders.
 */
export function business({ sales, contracts, customers, work }: Cockpit): Cards {
  // The back end's total and the amounts on this device are added before the conversion to a large
  // unit, so the rounded display does not affect the sum.
  const amount = sum([contracts?.amount ?? 0, ...CONTRACTS.map(({ amt }) => amt)])
  const running = (contracts?.running ?? 0) + CONTRACTS.filter((contract) => isCarriedOut(contract)).length
  // Finished orders as a share of all: 7 of 10 is 70% and stays plain, 5 of 10 is 50% and warns.
  // With no orders at all, `total > 0` holds the warning back, as nothing is late.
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

/**
 * Takes the output and the efficiency from `lines` in the demonstration only; otherwise they come
 * from `work` and `oee`. The card for broken devices needs no optional section, so the list is not
 * empty even for a company without orders, lines or inspections.
 */
export function production({ work, lines, oee, faultyDevices, quality }: Cockpit): Cards {
  // Only the demonstration's lines have an output of their own, and no line measures its efficiency.
  const isDemo = isDemoCompany()
  // The comparison with `undefined` matters: an `oee` of 0 was measured and must appear as 0% with
  // a warning, not as a dash.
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
 * `all` is renamed to `qty` because `together` adds up amounts by that name, one sum per unit.
 * Those sums serve the note and the check for emptiness; the rate is worked out from the records
 * themselves.
 */
function passRate(counted: Tried[]) {
  const tried = checkedEver(counted)
  const amounts = together(tried.map(({ all: qty, unit }) => ({ qty, unit })))
  // Leaves before `goodRate` is asked for the share of nothing.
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

/**
 * Without `stock` the list is empty, so the local figures at its end are left out too, even if
 * this device has some.
 */
export function stockHealth({ stock }: Cockpit): Cards {
  if (!stock) return []
  // `value` may be missing on its own and then loses only its card. The test is for `undefined`,
  // so a stock worth 0 keeps it.
  const { kinds, low, value, finishedGoods } = stock
  return [
    kpi('库存品类', fmt(kinds), '项', '物料+成品'),
    kpi('低于安全线', low.length, '项', '需补货', danger(low.length)),
    value === undefined ? undefined : kpi('库存总值', ...inLargeUnit(value), '按物料单价估算'),
    kpiOf('成品库存', finishedGoods, '仓库在库'),
    onDevice('半成品', SEMI_FINISHED.length, '批', '线边仓'),
    onDevice('成品批次', sum(FINISHED_GOODS, ({ qty }) => qty) || FINISHED_GOODS.length, '批', '成品仓'),
  ]
}

/**
 * Both rates are computed once and used twice: 4 active of 10 employees give 40%, below the limit
 * of 50, and the two cards about employees warn together. `leave` is optional and adds the last
 * card.
 */
export function activity({ people: { employees, active, depts, activeDepts }, leave }: Cockpit): Cards {
  const [rate, deptRate] = [percent(active, employees), percent(activeDepts, depts)]
  return [
    kpi('活跃员工', active, '人', `在职 ${employees} 人 · 活跃率 ${rate}%`, warning(rate < 50)),
    kpi('活跃部门', activeDepts, '个', `共 ${depts} 个部门`, warning(deptRate < 50)),
    kpi('员工活跃率', rate, '%', '近 7 天有登录或考勤', warning(rate < 50)),
    kpi('部门活跃率', deptRate, '%', '有活跃员工的部门占比', warning(deptRate < 50)),
    leave && kpi('本月请假', leave.days, '天', `已批准 · ${leave.people} 人`),
  ]
}

/**
 * The accounts and the audit log are the same for all companies, while the two backup cards
 * differ. Only outside the demonstration do they reflect `backups`, where a missing `newest` reads
 * 未备份 instead of a time.
 */
export function security({ accounts, audit, backups }: Cockpit): Cards {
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
