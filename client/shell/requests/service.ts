/** What a screen asks of the back end: its content, and what its user saves. */
import { guard } from 'lit-html/directives/guard.js'
import { endCopy, formsSentBy, resumeCopy, sentBy } from '../../kit/half-written'
import { $ } from '../../kit/dom'
import { drawAgain } from '../../kit/following'
import { ask, closeLayer, say } from '../../kit/dialogs'
import { back } from '../routing/system-back'
import { lastPress } from '../routing/press'
import { formSaved } from '../routing/giving-way'
import { laterAnswer } from './unanswered'
import { isQuestion, type Question } from '../../../api/question'
import { loadLists } from './mirrors'
import { bringBack } from '../routing/content'
import type { Reply } from '../../../api/contract'
import { goesOn, onThisScreen, opened } from '../routing/openings'
import { rightsFollowed, settled } from './rest'
import { drawScreen, latest, framed, here, isDrawn, redraw, showWaiting, screenNow } from '../routing/routing'
import {
  html,
  link,
  callout,
  failed,
  lacksRight,
  loading,
  page,
  type Head,
  type View,
  toast,
} from '../../kit/page'

interface Screen<Data> {
  /** The page's head, where nothing but the content follows it. A function, where it tells of the content. */
  head?: Head | (() => Head)
  /** What stands there from the start: the page with its head, search box or tabs, around the content. */
  frame?: (content: View) => View
  /** What stands there in place of "加载中…". */
  waiting?: string
  load: () => Promise<Reply<Data>>
  /** What the reply becomes. A function is asked again whenever its user has done something. */
  content: (data: Data) => View | (() => View)
}

/**
 * A screen whose content comes from the back end: "加载中…" until the reply is there, its refusal with "重试". `redraw`
 * asks again, and what stands there stays until the reply is there, and where none comes. A reply that comes after the
 * user has left is dropped, and so is one that a newer request has overtaken.
 */
export function service<Data>({
  head = {},
  frame = (content) => page(typeof head === 'function' ? head() : head, content),
  waiting,
  load,
  content,
}: Screen<Data>): Promise<void> {
  const key = `service ${opened().step.name}`
  const mine = opened()
  let view: () => View
  /** The newest data that came. They stay where a later request gets none. */
  let drawn: (() => View) | undefined
  const draw = onThisScreen(() => drawScreen(() => frame(view())))
  const reload = async () => {
    if (mine !== opened() && !(await goesOn(mine))) return
    const reply = await latest(key, load().finally(rightsFollowed))
    if (reply.ok) {
      const shown = content(reply.data)
      // What isn't asked again holds what was typed when it came: drawn again, it would take back what was typed since.
      view = drawn =
        typeof shown === 'function' ? (shown as () => View) : () => guard([shown], () => html`${shown}`)
    } else {
      const why = reply.msg || '加载失败'
      // Who may no longer see it doesn't.
      const kept = lacksRight(why) ? undefined : drawn
      view = () => (kept ? [outdated(why, reload), kept()] : failed(why, begin))
      if (kept && mine === opened()) toast(why, false)
    }
    draw()
  }
  mine.reload = reload
  const begin = () => {
    view = () => loading(waiting)
    draw()
    return reload()
  }
  return begin()
}

const outdated = (why: string, again: () => unknown) =>
  callout([`${why}，显示的是此前的数据 `, link('重试', again)], 'amber')

type DataOf<Request> = Request extends Promise<Reply<infer Data>> ? Data : never

/** Several requests at once as one: their data in the same order, or the first refusal. */
export async function together<const Requests extends readonly Promise<Reply>[]>(
  ...requests: Requests
): Promise<Reply<{ [At in keyof Requests]: DataOf<Requests[At]> }>> {
  const replies = await Promise.all(requests.map(settled))
  const refusal = replies.find((reply) => !reply.ok)
  if (refusal) return refusal as Reply<never>
  return { ok: true, data: replies.map((reply) => reply.data) as never }
}

/**
 * A screen begins with this, and so is never drawn before what it draws from is there, however it was reached:
 *
 *     const [moved] = await ready([WSTOCK, WAREHOUSES], apiGet('/wms/moved'))
 *
 * It brings the mirrors up to date and answers the data of the requests. After a refusal it shows the reason with
 * "重试" and doesn't go on; nor does it when the user has left meanwhile. A button may begin with it too: the screen
 * stands again under the sheet that follows.
 */
export async function ready<const Requests extends readonly Promise<Reply>[]>(
  lists: readonly (readonly object[])[],
  ...requests: Requests
): Promise<{ [At in keyof Requests]: DataOf<Requests[At]> }> {
  const mine = opened()
  const forSheet = isDrawn()
  const waiting = setTimeout(() => mine === opened() && showWaiting(framed(loading())), 200)
  const [loaded, ...replies] = await Promise.all([loadLists(...lists), ...requests.map(settled)])
  // Rows that came with or without their prices must meet a page that knows of the new right.
  await rightsFollowed()
  clearTimeout(waiting)
  const refusal = [loaded, ...replies].find((reply) => !reply.ok)
  if (!(await goesOn(mine))) return new Promise(() => {})
  if (refusal) {
    drawScreen(framed(failed(refusal.msg || '加载失败', redraw)))
    return new Promise(() => {})
  }
  if (forSheet) bringBack()
  if (loaded.data?.stale) toast('网络错误，显示的是此前的数据', false)
  return replies.map((reply) => reply.data) as never
}

