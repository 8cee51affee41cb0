import {
  type Holder,
  holderOf,
  mayDecideOn,
  mayGiveRole,
  mayUse,
  type Right,
  ROLE_NAMES,
  whatItTakes,
  whoHas,
} from '../../api/rights'
import type { ServerRole } from '../../api/shell/session'
import { note, type View } from '../kit/page'
import { myUser } from './company'
import { state } from './state'

/**
 * Whether the user may do what asks for this right: `may('device.edit')`. It answers as the back end would, so ask for
 * the very right of the request that follows (docs/rights.md).
 */
export function may(right: Right): boolean {
  return mayUse(holder(), right)
}

/** Draws a button, or whatever else leads to a request, only for who has its right. */
export function ifMay(right: Right, view: View): View {
  return may(right) ? view : undefined
}

/** What begins an empty list, or who does: nobody looks for a button that isn't there for them. */
export const begunBy = (right: Right, view?: View, begins = '添加') =>
  may(right) ? view : note(`请${whoHas(holder(), right)}${begins}`)

/** Whether the user decides on what these people have entered. */
export const decidesOn = (...enteredBy: (number | undefined)[]) =>
  mayDecideOn({ owner: holder().owner, user: myUser().id ?? 0 }, ...enteredBy)

/** The roles that the user may give a colleague, and the one that the colleague has. */
export const rolesToGive = (present: ServerRole = 'staff') =>
  (Object.entries(ROLE_NAMES) as [ServerRole, string][]).filter(
    ([role]) => role === present || mayGiveRole(holder(), role),
  )

/** What a screen says in place of its content to who lacks this right. */
export const whyNot = (right: Right) => whatItTakes(holder(), right)

/** Changes when `may` answers otherwise. */
export function rightsNow() {
  return JSON.stringify(holder())
}

/** As last loaded. Until then, and on a device that works alone, the user has what the role brings. */
export function holder(): Holder {
  const { role, permOwner: owner = false, perms = null } = state
  return holderOf({ role, owner, perms, see_price: myUser().seePrice === true })
}
