/** What doors and people can be, as both sides name it. */

/** The brands of door controllers that a user can choose. */
export const BRANDS = {
  hikvision: '海康威视',
  dahua: '大华',
  zkteco: '中控智慧',
  uniview: '宇视',
  generic: '通用/其他',
} as const
export type Brand = keyof typeof BRANDS

export const WAYS = ['刷卡', '人脸识别', '人脸+刷卡', '刷卡+密码', '车牌识别', '二维码'] as const

export const PERSON_TYPES = ['员工', '访客', '外包'] as const

export function accBrandName(key = '') {
  const labels: Record<string, string> = { ...BRANDS, http: '通用 HTTP' }
  return Object.hasOwn(labels, key) ? labels[key]! : key || '通用'
}

/** The minutes of a visit's escalation while the company has set none. */
export const USUAL_MINUTES = { sms_after_min: 5, wechat_after_min: 15, wait_remind_min: 15 }
