/** Ends a request with a text for the user. What the request changed is undone. */
export function refuse(msg: string, status = 200): never {
  throw new Refusal(msg, status)
}

export class Refusal extends Error {
  constructor(
    readonly msg: string,
    readonly status: number,
  ) {
    super(msg)
  }
}
