/**
 * What the user has changed and not heard of yet. Each such request stays on the device with its key and its body, and is
 * sent again under them until the back end answers: after a reload too, and an hour later. So it counts once.
 */
import type { Reply } from '../../../api/contract'
import { isQuestion } from '../../../api/question'
import { DAY, HOUR, shortTime, timeText } from '../../../api/times'
import { ask, say } from '../../kit/dialogs'
import { lastPress, nameOf, type Press } from '../routing/press'
import { newKey } from './request-keys'
import { device, onUnlock, personalKey, raw, UNSENT_CHANGES } from '../storage/device'
import { unsaved } from '../storage/unsaved'
import { afterTwin } from './same-event'

interface Request {
  method: string
  path: string
  /** As JSON. */
  body: string
  /** Hears the back end's answer, whenever it comes. */
  answered?(reply: Reply): void
}

/** What the device keeps of a request. */
interface Kept extends Request {
  at: number
  /** What its user would call it. */
  name: string
}

interface Unanswered extends Kept {
  key: string
  /** Where the device keeps it, under its user's name. */
  place: string
  /** What started it on this page, and how often that had been pressed by then. */
  press?: Press
  times?: number
  /** The try that is under way. */
  trying?: Promise<Reply | undefined>
  /** A try has ended without an answer, or the page that made it. */
  isLost?: boolean
  /** After a long time, the user has said that it still is to be sent. */
  isMeant?: boolean
  /** Whoever asked last on this page. */
  hear?(reply: Reply): void
}

const LOST = '网络错误，可能已经提交。联网后会自动确认，再点一次也不会重复'
const BEHIND: Reply = {
  ok: false,
  msg: '网络错误，上一次提交还没有答复。这一次还没有提交，请稍后再点一次',
  offline: true,
}

/** How long a lost request waits for its next try. */
const PAUSE = 15_000
/** After a shift, the user is asked whether it is still meant. */
const MEANT = 12 * HOUR
/** The back end knows for three weeks what it has answered. After that, a repeated request would count again. */
const KNOWN = 20 * DAY

/** The replies that say that no answer came. */
const lostOnes = new WeakMap<Reply, Unanswered>()

/** Where a change got no answer, what comes in the end; only whoever asks last hears it. */
export function laterAnswer<Data>(reply: Reply<Data>): Promise<Reply<Data>> | undefined {
  const change = lostOnes.get(reply)
  return change && new Promise((hear) => (change.hear = hear as (reply: Reply) => void))
}

export type Changes = ReturnType<typeof untilAnswered>

