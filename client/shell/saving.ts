import type { Reply } from '../../api/contract'
import { settled } from './rest'
import { formSaved } from './giving-way'
import { screenNow } from './routing'
import { say } from '../kit/dialogs'
import { $ } from '../kit/dom'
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
}

/**
 * Waits for a request that changes something and tells the user how it went. After a failure nothing else happens,
 * so that the form stays as it is. True after success.
 */
export async function saved<Data>(
  request: Promise<Reply<Data>>,
  { done, failed = '操作失败', alert, next }: Saying<Data> = {},
): Promise<boolean> {
  const stillShown = screenNow()
  const isPageForm = !$('dialog[open]') && $('#content .field') !== null
  const tell = (text: string, ok: boolean) => (alert ? say(text) : toast(text, ok))
  const reply = await settled(request)
  if (!reply.ok) {
    await tell(reply.msg || failed, false)
    return false
  }
  if (done) await tell(typeof done === 'string' ? done : done(reply.data), true)
  if (!stillShown()) return true
  if (isPageForm) formSaved()
  await next?.(reply.data)
  return true
}

/**
 * As `saved`, for a form that names what it has seen of a record. After a refusal, `refresh` brings that up to date, so
 * that the user can check and send again. After no answer nothing changes: the same request is then known as a repeat.
 */
export async function savedOrRefreshed<Data>(
  request: Promise<Reply<Data>>,
  saying: Saying<Data>,
  refresh: () => unknown,
) {
  const stillShown = screenNow()
  await saved(request, saying)
  const reply = await settled(request)
  if (!reply.ok && !reply.offline && stillShown()) await refresh()
}
