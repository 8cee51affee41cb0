/** One camera over the whole screen: stills with a pan-tilt pad, or the live stream of a cloud camera. */
import type { Analysis, Camera } from '../../../api/park/cameras'
import { BRANDS, type Cloud, CLOUDS, type Direction } from '../../../api/park/cameras/catalogue'
import { backend } from '../../kit/backend'
import { html, button, type View } from '../../kit/page'
import { type Layer, layer } from '../../kit/dialogs'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { leaving } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { playHls } from './player'
import { refreshStills } from './stills'

/**
 * Shows one camera in a full-screen layer. Directly connected cameras begin with refreshed stills
 * and can switch to a stream, while all others ask their cloud for a live address. Both ways keep
 * an `isOpen` flag and a `stop` function for whatever is running; closing the layer clears the one
 * and calls the other, so an answer that comes late starts nothing. The player needs its video
 * element on the page, so each way draws the layer before it starts playing.
 */
const ARROWS = [
  ['up', '▲', '向上'],
  ['left', '◀', '向左'],
  ['down', '▼', '向下'],
  ['right', '▶', '向右'],
] as const

export function openBigView(camera: Camera) {
  const { id, name, brand, ip, access_type } = camera
  // Past this line the camera is a direct one; before it, `access_type` is the name of the cloud.
  if (access_type !== 'direct') return void playFromCloud(camera, access_type)
  let [smooth, isBroken, isOpen] = [false, false, true]

  const analyse = () =>
    saved(apiPost('/park/cam/ai', { id }), { done: analysisText, failed: '分析失败', stays: true })
  const turnCamera = (dir: Direction) => saved(apiPost('/park/cam/ptz', { id, dir }), { stays: true })
  const playSharp = () =>
    saved(apiPost('/park/cam/stream', { id, action: 'start' }), {
      failed: '转流失败',
      next({ url }) {
        if (!isOpen) return
        // Ends the stills while `stop` still refers to them. Once it is overwritten below, nothing
        // could clear their timer.
        stop()
        smooth = true
        // Replaces the img by the video element, which `video()` looks up on the next line.
        box.redraw()
        stop = playHls(video(), backend(url), {
          unsupported: '当前浏览器不支持 HLS 播放',
          notLoaded: '播放器加载失败，请用抓图模式',
        })
      },
    })

  const box = wholeScreen(
    name,
    `${BRANDS[brand]} · ${ip}`,
    [button('🤖 AI 分析', analyse, 'small', '分析中…'), button('▶ 流畅模式', playSharp, 'small', '启动中…')],
    () =>
      html`${smooth ? html`<video muted playsinline controls></video>` : html`<img data-camera=${id} alt="" />`}
        ${isBroken && !smooth && html`<p role="status">无法获取画面</p>`}
        <div class="cam-pad">
          ${ARROWS.map(([dir, sign, label]) => html`<button class="btn ${dir}" aria-label=${label} @click=${() => turnCamera(dir)}>${sign}</button>`)}
        </div>`,
    () => ((isOpen = false), stop()),
  )
  // Starts after the layer is made, as the first round looks for the img at once. The failure text
  // follows each picture's outcome, so it goes away with the next one that succeeds.
  let stop = refreshStills(
    () => document.querySelectorAll('#camBigBox img'),
    1200,
    (_, ok) => ((isBroken = !ok), box.redraw()),
  )
}

async function playFromCloud({ id, name, device_serial }: Camera, provider: Cloud) {
  let [status, isOpen] = ['正在获取直播地址…', true]
  // Stays undefined until the player starts, so closing during the request has nothing to stop.
  let stop: (() => void) | undefined
  const box = wholeScreen(
    name,
    `${CLOUDS[provider].name} · ${device_serial}`,
    '',
    () =>
      html`<video muted playsinline controls autoplay></video>
        <p role="status">${status}</p>`,
    () => ((isOpen = false), stop?.()),
  )
  const reply = await settled(apiGet(`/park/cam/cloud/live?id=${id}`))
  // The layer was closed during the request: its video element is gone and no player may start.
  if (!isOpen) return
  status = reply.ok ? '' : reply.msg || '获取直播地址失败'
  box.redraw()
  if (reply.ok)
    stop = playHls(video(), reply.data.url, {
      unsupported: '当前浏览器不支持 HLS',
      notLoaded: '播放器加载失败',
    })
}

/**
 * `buttons` is a finished view and stays as it was passed, whereas `body` is called at each
 * drawing and may therefore read changing state.
 */
function wholeScreen(name: string, line: string, buttons: View, body: () => View, closed: () => void): Layer {
  const box = layer(
    ({ close }) =>
      html`<div class="cam-big always-dark">
        <header>
          <h2>${name}<small>${line}</small></h2>
          <div class="buttons">${buttons}${button('✕ 关闭', close, 'small')}</div>
        </header>
        ${body()}
      </div>`,
    { id: 'camBigBox', as: 'full', closed },
  )
  // Ties the layer to the screen beneath, so that leaving the screen also ends the stills or the
  // stream through `closed`.
  leaving(box.close)
  return box
}

const video = () => document.querySelector<HTMLVideoElement>('#camBigBox video')!

function analysisText({ motion, ai }: Analysis) {
  // Compared with undefined because 0 is a valid count: `persons` of 0 reads 行人：0 人. The cloud
  // hint appears only when there is no count but an error, and with neither the part is left out.
  const people = ai?.persons !== undefined ? ` · 行人：${ai.persons} 人` : ai?.error ? ' · 云端AI未开通' : ''
  return `移动侦测：${motion.detected ? '⚠ 检测到移动' : '正常'}（${motion.score}%）${people}`
}
