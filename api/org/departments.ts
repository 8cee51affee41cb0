/** The rules of departments that both sides apply, and the demonstration company's departments. */
export interface Placed<Key> {
  id: Key
  /** The department above it; 0 or an empty text at the top. */
  parent: Key
}

/** Whether `ancestor` stands somewhere above `id`. */
export function isBelow<Key>(depts: readonly Placed<Key>[], id: Key, ancestor: Key) {
  const parentOf = new Map(depts.map((dept) => [dept.id, dept.parent]))
  let above = parentOf.get(id)
  for (let steps = 0; above && steps < 50; steps++) {
    if (above === ancestor) return true
    above = parentOf.get(above)
  }
  return false
}

/** Name, parent, head, posts. */
export const DEMO_DEPTS: [name: string, parent: string, head: string, ...posts: string[]][] = [
  ['总经办', '', '岚峪', '总经理'],
  ['生产部', '总经办', '陈国梁', '生产主管', '生产计划员'],
  ['生产一部', '生产部', '赵永福', '车间主任', '机台长', '操作工'],
  ['生产二部', '生产部', '孙立新', '车间主任', '机台长', '操作工'],
  ['印刷车间', '生产部', '周建军', '机长', '副机长', '印刷助手'],
  ['后道车间', '生产部', '李小满', '模切工', '装订工', '质检员'],
  ['销售部', '总经办', '吴晓燕', '销售经理', '业务员'],
  ['财务部', '总经办', '郑文静', '会计', '出纳'],
  ['行政部', '总经办', '', '行政主管', '人事专员'],
]
