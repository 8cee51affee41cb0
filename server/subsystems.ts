/** The one list of what the back end is made of: each subsystem's endpoints and the steps of its tables. */
import type { Api } from '../api/contract'
import { backups, backupsTables } from './backups'
import { chats, chatsTables } from './chats'
import { devices } from './devices'
import type { Endpoints } from './base/endpoints'
import { enterprise } from './enterprise'
import { finance } from './finance'
import { industries, industryTables } from './industries'
import { messaging, messagingTables } from './messaging'
import { org, orgTables } from './org'
import { accounts, accountsTables } from './org/accounts'
import { orgLogTables } from './org/log'
import { roles, rolesTables } from './org/roles'
import { records, recordsTables } from './records'
import { session, sessionTables } from './session'
import { todos } from './todos'
import { waysIn, waysInTables } from './ways-in'
import { workbench, workbenchTables } from './workbench'

export const endpoints: Endpoints<Api> = {
  ...accounts,
  ...backups,
  ...chats,
  ...devices,
  ...enterprise,
  ...finance,
  ...industries,
  ...messaging,
  ...org,
  ...records,
  ...roles,
  ...session,
  ...todos,
  ...waysIn,
  ...workbench,
}

/**
 * The steps in which each subsystem's tables came to be, after those of the subsystems whose tables they change. Steps
 * are only ever added at the end: one that has run is never changed.
 */
export const tables = {
  session: sessionTables,
  waysIn: waysInTables,
  industries: industryTables,
  org: orgTables,
  accounts: accountsTables,
  roles: rolesTables,
  orgLog: orgLogTables,
  records: recordsTables,
  messaging: messagingTables,
  workbench: workbenchTables,
  chats: chatsTables,
  backups: backupsTables,
}
