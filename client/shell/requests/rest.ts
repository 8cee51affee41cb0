/** Every request to the back end. Paths, bodies and replies are typed by the contract. */
import type { BesideOf, BodyOf, DataOf, Method, Reply, RouteOf } from '../../../api/contract'
import { isMomentary } from '../../../api/shell/momentary'
import { backend } from '../../kit/backend'
import { editAnswered } from '../../kit/edits'
import { drawAgain } from '../../kit/following'
import { keyFor } from './request-keys'
import { device } from '../storage/device'
import type { Changes } from './unanswered'

type Known<M extends Method, Path extends string> = [RouteOf<M, Path>] extends [never] ? never : unknown
type Answer<M extends Method, Path extends string> = Promise<
  Reply<DataOf<RouteOf<M, Path>>, BesideOf<RouteOf<M, Path>>>
>

export function apiGet<const Path extends string>(
  path: Path & Known<'GET', Path>,
  signal?: AbortSignal,
): Answer<'GET', Path> {
  return request('GET', path, undefined, { signal }) as Promise<any>
}

export function apiPost<const Path extends string>(
  path: Path & Known<'POST', Path>,
  ...[body, auth, signal]: BodyOf<RouteOf<'POST', Path>> extends undefined
    ? []
    : [body: BodyOf<RouteOf<'POST', Path>>, auth?: boolean, signal?: AbortSignal]
): Answer<'POST', Path> {
  return request('POST', path, body ?? {}, { auth, signal }) as Promise<any>
}

/** For what an outbox keeps on the device until it is answered. The key, from `newKey()`, is kept with it. */
export function postWithKey<const Path extends string>(
  key: string,
  path: Path & Known<'POST', Path>,
  body: BodyOf<RouteOf<'POST', Path>>,
  signal?: AbortSignal,
): Answer<'POST', Path> {
  return request('POST', path, body, { key, signal }) as Promise<any>
}

export function apiPut<const Path extends string>(
  path: Path & Known<'PUT', Path>,
  body: BodyOf<RouteOf<'PUT', Path>>,
): Answer<'PUT', Path> {
  return request('PUT', path, body) as Promise<any>
}

export function sessionToken() {
  return device.get('ly_token') ?? ''
}

interface Options extends RequestInit {
  /** False for a request that belongs to no session; a text is another token to send in place of the session's. */
  auth?: boolean | string
  /** The request's key, where the caller keeps it. Otherwise `send` keeps one while the page is open. */
  key?: string
}

/** A proxy or the back end says "try again". The request may or may not have been carried out. */
const TRY_AGAIN = [502, 503, 504]

/** How long a request waits for its answer. Those of the moment may have to wait for an outside service themselves. */
const PATIENCE = { change: 30_000, read: 60_000, moment: 120_000 }

/** A large body takes its time on a slow line. */
const timeOut = (kind: keyof typeof PATIENCE, json = '') =>
  AbortSignal.timeout(PATIENCE[kind] + json.length / 10)

/** What sends a user's changes until they are answered. It loads when a session begins: the sign-in card has none. */
let changes: Changes | undefined

async function loadChanges() {
  const { untilAnswered } = await import('./unanswered')
  return (changes ??= untilAnswered(
    ({ method, path, body }, key) =>
      exchange(method as Method, path, body, { key, signal: timeOut('change', body) }),
    () => sessionToken() !== '' && !hasEnded(),
  ))
}

/** What gets over connections that have died. It loads behind the first view, as a new page has none of them. */
let renewal: typeof import('./renewal') | undefined
export const loadRenewal = async () => (renewal = await import('./renewal'))
/** Waits for what `load` asks for. If that hangs, `giveUp` ends the wait, and it is asked for over a new connection. */
export const overNewOne = <T>(load: () => Promise<T>, giveUp: () => void) =>
  renewal?.overNewOne(load, giveUp) ?? load()

/** Call it when a session starts. */
export const sendUnanswered = async () => (await loadChanges()).begin()
/** What the user is told on leaving the company or the device. */
export const unansweredText = () => changes?.left() ?? ''
/** How many changes wait for an answer on this page alone. */
export const waitingHereAlone = () => changes?.hereAlone() ?? 0
/** Whether a request to that path is lost. Its form then needn't check again what it shows. */
export const isLost = (path: string) => changes?.isLost(path) ?? false

/**
 * Sends a request in the page's session. The reply's envelope comes back whatever the status. Where none comes, a change
 * answers `offline` and goes on by itself; the promise of any other request fails.
 */
export async function request(
  method: Method,
  path: string,
  body?: unknown,
  options?: Options,
): Promise<Reply> {
  const answered = method === 'GET' ? undefined : changeSent(path)
  try {
    const reply = await answerTo(method, path, body, options)
    answered?.(reply)
    return reply
  } finally {
    drawAgain()
  }
}

