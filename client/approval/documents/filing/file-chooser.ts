/** The controls of attachment and picture fields. The files stay on the device until the document is filed. */
import { html } from 'lit-html'
import { attachmentLimits, type Field } from '../../../../api/approval/templates'
import { say } from '../../../kit/dialogs'
import { endingOf } from '../../../kit/file-kinds'
import { chooseFiles } from '../../../kit/files'
import type { Control } from './entry'

/**
 * Bytes in one megabyte, counted in powers of two: 1024 × 1024.
 */
const MB = 1_048_576

/**
 * Follows whatever `attachmentLimits` returns; this code reads its `acc`, `size` and `max`.
 */
type Limits = ReturnType<typeof attachmentLimits>

export function fileChooser(each: Field): Control {
  const limits = each.t === '附件' ? attachmentLimits(each) : undefined
  const accept = limits ? endingsOf(limits).map((ending) => `.${ending}`) : ['image/*']
  const rule = limits
    ? `允许格式：${limits.acc} ｜ 单文件 ≤${limits.size}MB ｜ 最多 ${limits.max} 个`
    : '支持多张图片'
  return ({ files = [] }, hold, id) => {
    // Closing the chooser with nothing picked keeps the held files. Otherwise the new choice
    // replaces them, or leaves none if `checkAtt` finds a fault.
    const choose = async () => {
      const chosen = await chooseFiles({ accept: accept.join(), many: true })
      if (!chosen.length) return
      const fault = limits && checkAtt(chosen, limits)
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
      <p class="note ${files.length ? 'fine' : ''}">
        ${files.length ? `已选 ${files.length} 个文件：${namesOf(files)}` : rule}
      </p>`
  }
}

/** What is wrong with the chosen files. One fault refuses them all. */
export function checkAtt(files: readonly Pick<File, 'name' | 'size'>[], limits: Limits) {
  // Too many files are reported alone, before any ending or size is looked at.
  if (files.length > limits.max)
    return `附件数量超出上限\n最多 ${limits.max} 个文件，当前选择 ${files.length} 个`
  const foreign = files.filter(({ name }) => !endingsOf(limits).includes(endingOf(name)))
  // A file of a foreign ending is left out here, so it is named once even if it is also too large.
  // With a size limit of 10, exactly 10,485,760 bytes still pass, and 12,582,912 are listed as
  // 12.0MB.
  const large = files
    .filter((file) => !foreign.includes(file) && file.size > limits.size * MB)
    .map(({ name, size }) => `${name}（${(size / MB).toFixed(1)}MB）`)
  // An empty list gives 0, which the filter drops, so only faults that occurred get a line.
  const faults = [
    foreign.length && `格式不支持：${namesOf(foreign)}`,
    large.length && `超出大小上限（${limits.size}MB）：${large.join('、')}`,
  ].filter(Boolean)
  return faults.length ? ['附件不符合要求', ...faults].join('\n') : undefined
}

/**
 * "PDF, jpg" becomes "pdf" and "jpg", without the dot that the chooser's `accept` adds.
 */
const endingsOf = ({ acc }: Limits) => acc.split(',').map((ending) => ending.trim().toLowerCase())
const namesOf = (files: readonly Pick<File, 'name'>[]) => files.map(({ name }) => name).join('、')
