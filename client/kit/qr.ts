/** QR codes at error-correction level M. A text that is too long for one throws. */
import { html } from './page'
import { svg, type TemplateResult } from 'lit-html'
import { encode } from 'uqr'

/** Row by row, whether each module is dark. */
export function qrModules(text: string): boolean[][] {
  return encode(text, { ecc: 'M', border: 0 }).data
}

/** A QR code on the screen, about `size` pixels wide. */
export function qrCanvas(text: string, size = 200): TemplateResult {
  const modules = qrModules(text)
  const side = modules.length + 4
  const pixels = side * Math.max(2, Math.floor(size / modules.length))
  const dark = modules
    .flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x + 2} ${y + 2}h1v1h-1z` : '')))
    .join('')
  return html`<svg
    class="qr"
    role="img"
    aria-label="二维码"
    width=${pixels}
    height=${pixels}
    viewBox="0 0 ${side} ${side}"
    shape-rendering="crispEdges"
  >
    ${svg`<path fill="#fff" d="M0 0h${side}v${side}h-${side}z" /><path d=${dark} />`}
  </svg>`
}

/** Draws the modules on a canvas, each `cell` pixels wide; answers the code's width. */
export function drawQr(
  pen: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  cell: number,
): number {
  const modules = qrModules(text)
  pen.fillStyle = '#000'
  modules.forEach((row, line) =>
    row.forEach((isDark, at) => isDark && pen.fillRect(x + at * cell, y + line * cell, cell, cell)),
  )
  return modules.length * cell
}

interface Captions {
  /** Pixels of a module. */
  cell?: number
  /** Above the code. */
  title?: string
  /** Below it: the code's own text, then a small line. */
  code?: string
  sub?: string
}

export const SANS = `-apple-system, 'PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC', sans-serif`

/** A QR code with its captions as a PNG, to download or to print. */
export function qrPngDataUrl(text: string, { cell = 12, title, code, sub }: Captions = {}): string {
  const side = qrModules(text).length * cell
  const edge = Math.round(2 * cell)
  const head = title ? Math.round(4.5 * cell) : 0
  const foot = (code ? Math.round(4 * cell) : 0) + (sub ? Math.round(3.5 * cell) : 0)
  const canvas = document.createElement('canvas')
  canvas.width = side + 2 * edge
  canvas.height = side + 2 * edge + head + foot
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.textAlign = 'center'
  const write = (words: string, font: string, colour: string, y: number) => {
    pen.font = font
    pen.fillStyle = colour
    pen.fillText(words, canvas.width / 2, y, canvas.width - cell)
  }
  let y = edge
  if (title) write(title, `bold ${Math.round(2.8 * cell)}px ${SANS}`, '#111827', y + 2.6 * cell)
  y += head
  drawQr(pen, text, edge, y, cell)
  y += side + Math.round(0.6 * cell)
  if (code) {
    write(code, `bold ${Math.round(2.2 * cell)}px monospace`, '#4338ca', y + 2.2 * cell)
    y += Math.round(4 * cell)
  }
  if (sub) write(sub, `${Math.round(1.7 * cell)}px ${SANS}`, '#64748b', y + 1.8 * cell)
  return canvas.toDataURL('image/png')
}
