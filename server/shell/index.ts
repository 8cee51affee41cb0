/** Sessions and the ways into one, industries, and what every subsystem stores with. */
import { joined } from '../../api/joined'
import type { ShellApi } from '../../api/shell'
import type { Subsystem } from '../base/subsystem'
import { devices } from './devices'
import { industries, industryTables } from './industries'
import { records, recordsTables } from './records'
import { session, sessionTables } from './session'
import { phoneProofs } from './ways-in/accounts'
import { codeTables } from './ways-in/codes'
import { companyRegistration } from './ways-in/company-registration'
import { desktop, desktopTables } from './ways-in/desktop'

export const shell: Subsystem<ShellApi> = {
  endpoints: joined(session, phoneProofs, desktop, companyRegistration, devices, industries, records),
  tables: {
    session: sessionTables,
    smsCodes: codeTables,
    desktopTickets: desktopTables,
    industries: industryTables,
    records: recordsTables,
  },
}
