/** What the device is called, so that people recognise their sign-ins. */
import { device } from './device'

export type DeviceType = 'phone' | 'tablet' | 'pc'

export function lyDevType(agent = navigator.userAgent): DeviceType {
  // Tablets come first, because an iPad's agent may also contain "Mobile" and would pass for a
  // phone below.
  if (/ipad|tablet/i.test(agent)) return 'tablet'
  return /mobile|android|iphone|harmonyos/i.test(agent) ? 'phone' : 'pc'
}

/** Made once; a device keeps it for good. */
export function lyDevId() {
  const stored = device.get('ly_dev')
  if (stored) return stored
  const fresh = `D${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`
  device.set('ly_dev', fresh)
  return fresh
}

/**
 * The first mark found wins, so the order matters: Android agents also contain "Linux", and those
 * of iPhones "like Mac OS X". The empty mark fits every agent, so the search in `lyDevName` can't
 * fail.
 */
const SYSTEMS = [
  ['HarmonyOS', 'HarmonyOS'],
  ['Android', 'Android'],
  ['iPhone', 'iOS'],
  ['iPad', 'iOS'],
  ['Windows', 'Windows'],
  ['Mac OS X', 'macOS'],
  ['Linux', 'Linux'],
  ['', '未知系统'],
] as const

const BROWSERS = [
  ['Edg/', 'Edge'],
  ['MicroMessenger', '微信'],
  ['Chrome/', 'Chrome'],
  ['Safari', 'Safari'],
  ['Firefox', 'Firefox'],
  ['', '浏览器'],
] as const

/** Model · system · browser */
export function lyDevName(agent = navigator.userAgent) {
  const named = (names: readonly (readonly [string, string])[]) =>
    names.find(([mark]) => agent.includes(mark))![1]
  // Takes what stands before "Build/", else the last field of the Android brackets: "(Linux;
  // Android 10; K)" gives "K". Without either, the name has no model.
  const model = /;\s*([^;()]+?)\s+Build\//.exec(agent) ?? /Android[^;]*;\s*([^;)]+)\)/.exec(agent)
  return [model?.[1]?.replace(/\s+/g, ' ').trim(), named(SYSTEMS), named(BROWSERS)]
    .filter(Boolean)
    .join(' · ')
}
