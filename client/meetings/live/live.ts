/** A stream in the studio. Nothing leaves the device; in the demonstration an audience is acted out. */
import { ymdHM } from '../../kit/dates'
import type { Layer } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { randomId } from '../../kit/random'
import { Timers } from '../../kit/timers'
import { toast } from '../../kit/page'
import { BRAND } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import type { LiveRecord } from '../history/logs'
import { type CameraChoice, Capture } from '../on-device/camera'
import type { Danmu } from '../on-device/call-controls'
import { release, type Share } from '../on-device/shared-files'
import { anyOf } from '../on-device/simulation'

const AUDIENCE_LINES = [
  '山里人家：新桩多久浇一次水？',
  '老周盆景：北方冬天能露天过冬吗？',
  '青石小院：这棵的舍利真漂亮',
  '一叶知秋：配土用什么比例？',
  `柏友小林：${BRAND}讲得实在，支持！`,
  '南山客：刚发芽要不要遮阴？',
]

/** The next stream begins with the camera that the last one used. */
const camera: CameraChoice = { facing: 'user', index: 0 }

export class Live {
  title = ''
  on = false
  closed = false
  sec = 0
  viewers = 0
  /** Counted from the start of the stream. */
  stats = noStats()
  readonly dlog: NonNullable<LiveRecord['dlog']> = []
  readonly evlog: NonNullable<LiveRecord['evlog']> = []
  /** What runs over the studio's picture. */
  lines: Danmu[] = []
  /** The viewer's side with its own lines, while it is open. */
  viewer: { layer: Layer; lines: Danmu[] } | undefined
  /** Who asks for a mic link, and who has one. */
  micRequest: string | undefined
  mic: string | undefined
  share: Share | undefined
  readonly timers = new Timers()
  readonly capture = new Capture(camera, drawAgain)

  async openCamera() {
    const opened = await this.capture.open(true)
    if (opened) toast('摄像头已开启')
    else if (opened === false) toast(`摄像头不可用${showsDemo() ? '（演示）' : ''}`, false)
  }

  flipCamera() {
    if (!this.capture.stream) return toast('摄像头未开启，无法切换', false)
    return this.capture.flip({ rear: '已切换后置摄像头（展示实物）', failed: '切换失败' })
  }

  start() {
    this.on = true
    this.viewers = showsDemo() ? 3 + Math.floor(Math.random() * 8) : 0
    this.stats = { ...noStats(), peak: this.viewers }
    this.timers.seconds((seconds) => {
      this.sec = seconds
      if (showsDemo()) this.actAudience()
      drawAgain()
    })
    const greeting = '系统：直播已开始，欢迎来到直播间'
    // Without an audience, a counted line would show as interaction in the replay and on the poster.
    if (showsDemo()) this.pushDanmu(greeting)
    else this.notice({ text: greeting })
    toast('直播已开始')
  }

  private actAudience() {
    if (this.sec % 5 === 0) {
      this.viewers = Math.max(1, this.viewers + anyOf([-1, 0, 1]))
      this.stats.peak = Math.max(this.stats.peak, this.viewers)
    }
    if (this.sec % 4 === 0) this.pushDanmu(anyOf(AUDIENCE_LINES))
  }

  /** Shows, logs and counts a line. The viewer's side shows `forViewer`. */
  pushDanmu(text: string, forViewer: Danmu = { text }) {
    this.stats.danmu++
    this.dlog.push({ t: this.sec, m: text })
    this.viewer?.lines.push(forViewer)
    this.notice({ text })
  }

  /** A line for the host's eyes only. */
  notice(line: Danmu) {
    this.lines = [...this.lines.slice(-4), line]
  }

  /** Logs and counts a mic link or a share. */
  event(k: 'mic' | 'share', n?: string) {
    this.evlog.push({ t: this.sec, k, n })
    this.stats[k]++
  }

  record(): LiveRecord {
    const { danmu, ...stats } = this.stats
    return {
      id: randomId(),
      title: this.title.trim() || '未命名直播',
      dur: this.sec,
      viewers: this.viewers,
      danmu,
      at: ymdHM(),
      stats,
      dlog: this.dlog.slice(-300),
      evlog: this.evlog.slice(-100),
    }
  }

  /** Every way out of the studio comes through here. */
  close() {
    this.closed = true
    this.timers.stop()
    this.capture.close()
    this.viewer?.layer.close()
    release(this.share?.files)
  }
}

const noStats = () => ({ danmu: 0, likes: 0, mic: 0, share: 0, peak: 0 })
