/** What depends on a person, and passes to a colleague when they leave. */
import type { Employee } from '../../api/org/people'
import type { NoticeKind } from '../../api/messaging/notice-kinds'
import { mayUse, type Right } from '../../api/rights'
import { heard } from '../base/hears'
import { refuse } from '../base/refusal'
import type { Acting } from '../base/lists'
import { audit } from '../base/endpoints'
import { notify } from '../messaging/notices'
import { memberById, type Person } from './people'

/** Somebody who leaves. */
export type Leaver = Pick<Employee, 'no' | 'userId' | 'name'>

interface Duty<Each> {
  /** What of this kind depends on the person. */
  find(reading: Acting, person: Leaver): Promise<readonly Each[]>
  /** How it is called for whoever lets the person go. */
  name(each: Each, reading: Acting): string
  /** Gives it to a colleague. Missing where the company's owner stands in by themselves. */
  pass?(change: Acting, each: Each, next: Person, person: Leaver): Promise<unknown>
  /** Who may pass it. */
  right?: Right
  /** For what isn't among the colleague's to-dos then: the notice by which they hear of it, and the record that it opens. */
  tells?: { kind: NoticeKind; record?(theirs: readonly Each[]): string | undefined }
  /** When the company gets a new owner, this hands over what the former one did only as its owner. */
  passOwned?(change: Acting, next: Person, former: Person): Promise<unknown>
}

declare module '../base/hears' {
  interface Hears {
    /** What depends on somebody who leaves. `dependOnPeople` makes it. */
    personLeaves: Duty<any> & { what: string }
  }
}

/** Names what of a subsystem depends on people, so that whoever lets somebody go hands it over. */
export const dependOnPeople = <Each>(what: string, duty: Duty<Each>) => ({ what, ...duty })

/** Call this once the new owner is the owner. */
export async function handOverCompany(change: Acting, next: Person, former: Person) {
  for (const { passOwned } of heard('personLeaves')) await passOwned?.(change, next, former)
}

const mayPass = ({ session }: Acting, { right }: Duty<any>) => right !== undefined && mayUse(session, right)

export async function dutiesOf(reading: Acting, person: Leaver) {
  const found = []
  for (const duty of heard('personLeaves')) {
    const theirs = await duty.find(reading, person)
    const names = theirs.slice(0, 5).map((each) => duty.name(each, reading))
    if (names.length)
      found.push({ what: duty.what, names, count: theirs.length, passes: mayPass(reading, duty) })
  }
  return found
}

/** Gives the colleague whatever the caller may hand over. */
export async function handOver(change: Acting, person: Leaver, to: number) {
  const next = await memberById(change, to)
  if (!next || to === person.userId) return refuse('接手的同事不存在或已离职，请重新选择')
  for (const duty of heard('personLeaves')) {
    const { what } = duty
    const theirs = mayPass(change, duty) ? await duty.find(change, person) : []
    for (const each of theirs) await duty.pass!(change, each, next, person)
    if (!theirs.length) continue
    await audit(change, '工作交接', `${what} ${theirs.length} 项：${person.name} → ${next.name}`)
    if (!duty.tells || next.id === change.session.user) continue
    const names = theirs.slice(0, 5).map((each) => duty.name(each, change))
    const all = names.join('、') + (theirs.length > names.length ? ` 等 ${theirs.length} 项` : '')
    const { kind, record } = duty.tells
    await notify(change, next.id, `🤝 ${person.name} 的${what}由你接手`, all, kind, record?.(theirs))
  }
}
