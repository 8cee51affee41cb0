/** Whom an announcement addresses, how many of them have read it, and whether its text is complete. */

export const ANNOUNCEMENT_TYPES = ['通知', '公告', '制度', '提醒'] as const
/** A scope is one of these, or the name of a department. */
export const ANNOUNCEMENT_SCOPES = ['全员', '仅部门主管', '仅管理层', '仅本部门'] as const

export interface Addressee {
  name: string
  dept: string
  /** 0 for none. */
  deptId: number
  pos: string
  /** Missing for an employee without an account. */
  userId?: number
  hasLeft: boolean
  headsDept: boolean
  /** The account has the role of a leader. */
  leads: boolean
}

/** `deptId` is the department's where `scope` names one, or that of the author on the day of writing; older ones lack that. */
export function addressed(
  { scope, deptId, byId }: { scope: string; deptId?: number; byId: number },
  people: Addressee[],
) {
  const active = people.filter(({ hasLeft }) => !hasLeft)
  if (!scope || scope === '全员') return active
  if (scope === '仅部门主管') return active.filter(({ headsDept }) => headsDept)
  if (scope === '仅管理层') return active.filter(({ pos, leads }) => leads || /主管|厂长|经理|主任/.test(pos))
  if (scope !== '仅本部门') return active.filter((each) => each.deptId === deptId)
  const department = deptId ?? people.find(({ userId }) => userId === byId)?.deptId
  return department === undefined ? active : active.filter((each) => each.deptId === department)
}

/** In whole percent. An announcement that addresses nobody counts as read by all. */
export function readRate(read: number, targets: number) {
  return targets ? Math.round((read * 100) / targets) : 100
}

/** What is wrong with a text in which a template's "{设备}" is left, for the user. */
export function leftOpen(text: string) {
  const [place] = /\{[^{}\n]{1,30}\}/.exec(text) ?? []
  return place && `请把「${place}」换成实际内容`
}
