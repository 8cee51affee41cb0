/** The rules of employee records that both sides apply. */

/** Whose records somebody may see in full. */
export interface Scope {
  /** Their own employee number; empty while they have no record. */
  no: string
  all: boolean
  /** The id of the department whose records they keep, if they keep any. */
  dept?: number
}

/** Whether they keep this person's records. A worker's own record is theirs to see, but not theirs to keep. */
export const inScope = (scope: Scope, { deptId = 0 }: { deptId?: number }) =>
  scope.all || deptId === scope.dept

/** "E" and one more than the highest number in use. */
export function nextEmpNo(employees: readonly { no: string }[]) {
  const highest = employees.reduce((most, { no }) => Math.max(most, Number.parseInt(no.slice(1), 10) || 0), 0)
  return `E${String(highest + 1).padStart(3, '0')}`
}

/** A labour contract without a state is in force. Where the record names no contract at all, none is claimed. */
export const contractState = ({ cst, cno, cs, ce }: Partial<Record<'cst' | 'cno' | 'cs' | 'ce', string>>) =>
  cst || (cno || cs || ce ? '生效' : '未登记')
