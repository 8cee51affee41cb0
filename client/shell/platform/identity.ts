/** What the device is called, so that people recognise their sign-ins, and who worked on it last. */
import { randomId } from '../../kit/random'
import { dotted } from '../../kit/page'
import { device } from '../storage/device'
import type { Account, Role } from '../session/user'

type DeviceType = 'phone' | 'tablet' | 'pc'

export function deviceType(agent = navigator.userAgent): DeviceType {
  if (/ipad|tablet/i.test(agent)) return 'tablet'
  return /mobile|android|iphone|harmonyos/i.test(agent) ? 'phone' : 'pc'
}

/** Made once; a device keeps it for good. It can't be guessed, since an account trusts the devices that it knows. */
export function deviceId() {
  const stored = device.get('ly_dev')
  if (stored) return stored
  const fresh = `D${randomId()}`
  device.set('ly_dev', fresh)
  return fresh
}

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
export function deviceName(agent = navigator.userAgent) {
  const named = (names: readonly (readonly [string, string])[]) =>
    names.find(([mark]) => agent.includes(mark))![1]
  const model = /;\s*([^;()]+?)\s+Build\//.exec(agent) ?? /Android[^;]*;\s*([^;)]+)\)/.exec(agent)
  return dotted(model?.[1]?.replace(/\s+/g, ' ').trim(), named(SYSTEMS), named(BROWSERS))
}

/** The device as each way of signing in names it to the back end. */
export function thisDevice() {
  return { device_type: deviceType(), device_id: deviceId(), device_name: deviceName() }
}

/** Who last worked on this device, so that a fingerprint or a face can bring them back. No secret is in it. */
export interface LastLogin {
  name: string
  role: Role
  ac: Pick<Account, 'u' | 'n' | 'r' | 'cloud'> | null
  at: number
}

export function saveLastLogin(name: string, role: Role, account?: Account) {
  const ac = account ? { u: account.u, n: account.n, r: account.r, cloud: account.cloud === true } : null
  device.write('ly_last_login', { name, role, ac, at: Date.now() } satisfies LastLogin)
}

/** Whether a fingerprint or a face unlocks the system on this device. */
export function hasBiometrics() {
  return device.get('ly_bio_on') === '1' && Boolean(device.get('ly_bio_id'))
}
