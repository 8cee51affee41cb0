/** How the simulated callee's phone rings. A device without sound or vibration goes on without. */
import { Timers } from '../../kit/timers'

const timers = new Timers()
let sound: AudioContext | undefined

export function startRing() {
  const cycle = () => (beep(880, 0, RING), beep(1175, 0.46, RING))
  const shake = () => navigator.vibrate?.([420, 220, 420])
  cycle()
  shake()
  timers.every(1900, cycle)
  timers.every(2000, shake)
}

export function stopRing() {
  timers.stop()
  navigator.vibrate?.(0)
}

export function answerTone() {
  beep(1046, 0, { gain: 0.13, rise: 0.02, fall: 0.28, end: 0.3 })
}

/** Stops the ring and gives the sound output back. */
export function silence() {
  stopRing()
  sound?.close().catch(() => {})
  sound = undefined
}

/** How loud a beep gets, and after how many seconds it is loudest, has faded, and ends. */
const RING = { gain: 0.16, rise: 0.03, fall: 0.4, end: 0.44 }

function beep(hertz: number, delay: number, { gain, rise, fall, end }: typeof RING) {
  try {
    sound ??= new AudioContext()
    sound.resume().catch(() => {})
    const at = sound.currentTime + delay
    const tone = new OscillatorNode(sound, { frequency: hertz })
    const volume = new GainNode(sound)
    volume.gain
      .setValueAtTime(0.0001, at)
      .exponentialRampToValueAtTime(gain, at + rise)
      .exponentialRampToValueAtTime(0.0001, at + fall)
    tone.connect(volume).connect(sound.destination)
    tone.start(at)
    tone.stop(at + end)
  } catch {
    // The ring screen works in silence too.
  }
}
