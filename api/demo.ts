/** The demonstration company's one cast. Every subsystem's demonstration rows name these. */
import type { ServerRole } from './shell/session'

export const DEMO_COMPANY = 8

/** Employees who have no account, by what they do. */
export const DEMO_STAFF = {
  workshopOne: '赵永福',
  workshopTwo: '孙立新',
  printer: '周建军',
  sales: '吴晓燕',
  accountant: '郑文静',
}

/** Customers, in the order of their numbers. */
export const DEMO_CUSTOMERS = [
  '鸿运年画批发',
  '瑞丰文化礼品',
  '百家福连锁超市',
  '喜临门电子商务',
  '锦程广告传媒',
] as const

/** Suppliers, in the order of their numbers: two of paper, then ink, packaging and consumables. */
export const DEMO_SUPPLIERS = [
  '华林纸业 · 青岛分公司',
  '金桥纸业',
  '彩源油墨',
  '恒泰包装',
  '明达烫金材料',
] as const

/** The people who can sign in. Demonstration rows that somebody must act on name these. Materials: `server/warehouse/demo.ts`. */
export const DEMO_PEOPLE: {
  id: number
  phone: string
  name: string
  role: ServerRole
  dept: string
  pos: string
}[] = [
  { id: 1, phone: '13800000001', name: '岚峪', role: 'admin', dept: '总经办', pos: '总经理' },
  { id: 2, phone: '13800000002', name: '陈国梁', role: 'manager', dept: '生产部', pos: '生产主管' },
  { id: 3, phone: '13800000003', name: '李小满', role: 'staff', dept: '后道车间', pos: '装订工' },
]
