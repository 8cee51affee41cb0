export type MaterialKind = '原料' | '半成品' | '辅料'

const BY_CATEGORY: Record<string, MaterialKind> = {
  半成品: '半成品',
  耗材: '辅料',
  包装: '辅料',
  辅料: '辅料',
}

/** What production takes a material for: by its category, or by its name where that says nothing. */
export function matKind(name = '', category = ''): MaterialKind {
  const known = BY_CATEGORY[category]
  if (known) return known
  if (name.includes('半成品')) return '半成品'
  return /包装袋|OPP|胶带|标签|纸箱|托盘|扎带/.test(name) ? '辅料' : '原料'
}
