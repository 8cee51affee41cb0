import type { Reply } from '../../api/contract'
import { isQuestion, type Question } from '../../api/question'
import { settled } from './rest'
import { laterAnswer } from './unanswered'
import { formSaved } from './giving-way'
import { lastPress } from './press'
import { screenNow } from './routing'
import { back } from './system-back'
import { ask, say } from '../kit/dialogs'
import { $ } from '../kit/dom'
import { formsSentBy, handOver, takeBack } from '../kit/half-written'
import { toast } from '../kit/toast'

interface Saying<Data> {
  /** What the user reads after success. */
  done?: string | ((data: Data) => string)
  /** What the user reads when the back end refuses without a reason. */
  failed?: string
  /** Tells success and refusal by an alert in place of a toast. `next` runs when the user has closed it. */
  alert?: boolean
  /** What comes after success, if the user is still there: closing the sheet, loading the list again. */
  next?: (data: Data) => unknown
  /** What comes after a refusal, if the user is still there. */
  refused?: () => unknown
}

/**
 * Waits for a request that changes something and tells the user how it went, wherever they are by then. After a failure
 * the form stays as it is. True after success.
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
  saying: Saying<Exclude<Data, Question>>,
): Promise<boolean> {
  return follow(
    send(false) as Promise<Reply<Exclude<Data, Question>>>,
    saying,
    formNow(),
    () => send(true) as never,
  )
}

/**
 * As `saved`, for a form that names what it has seen of a record. After a refusal, `refresh` brings that up to date, so
 * that the user can check and send again. After no answer nothing changes: the same request is then known as a repeat.
 */
export const savedOrRefreshed = <Data>(
  request: Promise<Reply<Data>>,
  saying: Saying<Data>,
  refresh: () => unknown,
) => saved(request, { ...saying, refused: refresh })

/** The form that a request comes from: whether it is a page's own, and whether the user is still there. */
function formNow() {
  const sheet = [...document.querySelectorAll('dialog[open]')].at(-1)
  const parts = formsSentBy(lastPress()?.button, sheet ?? document)
  parts.forEach(handOver)
  return { isShown: screenNow(), isPage: !sheet && $('#content .field') !== null, parts }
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
  const { done, failed = '操作失败', alert, next, refused } = saying
  const tell = (text: string, ok: boolean) => (alert ? say(text) : toast(text, ok))
  const reply: Reply<Data> = await settled(request)
  if (!reply.ok && reply.dropped) {
    toast(reply.msg!, true)
    if (reply.dropped === 'cancelled') form.parts.forEach(takeBack)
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
    if (!later) form.parts.forEach(takeBack)
    if (!reply.offline && form.isShown()) await refused?.()
    return false
  }
  if (confirm && isQuestion(reply.data)) {
    if (await ask(reply.data.question)) return follow(confirm(), saying, form)
    form.parts.forEach(takeBack)
    return false
  }
  form.parts.forEach(handOver)
  if (done) await tell(typeof done === 'string' ? done : done(reply.data), true)
  if (!form.isShown()) return true
  if (form.isPage) formSaved()
  await next?.(reply.data)
  return true
}
