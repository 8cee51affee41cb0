/*
 * Goes through the endpoints other than GET that `isMomentary` doesn't pick out, and fails with
 * the keys of those that have `steps` or a body field whose name or title matches `SECRET`.
 */
import type { TSchema } from '@sinclair/typebox'
import { expect, test } from 'vitest'
import { isMomentary } from '../../api/shell/momentary'
import type { AnyEndpoint } from '../base/endpoints'
import { endpoints } from '../subsystems'

const SECRET = /passw|pwd|secret|token|_pass$|app_?key$|push_key|webhook|身份证|驾驶证/i

/** The names and titles of a body's fields. */
function namesIn({
  title = '',
  properties = {},
  items,
  if: edit,
  then,
  else: whole,
}: Partial<TSchema>): string[] {
  // Nested objects, array items and the branches of a condition are searched too, so a secret
  // can't hide below the top level.
  const parts: TSchema[] = [...Object.values(properties), items, edit, then, whole].filter(Boolean)
  return [title, ...Object.keys(properties), ...parts.flatMap(namesIn)]
}

test('a device keeps no request with a secret, and repeats none that reaches outside', () => {
  const kept = Object.entries(endpoints as unknown as Record<string, AnyEndpoint>).filter(
    ([key]) => !key.startsWith('GET') && !isMomentary(key.split(' ')[1]!),
  )
  const faults = kept.filter(
    ([, { body, steps }]) => steps || namesIn(body ?? {}).some((name) => SECRET.test(name)),
  )
  expect(faults.map(([key]) => key)).toEqual([])
})
