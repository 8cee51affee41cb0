/** Production tells its materials apart by their names. */
export type MaterialKind = '原料' | '半成品' | '辅料'

export function matKind(name = ''): MaterialKind {
  if (name.includes('半成品')) return '半成品'
  return /包装袋|OPP|胶带|标签|纸箱|托盘|扎带/.test(name) ? '辅料' : '原料'
}
