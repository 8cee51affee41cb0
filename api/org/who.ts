/** How records know people, whatever they are called today. */
export interface Who {
  /** The user id; 0 for an employee without an account. */
  id: number
  /** Of an employee without an account: the employee number. */
  emp?: string
  name: string
}

/** An employee as records keep them. */
export function whoIs({ no, userId, name }: { no: string; userId?: number; name: string }): Who {
  return userId ? { id: userId, name } : { id: 0, emp: no, name }
}

/** Whether the record means this employee, who may have got an account since. */
export function isEmployee({ id, emp }: Who, { no, userId }: { no: string; userId?: number }) {
  return id ? id === userId : emp !== undefined && emp === no
}

export const idsOf = (people: readonly { id: number }[]) => people.map(({ id }) => id)
