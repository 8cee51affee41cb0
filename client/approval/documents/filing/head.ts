/** What the new-document form and its history have in common at their head. */
import { chips } from '../../../kit/choices'
import { menu } from '../../../kit/dialogs'
import { copyText } from '../../../kit/links'
import { html, type View } from '../../../kit/page'
import { show } from '../../../shell/routing/routing'

/** The three small actions. `content` is the text that the first of them copies. */
export function headTools(content: () => string) {
  const copy = () => copyText(content(), '表单内容已复制')
  const share = () => copyText(new URL('local.html?fn=vNewDoc', location.href).href, '分享链接已生成')
  const more = () =>
    menu('更多操作', [
      ['我的申请', () => show('vMyDocs')],
      ['审批中心', () => show('vApprovalCenter')],
    ])
  return html`<button class="icon" aria-label="复制内容" @click=${copy}>📋</button>
    <button class="icon" aria-label="复制分享链接" @click=${share}>↗</button>
    <button class="icon" aria-label="更多操作" @click=${more}>⋯</button>`
}

/** The chips that lead from the form of a template to the history and back. */
export function formOrHistory(shown: 'form' | 'history', template?: string): View {
  return chips(
    [
      ['form', '发起提交'],
      ['history', '历史记录'],
    ],
    shown,
    (chosen) =>
      chosen !== shown &&
      (chosen === 'form' ? show('vNewDocForm', template) : show('vApprHistory', template)),
  )
}
