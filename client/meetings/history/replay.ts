/** The replay of a stream. No video was recorded: a clock runs, and the lines appear as they did. */
import { html, actions, button, buttons, callout, card, panel, empty, facts, stack } from '../../kit/page'
import { chips } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { kpi, kpisInLine, row, rows, tinted } from '../../kit/records'
import { copyText } from '../../kit/links'
import { Timers } from '../../kit/timers'
import { drawPage, leaving, show } from '../../shell/routing/routing'
import { clockText } from '../../../api/times'
import { danmuBox } from '../on-device/call-controls'
import { figuresOf, LIVE_LOG, type LiveRecord } from './logs'
import { companyName, BRAND } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { Poster } from '../on-device/poster'
import './replay.css'

const SPEEDS = [1, 1.5, 2].map((speed) => [speed, `${speed}x`] as const)
/**
 * Label and colour of each kind of event. The marks above the slider use both, the export uses the
 * label.
 */
const EVENTS = { mic: ['连麦', 'green'], share: ['投屏', 'amber'] } as const

export function replayLive(id: string) {
  const stream = LIVE_LOG.find((each) => each.id === id)
  // The record may have been deleted or pushed out of the log, in which case the list is shown
  // instead.
  if (!stream) return show('vLiveLog')
  const { at, dur, dlog = [] } = stream
  const { title, viewers, danmu, likes, mic, share, rate } = figuresOf(stream)
  // Made once, outside the draw function. The clock redraws the page up to four times a second,
  // and a player made in there would start again from 0 each time.
  const { view, jump } = player(stream)
  const line = ({ t, m }: (typeof dlog)[number]) => row({ title: m, end: clockText(t), open: () => jump(t) })
  return drawPage(() => [
    { back: ['返回直播记录', () => show('vLiveLog')], title, sub: `回放 · ${at}` },
    view(),
    kpisInLine(kpi('直播时长', clockText(dur)), kpi('观众峰值', viewers, '人'), kpi('弹幕', danmu, '条')),
    panel(
      facts(
        ['点赞', `${likes} 个`],
        ['连麦', `${mic} 次`],
        ['投屏', `${share} 次`],
        ['互动频率', `${rate} 条/分钟`],
        ['状态', '已结束'],
      ),
    ),
    card('弹幕时间轴', rows(dlog, line, empty('本场无弹幕记录')), `${dlog.length} 条`),
    callout(
      // prettier-ignore
      html`💡 进度条上方 ${tinted('●', 'green')} 连麦 ${tinted('●', 'amber')} 投屏，点击可直接跳到对应时间点。接入云点播后此处将播放真实录像。`,
    ),
  ])
}

/** The moving parts: the stage with its clock, and the slider with its marks. */
function player(stream: LiveRecord) {
  // `cur`, `speed` and `playing` live in this closure. `view` reads them at each draw, and the
  // buttons, the marks and the clock change them.
  const { dur, dlog = [], evlog = [] } = stream
  const timers = new Timers()
  let cur = 0
  let speed = 1
  let playing = false
  // Without this the clock would go on asking for redraws after the user has gone to another
  // screen.
  leaving(() => timers.stop())

  // Moves the clock and starts it even when it was paused. Both the marks and the rows of the
  // timeline use it.
  const jump = (second: number) => ((cur = second), play(true))

  function play(on: boolean) {
    playing = on
    // Stops before starting, so a jump during play does not leave two clocks running at double
    // speed.
    timers.stop()
    if (on) timers.every(250, tick)
  }

  function tick() {
    // Four ticks make a second, so each adds a quarter of the speed: at 1.5x that is 0.375, or 1.5
    // seconds of the stream per second. The speed is read at each tick, so changing it needs no
    // restart. The clock is held at `dur`, where play stops.
    cur = Math.min(dur, cur + 0.25 * speed)
    if (cur >= dur) play(false)
    drawAgain()
  }

  // Places an event along the slider as a share of the length: second 30 of 120 is at 25%. The 1
  // prevents a division by zero for a stream of no length, and the cap at 100 keeps a late event
  // on the track.
  function mark({ t, k }: (typeof evlog)[number]) {
    const [label, colour] = EVENTS[k]
    return html`<button
      class=${colour}
      title="${label} ${clockText(t)}"
      aria-label="${label} ${clockText(t)}"
      .style=${`left: ${Math.min(100, (t / Math.max(1, dur)) * 100)}%`}
      @click=${() => jump(t)}
    ></button>`
  }

  // The stage shows the lines of the last 14 seconds: at second 20 those from after 6 up to and
  // including 20. They are picked anew from `cur` at each draw, so moving the slider back or forth
  // needs no bookkeeping. `max` falls back to 1 so that the slider has a range even for a length
  // of 0. Mic marks are put out before share marks, so where two coincide the share comes later in
  // the markup.
  const view = () => [
    html`<div class="live-replay night always-dark">
      <header>
        <span class="pill">回放 ${clockText(dur)}</span>
        <span class="pill num" role="timer">${clockText(cur)} / ${clockText(dur)}</span>
      </header>
      <button
        class="round-control ${playing ? 'playing' : ''}"
        aria-label=${playing ? '暂停' : '播放'}
        @click=${() => play(!playing)}
      >
        ${playing ? '❚❚' : '▶'}
      </button>
      <small>演示回放（无录制视频）</small>
      ${danmuBox(dlog.filter(({ t }) => cur - 14 < t && t <= cur).map(({ m }) => ({ text: m })))}
    </div>`,
    panel(
      html`<div class="replay-marks">
          ${['mic', 'share'].flatMap((kind) => evlog.filter(({ k }) => k === kind)).map(mark)}
        </div>
        <input
          type="range"
          aria-label="回放进度"
          max=${dur || 1}
          .value=${String(Math.floor(cur))}
          @input=${({ target }: Event) => (cur = Math.min(dur, (target as HTMLInputElement).valueAsNumber))}
        />
        ${stack(
          chips(SPEEDS, speed, (chosen) => (speed = chosen)),
          buttons(
            button('🖼 数据海报', () => livePoster(stream), 'small'),
            button('⤓ 导出数据', () => exportData(stream), 'small'),
          ),
        )}`,
    ),
  ]
  return { view, jump }
}

