/** A device's binding code, to show, to send or to print as a label. */
import type { OfficeDevice } from '../../../api/park/office'
import { backendAddress } from '../../kit/backend'
import { html, actions, button } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { copyText } from '../../kit/links'
import { printPage } from '../../kit/print'
import { qrCanvas } from '../../kit/qr'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { redraw } from '../../shell/routing/routing'

/**
 * Asks the server for a device's binding code and shows it as a QR code, with buttons to copy the
 * link or print a label. Name, owner and url come from the reply and not from the device in the
 * list, so sheet and label show what the server holds now.
 */
export function showBindingCode({ id }: OfficeDevice) {
  return saved(apiPost('/home/device/qr', { id }), {
    next({ name, owner_id, owner_name, url }) {
      // A path beginning with a slash means nothing to the phone that scans it, so it is completed
      // with the backend's address.
      const address = url.startsWith('/') ? backendAddress(url) : url
      const view = html`<div class="coded">
          <b>${name}</b>
          <p>${owner_id ? `当前绑定：${owner_name || '已绑定'}` : '未绑定，等待员工扫码认领'}</p>
          ${qrCanvas(address, 190)}
          <p>员工用手机扫一扫 → 登录企业账号<br />设备自动绑定到其「我的设备」</p>
          <small>${address}</small>
        </div>
        ${actions(
          button('复制链接', () => copyText(address, '链接已复制', '请手动复制')),
          button('打印标签', () => printCode(name, address), 'main'),
        )}`
      sheet('🔗 设备绑定码', () => view, { as: 'box', firm: true })
      return redraw()
    },
  })
}

/**
 * Draws a QR code of its own for the label, because a canvas element can stand in only one place
 * in the page.
 */
function printCode(name: string, address: string) {
  printPage(
    '设备标签',
    html`<article class="coded">
      <b>${name}</b>
      <p>扫码绑定到我的账号</p>
      ${qrCanvas(address, 180)}<small>${address}</small>
    </article>`,
  )
}
