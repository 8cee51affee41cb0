/**
 * Tables of camera brands and camera clouds, whose keys become the union types that the request
 * schemas and the API are checked against.
 */
export const BRANDS = {
  hikvision: '海康威视',
  dahua: '大华',
  uniview: '宇视',
  onvif: 'ONVIF',
  other: '其他',
} as const
export type Brand = keyof typeof BRANDS

export const CLOUDS = {
  ezviz: { name: '萤石云', choice: '萤石云（海康）', brand: 'hikvision', key: 'AppKey', secret: 'SecretKey' },
  lechange: { name: '乐橙云', choice: '乐橙云（大华）', brand: 'dahua', key: 'AppId', secret: 'AppSecret' },
} as const
export type Cloud = keyof typeof CLOUDS

export type Direction = 'up' | 'down' | 'left' | 'right'
