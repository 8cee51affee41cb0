/** Pictures that are drawn on the device to be saved and passed on: a stream's figures, a meeting's minutes. */
import { html, button, buttons, note, toast } from '../../kit/page'
import { layer } from '../../kit/dialogs'
import { saveLink } from '../../kit/files'

export const POSTER_WIDTH = 750

export class Poster {
  readonly canvas = Object.assign(document.createElement('canvas'), { width: POSTER_WIDTH })
  readonly pen = this.canvas.getContext('2d')!

  /** `font` is a weight and a size, such as "bold 46px". */
  text(text: string, x: number, y: number, font: string, colour: string) {
    this.setFont(font)
    this.pen.fillStyle = colour
    this.pen.fillText(text, x, y)
  }

  /** Breaks a text, character by character, into lines of at most that width. */
  wrap(text: string, font: string, width: number) {
    this.setFont(font)
    const lines = ['']
    for (const letter of text)
      if (this.pen.measureText(lines.at(-1) + letter).width > width) lines.push(letter)
      else lines[lines.length - 1] += letter
    return lines
  }

  /** Fills a band over the whole width. */
  band(top: number, height: number, fill: string | CanvasGradient) {
    this.pen.fillStyle = fill
    this.pen.fillRect(0, top, POSTER_WIDTH, height)
  }

  /** Colours from the top left to the bottom right of a band of that height, by their places from 0 to 1. */
  diagonal(height: number, ...stops: [at: number, colour: string][]) {
    const gradient = this.pen.createLinearGradient(0, 0, POSTER_WIDTH, height)
    for (const stop of stops) gradient.addColorStop(...stop)
    return gradient
  }

  glow(x: number, y: number, radius: number, rgb: string, opacity: number) {
    const gradient = this.pen.createRadialGradient(x, y, 0, x, y, radius)
    gradient.addColorStop(0, `rgba(${rgb},${opacity})`)
    gradient.addColorStop(1, `rgba(${rgb},0)`)
    return gradient
  }

  roundRect(x: number, y: number, width: number, height: number, radius: number, fill: string) {
    this.pen.beginPath()
    this.pen.roundRect(x, y, width, height, radius)
    this.pen.fillStyle = fill
    this.pen.fill()
  }

  show(title: string) {
    const picture = this.canvas.toDataURL('image/png')
    layer(
      (self) =>
        html`<div
          class="viewer always-dark"
          @click=${({ target, currentTarget }: Event) => target === currentTarget && self.close()}
        >
          <img src=${picture} alt=${title} />
          ${buttons(
            button('关闭', self.close),
            button('保存图片', () => savePoster(picture), 'main'),
          )}
          ${note('长按图片也可直接保存')}
        </div>`,
      { id: 'poster', as: 'full' },
    )
  }

  private setFont(font: string) {
    this.pen.font = `${font} system-ui, "PingFang SC", sans-serif`
  }
}

function savePoster(picture: string) {
  try {
    saveLink(`直播战报-${Date.now()}.png`, picture)
    toast('海报已保存到下载目录')
  } catch {
    toast('请长按图片保存', false)
  }
}
