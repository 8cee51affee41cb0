/** The company in which the user works, and the user as its member. */
import type { Company, User } from '../../api/shell/session'
import { device } from './storage/device'
import { BRAND, state } from './state'

/** The stored record of the company in which the user works; empty when there is none. */
export function myCompany(): Partial<Company> {
  return device.read<Partial<Company>>('ly_company', {})
}

/** The edition that was chosen at registration: "shop" for small merchants. */
export function myIndustry() {
  return myCompany().industry ?? ''
}

/** Whether the user administers the company that operates the platform. */
export function runsPlatform() {
  if (state.role !== 'admin') return false
  const { isPlatform, id } = myCompany()
  return state.isPlatform ?? isPlatform ?? Number(id) === 1
}

/** The user as last loaded; until then, as stored at sign-in. */
export function myUser(): Partial<User> {
  const stored = device.read<Partial<User>>('ly_user', {})
  const user = state.me?.user.id ? state.me.user : stored
  return { ...user, avatar: user.avatar || stored.avatar }
}

/** The short name, unless it is only the brand's. */
export function companyName() {
  const { shortName = '', name = '' } = myCompany()
  const short = shortName.trim()
  return (short !== BRAND && short) || name.trim() || short || '当前企业'
}

/** The user's display name without the title that may follow it in brackets. */
export function myName() {
  return state.user.split('（')[0] || BRAND
}
