/**
 * An edit says what its user changed: what stood there when the form was opened, and what stands there now. A field in
 * neither wasn't touched, so a colleague's change of it stays.
 */
export interface Edit<Fields> {
  was: Partial<Fields>
  /** A field that only `was` has was cleared. */
  now: Partial<Fields>
}

/** The fields of `now` that differ from what stood there. */
export function editOf<Fields extends object>(was: Partial<Fields>, now: Partial<Fields>): Edit<Fields> {
  const isChanged = (name: keyof Fields) =>
    !saysSame(was[name], now[name]) || isUnsaid(was[name], now[name]) || isUnsaid(now[name], was[name])
  const changed = (Object.keys(now) as (keyof Fields)[]).filter(isChanged)
  const those = (from: Partial<Fields>) =>
    Object.fromEntries(changed.map((name) => [name, from[name]])) as Partial<Fields>
  return { was: those(was), now: those(now) }
}

/** Whether nothing stands in a field on one side, and a 0 on the other: whoever types a 0 means it. */
const isUnsaid = (value: unknown, other: unknown) => other === 0 && (value ?? '') === ''

/** Whether a body changes a record that is there, in place of adding one. */
export function isEdit<Body extends object>(
  body: Body,
): body is Extract<Body, { was: unknown; now: unknown }> {
  return 'was' in body && 'now' in body
}

/**
 * Whether two values of a field say the same. An empty text, a 0, a "no", nothing, and a list or a record of these all are
 * an empty field.
 */
export function saysSame(one: unknown, other: unknown): boolean {
  // A form may send the number 0 as the text "0".
  if (typeof one === 'number' || typeof other === 'number') return Number(one || 0) === Number(other || 0)
  if (isEmpty(one) || isEmpty(other)) return isEmpty(one) && isEmpty(other)
  if (typeof one === 'string' && typeof other === 'string') return one.trim() === other.trim()
  if (typeof one !== 'object' || typeof other !== 'object') return Number(one) === Number(other)
  const [fields, others] = [one, other] as Record<string, unknown>[]
  const names = new Set([...Object.keys(fields!), ...Object.keys(others!)])
  return [...names].every((name) => saysSame(fields![name], others![name]))
}

function isEmpty(value: unknown): boolean {
  if (typeof value === 'object' && value) return Object.values(value).every(isEmpty)
  return !value || (typeof value === 'string' && !value.trim())
}
