/** What the scanner asks and answers after it has read a code. */
import { html, facts, actions, button, note, type View, toast } from '../../../kit/page'
import { type Layer, layer } from '../../../kit/dialogs'
import './scan.css'

interface Confirmation {
  icon?: string
  title: string
  sub?: View
  rows?: readonly (readonly [label: string, value: string])[]
  buttons: readonly { text: string; act: () => unknown; main?: boolean }[]
}

let open: Layer | undefined

/** Takes the place of one that is open. Only its buttons act. */
export function openSheet({ icon = '📷', title, sub, rows = [], buttons }: Confirmation) {
  open = layer(
    () =>
      html`<div class="box-body scan-sheet">
        <span class="scan-icon">${icon}</span>
        <h2>${title}</h2>
        ${!!sub && note(sub)} ${rows.length > 0 && facts(...rows)}
        ${actions(buttons.map(({ text, act, main }) => button(text, act, main ? 'main' : '')))}
      </div>`,
    { id: 'scanConfirm', as: 'box', firm: true },
  )
}

export function closeSheet() {
  open?.close()
}

export function showDone(icon: string, title: string, sub?: View) {
  openSheet({ icon, title, sub, buttons: [{ text: '知道了', main: true, act: closeSheet }] })
}

export function switchAccount() {
  closeSheet()
  toast('请先「我的 → 退出登录」切换账号，再重新扫码')
}
