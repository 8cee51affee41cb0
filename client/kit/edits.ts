/** What a form's user changed, and how the form learns what stands on the back end after each try to save it. */
import { editOf, type Edit } from '../../api/edits'

type Stands = Record<string, unknown>

/** The forms whose edits are on their way, by the `was` that they have sent. */
const waiting = new WeakMap<object, (stands: Stands) => void>()

/** Makes edits out of what a form was opened with and what it holds. */
export class Editor {
  /** What is known to stand there by now: fields that were saved, and those that somebody else has changed. */
  private stands: Stands = {}

  edit<Body extends object>(opened: Body, now: Body): Edit<Body> {
    const edit = editOf<Body>({ ...opened, ...this.stands }, now)
    waiting.set(edit.was, (stands) => Object.assign(this.stands, stands))
    return edit
  }
}

/** The records whose figures are on their way in a `seen`. */
const shown = new WeakMap<object, object>()

/**
 * The figures that a form shows of a record, for an action that adds to them. Where they have moved, the refusal names the
 * new ones, and the record takes them: sending once more is then meant.
 */
export function seenOf<Row extends object, Name extends keyof Row>(
  record: Row,
  ...names: Name[]
): Pick<Row, Name> {
  const seen = Object.fromEntries(names.map((name) => [name, record[name]])) as Pick<Row, Name>
  shown.set(seen, record)
  return seen
}

/**
 * Hears of every answer to a request. After a success, the edit's values stand there. After a refusal that names a newer
 * value, the user has read it, so saving once more is meant.
 */
export function editAnswered(body: unknown, { ok, stands = {} }: { ok: boolean; stands?: object }) {
  const { was, now, seen } = (body ?? {}) as Partial<Edit<Stands>> & { seen?: object }
  const record = seen && shown.get(seen)
  if (record && !ok) Object.assign(record, stands)
  const take = was && waiting.get(was)
  if (take) take(ok ? Object.fromEntries(Object.keys(was).map((name) => [name, now?.[name]])) : { ...stands })
}