/**
 * Works from the stored record and not from `figuresOf`, so figures are not filled in with zeros:
 * an audience or line count that the record lacks is undefined, and `JSON.stringify` leaves its
 * key out. Missing lists and stats come out empty, and a share, which has no viewer's name, gets
 * an empty 对象.
 */
function exportData({ title, at, dur, viewers, danmu, stats, evlog = [], dlog = [] }: LiveRecord) {
  const data = {
    标题: title,
    开播时间: at,
    时长秒: dur,
    观众峰值: viewers,
    弹幕数: danmu,
    数据: stats ?? {},
    关键事件: evlog.map(({ t, k, n = '' }) => ({ 秒: t, 类型: EVENTS[k][0], 对象: n })),
    弹幕: dlog.map(({ t, m }) => ({ 秒: t, 内容: m })),
  }
  // The text is made once, so the box shows exactly what the copy button copies.
  const text = JSON.stringify(data, null, 2)
  sheet(
    '回放数据（JSON）',
    (box) => [
      html`<div class="field">
        <textarea rows="10" readonly aria-label="回放数据" .value=${text}></textarea>
      </div>`,
      actions(
        button('关闭', box.close),
        button('复制', () => copyText(text, '已复制回放数据', '请长按手动复制'), 'main'),
      ),
    ],
    { id: 'rpExport', as: 'box' },
  )
}

/** "直播战报": the figures of a stream as a picture. */
const HEIGHT = 1080
const white = (opacity: number) => `rgba(255,255,255,${opacity})`

/**
 * Draws from top to bottom at fixed positions: label and title, date, four boxes, three lesser
 * figures, then motto and footer. `figuresOf` fills in missing figures, so an older record without
 * stats still gives a complete picture, with zeros.
 */
function livePoster(stream: LiveRecord) {
  const { title, viewers, danmu, likes, mic, share, rate } = figuresOf(stream)
  const poster = new Poster()
  const { canvas, pen } = poster
  // Comes before the drawing because a new height empties the canvas.
  canvas.height = HEIGHT
  poster.band(0, HEIGHT, poster.diagonal(HEIGHT, [0, '#0f172a'], [0.55, '#1e293b'], [1, '#0b1120']))
  poster.band(0, HEIGHT, poster.glow(600, 180, 420, '239,68,68', 0.35))
  poster.band(0, HEIGHT, poster.glow(120, 880, 380, '37,99,235', 0.32))

  poster.roundRect(56, 64, 132, 44, 22, 'rgba(239,68,68,0.92)')
  poster.text('直播战报', 76, 94, 'bold 22px', '#fff')
  // `wrap` breaks the title at a width of 640, and what goes beyond two lines is dropped to keep
  // the date below free.
  for (const [at, line] of poster.wrap(title, 'bold 46px', 640).slice(0, 2).entries())
    poster.text(line, 56, 180 + at * 58, 'bold 46px', '#f8fafc')
  poster.text(stream.at, 56, 272, '22px', '#94a3b8')

  const boxes = {
    直播时长: clockText(stream.dur),
    观众峰值: `${viewers} 人`,
    弹幕条数: `${danmu} 条`,
    点赞: `${likes} 个`,
  }
  for (const [at, [label, value]] of Object.entries(boxes).entries()) {
    // The remainder picks the column and the half picks the row: at = 2 gives x = 56 and y = 496,
    // the left box of the second row.
    const [x, y] = [56 + (at % 2) * 341, 320 + Math.floor(at / 2) * 176]
    poster.roundRect(x, y, 311, 150, 22, white(0.07))
    pen.strokeStyle = white(0.1)
    // Draws the thin border along the path still current on the pen, so nothing may start a new
    // path between the box and this line.
    pen.stroke()
    poster.text(label, x + 26, y + 52, '20px', '#94a3b8')
    poster.text(value, x + 26, y + 112, 'bold 46px', '#fff')
  }
  const lesser = { 连麦: `${mic} 次`, 投屏: `${share} 次`, 互动: `${rate} 条/分` }
  for (const [at, [label, value]] of Object.entries(lesser).entries()) {
    poster.text(label, 56 + at * 215, 672, '19px', '#64748b')
    poster.text(value, 56 + at * 215, 714, 'bold 30px', '#e2e8f0')
  }

  poster.roundRect(56, 762, 638, 1, 0, white(0.12))
  // The demonstration signs with the brand. Otherwise the company's name stands there, with the
  // statement that the stream ran on this device only.
  const [motto, tagline, footer] = showsDemo()
    ? [`我是${BRAND}，只讲干货`, '崖柏生桩 · 全露天养护 · 三年 500 棵', `${BRAND} ｜ 直播数据复盘`]
    : [companyName(), '本场仅在本机运行，画面未对外发送', '直播数据复盘']
  // The rest of a motto that needs more than one line is left out, since the tagline follows only
  // 40 below.
  poster.text(poster.wrap(motto, 'bold 34px', 638)[0]!, 56, 832, 'bold 34px', '#f8fafc')
  poster.text(tagline, 56, 872, '20px', '#64748b')
  poster.roundRect(56, 920, 638, 96, 20, white(0.05))
  poster.text(footer, 84, 976, '19px', '#94a3b8')
  poster.show('直播战报')
}
