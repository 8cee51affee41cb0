/** The switches of calls and voice rooms. */
import { namedRound } from '../on-device/call-controls'

const SWITCHES = {
  audio: { label: '静音', on: '🎤', off: '🔇' },
  video: { label: '摄像头', on: '📷', off: '🚫' },
}

/** Switches the microphone or the camera. The track stays in its connections and sends silence or black. */
export function trackSwitch(kind: 'audio' | 'video', stream: MediaStream | undefined) {
  const { label, on, off } = SWITCHES[kind]
  const track = stream?.getTracks().find((each) => each.kind === kind)
  const flip = () => track && (track.enabled = !track.enabled)
  const pressed = track?.enabled === false
  return namedRound(pressed ? off : on, label, flip, { pressed })
}