/** `post` sends a request under its key and fails without an answer. `isIn` tells whether the user's session goes on. */
export function untilAnswered(post: (request: Request, key: string) => Promise<Reply>, isIn: () => boolean) {
  const waiting = new Set<Unanswered>()
  /** Those of whoever is signed in, oldest first. */
  const own = () => [...waiting].filter(({ place, key }) => place === placeOf(key))

  /** Answers what the back end says, or tells that it says nothing yet. */
  async function send(request: Request): Promise<Reply> {
    const press = lastPress()
    const alike = own().filter(({ method, path }) => method === request.method && path === request.path)
    // A form that is sent again makes its body out of what it sees by now. What it meant is the old body.
    const same =
      alike.find(({ body }) => body === request.body) ??
      alike.find((each) => each.isLost && each.press && each.press === press && each.times !== press.times)
    if (same) {
      same.times = press?.times
      same.answered ??= request.answered
      return answerTo(same)
    }
    // Nothing overtakes a lost request, which might undo it later.
    for (const before of alike.filter(({ isLost }) => isLost)) {
      const isOther = isOtherEvent(before, press)
      const reply = await (isOther ? again(before) : answerTo(before))
      if (waiting.has(before)) return reply?.ok === false && !reply.offline ? reply : BEHIND
      if (!isOther && reply?.ok)
        return { ok: false, msg: `${named(before)}已经成功。现在填写的还没有提交，确需提交请再点一次` }
    }
    return answerTo(enter(request, press && nameOf(press), press))
  }

  function enter(request: Request, name = '', press?: Press) {
    const key = newKey()
    const kept = { ...request, at: Date.now(), name, key, place: placeOf(key) }
    const change: Unanswered = { ...kept, press, times: press?.times }
    waiting.add(change)
    keep(change)
    return change
  }

  async function answerTo(change: Unanswered): Promise<Reply> {
    change.hear = () => {}
    const reply = await attempt(change)
    if (reply) return settleTwin(change, reply)
    change.hear = undefined
    const lost: Reply = { ok: false, msg: LOST, offline: true }
    lostOnes.set(lost, change)
    return lost
  }

  /** Where the same may have been entered already, the user is asked, and the request goes out again with the answer. */
  function settleTwin(
    { method, path, body, answered, name, press }: Unanswered,
    reply: Reply,
    about?: string,
  ) {
    const again = (said: string) => answerTo(enter({ method, path, body: said, answered }, name, press))
    return afterTwin(reply, body, again, about)
  }

  /** Sends it, unless it is on its way already. Nothing without an answer. */
  function attempt(change: Unanswered) {
    return (change.trying ??= post(change, change.key)
      .then(
        (reply) => (reply.ok || !reply.offline ? reply : undefined),
        () => undefined,
      )
      .then((reply) => {
        change.trying = undefined
        if (reply) change.answered?.(reply)
        // Who was signed out meanwhile sends it after the next sign-in.
        if (reply && isIn()) forget(change)
        else lose(change)
        return reply
      }))
  }

  let timer = 0
  function lose(change: Unanswered) {
    change.isLost = true
    clearTimeout(timer)
    timer = window.setTimeout(repeat, PAUSE)
  }

  let repeating: Promise<void> | undefined
  const repeat = () => (repeating ??= repeatAll().finally(() => (repeating = undefined)))

  async function repeatAll() {
    if (isIn()) await askAboutOld()
    for (const change of own()) if (isIn() && change.isLost && waiting.has(change)) await again(change)
  }

  /** Sends a lost request again. Its form hears the answer; if that is gone, the user is told wherever they are. */
  async function again(change: Unanswered) {
    const reply = await attempt(change)
    if (!reply || waiting.has(change)) return reply
    if (change.hear) void settleTwin(change, reply, `${named(change)}\n`).then(change.hear)
    else if (!wasHeard.has(change)) void tell(change, reply)
    return reply
  }

  async function tell(change: Unanswered, answer: Reply) {
    const reply = await settleTwin(change, answer, `${named(change)}\n`)
    if (lostOnes.has(reply) || (!reply.ok && reply.dropped)) return
    if (!reply.ok) return say(`❌ ${named(change)}没有成功：${reply.msg || '操作失败'}`)
    if (!isQuestion(reply.data)) return say(`✅ ${named(change)}已经成功`)
    if (!(await ask(`${named(change)}\n${reply.data.question}`))) return
    const { method, path, body, name } = change
    const confirmed = JSON.stringify({ ...JSON.parse(body), confirmed: true })
    await again(enter({ method, path, body: confirmed }, name))
  }

  async function askAboutOld() {
    const now = Date.now()
    const old = own().filter(({ isLost, isMeant, at }) => isLost && !isMeant && at < now - MEANT)
    const forgotten = old.filter(({ at }) => at < now - KNOWN)
    forgotten.forEach(forget)
    if (forgotten.length)
      await say(`${list(forgotten)}\n一直没有收到答复，不再自动提交。请核对是否已经完成。`)
    const doubtful = old.filter((each) => waiting.has(each))
    if (!doubtful.length) return
    const isMeant = await ask(
      `${list(doubtful)}\n还没有收到答复。现在再次提交吗？\n已经完成的不会重复。`,
      '再次提交',
    )
    for (const change of doubtful) {
      if (isMeant) change.isMeant = true
      else forget(change)
    }
  }

  /** Another window of the browser has heard these answers, and told them. */
  const wasHeard = new WeakSet<Unanswered>()

  function keep(change: Unanswered) {
    const { method, path, body, at, name, place } = change
    const isKept = device.write(place, { method, path, body, at, name } satisfies Kept) === 'kept'
    if (isKept) unsaved.delete(change)
    else unsaved.add(change)
  }

  function forget(change: Unanswered) {
    if (!unsaved.delete(change) && raw(change.place) === null) wasHeard.add(change)
    waiting.delete(change)
    device.remove(change.place)
  }

  /** Takes in what earlier pages have left unanswered. What the vault holds comes once it is open. */
  function restore() {
    const begin = placeOf('')
    for (const place of Object.keys(localStorage).filter((each) => each.startsWith(begin))) {
      const key = place.slice(begin.length)
      const kept = own().some((each) => each.key === key) ? undefined : device.read<Kept | null>(place, null)
      if (kept) waiting.add({ ...kept, key, place, isLost: true })
    }
  }

  addEventListener('online', repeat)
  document.addEventListener('visibilitychange', () => document.hidden || repeat())
  onUnlock(() => {
    own()
      .filter((change) => unsaved.has(change))
      .forEach(keep)
    restore()
    void repeat()
  })

  return {
    send,
    isLost: (path: string) => own().some((change) => change.path === path && change.isLost),
    begin() {
      restore()
      return repeat()
    },
    /** What a full device didn't take, so that it waits on this page alone. */
    hereAlone: () => own().filter((change) => unsaved.has(change)).length,
    left() {
      const lost = own().filter(({ isLost }) => isLost)
      const gone = lost.filter((change) => unsaved.has(change))
      const kept = lost.length - gone.length
      return [
        kept ? `还有 ${kept} 项提交没有收到答复，下次在本机进入该企业后会自动确认。` : '',
        gone.length
          ? `⚠ ${list(gone)}\n没有收到答复，本机也没有保存（存储已满或数据保险箱未解锁）：离开后不会再提交，请核对是否已经完成。`
          : '',
      ]
        .filter(Boolean)
        .join('\n')
    },
  }
}

const placeOf = (key: string) => `${personalKey(UNSENT_CHANGES)}.${key}`

/** Its button still stands there, and another one was pressed, or one press has led to several requests. */
function isOtherEvent({ press: before, times }: Unanswered, press?: Press) {
  if (!before?.button.isConnected) return false
  return before.button !== press?.button || (before === press && times === press.times)
}

const named = ({ name, at }: Kept) => `${shortTime(timeText(at))} 提交的「${name || '操作'}」`
const list = (changes: Kept[]) => changes.map(named).join('\n')
