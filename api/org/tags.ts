/** The tags that a form offers for an employee. */

/** Hears of each fire alarm. */
export const SAFETY_OFFICER = '安全员'

export const PRESET_TAGS = [
  '部门主管',
  '班组长',
  '审批人',
  SAFETY_OFFICER,
  '设备管理员',
  '财务',
  '销售',
  '操作工',
  '质检',
]
