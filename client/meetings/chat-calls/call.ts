/** A call or a meeting that runs on this device, with all that it holds: camera, microphone, timers and sheets. */
import type { Layer } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { Timers } from '../../kit/timers'
import { toast } from '../../kit/page'
import { endings } from '../../shell/routing/endings'
import type { Mode } from '../history/logs'
import { type CameraChoice, Capture } from '../on-device/camera'
import { release, type Share } from '../on-device/shared-files'
import { attachFakeFeeds, stopFakeFeeds } from './fake-feed'

/** The next call begins with the camera that the last one used. */
const camera: CameraChoice = { facing: 'user', index: 0 }

/** One at a time. */
export let currentCall: SimulatedCall | undefined

endings.add(() => currentCall?.hangup())

export abstract class SimulatedCall {
  abstract readonly chatId: string
  abstract readonly name: string
  abstract readonly group: boolean
  /** The line under the name. */
  status = ''
  muted = false
  camOff = false
  /** The loudspeaker, not the earpiece. */
  spk = true
  /** The device has no camera or microphone, or the user has refused them. */
  noCam = false
  justFlipped = false
  /** The far end of a chat call has taken it. */
  answered = false
  /** Seconds since it was connected. */
  dur = 0
  /** Whose picture is enlarged. */
  focusName: string | undefined
  /** Who was asked into a voice call. */
  guests: string[] = []
  share: Share | undefined
  /** What stands over the call's screen; it goes with the call. */
  sheet: Layer | undefined
  ended = false
  readonly timers = new Timers()
  readonly capture = new Capture(camera, () => this.applySwitches())

  constructor(readonly mode: Mode) {}

  /** The simulated people at the far end. */
  abstract others(): string[]

  /** Ends and records the call without leading anywhere: the user is on the way to something else. */
  abstract leave(): void

  /** Ends the call and leads to where the user came from. */
  abstract hangup(): unknown

  /** Takes the place of a call that still runs, and opens camera and microphone. */
  async begin() {
    currentCall?.leave()
    // oxlint-disable-next-line no-this-alias
    currentCall = this
    this.noCam = (await this.capture.open(this.mode === 'video')) === false
    this.draw()
  }

  /** Every end comes through here. False when the call had ended already. */
  stop() {
    this.timers.stop()
    if (this.ended) return false
    this.ended = true
    currentCall = undefined
    this.capture.close()
    this.sheet?.close()
    release(this.share?.files)
    stopFakeFeeds()
    return true
  }

  draw() {
    drawAgain()
    if (!this.ended) attachFakeFeeds()
  }

  setStatus(status: string) {
    this.status = status
    this.draw()
  }

  startClock() {
    this.timers.seconds((seconds) => ((this.dur = seconds), this.draw()))
  }

  /** Shows a sheet in place of the one that is open. */
  over(open: () => Layer) {
    this.sheet?.close()
    this.sheet = open()
  }

  toggleMute() {
    this.muted = !this.muted
    this.applySwitches()
    toast(this.muted ? '已静音' : '已取消静音')
  }

  toggleCam() {
    this.camOff = !this.camOff
    this.applySwitches()
    toast(this.camOff ? '摄像头已关闭' : '摄像头已开启')
  }

  toggleSpk() {
    this.spk = !this.spk
    toast(this.spk ? '已切换扬声器' : '已切换听筒')
  }

  async flipCam() {
    if (!(await this.capture.flip({ rear: '已切换后置摄像头', failed: '切换摄像头失败' }))) return
    this.justFlipped = true
    this.timers.after(700, () => ((this.justFlipped = false), this.draw()))
  }

  /** Also for a stream that arrives after the user has thrown a switch. */
  private applySwitches() {
    for (const track of this.capture.stream?.getTracks() ?? [])
      track.enabled = track.kind === 'audio' ? !this.muted : !this.camOff
    this.draw()
  }
}
