import { html } from './page'
import { type TemplateResult } from 'lit-html'
import './styles/signature.css'

export interface Signature {
  view(): TemplateResult
  clear(): void
  /** The signature as a PNG data address; an empty text while nobody has signed. */
  data(): string
}

interface Pad {
  height?: number
  /** Width of the strokes. */
  ink?: number
  /** An earlier signature, which stands there and counts until it is cleared. */
  start?: string
}

/** A field to sign in with a finger or the mouse. Make it once when the screen opens; redraws keep what it holds. */
export function signaturePad({ height = 110, ink = 2.6, start }: Pad = {}): Signature {
  const canvas = document.createElement('canvas')
  canvas.setAttribute('aria-label', '手写签名')
  canvas.style.height = `${height}px`
  const pen = canvas.getContext('2d')!
  let width = 0
  let signed = false
  let last: { x: number; y: number } | undefined

  const mark = (is: boolean) => {
    signed = is
    canvas.classList.toggle('signed', is)
  }
  const clear = () => {
    pen.fillStyle = '#fff'
    pen.fillRect(0, 0, width, height)
    mark(false)
  }

  // Once it stands on the page its width is known. Turned later, it shows what was drawn at another scale.
  const setUp = () => {
    if (width || !canvas.isConnected) return
    width = canvas.clientWidth || 300
    const ratio = devicePixelRatio || 1
    canvas.width = Math.round(width * ratio)
    canvas.height = Math.round(height * ratio)
    canvas.style.height = 'auto'
    sized.disconnect()
    pen.scale(ratio, ratio)
    pen.lineWidth = ink
    pen.lineCap = pen.lineJoin = 'round'
    pen.strokeStyle = '#1e293b'
    clear()
    if (start) void drawEarlier(start)
  }
  const sized = new ResizeObserver(setUp)
  sized.observe(canvas)

  const drawEarlier = async (address: string) => {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    if (signed) return
    pen.drawImage(picture, 0, 0, width, height)
    mark(true)
  }

  const place = (event: PointerEvent) => {
    const box = canvas.getBoundingClientRect()
    return {
      x: ((event.clientX - box.left) * width) / box.width,
      y: ((event.clientY - box.top) * height) / box.height,
    }
  }
  const stroke = (event: PointerEvent) => {
    if (!last) return
    const next = place(event)
    pen.beginPath()
    pen.moveTo(last.x, last.y)
    // A tap alone leaves a dot.
    pen.lineTo(next.x + 0.1, next.y)
    pen.stroke()
    last = next
  }
  canvas.addEventListener('pointerdown', (event) => {
    event.preventDefault()
    setUp()
    canvas.setPointerCapture(event.pointerId)
    last = place(event)
    mark(true)
    stroke(event)
  })
  canvas.addEventListener('pointermove', stroke)
  for (const end of ['pointerup', 'pointercancel']) canvas.addEventListener(end, () => (last = undefined))

  return {
    view: () =>
      html`<div class="signature">
        ${canvas}<span>请在框内手写签名</span>
        <button type="button" class="link" @click=${clear}>清除</button>
      </div>`,
    clear,
    data: () => (signed ? canvas.toDataURL('image/png') : ''),
  }
}
