/** The demonstration company's customers. */
import { DEMO_CUSTOMERS } from '../../../api/demo'
import type { Customer } from '../../../api/sales/customers/parties'
import { customerId } from '../../../api/sales/customers/party-rules'
import { dayText } from '../../../api/times'
import { boss, demoTime, manager, team, worker } from '../../org/demo-people'
import { SUPPLIER_VISITS } from '../../purchasing/suppliers'

/** Visits, oldest first: the record, how many days ago, who, how, and what came of it. */
export const DEMO_VISITS = [
  ['C-001', 20, manager, '电话沟通', '确认首批春联礼包的交期，客户希望分两批送货。'],
  ['C-001', 4, boss, '上门拜访', '看了新款样品，客户认可烫金效果，明年框架合同有意续签。'],
  ['C-003', 9, worker, '微信', '发去门店陈列方案，等采购部回复。'],
  ...SUPPLIER_VISITS,
] as const

/**
 * Finds a party's latest visit as the last of its rows, so each party's rows must stay in order of
 * time. C-001 has visits 20 and 4 days old, and the one of 4 days counts. A customer without a
 * row, such as C-002, gets undefined.
 */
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
  // A row's position decides its id, its name in DEMO_CUSTOMERS, its source, its state and its
  // next follow-up, and other demonstration lists refer to customers by these numbers, so moving a
  // row changes more than the order. The second customer is due today and the third in seven days;
  // past the end of that short list the fallback is an empty text. Creation runs from 400 days ago
  // down to 160 in steps of 60.
  return all.map(([type, level, contact, addr, credit, term, amt, back, cnt, people, remark], at) => ({
    id: customerId(at + 1),
    rid: at + 1,
    name: DEMO_CUSTOMERS[at]!,
    short_name: DEMO_CUSTOMERS[at]!.slice(0, at === 2 || at === 3 ? 3 : 2),
    ...people,
    type,
    industry: '',
    source: at % 2 ? '展会' : '转介绍',
    level,
    contact,
    phone: `1390000010${at + 1}`,
    addr,
    taxno: '',
    credit,
    term,
    st: at === 4 ? '暂停' : '合作中',
    remark,
    nextFollow: ['', dayText(), dayText(7)][at] ?? '',
    createdAt: demoTime(400 - 60 * at),
    amt,
    back,
    cnt,
    visitedAt: visitedAt(customerId(at + 1)),
  }))
}
