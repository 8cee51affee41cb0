/** The approvals that were copied from DingTalk. They are only read here. */
import type { DingApproval, DingFile } from '../../../api/enterprise/dingtalk'
import { html, button, link, card, panel, empty, facts, dotted, minuteOf } from '../../kit/page'
import { tag, row, rows, timeline } from '../../kit/records'
import { fmtSize } from '../../kit/file-kinds'
import { pictureUrl } from '../../kit/links'
import { photoRow } from '../../kit/pictures'
import { previewUrl } from '../../kit/previews/viewer'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { type FormField, formFields } from './records'
import { syncApprovals, copiedPage } from './sync'

/**
 * A type that isn't listed is shown by its raw code, through the fallback in step.
 */
const STEPS: Record<string, string> = {
  START_PROCESS_INSTANCE: '发起申请',
  EXECUTE_TASK_NORMAL: '审批',
  EXECUTE_TASK_AGENT: '代审批',
  EXECUTE_TASK_AUTO: '自动审批',
}
/**
 * NONE has an entry of its own with an empty text. The lookup in step falls back with ??, which
 * keeps an empty string, so without this entry the reader would see the code "NONE".
 */
const RESULTS: Record<string, string> = { agree: '同意', refuse: '拒绝', NONE: '' }

/**
 * The frame brings the heading and the button that copies anew, and the content below it comes
 * from what the back end has already stored.
 */
export function vDingApproval() {
  return service({
    frame: copiedPage('📋 钉钉审批', '同步自钉钉的审批单', [
      '🔄 同步钉钉审批',
      syncApprovals,
      '正在同步审批，请稍候…',
    ]),
    load: () => apiGet('/biz/approval'),
    content: (approvals) =>
      rows(
        approvals,
        (each) =>
          row({
            title: each.title || each.processName || '审批',
            mark: statusTag(each),
            text: `${each.processName} · ${minuteOf(each.createTime)}`,
            end: '查看详情',
            // The whole record travels to the detail page, so that page needs no request of its
            // own.
            open: () => show('vApprDetail', each),
          }),
        empty('暂无审批记录', html`<p>点上方「同步钉钉审批」拉取</p>`),
      ),
  })
}

/**
 * Draws solely from the record it is handed, and does not reload it.
 */
export function vApprDetail(approval: DingApproval) {
  const { title, processName, createTime, finishTime, operations } = approval
  // The raw form values are sorted into texts, pictures and files first; valueOf then decides how
  // each kind looks. Blank values have been dropped by then, so the list may be empty.
  const fields = formFields(approval.formValues)
  // Holds one pair or none, to be spread into the facts below. An approval that is still running
  // thus gets no row for its end, where a missing time would otherwise have to be formatted.
  const finished = finishTime ? [['完成时间', minuteOf(finishTime)] as const] : []
  drawPage(
    {
      back: ['返回审批列表', () => show('vDingApproval')],
      title: title || processName || '审批详情',
      sub: processName,
    },
    panel(facts(['审批状态', statusTag(approval)], ['提交时间', minuteOf(createTime)], ...finished)),
    card(
      '审批内容',
      fields.length
        ? facts(...fields.map((each) => [each.label, valueOf(each)] as const))
        : empty('无表单内容'),
    ),
    card('审批流程', operations.length ? timeline(operations.map(step)) : empty('无审批记录')),
  )
}

/**
 * Two statuses have words of their own. Any other value appears as DingTalk wrote it, in red.
 */
function statusTag({ status }: DingApproval) {
  if (status === 'COMPLETED') return tag('✅ 已完成', 'green')
  return status === 'RUNNING' ? tag('⏳ 审批中', 'amber') : tag(status, 'red')
}

/**
 * Only a refusal is red; a step without a result, such as the start of the request, is green like
 * an agreement. The remark brings its own line break, so a step without one leaves no blank line.
 */
function step({ type, result, time, remark }: DingApproval['operations'][number]) {
  return {
    title: dotted(STEPS[type] ?? type, RESULTS[result] ?? result),
    text: html`${minuteOf(time)}${remark && html`<br />意见：${remark}`}`,
    colour: result === 'refuse' ? ('red' as const) : ('green' as const),
  }
}

/**
 * A field carries exactly one of text, images or files. After the first two checks only files can
 * be left, and the compiler relies on that order too.
 */
function valueOf(field: FormField) {
  if ('text' in field) return field.text
  if ('images' in field) return photoRow(field.images)
  const isCopied = field.files.some(({ localUrl }) => localUrl)
  return html`${field.files.map(fileLine)}
    <p class="note">${isCopied ? '✅ 附件已保存到系统，可随时下载' : '附件原件请在钉钉中查看'}</p>`
}

/**
 * The name defaults to an empty string because formFields puts an empty object in place of a null
 * entry in the list. The link then reads "附件", and a missing size counts as 0.
 */
function fileLine({ fileName = '', fileSize, localUrl, downloadUri }: DingFile) {
  // The copy kept by the system comes before DingTalk's own address. If the result is empty, the
  // preview and download buttons are left out.
  const address = pictureUrl(localUrl || downloadUri)
  const preview = () => previewUrl(address, fileName)
  return html`<div class="buttons">
    📎 ${link(fileName || '附件', preview)} <small>${fmtSize(Number(fileSize) || 0)}</small>
    ${
      address &&
      html`${button('👁 预览', preview, 'small')}
        <a
          class="btn small"
          href=${address}
          download=${fileName}
          target="_blank"
          rel="noopener noreferrer"
          aria-label="下载"
          >⬇</a
        >`
    }
  </div>`
}