async function answerTo(method: Method, path: string, body: unknown, options: Options = {}): Promise<Reply> {
  const json = JSON.stringify(body)
  const { auth = true, key, signal } = options
  const isKept = method !== 'GET' && auth === true && !key && !signal && sessionToken() && !isMomentary(path)
  const answered = (reply: Reply) => editAnswered(body, reply)
  if (isKept) {
    const reply = await (changes ?? (await loadChanges())).send({ method, path, body: json, answered })
    ofChanges.add(reply)
    return reply
  }
  const exchanged = (body: string) => {
    const within = (signal: AbortSignal) => exchange(method, path, body, { ...options, signal })
    if (signal || method !== 'GET') return within(signal ?? timeOut('moment', body))
    const hangs = new AbortController()
    const limit = setTimeout(() => hangs.abort(), PATIENCE.read)
    return overNewOne(
      // Asked for once more, it needs a signal of its own.
      () => within(hangs.signal.aborted ? timeOut('read') : hangs.signal),
      () => hangs.abort(),
    ).finally(() => clearTimeout(limit))
  }
  const reply = await exchanged(json)
  answered(reply)
  return 'twin' in reply ? (await import('./same-event')).afterTwin(reply, json, exchanged) : reply
}

const ofChanges = new WeakSet<object>()

/** Whether this is the reply to something that the user has changed. */
export const isOfChange = (answer: unknown): answer is Reply => ofChanges.has(answer as object)

async function exchange(method: Method, path: string, json: string | undefined, options: Options) {
  const reply = transmit(method, path, json, options).then(async ({ response, answered }): Promise<Reply> => {
    const envelope = await response.json()
    if (TRY_AGAIN.includes(response.status)) return { ...envelope, ok: false, offline: true }
    answered?.()
    return envelope
  })
  if (method !== 'GET') {
    underWay.add(reply)
    const forget = () => underWay.delete(reply)
    reply.then(forget, forget)
  }
  return reply
}

/** The POSTs and PUTs that are on their way. */
const underWay = new Set<Promise<Reply>>()

/** Waits until no change is on its way any more. Call it before a session ends, or they would be refused. */
export async function allSent(patience = 5000) {
  const until = Date.now() + patience
  while (underWay.size && Date.now() < until) await new Promise((go) => setTimeout(go, 50))
}

/** Like `request`, for a caller that needs the status or a file. */
export async function send(method: Method, path: string, body?: unknown, options?: Options) {
  const { response, answered } = await transmit(method, path, JSON.stringify(body), options)
  if (answered && (await isAnswer(response))) answered()
  return response
}

/** `answered` gives up the request's key. It is called once the whole answer has arrived. */
async function transmit(
  method: Method,
  path: string,
  json: string | undefined,
  { auth = true, key, ...init }: Options = {},
): Promise<{ response: Response; answered?(): void }> {
  // The page is about to reload, and its data still belongs to the previous session.
  if (stopped) return new Promise(() => {})
  const headers: Record<string, string> = {}
  const token = auth === true ? sessionToken() : auth
  if (token) headers.Authorization = `Bearer ${token}`
  if (json !== undefined) headers['Content-Type'] = 'application/json'
  const kept = method === 'GET' || key ? undefined : keyFor(`${method} ${path} ${json}`)
  key ??= kept?.key
  if (key) headers['Idempotency-Key'] = key
  const response = await fetch(backend(`/api${path}`), {
    method,
    headers,
    body: json,
    ...init,
  })
  if (stopped) return new Promise(() => {})
  // A late answer to a session that the page has left says nothing about the present one.
  if (token && token === sessionToken()) {
    if (response.status === 401) {
      ended = token
      refused(method)
    }
    followRights(response)
  }
  return { response, answered: kept?.answered }
}

/** A reply that breaks off is no answer, and neither is a page that a proxy sends in place of the back end. */
async function isAnswer(response: Response) {
  if (TRY_AGAIN.includes(response.status)) return false
  const copy = response.clone()
  const isFile = response.headers.has('content-disposition')
  return (isFile ? copy.blob() : copy.json()).then(
    () => true,
    () => false,
  )
}

let ended = ''

/** Whether the back end has ended the session. A request refused for that reason can be sent after the next sign-in. */
export function hasEnded() {
  return ended !== '' && ended === sessionToken()
}

let stopped = false

/** Nothing more goes out or comes in until the page has loaded again. */
export function stopSending() {
  stopped = true
}

export function isStopped() {
  return stopped
}

let changeSent = (_path: string) => (_reply: Reply) => {}

/** Hears of each change as it is sent. What it returns hears what became of that, also that no answer came. */
export function onChange(hear: typeof changeSent) {
  changeSent = hear
}

let refused = (_method: Method) => {}

/** Hears of each request that the back end refused because it no longer knows the session. */
export function onRefused(hear: typeof refused) {
  refused = hear
}

let rights: string | null = null
let rightsChanged = async () => {}
let following: Promise<void> | undefined

/** Hears when the user's rights have changed: a reply's header says so, or a request was forbidden. */
export function onRightsChanged(hear: typeof rightsChanged) {
  rightsChanged = hear
}

function followRights({ status, headers }: Response) {
  const before = rights
  rights = headers.get('x-rights') ?? before
  if (status === 403 || (before && rights !== before)) following = rightsChanged()
}

/** Waits until the page knows the rights that the replies so far have told of. */
export function rightsFollowed() {
  return following
}

/** Turns a request without an answer into a reply that says so. */
export async function settled<T>(reply: Promise<T>): Promise<T> {
  try {
    return await reply
  } catch {
    return { ok: false, msg: '网络错误', offline: true } satisfies Reply as T
  }
}
