/** What both engines do alike. */
import { madeOnce } from '../../../api/made-once'
import { type Effect, Names, type Sql, Unavailable, type Value, type Work } from './types'

/** Runs a change's work. After a failed statement the change fails, even if the work catches the error. */
export async function carryOut<T>(work: Work<T>, sql: Sql, effects: Effect[]): Promise<T> {
  let failure: unknown
  let hasEnded = false
  const strict: Sql = async (text, ...values) => {
    // One branch of the work may have refused while another still runs.
    if (hasEnded) throw new Error('This change has already ended')
    if (failure) throw failure
    try {
      return await sql(text, ...values)
    } catch (error) {
      // Statements that were on their way beside the failed one fail too. Only the first error says why.
      failure ??= error
      throw failure
    }
  }
  try {
    const result = await work({ sql: strict, after: (effect) => effects.push(effect) })
    if (failure) throw failure
    return result
  } catch (error) {
    // The work may have turned the error into a refusal, but these two mean "try again".
    throw collided(failure) || failure instanceof Unavailable ? failure : error
  } finally {
    hasEnded = true
  }
}

type Plain = Exclude<Value, Names>

const withNames = madeOnce<TemplateStringsArray, Map<string, TemplateStringsArray>>(() => new Map())

/** Writes the names into a query's text. As with other templates, the same text is the same object at every call. */
export function written(strings: TemplateStringsArray, values: Value[]): [TemplateStringsArray, Plain[]] {
  if (!values.some((value) => value instanceof Names)) return [strings, values as Plain[]]
  const names = values.filter((value): value is Names => value instanceof Names)
  const known = withNames(strings)
  const key = names.map(({ text }) => text).join()
  const plain = values.filter((value): value is Plain => !(value instanceof Names))
  const before = known.get(key)
  if (before) return [before, plain]
  const parts = [strings[0]!]
  for (const [at, value] of values.entries()) {
    const next = strings[at + 1]!
    if (value instanceof Names) parts.push(parts.pop()! + value.text + next)
    else parts.push(next)
  }
  const text = Object.assign(parts, { raw: parts })
  known.set(key, text)
  return [text, plain]
}

/** Runs the steps of each list that this database hasn't run yet. */
export async function applySteps(
  subsystems: Record<string, string[]>,
  sql: Sql,
  run: (text: string) => Promise<void>,
) {
  await run('create table if not exists migrations (subsystem text primary key, step bigint not null)')
  for (const [subsystem, steps] of Object.entries(subsystems)) {
    const [at] = await sql<{ step: number }>`select step from migrations where subsystem = ${subsystem}`
    const missing = steps.slice(at?.step ?? 0)
    for (const step of missing) await run(step)
    if (!missing.length) continue
    await sql`insert into migrations (subsystem, step) values (${subsystem}, ${steps.length})
      on conflict (subsystem) do update set step = excluded.step`
  }
}

/** An effect that fails is logged, and disturbs nothing else. */
export async function runEffect(effect: Effect) {
  try {
    await effect()
  } catch (error) {
    console.error(error)
  }
}

/**
 * PostgreSQL ended the transaction in favour of another: a serialisation failure or a deadlock. Where only a statement
 * after the failed one was heard, the next run meets the failure itself.
 */
export function collided(error: unknown) {
  return ['40001', '40P01', '25P02'].includes(codeOf(error))
}

export function codeOf(error: unknown) {
  return String((error as { code?: string } | undefined)?.code)
}
