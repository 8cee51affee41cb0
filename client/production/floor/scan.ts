/** The scanner: reads a code by the camera where the browser can, else from its text, and opens what it stands for. */
import { html } from 'lit-html'
import { $ } from '../../kit/dom'
import { capture, stopTracks } from '../../kit/media'
import { loading, page, type View } from '../../kit/page'
import { c, goBack, here, leaving, passOver, show } from '../../shell/routing'
import { state } from '../../shell/state'
import { vScanConfirm, vScanConfirmClose } from './scan-sheets'
import './scan.css'

/** Some browsers read codes themselves. */
declare class BarcodeDetector {
  /**
   * Declares only the two members used here; the class itself comes from the browser, so its
   * presence has to be tested before it is constructed.
   */
  constructor(options: { formats: string[] })
  detect(picture: HTMLVideoElement): Promise<{ rawValue: string }[]>
}

/**
 * Draws the page at once, then again when the camera is granted or fails. The text form is part of
 * both drawings, so a code can be pasted while the camera is still starting.
 */
export async function vScan() {
  state.v = 'scan'
  passOver()
  if (canScan()) draw(loading('正在打开相机…'))
  // Without support the camera is not even asked for, and `camera` is false; a capture that yields
  // no stream ends in the same note below.
  const camera = canScan() && (await here(openCamera()))
  if (!camera) {
    return draw(
      html`<p class="note">
        当前环境无法直接调用摄像头。<br />请用手机自带的相机扫描二维码，复制识别出的文字，粘贴到下面。
      </p>`,
    )
  }
  draw(
    html`<video class="scan-view" autoplay muted playsinline .srcObject=${camera}></video>
      <p class="note">将二维码放入框内，自动识别</p>`,
  )
  // Runs only after `draw`, because the video has to be in the document to be found.
  await watch($<HTMLVideoElement>('.scan-view')!)
}

function draw(camera: View) {
  c(
    page(
      { back: ['返回', goBack], title: '📷 扫一扫' },
      camera,
      html`<form class="card with-button" @submit=${readText}>
        <input
          id="scanText"
          class="search"
          placeholder="粘贴二维码里的文字"
          aria-label="二维码里的文字"
          autocomplete="off"
        />
        <button class="btn main">识别</button>
      </form>`,
    ),
  )
}

/** Browsers open a camera only for secure addresses. */
function canScan() {
  return 'BarcodeDetector' in globalThis && navigator.mediaDevices !== undefined
}

async function openCamera() {
  let left = false
  let stream: MediaStream | undefined
  // Registered before the camera is awaited, since the user can leave while the browser still asks
  // for permission. At that moment `stream` is undefined, so `left` tells the code after the wait
  // to stop the late stream.
  leaving(() => {
    left = true
    stopTracks(stream)
  })
  stream = await capture({ video: { facingMode: 'environment', width: 1280, height: 720 } })
  // Granted only after the user had gone.
  if (left) stopTracks(stream)
  return stream
}

async function watch(video: HTMLVideoElement) {
  const detector = new BarcodeDetector({ formats: ['qr_code'] })
  // The loop has no other stop signal: it ends when the video leaves the document or a code is
  // found. A failed detection counts as a frame without a code, and the next frame is tried.
  while (video.isConnected) {
    const [code] = await detector.detect(video).catch(() => [])
    if (code?.rawValue.trim()) return found(code.rawValue)
    await new Promise(requestAnimationFrame)
  }
}

function readText(event: SubmitEvent) {
  event.preventDefault()
  return found($<HTMLInputElement>('#scanText')!.value)
}

/**
 * Both the camera and the form end here; blank text leaves the scanner open.
 */
async function found(text: string) {
  if (!text.trim()) return
  await goBack()
  await vScanRoute(text.trim())
}

const DESKTOP = 'LYPCLOGIN-'
const INVITATION = 'LYJOIN-'

export async function vScanRoute(text: string) {
  // A desktop code is passed on without its prefix, so "LYPCLOGIN-abc" gives "abc", whereas an
  // invitation keeps its whole text.
  if (text.startsWith(DESKTOP)) {
    const { vPcLoginScan } = await import('../../org/accounts/desktop-confirmation')
    return vPcLoginScan(text.slice(DESKTOP.length))
  }
  if (text.startsWith(INVITATION)) return show('vJoinInvite', text)
  vScanConfirm({
    icon: '🔎',
    title: '识别结果',
    sub: '二维码内容如下',
    rows: [['内容', text]],
    btns: [{ t: '关闭', fn: vScanConfirmClose }],
  })
}
