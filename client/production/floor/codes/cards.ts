/** The printed forms of step codes: an A4 card for one step, and one sheet with all steps of a routing. */
import { stepCode } from '../../../../api/production/floor/step-codes'
import type { Routing, RoutingStep } from '../../../../api/production/structure/routings'
import { drawQr, qrModules, SANS } from '../../../kit/qr'
import { capacityOf, rateOf, stepTitle } from '../labels'

/**
 * Paints step codes onto canvases, which the callers turn into files. Both forms start from
 * `paper`, whose `write` and `code` share one pen, so alignment and line width stay as last set
 * until they are changed. `code` answers the side it really drew, and the texts under a code are
 * placed from that, not from the space it was offered.
 */
const [INK, DARK, GREY, PALE, LINE, INDIGO] = [
  '#111827',
  '#374151',
  '#64748b',
  '#94a3b8',
  '#e2e8f0',
  '#4338ca',
]

/** A4 at 150 dpi. */
export function stepPage(routing: Routing, step: RoutingStep) {
  const { pen, write, code } = paper(1240, 1754)
  const text = stepCode(routing.code, step)
  // Centred on 620, half the width, which relies on the centred alignment that `paper` sets; 1080
  // leaves 80 free at either side.
  const line = (words: string, font: string, colour: string, y: number) =>
    write(words, font, colour, 620, y, 1080)
  pen.lineWidth = 4
  pen.strokeRect(28, 28, 1240 - 56, 1754 - 56)
  line(stepTitle(step), `bold 62px ${SANS}`, INK, 150)
  const crew = step.labor ? ` · 定员 ${step.labor.n} 人` : ''
  line(`${routing.prod} · ${step.workMode}${crew}`, `34px ${SANS}`, GREY, 208)
  // The lower edge of the code. With 33 modules a cell is floor(760 / 33) = 23 pixels, the side
  // 759, and `below` 1059.
  const below = 300 + code(text, 620, 300, 760)
  line(text, 'bold 46px monospace', INDIGO, below + 80)
  line('员工扫码 → 直接进入本工序报工', `bold 38px ${SANS}`, INK, below + 160)
  line(
    `工艺 ${routing.code} · 第 ${step.seq} 道 / 共 ${routing.steps.length} 道`,
    `30px ${SANS}`,
    PALE,
    below + 215,
  )
  // The panel has to be painted before the two lines that stand on it, or it would cover them.
  pen.fillStyle = '#f1f5f9'
  pen.fillRect(80, below + 280, 1080, 150)
  line(`产能 ${capacityOf(step) ?? '—'}`, `28px ${SANS}`, DARK, below + 330)
  line(`计价 ${step.mode}${step.rate ? ` ${rateOf(routing, step)}` : ''}`, `28px ${SANS}`, DARK, below + 380)
  return pen.canvas
}

/** Two columns of cards, to be cut apart. */
export function cardSheet({ code: rtCode, prod, steps }: Routing) {
  // An odd last step gets a line of its own: 5 steps make 3 lines, and a height of 206 + 1920 + 48
  // = 2174.
  const lines = Math.ceil(steps.length / 2)
  const { pen, write, code } = paper(1240, 206 + lines * 640 + (lines - 1) * 24)
  // Only the two headings start at the left edge; the cards' texts need the centring back, as
  // their x is the middle of a card.
  pen.textAlign = 'left'
  write(`${prod} · 工序二维码`, `bold 34px ${SANS}`, INK, 48, 86, 1144)
  write(`${rtCode} · ${steps.length} 道工序 · 打印后贴到对应工位`, `20px ${SANS}`, GREY, 48, 120, 1144)
  pen.textAlign = 'center'
  pen.lineWidth = 2
  for (const [at, step] of steps.entries()) {
    // Cards are 560 by 640 with gaps of 24, hence the strides 584 and 664. The fourth card (`at`
    // 3) lies at 632, 822.
    const [x, y] = [48 + (at % 2) * 584, 158 + Math.floor(at / 2) * 664]
    const text = stepCode(rtCode, step)
    const line = (words: string, font: string, colour: string, baseline: number) =>
      write(words, font, colour, x + 280, baseline, 520)
    // Without a new path, each stroke would draw the outlines of the earlier cards again.
    pen.beginPath()
    pen.roundRect(x, y, 560, 640, 18)
    pen.stroke()
    line(stepTitle(step), `bold 28px ${SANS}`, INK, y + 52)
    line(step.workMode + (step.labor ? ` · 定员${step.labor.n}人` : ''), `18px ${SANS}`, GREY, y + 82)
    const below = y + 110 + code(text, x + 280, y + 110, 400)
    line(text, 'bold 22px monospace', INDIGO, below + 38)
    line('员工扫码 → 直接进入本工序', `16px ${SANS}`, PALE, below + 66)
  }
  return pen.canvas
}

/** A white canvas, and the two things that are drawn on it. */
function paper(width: number, height: number) {
  // The size is set before the pen is used, since setting a canvas's width or height wipes its
  // content and the pen's state.
  const pen = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, width, height)
  pen.strokeStyle = LINE
  pen.textAlign = 'center'
  return {
    pen,
    /** A text that is wider than `most` is narrowed. */
    write(words: string, font: string, colour: string, x: number, baseline: number, most: number) {
      pen.font = font
      pen.fillStyle = colour
      pen.fillText(words, x, baseline, most)
    },
    /** The largest code of whole pixels that fits into `most`; answers its side. */
    code(text: string, middle: number, top: number, most: number) {
      const modules = qrModules(text).length
      // Rounding down keeps the modules on whole pixels, so the code may be smaller than `most`:
      // 29 modules in 400 give cells of 13 and a side of 377.
      const cell = Math.floor(most / modules)
      return drawQr(pen, text, Math.round(middle - (modules * cell) / 2), top, cell)
    },
  }
}
