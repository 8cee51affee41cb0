/** How every screen of the designers opens, and how it saves. */
import type { Reply } from '../../../api/contract'
import { say } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { loadEmployees } from '../../org/people/choices'
import { loadLists } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { settled } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { device, personalKey } from '../../shell/storage/device'
import { APPROVAL_PERM, FLOWS, TEMPLATES, isFlowAdmin } from './records'
import './forms.css'

export const DESIGN_LISTS = [TEMPLATES, FLOWS, APPROVAL_PERM]

export const TO_GALLERY = ['返回审批设置', () => show('vFlowConfig')] as const

/** Loads what the designers draw from. False when the user may not design, and was told so. */
export async function openDesign() {
  await ready(DESIGN_LISTS, loadEmployees())
  if (!guardFlow()) return false
  return true
}

export function guardFlow() {
  if (isFlowAdmin()) return true
  void say('权限不足\n审批流程与单据模板的编辑仅限管理层管理员操作')
  return false
}

/**
 * Waits for a request and tells how it went by an alert. The lists are loaded anew either way: a refusal often means
 * that a colleague has changed them. `next` hears whether it succeeded, if the user is still there.
 */
export async function saveDesign<Data>(
  request: Promise<Reply<Data>>,
  done: string | ((data: Data) => string),
  next?: (ok: boolean) => unknown,
) {
  const loaded = settled(request).then(async (reply) => (await loadLists(...DESIGN_LISTS), reply))
  await saved(loaded, { alert: true, done, next: () => next?.(true), refused: () => next?.(false) })
}

let isKept = true

/** Keeps a draft over a reload of the page. The user is told once when the device stops taking it. */
export function keepOnDevice(key: string, draft: unknown) {
  const wasKept = isKept
  isKept = device.write(personalKey(key), draft) === 'kept'
  if (wasKept && !isKept) toast('本机存储已满，草稿在关闭页面后会丢失', false)
}
