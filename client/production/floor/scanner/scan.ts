/** The scanner: lies over the page, reads a code by the camera or from a photo, and opens what it stands for. */
import { html, button } from '../../../kit/page'
import { layer, say } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { chooseFiles } from '../../../kit/files'
import { capture, stopTracks } from '../../../kit/media'
import { endings } from '../../../shell/routing/endings'
import { leaving } from '../../../shell/routing/routing'
import { type Decoder, openDecoder } from './decoder'
import { followCode } from './route'
import './scan.css'

export function vScan() {
  const decoder = openDecoder()
  let camera: MediaStream | 'starting' | 'none' = 'starting'
  let isOpen = true

  const stop = () => {
    isOpen = false
    decoder.close()
    endings.delete(scanner.close)
    if (typeof camera === 'object') stopTracks(camera)
  }
  const found = (text: string) => {
    if (!text || !isOpen) return
    scanner.close()
    if (text.trim()) void followCode(text.trim())
  }
  const scanner = layer(
    ({ close }) =>
      html`<div class="scanner">
        <div class="scan-camera">
          ${
            camera === 'none'
              ? html`<p class="scan-tip">当前环境无法直接调用摄像头<br />请点击下方按钮拍照识别</p>`
              : html`<video muted playsinline></video><i class="scan-frame"></i>
                  <p class="scan-hint">将二维码放入框内，自动识别</p>`
          }
          <button class="scan-close" aria-label="关闭" @click=${close}>✕</button>
        </div>
        <div class="scan-foot">
          ${button('📷 拍照 / 从相册选择二维码', () => void readPhoto(decoder).then(found))}
        </div>
      </div>`,
    { id: 'scanner', as: 'full', closed: stop },
  )
  leaving(scanner.close)
  endings.add(scanner.close)

  async function startCamera() {
    camera = (await capture({ video: { facingMode: 'environment', width: 1280, height: 720 } })) ?? 'none'
    // The user may have closed the scanner before the camera was granted.
    if (!isOpen) return stop()
    if (camera === 'none') return scanner.redraw()
    const video = Object.assign($<HTMLVideoElement>('#scanner video')!, { muted: true, srcObject: camera })
    video.play().catch(() => {})
    found(await watch(video, decoder))
  }

  async function awaitDecoder() {
    if (await decoder.hasLoaded) return
    scanner.close()
    await say('扫码组件加载失败，请重启应用')
  }

  void startCamera()
  void awaitDecoder()
}

/** Decodes one frame at a time, until one holds a code or the video has gone. */
async function watch(video: HTMLVideoElement, decoder: Decoder) {
  while (video.isConnected) {
    const hasFrame = video.readyState >= video.HAVE_CURRENT_DATA && video.videoWidth > 0
    const text =
      hasFrame && (await decoder.read(video, video.videoWidth, video.videoHeight, false).catch(() => ''))
    if (text) return text
    await new Promise(requestAnimationFrame)
  }
  return ''
}

const LONGEST_SIDE = 1400

/** The code in a photo that the user chooses. What is wrong with the photo is told. */
async function readPhoto(decoder: Decoder) {
  // The device offers its camera beside the album by itself; asking for the camera would hide the album.
  const [file] = await chooseFiles({ accept: 'image/*' })
  if (!file) return ''
  const photo = Object.assign(new Image(), { src: URL.createObjectURL(file) })
  try {
    await photo.decode()
    const { naturalWidth: width, naturalHeight: height } = photo
    const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
    const text = await decoder.read(photo, Math.round(width * scale), Math.round(height * scale), true)
    if (text) return text
    void say('未识别到二维码，请重试或对准二维码')
  } catch {
    void say('图片读取失败')
  } finally {
    URL.revokeObjectURL(photo.src)
  }
  return ''
}
