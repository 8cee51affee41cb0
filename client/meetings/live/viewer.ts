/** The demonstration's viewer: a second view that stands for a phone in the audience, and the mic link it asks for. */
import { repeat } from 'lit-html/directives/repeat.js'
import { layer } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { html, toast } from '../../kit/page'
import { roundButton, danmuBox, pillButton, sayField } from '../on-device/call-controls'
import { iconOf, type Share, shareBody } from '../on-device/shared-files'
import type { Live } from './live'

/**
 * Serves as the name before a line and as the value of `micRequest`, and later of `mic`, so the
 * host's side shows the same name.
 */
const VIEWER = '我（观众）'

export function openViewer(live: Live) {
  /** The hearts that are rising. */
  const hearts = new Set<object>()
  // Two wordings go out: "好" becomes "我（观众）：好" for the stream, and a blue "我：好" as the viewer's
  // own line.
  const send = (text: string) => live.pushDanmu(`${VIEWER}：${text}`, { text: `我：${text}`, colour: 'blue' })
  // Each tap adds a new object, so quick taps stay distinct keys for `repeat` and each heart
  // leaves by itself when its animation ends.
  const like = () => {
    hearts.add({})
    toast(`已点赞 ❤️ ${++live.stats.likes}`)
  }
  const view = layer(
    (self) =>
      html`<div class="on-device night always-dark studio">
        <div class="studio-stage">
          ${stage(live.share)}
          <header>
            <span class="pill title">${live.title.trim() || '崖柏生桩露天养护答疑'}</span>
            <span class="pill">👁 ${live.viewers}</span>
            ${live.share && html`<span class="pill blue">投屏中</span>`}
            <span class="fill"></span>
            ${roundButton('✕', '关闭观众视角', self.close, { look: 'small' })}
          </header>
          ${danmuBox(live.viewer?.lines ?? [])}
          ${live.mic && html`<span class="pill green linked">🎤 已连麦</span>`}
          ${repeat(
            hearts,
            (heart) => heart,
            (heart) =>
              html`<i class="heart" @animationend=${() => (hearts.delete(heart), drawAgain())}>❤️</i>`,
          )}
        </div>
        <footer>
          ${sayField(send, [
            roundButton('❤️', '点赞', like, { look: 'small' }),
            roundButton('🎤', '申请连麦', () => applyMic(live), { look: 'small' }),
          ])}
        </footer>
      </div>`,
    { id: 'liveViewer', as: 'full', closed: () => (live.viewer = undefined) },
  )
  // Set only now because it holds the layer itself; until then the drawing above falls back to an
  // empty list of lines.
  live.viewer = { layer: view, lines: [] }
  toast('已切换到观众视角')
}

/** A viewer sees the shared file in a plainer form, and never the host's camera. */
function stage(share: Share | undefined) {
  if (!share) return html`<div class="blank"><span>📺</span>主播画面（模拟观众端）</div>`
  const { name, type, text = '', ext } = share.files[share.idx]!
  if (type === 'file')
    return html`<div class="blank"><span>${iconOf(ext)}</span><b>${name}</b>主播正在投屏</div>`
  // Text stays raw here, so a CSV or Markdown file isn't laid out as `shareBody` would do it; only
  // pictures and PDFs go there.
  return type === 'text'
    ? html`<div class="shared"><pre>${text.slice(0, 4000)}</pre></div>`
    : shareBody(share)
}

/**
 * One link at a time: while `mic` is set, a request changes nothing but the toast.
 */
function applyMic(live: Live) {
  if (live.mic) return toast('主播正在连麦中')
  live.micRequest = VIEWER
  live.pushDanmu(`系统：${VIEWER} 申请连麦`)
  live.viewer?.lines.push({ text: '我：申请连麦，等待主播同意…', colour: 'green' })
}

/** The host's side: the request to decide on, or the link that is on. */
export function micLink(live: Live) {
  // A running link hides a waiting request. The name is taken out here so that `endMic` can still
  // tell it after clearing `live.mic`.
  const { mic, micRequest } = live
  if (mic)
    return html`<div class="mic-bar">
      <span>🎤 连麦中：<b>${mic}</b></span
      >${pillButton('挂断连麦', () => endMic(live, mic))}
    </div>`
  if (!micRequest) return false
  return html`<div class="mic-request">
    <span>🎤 ${micRequest} 申请连麦</span>
    ${pillButton('拒绝', () => rejectMic(live))}
    ${pillButton('同意', () => acceptMic(live, micRequest), 'green')}
  </div>`
}

/**
 * The request must be cleared too, or `micLink` would show it again as soon as the link ends.
 */
function acceptMic(live: Live, name: string) {
  live.event('mic', name)
  live.mic = name
  live.micRequest = undefined
  live.pushDanmu(`系统：主播已同意 ${name} 连麦`)
  toast('已同意连麦')
}

/**
 * Unlike an acceptance, a refusal records no event.
 */
function rejectMic(live: Live) {
  live.micRequest = undefined
  live.pushDanmu('系统：主播拒绝了连麦申请')
  toast('已拒绝连麦')
}

function endMic(live: Live, name: string) {
  live.mic = undefined
  live.pushDanmu(`系统：与 ${name} 的连麦已结束`)
  toast('连麦已结束')
}
