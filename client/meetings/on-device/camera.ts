/** The device's camera and microphone, held by one call or studio. */
import { capture, stopTracks } from '../../kit/media'
import { toast } from '../../kit/page'

/** Which camera the user chose last: by the side it faces, or by its place in the device's list. */
export interface CameraChoice {
  facing: 'user' | 'environment'
  index: number
}

export class Capture {
  stream: MediaStream | undefined
  private closed = false

  /** `changed` hears of each new stream. */
  constructor(
    private choice: CameraChoice,
    private changed: () => void,
  ) {}

  /** False when the device has none or the user refuses; nothing when the capture was closed meanwhile. */
  open(video: boolean) {
    return this.take(video && { facingMode: this.choice.facing })
  }

  /** Changes to the other camera and tells how it went. After a failure the present one goes on. */
  async flip(texts: { rear: string; failed: string }): Promise<boolean> {
    if (!navigator.mediaDevices?.getUserMedia) return this.tell('当前环境不支持摄像头', false)
    const facing = this.choice.facing === 'user' ? 'environment' : 'user'
    if (await this.take({ facingMode: { ideal: facing } })) {
      this.choice.facing = facing
      return this.tell(facing === 'user' ? '已切换前置摄像头' : texts.rear, true)
    }
    const devices = await navigator.mediaDevices.enumerateDevices?.().catch(() => undefined)
    if (!devices) return this.tell(texts.failed, false)
    const cameras = devices.filter(({ kind }) => kind === 'videoinput')
    if (cameras.length < 2) return this.tell('该设备只有一个摄像头', false)
    const index = (this.choice.index = (this.choice.index + 1) % cameras.length)
    return (await this.take({ deviceId: { exact: cameras[index]!.deviceId } }))
      ? this.tell(`已切换到摄像头 ${index + 1}`, true)
      : this.tell(texts.failed, false)
  }

  /** For good: a stream that the user allows only afterwards is stopped as it arrives. */
  close() {
    this.closed = true
    stopTracks(this.stream)
    this.stream = undefined
  }

  private async take(video: MediaTrackConstraints | false): Promise<boolean | undefined> {
    if (this.closed) return undefined
    const stream = await capture({ video, audio: true })
    if (this.closed) return void stopTracks(stream)
    if (!stream) return false
    stopTracks(this.stream)
    this.stream = stream
    this.changed()
    return true
  }

  private tell(text: string, ok: boolean) {
    if (!this.closed) toast(text, ok)
    return ok
  }
}
