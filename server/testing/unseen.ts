import type { AnyEndpoint } from '../base/endpoints'
import { endpoints } from '../subsystems'

/** For a body that lacks its `seen`: one of a company in which nothing has happened yet. */
export function unseen(key: string, body: unknown) {
  const fields = (endpoints as unknown as Record<string, AnyEndpoint>)[key]?.body?.properties?.seen
    ?.properties
  if (!fields || typeof body !== 'object' || !body || 'seen' in body) return undefined
  return Object.fromEntries(
    Object.keys(fields).map((name) => [name, fields[name].type === 'string' ? '' : 0]),
  )
}
