/** Sessions and the ways to sign in, industries, and the lists and files that every subsystem uses. */
import { joined } from '../../api/joined'
import type { ShellApi } from '../../api/shell'
import { expiredAttempts } from '../base/attempts'
import type { Subsystem } from '../base/subsystem'
import { expiredTickets } from '../base/tickets'
import { devices, recordUse, unusedSessions } from './devices'
import { files, filesTables, firstTables } from './files'
import { industries, industryTables } from './industries'
import { lists } from './lists'
import { session } from './session'
import { sessionTables } from './session-tables'
import { phoneProofs } from './ways-in/accounts'
import { codeTables, expiredCodes } from '../base/sms-codes'
import { companyRegistration } from './ways-in/company-registration'
import { knownDevicesTables, unusedDevices } from '../base/guesses'
import { desktop, desktopTables, expiredDesktopTickets } from './ways-in/desktop'

/**
 * `recordUse` and `unusedSessions` belong together: the hook notes each use of a session for
 * `last_at`, and the job deletes sessions whose `last_at` lies more than 183 days back. The hook
 * is what keeps a session in use from looking unused. The keys of the tables are not table names:
 * `records` makes the table `files`, while `files` makes `used_space` and `file_pieces`.
 */
export const shell: Subsystem<ShellApi> = {
  endpoints: joined(session, phoneProofs, desktop, companyRegistration, devices, industries, lists, files),
  tables: {
    session: sessionTables,
    smsCodes: codeTables,
    desktopTickets: desktopTables,
    knownDevices: knownDevicesTables,
    industries: industryTables,
    records: firstTables,
    files: filesTables,
  },
  jobs: {
    expiredTickets,
    expiredAttempts,
    expiredCodes,
    expiredDesktopTickets,
    unusedSessions,
    unusedDevices,
  },
  attach: recordUse,
}
