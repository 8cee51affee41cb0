/** A QR label for each device. Scanning one opens the device's fault report. */
import type { Device } from '../../../../api/equipment/devices/records'
import { html, button, notes, dotted } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { saveLink } from '../../../kit/files'
import { manyCards } from '../../../kit/long-list'
import { pause } from '../../../kit/pause'
import { qrCanvas, qrPngDataUrl } from '../../../kit/qr'
import { LINES } from '../../../production/structure/records'
import { ready } from '../../../shell/requests/service'
import { drawPage, show } from '../../../shell/routing/routing'
import { noDevices, toHome } from '../device-notes'
import { categoryName, DEVICES, lineName } from '../records'

/**
 * This text goes into the QR code, under it as the caption and into the downloaded picture, so the
 * three agree: id 7 gives `RTS-DEV-7`. Labels already stuck on devices keep the old text if this
 * form changes.
 */
const codeOf = ({ id }: Device) => `RTS-DEV-${id}`

export async function vEquipQR() {
  // The cards don't show a line, but the downloaded picture does. `lineName` looks it up in
  // `LINES` and falls back to what the device holds, so that list has to be here before a download
  // starts.
  await ready([DEVICES, LINES])
  drawPage(
    { back: toHome(), title: '🏷 设备二维码', sub: '贴到设备，扫码查看 / 报修' },
    DEVICES.length
      ? [
          manyCards(DEVICES, label, { line: 165, look: 'labels' }),
          button('⬇ 批量下载全部', downloadAll, 'main'),
        ]
      : noDevices(),
    notes(
      '每台设备一个二维码，扫码直达设备报修（内容 RTS-DEV-编号，自动带出设备）',
      '建议打印后粘贴到设备机身，实现扫码报修',
      '支持单张下载与批量下载',
    ),
  )
}

/**
 * The canvas holds the code alone, and the words stand around it as page text. A download isn't
 * taken from this canvas but drawn anew with the words inside the picture.
 */
function label(device: Device) {
  return html`<section class="card coded">
    <b>${device.name}</b>
    <p class="note">${dotted(device.id, categoryName(device), device.step)}</p>
    ${qrCanvas(codeOf(device), 170)}
    <p class="note">${codeOf(device)}</p>
    <div class="buttons">
      ${button('⬇ 下载', () => downloadLabel(device), 'small')}
      ${button('🛠 报修', () => show('vDevFix', device.id), 'small')}
    </div>
  </section>`
}

/** Answers why the picture could not be made, if it couldn't. */
function download(device: Device) {
  const { id, name, step } = device
  const code = codeOf(device)
  // Making the picture and handing it to the browser share one `try`, so a failure of either ends
  // as a message and not as an exception in the caller.
  try {
    saveLink(
      `设备二维码-${id}.png`,
      qrPngDataUrl(code, { title: name, code, sub: dotted(categoryName(device), step, lineName(device)) }),
    )
    return undefined
  } catch (error) {
    return (error as Error).message
  }
}

/**
 * Success gives `undefined`, which skips the dialog.
 */
function downloadLabel(device: Device) {
  const failure = download(device)
  return failure && say(`下载失败：${failure}`)
}

/** Browsers drop downloads that come all at once. */
async function downloadAll() {
  // The loop waits between devices, so it walks a copy: a change to `DEVICES` in the meantime
  // neither skips nor repeats a label.
  for (const device of DEVICES.slice()) {
    download(device)
    await pause(150)
  }
}
