/** The ways in beside the password: SMS codes, a phone that confirms a desktop, and a new company. */
import type { WaysInApi } from '../../api/ways-in'
import type { Endpoints } from '../base/endpoints'
import { accounts } from './accounts'
import { codeTables } from './codes'
import { companyRegistration } from './company-registration'
import { desktop, desktopTables } from './desktop'

export const waysIn: Endpoints<WaysInApi> = { ...accounts, ...desktop, ...companyRegistration }
export const waysInTables = [...codeTables, ...desktopTables]
