import type { Company } from '../../api/session'
import { device } from './device'

/** The stored record of the company in which the user works; empty when there is none. */
export function myCompany(): Partial<Company> {
  return device.read<Partial<Company>>('ly_company', {})
}
