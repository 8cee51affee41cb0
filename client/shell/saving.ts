import type { Reply } from '../../api/contract'
import { settled } from './rest'
import { screenNow } from './routing'
import { toast } from '../kit/toast'

interface Saying<Data> {
  /** What the user reads after success. */
  done?: string | ((data: Data) => string)
  /** What the user reads when the back end refuses without a reason. */
  failed?: string
  /** What comes after success, if the user is still there: closing the sheet, loading the list again. */
  next?: (data: Data) => unknown
}

/**
 * Waits for a request that changes something and tells the user how it went. After a failure nothing else happens,
 * so that the form stays as it is. True after success.
 */
export async function saved<Data>(
  request: Promise<Reply<Data>>,
  { done, failed = '操作失败', next }: Saying<Data> = {},
): Promise<boolean> {
  const stillShown = screenNow()
  const reply = await settled(request)
  if (!reply.ok) {
    toast(reply.msg || failed, false)
    return false
  }
  if (done) toast(typeof done === 'string' ? done : done(reply.data))
  if (stillShown()) await next?.(reply.data)
  return true
}
