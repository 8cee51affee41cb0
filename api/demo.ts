/** The demonstration company's one cast. Every subsystem's demonstration rows name these. */
import type { ServerRole } from './shell/session'

export const DEMO_COMPANY = 8

/** The people who can sign in. */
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
