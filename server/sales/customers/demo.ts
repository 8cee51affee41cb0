/** What hangs on the demonstration company's customers and suppliers, and its pipeline. Each list is oldest first. */
import { DEMO_CUSTOMERS } from '../../../api/demo'
import type { Follow, Product, Visit } from '../../../api/sales/customers/archive'
import { isSale } from '../../../api/sales/customers/contract-rules'
import type { Contract, ContractNode } from '../../../api/sales/customers/contracts'
import { CRM_STAGES } from '../../../api/sales/customers/crm-rules'
import type { Lead, Opportunity } from '../../../api/sales/customers/pipeline'
import { dayText } from '../../../api/times'
import { padded } from '../../base/numbers'
import { boss, demoTime, manager, worker } from '../../org/demo-people'
import { DEMO_VISITS } from './demo-parties'

/**
 * Built from the same rows as the customers' visitedAt, so the last visit shown on a record agrees
 * with the visits listed here.
 */
export function demoVisits(): Visit[] {
  return DEMO_VISITS.map(([party, ago, { name }, type, txt], at) => {
    return { id: at + 1, party, at: demoTime(ago), by: name, type, txt }
  })
}

/**
 * The last column is the day planned for the next contact, empty for none. Today for C-002 and
 * seven days on for C-003 repeat the nextFollow that demoCustomers gives these two, so change both
 * together. The days are worked out at each call, which keeps one follow-up due whenever the
 * demonstration is set up.
 */
export function demoFollows(): Follow[] {
  const all = [
    ['C-001', 15, manager, 'call', '已发新品目录，客户对礼盒装感兴趣。', ''],
    ['C-002', 10, manager, 'call', '催收上月货款，对方答应月底前安排。', dayText()],
    ['C-003', 5, worker, 'wechat', '应收已超过额度，请对方先结一批再下单。', dayText(7)],
    ['C-001', 2, boss, 'visit', '续签条件基本谈妥，等对方法务看合同。', ''],
  ] as const
  return all.map(([party, ago, { name }, way, txt, next], at) => {
    return { id: at + 1, party, at: demoTime(ago), by: name, txt, way, next }
  })
}

/**
 * Customers and suppliers share one table, whose last column means a remark for the former and a
 * delivery time for the latter.
 */
export function demoProducts(): Product[] {
  const all = [
    ['C-001', '春联大礼包（金红）', '1.3m 对联+福字+红包', '套', 12.8, '500 套', '正红底金字'],
    ['C-001', '大红春联', '28cm×100cm', '副', 1.62, '5000 副', ''],
    ['C-001', '年画', '520×760mm', '张', 0.95, '10000 张', ''],
    ['C-002', '烫金福字', '350×350mm', '张', 1.2, '5000 张', '金卡纸'],
    ['C-002', '红包', '90×170mm', '个', 0.18, '20000 个', ''],
    ['C-003', '礼盒春联套装', '400×300mm', '套', 12.4, '1000 套', '带门店条码'],
    ['C-003', '挂历', '13 张 420×580mm', '本', 8.6, '1000 本', ''],
    ['C-004', '窗花', '200×200mm', '张', 0.42, '20000 张', ''],
    ['C-004', '门神', '380×530mm', '对', 1.5, '3000 对', '独立包装'],
    ['S001', '铜版纸 128g', '787×1092mm', '吨', 6800, '1 吨', '3 天'],
    ['S001', '铜版纸 250g', '889×1194mm', '吨', 7100, '1 吨', '3 天'],
    ['S002', '金卡纸 200g', '787×1092mm', '吨', 12_600, '0.5 吨', '7 天'],
    ['S002', '大红联纸 128g', '卷筒 1000mm', '吨', 8200, '1 吨', '5 天'],
    ['S003', '红色专用油墨', '2.5kg/罐', 'kg', 68, '50 kg', '2 天'],
    ['S003', '四色胶印油墨', '1kg/罐', 'kg', 52, '48 kg', '2 天'],
    ['S004', '瓦楞纸板 B级', '1200×800mm', '张', 3.6, '1000 张', '7 天'],
    ['S004', '五层纸箱', '600×400×400mm', '个', 5.2, '500 个', '7 天'],
    ['S005', '烫金箔 金色', '640mm×120m', '卷', 95, '20 卷', '4 天'],
    ['S005', '烫金箔 镭射', '640mm×120m', '卷', 138, '10 卷', '6 天'],
  ] as const
  return all.map(([party, name, spec, unit, price, moq, extra], at) => {
    // The computed key puts that last column in the right field: the first row's text becomes its
    // note, while "3 天" of S001 becomes its lead. A row has only one of the two fields.
    return { id: at + 1, party, name, spec, unit, price, moq, [isSale({ party }) ? 'note' : 'lead']: extra }
  })
}

