/** The plant's people: to choose from, by today's name, and by a name that was typed. */
import type { Reply } from '../../../api/contract'
import { bareName } from '../../../api/names'
import { likeliest } from '../../../api/namesakes'
import type { Worker, WorkerChoice } from '../../../api/production/floor/steps'
import { askWhich } from '../../kit/dialogs'
import { apiGet, settled } from '../../shell/requests/rest'
import { onReload, refill } from '../../shell/storage/lists'

/** Who can work at a step. The user comes first. */
export const WORKERS: WorkerChoice[] = []
/** Those who have left lately: their last work can still be reported. */
const LEAVERS: WorkerChoice[] = []
onReload(() => (refill(WORKERS, []), refill(LEAVERS, [])))

/** For `ready`. Without a network, those that were loaded before will do. */
export async function loadWorkers(): Promise<Reply<unknown>> {
  const reply = await settled(apiGet('/floor/workers'))
  if (reply.ok) {
    refill(
      WORKERS,
      reply.data.filter(({ left }) => !left),
    )
    refill(
      LEAVERS,
      reply.data.filter(({ left }) => left),
    )
  }
  return !reply.ok && reply.offline && WORKERS.length ? { ok: true, data: null } : reply
}

const choiceOf = ({ id, label }: WorkerChoice) => [id, label] as const

export const workerChoices = () => WORKERS.map(choiceOf)
/** Whose work can be reported. */
export const reporterChoices = () => [...WORKERS, ...LEAVERS].map(choiceOf)

/** What somebody in a record is called today, as far as the workers have been loaded. */
export const nameNow = ({ id, name }: Worker) => WORKERS.find((each) => each.id === id)?.name ?? name

/** Stands where nobody was named. */
const NOBODY: Worker = { id: '', name: '—' }

/** The name of whoever is in charge, as it stands in a text field. */
export const typedName = (worker: Worker) => (worker.name === NOBODY.name ? '' : nameNow(worker))

/** The names of people in a text field, as a user reads and types them. */
export const namesOf = (people: readonly Worker[]) => people.map(typedName).filter(Boolean).join(',')
const namesIn = (text: string) => text.split(/[,，\s]+/).filter(Boolean)

/**
 * Reads the text fields of a form that name people: one in charge, and a list. It knows who stood there when the form was
 * opened. `learn` asks which of several namesakes a new name means, and answers false when the user doesn't say.
 */
export function peopleFields(leader?: Worker, members: readonly Worker[] = []) {
  const before = leader ? [leader, ...members] : members
  const leaders = new Map<string, Worker | undefined>(leader && [[typedName(leader), leader]])
  const crews = new Map([[namesOf(members), members.filter(typedName)]])
  return {
    async learn(name: string, names = '') {
      if (name && !leaders.has(name)) leaders.set(name, await workerMeant(name, before))
      const crew = crews.get(names) ?? (await workersMeant(namesIn(names), before))
      if (crew) crews.set(names, crew)
      return Boolean(crew && (!name || leaders.get(name)))
    },
    leader: (name: string): Worker => leaders.get(name) ?? NOBODY,
    members: (names: string) => [...(crews.get(names) ?? [])],
  }
}

/**
 * Whom typed names mean. A name that stands in the form since it was opened means the same person as `before`; of other
 * namesakes the user chooses. Answers nothing when they don't.
 */
async function workersMeant(names: readonly string[], before: readonly Worker[] = []) {
  const left = [...before]
  const meant: Worker[] = []
  for (const name of names) {
    const at = left.findIndex((each) => nameNow(each) === name)
    const worker = at < 0 ? await workerNamed(name) : left.splice(at, 1)[0]!
    if (!worker) return undefined
    meant.push(worker)
  }
  return meant
}

export async function workerMeant(name: string, before: readonly Worker[] = []) {
  return (await workersMeant([name], before))?.[0]
}

/** Asks which of several namesakes is meant, and who where nobody bears the name. */
async function workerNamed(name: string): Promise<Worker | undefined> {
  const typed = bareName(name)
  const named = [...WORKERS, ...LEAVERS].filter((each) => each.name === typed)
  const offered = named.length ? named : likeliest(WORKERS, typed)
  const isClear = named.length === 1 || !offered.length
  if (isClear) return { id: named[0]?.id ?? '', name }
  const found = named.length ? `有 ${named.length} 位同事叫「${name}」` : `没有叫「${name}」的同事`
  const id = await askWhich(`${found}，是哪一位？`, offered.map(choiceOf))
  return id === undefined ? undefined : { id, name: nameNow({ id, name }) }
}
