/** What the scanner asks and answers after it has read a code. */
import { html, nothing } from 'lit-html'
import { actions, button } from '../../../kit/buttons'
import { type Layer, layer } from '../../../kit/dialogs'
import { note, type View } from '../../../kit/page'
import { toast } from '../../../kit/toast'
import './scan.css'

interface Confirmation {
  icon?: string
  title: string
  sub?: View
  rows?: readonly (readonly [label: string, value: string])[]
  btns: readonly { t: string; fn: () => unknown; pri?: boolean }[]
}

let open: Layer | undefined

/** Takes the place of one that is open. Only its buttons act. */
export function vScanConfirm({ icon = '📷', title, sub, rows = [], btns }: Confirmation) {
  open = layer(
    () =>
      html`<div class="box-body scan-sheet">
        <span class="scan-icon">${icon}</span>
        <h2>${title}</h2>
        ${sub ? note(sub) : nothing}
        ${
          rows.length
            ? html`<dl>
                ${rows.map(
                  ([label, value]) =>
                    html`<dt>${label}</dt>
                      <dd>${value}</dd>`,
                )}
              </dl>`
            : nothing
        }
        ${actions(btns.map(({ t, fn, pri }) => button(t, fn, pri ? 'main' : '')))}
      </div>`,
    { id: 'scanConfirm', as: 'box', firm: true },
  )
}

export function vScanConfirmClose() {
  open?.close()
}

export function vScanDone(icon: string, title: string, sub?: View) {
  vScanConfirm({ icon, title, sub, btns: [{ t: '知道了', pri: true, fn: vScanConfirmClose }] })
}

export function vScanSwitchAcc() {
  vScanConfirmClose()
  toast('请先「我的 → 退出登录」切换账号，再重新扫码')
}
