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

/**
 * Hears of every answer to a request. After a success, the edit's values stand there. After a refusal that names a newer
 * value, the user has read it, so saving once more is meant.
 */
export function editAnswered(body: unknown, { ok, stands = {} }: { ok: boolean; stands?: object }) {
  const { was, now } = (body ?? {}) as Partial<Edit<Stands>>
  const take = was && waiting.get(was)
  if (take) take(ok ? Object.fromEntries(Object.keys(was).map((name) => [name, now?.[name]])) : { ...stands })
}
