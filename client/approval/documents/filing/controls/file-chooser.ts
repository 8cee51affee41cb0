/** The controls of attachment and picture fields. The files stay on the device until the document is filed. */
import { attachmentsFault } from '../../../../../api/approval/documents/faults'
import { namesOf } from '../../../../../api/approval/flows'
import type { Field } from '../../../../../api/approval/model'
import { attachmentLimits } from '../../../../../api/approval/templates'
import { say } from '../../../../kit/dialogs'
import { chooseFiles } from '../../../../kit/files'
import { html, note } from '../../../../kit/page'
import { tinted } from '../../../../kit/records'
import type { Control } from './entry'

/**
 * Limits, accepted endings and the hint are worked out once per field; the returned control is
 * drawn from the entry it is handed and keeps no files itself, so a change shows only once it has
 * gone through `hold`.
 */
export function fileChooser(each: Field): Control {
  // Without limits, as for any type but 附件, the chooser offers images and the choice is held
  // unchecked.
  const limits = each.t === '附件' ? attachmentLimits(each) : undefined
  const accept = limits ? limits.acc.split(',').map((ending) => `.${ending.trim()}`) : ['image/*']
  const rule = limits
    ? `允许格式：${limits.acc} ｜ 单文件 ≤${limits.size}MB ｜ 最多 ${limits.max} 个`
    : '支持多张图片'
  return ({ files = [] }, hold, id) => {
    const choose = async () => {
      const chosen = await chooseFiles({ accept: accept.join(), many: true })
      if (!chosen.length) return
      const fault = limits && attachmentsFault(each, chosen)
      // A new choice replaces the held files instead of adding to them, and a fault empties the
      // control, earlier files included. Closing the chooser without a file returns before this
      // and keeps them.
      hold({ text: '', files: fault ? [] : chosen })
      if (fault) await say(fault)
    }
    return html`<div class="buttons" id=${id}>
        <button type="button" class="btn small" aria-describedby="${id}-label" @click=${choose}>
          ${limits ? '📎 选择文件' : '🖼️ 选择图片'}
        </button>
        <button type="button" class="link" ?hidden=${!files.length} @click=${() => hold({ text: '' })}>
          清空
        </button>
      </div>
      ${note(files.length ? tinted(`已选 ${files.length} 个文件：${namesOf(files)}`, 'green') : rule)}`
  }
}
