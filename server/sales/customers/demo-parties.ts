/** The demonstration company's customers and suppliers. */
import { DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_SUPPLIERS } from '../../../api/demo'
import type { Customer, Supplier, Team } from '../../../api/sales/customers/parties'
import { customerId } from '../../../api/sales/customers/party-rules'
import { dayText } from '../../../api/times'

type Person = (typeof DEMO_PEOPLE)[number]
export const [boss, manager, worker] = DEMO_PEOPLE as [Person, Person, Person]

function team(owner: Person, ...collabs: Person[]): Team {
  return {
    owner: owner.name,
    ownerId: owner.id,
    collabs: collabs.map(({ name }) => name),
    collabIds: collabs.map(({ id }) => id),
  }
}

/** Visits, oldest first: the record, how many days ago, who, how, and what came of it. */
export const DEMO_VISITS = [
  ['C-001', 20, manager, '电话沟通', '确认首批春联礼包的交期，客户希望分两批送货。'],
  ['C-001', 4, boss, '上门拜访', '看了新款样品，客户认可烫金效果，明年框架合同有意续签。'],
  ['C-003', 9, worker, '微信', '发去门店陈列方案，等采购部回复。'],
  ['S001', 12, manager, '上门拜访', '谈下季度纸价，对方同意锁价到合同期满。'],
  ['S003', 6, worker, '电话沟通', '红色专用油墨已按色样调好，下周送样。'],
] as const

export const demoTime = (daysAgo: number) => `${dayText(-daysAgo)} 10:30:00`

function visitedAt(id: string) {
  const visit = DEMO_VISITS.findLast(([party]) => party === id)
  return visit && demoTime(visit[1])
}

/** Their sales, receipts and numbers of orders are those of the demonstration's orders and payments. */
export function demoCustomers(): Customer[] {
  // prettier-ignore
  const all = [
    ['批发商', 'A 级', '韩德昌', '潍坊市寒亭区民主街 18 号', 500_000, '月结 30 天', 325_000, 97_500, 1, team(boss, manager), '春节前是要货高峰'],
    ['批发商', 'A 级', '宋雅琴', '临沂市兰山区小商品城 6 区', 300_000, '月结 30 天', 121_000, 28_800, 2, team(manager), ''],
    ['商超', 'B 级', '唐明远', '济南市历下区解放路 120 号', 200_000, '月结 60 天', 256_800, 55_800, 2, team(worker, boss), '送货须提前一天预约'],
    ['经销商', 'B 级', '许佳宁', '青岛市城阳区电商产业园 3 栋', 150_000, '月结 15 天', 126_000, 0, 1, team(manager, worker), ''],
    ['零售商', 'C 级', '罗文斌', '烟台市芝罘区南大街 56 号', 80_000, '现款', 0, 0, 0, team(boss), '今年暂无采购计划'],
  ] as const
  return all.map(([type, lv, contact, addr, credit, term, amt, back, cnt, people, note], at) => ({
    id: customerId(at + 1),
    rid: at + 1,
    n: DEMO_CUSTOMERS[at]!,
    short: DEMO_CUSTOMERS[at]!.slice(0, at === 2 || at === 3 ? 3 : 2),
    ...people,
    type,
    industry: '',
    source: at % 2 ? '展会' : '转介绍',
    lv,
    contact,
    ph: `1390000010${at + 1}`,
    addr,
    tax: '',
    credit,
    term,
    st: at === 4 ? '暂停' : '合作中',
    note,
    nextFollow: ['', dayText(), dayText(7)][at] ?? '',
    createdAt: demoTime(400 - 60 * at),
    amt,
    back,
    cnt,
    visitedAt: visitedAt(customerId(at + 1)),
  }))
}

export function demoSuppliers(): Supplier[] {
  const all = [
    ['纸张', '王海峰', '青岛市黄岛区临港路 88 号', team(manager, boss)],
    ['纸张', '刘春梅', '淄博市桓台县工业街 21 号', team(boss)],
    ['油墨', '何志强', '济南市章丘区化工园 9 号', team(worker, manager)],
    ['包装', '马丽娟', '潍坊市坊子区凤凰街 35 号', team(manager)],
    ['耗材', '钱永亮', '温州市龙港新城 12 幢', team(boss, worker)],
  ] as const
  return all.map(([cat, contact, addr, people], at) => ({
    id: `S00${at + 1}`,
    name: DEMO_SUPPLIERS[at]!,
    ...people,
    cat,
    contact,
    tel: `1390000020${at + 1}`,
    addr,
    tax: `91370000MA0000000${at + 1}`,
    visitedAt: visitedAt(`S00${at + 1}`),
  }))
}
