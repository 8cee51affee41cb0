import type { Twin } from '../../api/same-event'
import type { Change } from './database'

/** Ends a request with a text for the user. What the request changed is undone. */
export function refuse(msg: string, status = 200): never {
  throw new Refusal(msg, status)
}

/** Refuses where a rule has found a fault. */
export function refuseFor(fault: string | false | undefined) {
  if (fault) refuse(fault)
}

export class Refusal extends Error {
  constructor(
    readonly msg: string,
    readonly status: number,
    /** For an edit that came too late: what stands in the fields that somebody else has changed. */
    readonly stands?: object,
    /** For an event that may have been entered already: what the user is asked about. */
    readonly twin?: Twin,
    /** The user has said that it is entered already. That is kept, though the request is undone. */
    readonly note?: (change: Change) => Promise<unknown>,
  ) {
    super(msg)
  }
}
