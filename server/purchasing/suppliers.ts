/** The archive's suppliers, from whom the hub orders. `sales/customers/` keeps them beside the customers. */
import { DEMO_SUPPLIERS } from '../../api/demo'
import type { Supplier } from '../../api/sales/customers/parties'
import { mayOpenParty } from '../../api/sales/customers/party-rules'
import { list } from '../base/lists'
import { boss, demoTime, manager, team, worker } from '../org/demo-people'

export const SUPPLIERS = list('suppliers', {
  read: 'member',
  visible: mayOpenParty,
  demo: demoSuppliers,
})

/** The demonstration's visits, oldest first: the supplier, how many days ago, who, how, and what came of it. */
export const SUPPLIER_VISITS = [
  ['S001', 12, manager, '上门拜访', '谈下季度纸价，对方同意锁价到合同期满。'],
  ['S003', 6, worker, '电话沟通', '红色专用油墨已按色样调好，下周送样。'],
] as const

function demoSuppliers(): Supplier[] {
  const all = [
    ['纸张', '王海峰', '青岛市黄岛区临港路 88 号', team(manager, boss)],
    ['纸张', '刘春梅', '淄博市桓台县工业街 21 号', team(boss)],
    ['油墨', '何志强', '济南市章丘区化工园 9 号', team(worker, manager)],
    ['包装', '马丽娟', '潍坊市坊子区凤凰街 35 号', team(manager)],
    ['耗材', '钱永亮', '温州市龙港新城 12 幢', team(boss, worker)],
  ] as const
  return all.map(([cat, contact, addr, people], at) => {
    const id = `S00${at + 1}`
    const visit = SUPPLIER_VISITS.find(([party]) => party === id)
    return {
      id,
      name: DEMO_SUPPLIERS[at]!,
      ...people,
      cat,
      contact,
      tel: `1390000020${at + 1}`,
      addr,
      tax: `91370000MA0000000${at + 1}`,
      visitedAt: visit && demoTime(visit[1]),
    }
  })
}
