/** The moving pictures that stand for the cameras of simulated people. One loop paints them all. */

import { html } from '../../kit/page'
/**
 * The name travels in `data-feed`: `attachFakeFeeds` finds the canvas by that attribute, and
 * `paint` takes its colours from the value. The markup starts no loop by itself, so
 * `attachFakeFeeds` has to be called for the picture to appear.
 */
export const fakeFeed = (name: string) => html`<canvas data-feed=${name}></canvas>`

let request = 0
let frame = 0

/** The loop ends by itself when no such picture is on the page. */
export function attachFakeFeeds() {
  // `||=` requests a frame only while none is pending, so repeated calls still leave a single
  // loop.
  request ||= requestAnimationFrame(() => {
    // Cleared first, because the call at the end of this callback would otherwise find the old id
    // and request nothing.
    request = 0
    const surfaces = document.querySelectorAll<HTMLCanvasElement>('canvas[data-feed]')
    // With reduced motion the counter stands still, but painting goes on, so a resized canvas
    // still gets its picture.
    if (!matchMedia('(prefers-reduced-motion: reduce)').matches) frame++
    for (const surface of surfaces) paint(surface, frame)
    if (surfaces.length) attachFakeFeeds()
  })
}

export function stopFakeFeeds() {
  cancelAnimationFrame(request)
  request = 0
}

function paint(surface: HTMLCanvasElement, t: number) {
  const name = surface.dataset.feed!
  // The same name gives the same hue. "Amy": (65 + 21) * 23 = 1978, and 1978 % 360 = 178. An empty
  // name has no first character and counts as 65, which gives 55.
  const hue = (((name.charCodeAt(0) || 65) + 7 * name.length) * 23) % 360
  const w = Math.round(surface.clientWidth * devicePixelRatio)
  const h = Math.round(surface.clientHeight * devicePixelRatio)
  // Assigning a canvas size clears it, even when the value is the same, so this happens only on a
  // real change.
  if (surface.width !== w || surface.height !== h) Object.assign(surface, { width: w, height: h })
  const pen = surface.getContext('2d')!
  const cover = (fill: string | CanvasGradient) => {
    pen.fillStyle = fill
    pen.fillRect(0, 0, w, h)
  }
  const ellipse = (y: number, across: number, down: number, fill: string) => {
    pen.fillStyle = fill
    pen.beginPath()
    pen.ellipse(w / 2, y, across, down, 0, 0, 2 * Math.PI)
    pen.fill()
  }

  const ground = pen.createLinearGradient(0, 0, w, h)
  ground.addColorStop(0, `hsl(${hue},26%,19%)`)
  ground.addColorStop(1, `hsl(${(hue + 42) % 360},30%,11%)`)
  cover(ground)

  const [x, y] = [w * (0.5 + 0.16 * Math.sin(t / 95)), h * (0.42 + 0.1 * Math.cos(t / 73))]
  const glow = pen.createRadialGradient(x, y, 0, x, y, 0.62 * w)
  glow.addColorStop(0, `hsla(${hue},72%,62%,0.3)`)
  glow.addColorStop(1, `hsla(${hue},72%,62%,0)`)
  cover(glow)

  const [bodyWidth, bodyHeight] = [0.44 * w, 0.52 * h]
  // Shoulders, then head. At h = 100 the shoulders centre on 87 and reach down to 111, so the
  // lower edge cuts them off; the head spans about 29 to 60.
  ellipse(0.6 * h + 0.52 * bodyHeight, 0.62 * bodyWidth, 0.46 * bodyHeight, `hsla(${hue},24%,70%,0.88)`)
  ellipse(0.6 * h - 0.3 * bodyHeight, 0.26 * bodyWidth, 0.3 * bodyHeight, `hsla(${hue},22%,78%,0.92)`)
  cover(`rgba(255,255,255,${0.06 + 0.03 * Math.sin(t / 40)})`)
}
