/** What hangs on a record, and is let go when that ends: the dispatches of a work order, the room of a meeting. */
import type { Device } from '../../api/equipment/devices/records'
import type { NoticeKind } from '../../api/messaging/notice-kinds'
import type { Question } from '../../api/question'
import { heard } from '../base/hears'
import type { Acting, InCompany } from '../base/lists'
import { notify, settleNoticesOf } from '../messaging/notices'

/** What can end, and by what those who depend on it know it. */
export interface Endings {
  /** Of production or of the sales chain, by its number. */
  workOrder: string
  /** At the step at which a work order's operation is done. */
  operation: { no: string; rt: string; id: number }
  salesOrder: string
  /** By its id. */
  meeting: number
  /** One that is scrapped. */
  device: Pick<Device, 'id' | 'name' | 'line'>
  /** Of production, by its id. */
  line: string
  /** An item of the expenses, by its id. */
  expenseItem: number
  /** A step that a routing loses. */
  step: { rt: string; id: number }
}

/** Something open that hangs on a record. */
export interface Hanging {
  /** As the question before the end and the notice after it name it: "派工单 DP-001（王伟）". */
  label: string
  /** The user ids of those who had it to do. */
  people: number[]
  /** The notice that has asked for it. */
  notice?: [NoticeKind, string | number]
  /** What the notice of its end opens for them, where that isn't the ended record. */
  opens?: [NoticeKind, string | number]
}

interface Dependence<Key, Each extends Hanging> {
  /** What is open there while the record still stands. */
  find(reading: InCompany, key: Key): Promise<Each[]>
  /** Ends it, or frees it. Without this, people have to see to it: it is only named. */
  end?(change: Acting, each: Each): Promise<unknown>
}

declare module '../base/hears' {
  interface Hears {
    /** What depends on a record that ends. `dependOn` makes it. */
    recordEnds: Dependence<any, any> & { kind: keyof Endings }
  }
}

/** Names what of a subsystem depends on a record, so that whoever ends the record lets it go. */
export const dependOn = <Kind extends keyof Endings, Each extends Hanging>(
  kind: Kind,
  dependence: Dependence<Endings[Kind], Each>,
) => ({ kind, ...dependence })

const dependencesOf = (kind: keyof Endings) => heard('recordEnds').filter((each) => each.kind === kind)

/** The notice to everybody who had something to do for the ended record. To it is added what of theirs has ended. */
interface News {
  title: string
  text: string
  kind: NoticeKind
  record?: string | number
  /** Others who hear of it. */
  people?: number[]
}

/** Ends what depends on a record, and tells whoever had it to do. Call this before the record itself is changed or deleted. */
export async function ended<Kind extends keyof Endings>(
  change: Acting,
  kind: Kind,
  key: Endings[Kind],
  { title, text, kind: about, record, people = [] }: News,
) {
  const ofTheEnd = { lines: [text], opens: [about, record] as const }
  const concerned = new Map(people.map((user) => [user, ofTheEnd]))
  for (const { find, end } of dependencesOf(kind))
    for (const each of (await find(change, key)) as Hanging[]) {
      await end?.(change, each)
      if (each.notice) await settleNoticesOf(change, ...each.notice)
      for (const user of each.people) {
        const { lines, opens } = concerned.get(user) ?? {
          ...ofTheEnd,
          opens: each.opens ?? ofTheEnd.opens,
        }
        concerned.set(user, { lines: [...lines, each.label], opens })
      }
    }
  for (const [user, { lines, opens }] of concerned)
    if (user !== change.session.user) await notify(change, user, title, lines.join('\n'), ...opens)
}

const MOST_NAMED = 8

type Ending = { [Kind in keyof Endings]: readonly [Kind, Endings[Kind]] }[keyof Endings]

/** Asks before several records end, from what hangs on them. Nothing where nothing does. */
export async function questionBefore(
  reading: InCompany,
  ending: readonly Ending[],
  asked: string,
): Promise<Question | undefined> {
  const found = new Set<string>()
  for (const [kind, key] of ending)
    for (const { find } of dependencesOf(kind))
      for (const { label } of (await find(reading, key)) as Hanging[]) found.add(label)
  if (!found.size) return undefined
  const named = [...found].slice(0, MOST_NAMED).map((label) => `· ${label}`)
  if (found.size > MOST_NAMED) named.push(`等 ${found.size} 项`)
  return { question: `${named.join('\n')}\n\n${asked}` }
}