/**
 * The third number of a row is how many days the contract still runs, negative once it has ended;
 * every other date follows from it.
 */
export function demoContracts(): Contract[] {
  const all = [
    ['C-001', 12, '春联年画年度采购框架合同', 1_500_000, 18],
    ['C-002', 15, '节庆礼品供货合同', 960_000, 120],
    ['C-003', 18, '商超年货供货协议', 680_000, 200],
    ['C-004', 6, '电商专供款合作协议', 300_000, -25],
    ['S001', 3, '年度纸张框架采购合同', 3_250_000, 26],
    ['S002', 7, '特种纸供货合同', 860_000, 150],
    ['S003', 9, '油墨供应协议', 420_000, 240],
    ['S004', 2, '包装材料供货合同', 180_000, -40],
  ] as const
  return all.map(([party, count, name, amount, left], at) => {
    // A term covers 365 days with both ends counted, and signing comes six days before it. With 18
    // days left, the contract was signed 352 days ago, began 346 days ago and ends in 18 days.
    const [sign, from, to] = [dayText(left - 370), dayText(left - 364), dayText(left)]
    // The year in the number is that of the first day of the term, not of the signing, which may
    // fall in the year before.
    const no = `${isSale({ party }) ? 'XS' : 'HT'}-${from.slice(0, 4)}-${padded(count)}`
    // A contract with zero days left ends today and still counts as running; only a negative
    // number makes it expired.
    return { id: at + 1, party, no, name, from, to, amount, st: left < 0 ? '已到期' : '履行中', sign }
  })
}

/**
 * All nodes hang on the first contract of demoContracts, so another row put first there would take
 * them over. Their due days are chosen around the seven days of warning in nodes.ts: the payment
 * in 5 days is flagged as soon, the renewal in 12 is not yet, and the delivery 40 days back is
 * already done.
 */
export function demoNodes(): ContractNode[] {
  const { id: contract } = demoContracts()[0]!
  const all = [
    ['deliver', '首批交付 5 万副', -40, 0, '已完成'],
    ['pay', '第二期货款', 5, 166_000, '待完成'],
    ['renew', '协商续签', 12, 0, '待完成'],
  ] as const
  return all.map(([kind, name, days, amount, status], at) => {
    return { id: at + 1, contract, kind, name, dueDate: dayText(days), amount, owner: manager.name, status }
  })
}

export function demoLeads(): Lead[] {
  const all = [
    ['泉城文创', '高晓峰', '展会', '文创', '想做一批城市主题台历'],
    ['海岸线酒业', '林舒', '转介绍', '酒水', '年节礼盒，要先打样'],
  ] as const
  return all.map(([name, contact, source, industry, remark], at) => {
    // The row's id is also the last digit of the phone number, so a tenth row would make that
    // number one digit too long.
    return { id: at + 1, name, contact, phone: `1390000030${at + 1}`, source, industry, remark, status: 0 }
  })
}

/**
 * Here a customer is given by number, not by an id such as C-001. Number 5 is the fifth name, at
 * index 4 of DEMO_CUSTOMERS. The chance of winning is read from the stage's entry in CRM_STAGES,
 * so the two can't disagree, and only a won opportunity has a day of winning, which is today.
 */
export function demoOpportunities(): Opportunity[] {
  const all = [
    ['企业宣传画册', 5, 36_000, 'lose', -20, boss],
    ['烫金福字加单', 2, 96_000, 'win', 0, manager],
    ['明年框架合同续签', 1, 600_000, 'nego', 15, boss],
    ['门店年货陈列物料', 3, 220_000, 'quote', 25, manager],
    ['直播间定制红包', 4, 80_000, 'contact', 40, manager],
  ] as const
  return all.map(([title, customer_id, amount, stage, days, owner], at) => ({
    id: at + 1,
    title,
    customer_id,
    customer_name: DEMO_CUSTOMERS[customer_id - 1]!,
    amount,
    stage,
    expect_date: dayText(days),
    remark: '',
    win_rate: CRM_STAGES[stage].rate,
    owner: owner.name,
    owner_id: owner.id,
    won_on: stage === 'win' ? dayText() : '',
  }))
}
