/** Every request to the back end. Paths, bodies and replies are typed by the contract. */
import type { BesideOf, BodyOf, DataOf, Method, Reply, RouteOf } from '../../api/contract'
import { device } from './device'

declare const BACKEND_ORIGIN: string

type Known<M extends Method, Path extends string> = [RouteOf<M, Path>] extends [never] ? never : unknown
type Answer<M extends Method, Path extends string> = Promise<
  Reply<DataOf<RouteOf<M, Path>>, BesideOf<RouteOf<M, Path>>>
>

export function apiGet<const Path extends string>(path: Path & Known<'GET', Path>): Answer<'GET', Path> {
  return request('GET', path) as Answer<'GET', Path>
}

export function apiPost<const Path extends string>(
  path: Path & Known<'POST', Path>,
  ...[body]: BodyOf<RouteOf<'POST', Path>> extends undefined ? [] : [body: BodyOf<RouteOf<'POST', Path>>]
): Answer<'POST', Path> {
  return request('POST', path, body ?? {}) as Answer<'POST', Path>
}

export function apiPut<const Path extends string>(
  path: Path & Known<'PUT', Path>,
  body: BodyOf<RouteOf<'PUT', Path>>,
): Answer<'PUT', Path> {
  return request('PUT', path, body) as Answer<'PUT', Path>
}

export function lyToken() {
  return device.get('ly_token') ?? ''
}

/** The back end's address of a path that begins with "/". */
export function backend(path: string) {
  return BACKEND_ORIGIN + path
}

/**
 * Sends a request as the session that is stored at this moment. The reply's envelope comes back whatever the
 * status; without an answer, or with one that is no envelope, the promise fails.
 */
export async function request(
  method: Method,
  path: string,
  body?: unknown,
  init?: RequestInit,
): Promise<Reply> {
  const response = await send(method, path, body, init)
  return response.json()
}

export function send(method: Method, path: string, body?: unknown, init?: RequestInit) {
  const headers: Record<string, string> = {}
  const token = lyToken()
  if (token) headers.Authorization = `Bearer ${token}`
  if (body !== undefined) headers['Content-Type'] = 'application/json'
  return fetch(backend(`/api${path}`), { method, headers, body: JSON.stringify(body), ...init })
}

/** Turns a request without an answer into a reply that says so. */
export async function settled<T>(reply: Promise<T>): Promise<T> {
  try {
    return await reply
  } catch {
    return { ok: false, msg: '网络错误', offline: true } satisfies Reply as T
  }
}
