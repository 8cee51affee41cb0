/** A PDF with one A4 page for each picture, which is scaled to fit inside the margin and centred. */
import { round } from '../../../../api/money'
import { fromBase64 } from '../../../kit/base64'
import { pause } from '../../../kit/pause'

const [WIDTH, HEIGHT, MARGIN] = [595.28, 841.89, 28]

type Bytes = Uint8Array<ArrayBuffer>

/** Nothing when there is no picture. Each canvas is encoded and let go before the next one is asked for. */
export async function pdfFromCanvases(canvases: Iterable<HTMLCanvasElement>) {
  const pages: number[] = []
  const objects: (string | Bytes)[][] = []
  for (const canvas of canvases) {
    const page = 3 + objects.length
    const { width, height } = canvas
    const [placing, jpeg] = [placed(width, height), canvasToJpegBytes(canvas)]
    pages.push(page)
    objects.push(
      [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${WIDTH} ${HEIGHT}]`,
        `/Resources<</XObject<</Im0 ${page + 2} 0 R>>>>/Contents ${page + 1} 0 R>>`,
      ],
      [`<</Length ${placing.length}>>\nstream\n${placing}\nendstream`],
      [
        `<</Type/XObject/Subtype/Image/Width ${width}/Height ${height}/ColorSpace/DeviceRGB/BitsPerComponent 8`,
        `/Filter/DCTDecode/Length ${jpeg.length}>>\nstream\n`,
        jpeg,
        '\nendstream',
      ],
    )
    // The screen stays alive between the pages of a long document.
    await pause()
  }
  if (!pages.length) return undefined
  const kids = pages.map((page) => `${page} 0 R`).join(' ')
  return fileOf([
    ['<</Type/Catalog/Pages 2 0 R>>'],
    [`<</Type/Pages/Kids[${kids}]/Count ${pages.length}>>`],
    ...objects,
  ])
}

/** Numbers the objects from 1 and lists where each begins. All texts are ASCII, so their lengths are bytes too. */
function fileOf(objects: (string | Bytes)[][]) {
  const parts: (string | Bytes)[] = []
  let length = 0
  const write = (...more: (string | Bytes)[]) => {
    parts.push(...more)
    for (const part of more) length += part.length
  }
  let entries = '0000000000 65535 f \n'
  write('%PDF-1.4\n')
  for (const [at, body] of objects.entries()) {
    entries += `${String(length).padStart(10, '0')} 00000 n \n`
    write(`${at + 1} 0 obj\n`, ...body, '\nendobj\n')
  }
  const size = objects.length + 1
  write(`xref\n0 ${size}\n${entries}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${length}\n%%EOF`)
  return new Blob(parts, { type: 'application/pdf' })
}

function placed(width: number, height: number) {
  const scale = Math.min((WIDTH - 2 * MARGIN) / width, (HEIGHT - 2 * MARGIN) / height)
  const [wide, high] = [width * scale, height * scale]
  const [w, h, x, y] = [wide, high, (WIDTH - wide) / 2, (HEIGHT - high) / 2].map((n) => round(n).toFixed(2))
  return `q ${w} 0 0 ${h} ${x} ${y} cm /Im0 Do Q`
}

function canvasToJpegBytes(canvas: HTMLCanvasElement) {
  return fromBase64(canvas.toDataURL('image/jpeg', 0.92).split(',')[1]!)
}