/** What a sheet or a form opens with. When it can't be had, the user is told and nothing comes back. */
export async function loaded<Data>(request: Promise<Reply<Data>>) {
  const reply = await here(request)
  if (!reply.ok || !reply.data) toast(reply.msg || (reply.ok ? '单据不存在' : '加载失败'), false)
  return reply.data ?? undefined
}

interface Saying<Data> {
  /** What the user reads after success. */
  done?: string | ((data: Data) => string)
  /** What the user reads when the back end refuses without a reason. */
  failed?: string
  /** Tells success and refusal by an alert in place of a toast. `next` runs when the user has closed it. */
  alert?: boolean
  /** What comes after success, if the user is still there, in place of bringing the screen up to date. */
  next?: (data: Data) => unknown
  /** All stays as it is: the form's sheet open, as for the next entry, and the screen with what is entered on it. */
  stays?: true
  /**
   * What comes after a refusal, if the user is still there. Where no form was sent and success would bring the screen up to
   * date, a refusal does so, too: a colleague may have been faster.
   */
  refused?: () => unknown
}

/**
 * Waits for a request that changes something and tells the user how it went, wherever they are by then. After success the
 * form's sheet closes, and the screen is brought up to date. After a failure the form stays as it is. True after success.
 *
 * Where no answer comes, the user is told so and can go on. The request is sent until it is answered, and then all goes
 * on as if the answer had come at once.
 */
export function saved<Data>(request: Promise<Reply<Data>>, saying: Saying<Data> = {}): Promise<boolean> {
  return follow(request, saying, formNow())
}

/** As `saved`. Where the back end has a question first, the user is asked, and a yes sends the request again. */
export function savedAfterAsking<Data>(
  send: (confirmed: boolean) => Promise<Reply<Data | Question>>,
  saying: Saying<Exclude<Data, Question>> = {},
): Promise<boolean> {
  return follow(
    send(false) as Promise<Reply<Exclude<Data, Question>>>,
    saying,
    formNow(),
    () => send(true) as never,
  )
}

/** The form that a request comes from: its sheet, or whether it is a page's own, and whether the user is still there. */
function formNow() {
  const sheet = [...document.querySelectorAll('dialog[open]')].at(-1)
  const button = lastPress()?.button
  const parts = formsSentBy(button)
  parts.forEach(endCopy)
  const own = button?.closest('form')?.closest('dialog')
  const place = sentBy(button)
  const hasFields = place.isConnected && place.querySelector('.field') !== null
  const isPage = !sheet && $('#content .field') !== null
  return { isShown: screenNow(), isPage, hasFields, sheet: own, parts }
}

/** Nothing has to be entered any more: the form goes, as by the browser's Back. */
function closeForm(isPage: boolean) {
  if (isPage) formSaved()
  back()
}

async function follow<Data>(
  request: Promise<Reply<Data>>,
  saying: Saying<Data>,
  form: ReturnType<typeof formNow>,
  confirm?: () => Promise<Reply<Data>>,
  isLate = false,
): Promise<boolean> {
  const { done, failed = '操作失败', alert, stays, next = stays ? undefined : redraw } = saying
  const { refused = next === redraw && !form.hasFields ? redraw : undefined } = saying
  const tell = (text: string, ok: boolean) => (alert ? say(text) : toast(text, ok))
  const reply: Reply<Data> = await settled(request)
  if (!reply.ok && reply.dropped) {
    toast(reply.msg!, true)
    if (reply.dropped === 'cancelled') form.parts.forEach(resumeCopy)
    else if (form.isShown()) closeForm(form.isPage)
    return false
  }
  if (!reply.ok) {
    const later = laterAnswer<Data>(reply)
    // Whoever isn't at the device when it comes reads it afterwards.
    if (later)
      void follow(later, { ...saying, done: done ?? '已完成', alert: alert || !!done }, form, confirm, true)
    const why = reply.msg || failed
    // The form stands there as if nothing had been sent: a passing word would be missed, and the next tap count twice.
    await (isLate && !reply.offline ? say(`❌ 之前的提交没有成功：${why}`) : tell(why, false))
    if (!later) form.parts.forEach(resumeCopy)
    if (!reply.offline && form.isShown()) await refused?.()
    return false
  }
  if (confirm && isQuestion(reply.data)) {
    if (await ask(reply.data.question)) return follow(confirm(), saying, form)
    form.parts.forEach(resumeCopy)
    return false
  }
  form.parts.forEach(endCopy)
  if (done) await tell(typeof done === 'string' ? done : done(reply.data), true)
  if (!form.isShown()) return true
  if (form.isPage) formSaved()
  if (form.sheet && !stays) closeLayer(form.sheet)
  await next?.(reply.data)
  drawAgain()
  return true
}
