/** "发起直播": the studio, and the report at the end of a stream. */
import { html, actions, button, callout, facts } from '../../kit/page'
import { layer } from '../../kit/dialogs'
import { video } from '../../kit/media'
import { kpi, kpisInLine } from '../../kit/records'
import { CHATS, loadChats } from '../../messaging/chats/chats'
import { endings } from '../../shell/routing/endings'
import { drawScreen, leaving, passOver, show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { currentCall } from '../chat-calls/call'
import { figuresOf, LIVE_LOG, type LiveRecord } from '../history/logs'
import { noteInChat } from '../on-device/chat-note'
import { clockText } from '../../../api/times'
import { roundButton, danmuBox, pillButton, reportHead } from '../on-device/call-controls'
import { store } from '../../shell/storage/only-here'
import { Live } from './live'
import { pickFiles, shareLayer } from './sharing'
import { micLink, openViewer } from './viewer'
import './live.css'

const ALONE = '直播间仅在本机运行，画面和声音不会发送给任何人'

export function vLive() {
  // A call that is still going is left before the studio opens.
  currentCall?.leave()
  passOver()
  const live = new Live()
  endings.add(closeLive)
  // Leaving the screen by whatever route stops the timers and the camera. `closeLive` is one
  // shared function, so the one deleted here is the one added above.
  leaving(() => {
    live.close()
    endings.delete(closeLive)
  })
  drawScreen(() => studio(live))
}

/**
 * Only moves to another screen; the clean-up follows from the `leaving` handler. A stream that
 * ends this way is not recorded, as only `endLive` writes to the log.
 */
const closeLive = () => show('vChatList')

function studio(live: Live) {
  const { on, sec, viewers, share } = live
  const { stream } = live.capture
  // With a share open this is not put on the stage: `shareLayer` shows the camera in its small box
  // instead.
  const picture = stream
    ? video(stream)
    : html`<div class="blank">
        <span>📺</span><b>摄像头未开启</b>
        <p>点「开启摄像头」预览直播画面</p>
      </div>`
  // Drawn from `live` each time, so the clock's redraw keeps it current. The audience reads 0 for
  // the first five seconds, although `start` has already set a number. The main button starts or
  // ends the stream depending on `on`.
  return html`<main class="on-device night always-dark studio" aria-label="直播间">
    <div class="studio-stage">
      ${!share && picture}
      <header ?hidden=${!!share}>
        <span class="pill red">${on ? '● 直播中' : '未开播'}</span>
        ${showsDemo() && html`<span class="pill">👁 ${sec < 5 ? 0 : viewers}</span>`}
        <span class="pill num" role="timer">${clockText(sec)}</span>
        <span class="fill"></span>
        ${showsDemo() && pillButton('👁 观众视角', () => openViewer(live))}
        ${roundButton('✕', '关闭直播间', closeLive, { look: 'small' })}
      </header>
      ${share && shareLayer(live, share)} ${danmuBox(live.lines)} ${micLink(live)}
    </div>
    ${!showsDemo() && html`<p class="alone">${ALONE}</p>`}
    <footer>
      <input
        class="search"
        placeholder="直播标题，如：崖柏生桩露天养护答疑"
        aria-label="直播标题"
        @input=${({ target }: Event) => (live.title = (target as HTMLInputElement).value)}
      />
      <button class="btn ${on ? '' : 'go-live'}" @click=${() => (on ? endLive(live) : live.start())}>
        ${on ? '结束直播' : '开始直播'}
      </button>
      ${roundButton('📷', '开启摄像头', () => live.openCamera(), { look: 'small' })}
      ${roundButton('📁', '投屏', () => void pickFiles(live), { look: 'small' })}
    </footer>
  </main>`
}

async function endLive(live: Live) {
  // A second press on the button finds the stream closed, so it is logged only once.
  if (live.closed) return
  // Stops the clock before the record is made. The `leaving` handler closes the same stream again
  // on the way out, so `close` has to bear being called twice.
  live.close()
  const stream = live.record()
  LIVE_LOG.unshift(stream)
  // Not waited for: loading the chats must not hold up the way to the report.
  if (showsDemo()) void announce(stream)
  const left = show('vChatList')
  store(LIVE_LOG, '直播已结束，已生成回放记录')
  // The report opens only when the move to the chat list is done, so it belongs to that screen and
  // not to the one being left.
  await left
  report(stream)
}

async function announce({ title, dur, viewers }: LiveRecord) {
  // The chats have to be loaded before the search. Without a chat of the id "all" no note is
  // written.
  await loadChats()
  const chat = CHATS.find(({ id }) => id === 'all')
  const time = clockText(dur)
  if (chat)
    await noteInChat(chat, `📺 直播结束：${title}（${time}，${viewers} 人观看）`, `我：📺 直播 ${time}`)
}

function report(stream: LiveRecord) {
  // `peak` is the highest audience of the stream, while the note in the chat gives `viewers`, the
  // number at its end.
  const { title, peak, likes, danmu, rate, mic, share } = figuresOf(stream)
  // Shared by both forms of the report. Outside the demonstration there is no acted audience, so
  // only the length and the shares are shown, with the reminder that nothing was sent.
  const length = kpi('直播时长', clockText(stream.dur))
  layer(
    (box) => [
      reportHead('🎉', '直播已结束', title),
      showsDemo()
        ? [
            kpisInLine(length, kpi('峰值观众', peak), kpi('点赞', likes)),
            facts(
              ['弹幕条数', `${danmu} 条`],
              ['互动频率', `${rate} 条/分钟`],
              ['连麦次数', `${mic} 次`],
              ['投屏次数', `${share} 次`],
            ),
          ]
        : [kpisInLine(length, kpi('投屏次数', share, '次')), callout(ALONE, 'gray')],
      actions(
        button('关闭', box.close),
        button('看记录', () => show('vLiveLog'), 'main'),
      ),
    ],
    { id: 'liveReport', as: 'box' },
  )
}
