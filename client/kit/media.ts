/** The device's camera and microphone. Whoever captures stops the tracks again, however the screen is left. */
import { html } from './page'
import { guard } from 'lit-html/directives/guard.js'

/** Nothing when the user refuses or the device has none. A page on a plain http address never has any. */
export async function capture(wanted: MediaStreamConstraints) {
  try {
    return await navigator.mediaDevices.getUserMedia(wanted)
  } catch {
    return undefined
  }
}

export function stopTracks(stream?: MediaStream) {
  for (const track of stream?.getTracks() ?? []) track.stop()
}

/** A stream's picture, without its sound. */
export function video(stream: MediaStream | undefined, look = '') {
  // A stream that was set again at each drawing would start anew each time.
  const source = guard([stream], () => stream ?? null)
  return html`<video class=${look} autoplay playsinline .muted=${true} .srcObject=${source}></video>`
}
