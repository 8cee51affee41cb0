/** The accounts that may sign in on this device alone. Who keeps them is loaded when it is needed. */
import type { Session, User } from '../../../api/shell/session'
import type { Account, Role } from '../session/user'

export interface LocalAccounts {
  /** Takes in who has just signed in by password. */
  remember(session: Session, password: string): Promise<void>
  /** Whom login and password fit, while the back end can't be reached. */
  findHere(
    login: string,
    password: string,
  ): Promise<{ name: string; role: Role; account: Account } | undefined>
  /** The back end has refused this login and password. */
  refused(login: string, password: string): Promise<void>
  /** The back end has ended this person's session. */
  forget(user: Pick<User, 'id'>): void
}

let load: () => Promise<LocalAccounts | undefined> = async () => undefined

export function useLocalAccounts(given: () => Promise<LocalAccounts>) {
  load = given
}

/** Nothing when they can't be loaded: signing in then needs the back end. */
export async function localAccounts() {
  try {
    return await load()
  } catch {
    return undefined
  }
}
