/** What depends on a person, and passes to a colleague when they leave. */
import type { Employee } from '../../api/org/people'
import { mayUse, type Right } from '../../api/rights'
import { refuse } from '../base/refusal'
import type { Acting } from '../base/lists'
import { audit } from '../base/audit'
import { memberById, type Person } from './people'

/** Somebody who leaves. */
export type Leaver = Pick<Employee, 'no' | 'userId' | 'name'>

interface Duty {
  /** Names what of this kind depends on the person. */
  find(reading: Acting, person: Leaver): Promise<string[]>
  /** Missing where the company's owner stands in by themselves. */
  pass?: {
    right: Right
    to(change: Acting, next: Person, person: Leaver): Promise<unknown>
  }
  /** When the company gets a new owner, this hands over what the former one did only as its owner. */
  passOwned?(change: Acting, next: Person, former: Person): Promise<unknown>
}

const duties = new Map<string, Duty>()

/** A subsystem names what depends on people, so that whoever lets somebody go hands it over. */
export function dependOnPeople(what: string, duty: Duty) {
  duties.set(what, duty)
}

/** Call this once the new owner is the owner. */
export async function handOverCompany(change: Acting, next: Person, former: Person) {
  for (const { passOwned } of duties.values()) await passOwned?.(change, next, former)
}

const mayPass = ({ session }: Acting, { pass }: Duty) => pass !== undefined && mayUse(session, pass.right)

export async function dutiesOf(reading: Acting, person: Leaver) {
  const found = []
  for (const [what, duty] of duties) {
    const names = await duty.find(reading, person)
    if (names.length)
      found.push({ what, names: names.slice(0, 5), count: names.length, passes: mayPass(reading, duty) })
  }
  return found
}

/** Gives the colleague whatever the caller may hand over. */
export async function handOver(change: Acting, person: Leaver, to: number) {
  const next = await memberById(change, to)
  if (!next || to === person.userId) return refuse('接手的同事不存在或已离职，请重新选择')
  for (const [what, duty] of duties) {
    const { length } = mayPass(change, duty) ? await duty.find(change, person) : []
    if (!length) continue
    await duty.pass!.to(change, next, person)
    await audit(change, '工作交接', `${what} ${length} 项：${person.name} → ${next.name}`)
  }
}
