/** "直播战报": the figures of a stream as a picture. */
import { companyName, BRAND } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { clockText } from '../../../api/times'
import { Poster } from '../on-device/poster'
import { figuresOf, type LiveRecord } from './logs'

const HEIGHT = 1080
const white = (opacity: number) => `rgba(255,255,255,${opacity})`

export function livePoster(stream: LiveRecord) {
  const { title, viewers, danmu, likes, mic, share, rate } = figuresOf(stream)
  const poster = new Poster()
  const { canvas, pen } = poster
  // Setting the height clears a canvas and resets its pen, so it has to come before anything is
  // drawn.
  canvas.height = HEIGHT
  // The full background goes down first and the two translucent glows on top of it; in another
  // order the background would cover them.
  poster.band(0, HEIGHT, poster.diagonal(HEIGHT, [0, '#0f172a'], [0.55, '#1e293b'], [1, '#0b1120']))
  poster.band(0, HEIGHT, poster.glow(600, 180, 420, '239,68,68', 0.35))
  poster.band(0, HEIGHT, poster.glow(120, 880, 380, '37,99,235', 0.32))

  poster.roundRect(56, 64, 132, 44, 22, 'rgba(239,68,68,0.92)')
  poster.text('直播战报', 76, 94, 'bold 22px', '#fff')
  // Two lines at most, at 180 and 238. A third would land at 296 and run into the date at 272.
  for (const [at, line] of poster.wrap(title, 'bold 46px', 640).slice(0, 2).entries())
    poster.text(line, 56, 180 + at * 58, 'bold 46px', '#f8fafc')
  poster.text(stream.at, 56, 272, '22px', '#94a3b8')

  // The order of the keys is the order of the boxes: left to right, then down.
  const boxes = {
    直播时长: clockText(stream.dur),
    观众峰值: `${viewers} 人`,
    弹幕条数: `${danmu} 条`,
    点赞: `${likes} 个`,
  }
  for (const [at, [label, value]] of Object.entries(boxes).entries()) {
    // Two columns, 341 apart, and rows 176 apart. The fourth box, at = 3, lands at x = 56 + 341 =
    // 397 and y = 320 + 176 = 496.
    const [x, y] = [56 + (at % 2) * 341, 320 + Math.floor(at / 2) * 176]
    poster.roundRect(x, y, 311, 150, 22, white(0.07))
    pen.strokeStyle = white(0.1)
    // `stroke` outlines the pen's current path, so it must directly follow the `roundRect` of its
    // box, before any text.
    pen.stroke()
    poster.text(label, x + 26, y + 52, '20px', '#94a3b8')
    poster.text(value, x + 26, y + 112, 'bold 46px', '#fff')
  }
  // One row of three columns, 215 apart: x is 56, 271 and 486.
  const lesser = { 连麦: `${mic} 次`, 投屏: `${share} 次`, 互动: `${rate} 条/分` }
  for (const [at, [label, value]] of Object.entries(lesser).entries()) {
    poster.text(label, 56 + at * 215, 672, '19px', '#64748b')
    poster.text(value, 56 + at * 215, 714, 'bold 30px', '#e2e8f0')
  }

  poster.roundRect(56, 762, 638, 1, 0, white(0.12))
  const [motto, tagline, footer] = showsDemo()
    ? [`我是${BRAND}，只讲干货`, '崖柏生桩 · 全露天养护 · 三年 500 棵', `${BRAND} ｜ 直播数据复盘`]
    : [companyName(), '本场仅在本机运行，画面未对外发送', '直播数据复盘']
  // Only the first wrapped line is drawn, so a long company name is cut to the width of 638 and
  // never reaches the line below.
  poster.text(poster.wrap(motto, 'bold 34px', 638)[0]!, 56, 832, 'bold 34px', '#f8fafc')
  poster.text(tagline, 56, 872, '20px', '#64748b')
  poster.roundRect(56, 920, 638, 96, 20, white(0.05))
  poster.text(footer, 84, 976, '19px', '#94a3b8')
  poster.show('直播战报')
}
