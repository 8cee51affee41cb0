/** Takes one photo of the user's face with the front camera. */
import { html, actions, button, note, panel, type View, toast } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { stopTracks, video } from '../../kit/media'
import { endings } from '../../shell/routing/endings'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, leaving, passOver, screenNow, show } from '../../shell/routing/routing'
import '../enterprise.css'

/**
 * Side of the stored square in pixels, whatever the camera delivers.
 */
const SIDE = 360

/**
 * The clean-up is registered and the page drawn before the camera is asked for, because the
 * permission prompt can stay open for as long as the user likes.
 */
export async function vFace() {
  passOver()
  // Taken before any waiting, to be asked again at the end. If the user left during the prompt,
  // the clean-up ran while there was no stream yet, so a camera granted later has to be stopped
  // separately.
  const stillShown = screenNow()
  let stream: MediaStream | undefined
  let photo = ''
  let fault: View
  // Looks up the stream when it is called, so it can be registered while there is still none.
  const stopCamera = () => stopTracks(stream)
  // Registered for two ways out; leaving the screen stops the camera and also takes this entry
  // away again.
  endings.add(stopCamera)
  leaving(() => {
    stopCamera()
    endings.delete(stopCamera)
  })

  function takePhoto() {
    const live = document.querySelector<HTMLVideoElement>('.face-view video')
    // The width is 0 until the video's first data has arrived, and drawing then would give an
    // empty picture.
    if (!live?.videoWidth) return say('摄像头还没准备好，请稍候再试')
    const { videoWidth: wide, videoHeight: high } = live
    // Cuts the largest centred square. A frame of 1280×720 gives a side of 720, starting 280 from
    // the left and 0 from the top, scaled down to 360.
    const side = Math.min(wide, high)
    const canvas = Object.assign(document.createElement('canvas'), { width: SIDE, height: SIDE })
    canvas
      .getContext('2d')!
      .drawImage(live, (wide - side) / 2, (high - side) / 2, side, side, 0, 0, SIDE, SIDE)
    // A filled photo is also what switches the page from the shutter to the confirm and retake
    // buttons.
    photo = canvas.toDataURL('image/jpeg', 0.85)
  }

  async function submit() {
    const reply = await here(apiPost('/me/face', { img: photo }))
    if (reply.ok) {
      toast('✅ 实人认证已完成')
      return show('vRealname')
    }
    // A rejected or unsent photo is dropped, which brings the shutter back for a new attempt.
    photo = ''
    return say(reply.offline ? `上传失败：${reply.msg}` : reply.msg || '上传失败')
  }

  const tip = () =>
    photo ? '确认这张照片清晰、是本人' : html`请正对镜头，保持光线充足<br />摘下口罩和帽子，露出五官`
  drawPage(() => [
    { back: ['返回', () => show('vRealname')], title: '实人认证' },
    panel(
      html`<div class="empty">
        <div class="face-view">${video(stream)}${photo && html`<img src=${photo} alt="刚拍的照片" />`}</div>
        <p role="status">${fault ?? tip()}</p>
      </div>`,
    ),
    photo
      ? actions(
          button('确认上传', submit, 'main', '正在上传…'),
          button('重新拍摄', () => (photo = '')),
        )
      : button('📷 拍照', takePhoto, 'main'),
    note('人脸照片仅用于身份核验，加密存储，不对外展示。'),
  ])
  try {
    const size = { ideal: 720 }
    // Browsers leave mediaDevices undefined where the camera can't be used, for instance on a page
    // without a secure connection. The fault then replaces the usual tip on the page.
    if (!navigator.mediaDevices) fault = '当前浏览器不支持摄像头，请用手机 App 打开'
    else
      stream = await navigator.mediaDevices.getUserMedia({
        video: { facingMode: 'user', width: size, height: size },
      })
  } catch (error) {
    const { name, message } = error as Error
    fault = html`无法打开摄像头：${name === 'NotAllowedError' ? '请在系统设置中允许访问相机' : ''}<br /><small
        >${message}</small
      >`
  }
  // The user may have left while the device was asking for permission.
  if (stillShown()) drawAgain()
  else stopCamera()
}
