/** The pages of a PDF file, painted here because the page views of Android phones show none in a frame. */
import { getDocument, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { html, type View } from '../page'
import { PreviewFault } from './fault'

/** What Chinese files without embedded fonts and scanned pages need. Each is fetched when a file asks for it. */
const HELPERS = import.meta.glob<string>(
  [
    '../../../node_modules/pdfjs-dist/cmaps/{Adobe-GB1-UCS2,GB-EUC-?,GBK-EUC-?,GBK2K-?,UniGB-UCS2-?,UniGB-UTF16-?}.bcmap',
    '../../../node_modules/pdfjs-dist/wasm/{jbig2,openjpeg}.wasm',
  ],
  { query: '?url', import: 'default', eager: true, exhaustive: true },
)

class Helpers {
  async fetch({ filename }: { filename: string }) {
    const address = Object.entries(HELPERS).find(([path]) => path.endsWith(`/${filename}`))?.[1]
    if (!address) throw new Error(`${filename} isn't part of the application.`)
    return new Uint8Array(await (await fetch(address)).arrayBuffer())
  }
}

export async function pdfPages(data: Uint8Array, signal: AbortSignal): Promise<View> {
  signal.throwIfAborted()
  const port = new Worker(new URL('./pdf.worker.ts', import.meta.url), { type: 'module' })
  const task = getDocument({
    data,
    worker: PDFWorker.create({ port }),
    BinaryDataFactory: Helpers,
    useWorkerFetch: false,
    isEvalSupported: false,
    verbosity: 0,
  })
  const unloaded = new Promise<never>((_, fail) =>
    port.addEventListener('error', () => fail(new PreviewFault('网络错误，请稍后重试'))),
  )
  signal.addEventListener('abort', () => void task.destroy().finally(() => port.terminate()))
  const file = await Promise.race([task.promise, unloaded]).catch((error: Error) => {
    throw error.name === 'PasswordException' ? new PreviewFault('文件已加密，请下载查看') : error
  })
  const { width, height } = (await file.getPage(1)).getViewport({ scale: 1 })

  // Only the pages near the screen hold a picture, so a long file takes no more memory than a short one.
  const nearness = { rootMargin: '100%', scrollMargin: '100%' }
  const observer = new IntersectionObserver((seen) => {
    for (const { target, isIntersecting } of seen) {
      if (isIntersecting) void paint(file, target as HTMLElement)
      else target.replaceChildren()
    }
  }, nearness)
  signal.addEventListener('abort', () => observer.disconnect())
  const pages = Array.from({ length: file.numPages }, (_, at) => {
    const place = Object.assign(document.createElement('div'), { role: 'img', ariaLabel: `第 ${at + 1} 页` })
    place.dataset.page = String(at + 1)
    place.style.aspectRatio = `${width} / ${height}`
    observer.observe(place)
    return place
  })
  return html`<div class="pdf-pages">${pages}</div>`
}

async function paint(file: PDFDocumentProxy, place: HTMLElement) {
  const canvas = document.createElement('canvas')
  place.replaceChildren(canvas)
  try {
    const page = await file.getPage(Number(place.dataset.page))
    const { width, height } = page.getViewport({ scale: 1 })
    // Sharp enough to be zoomed into on a phone, and within the largest canvas that phones allow.
    const viewport = page.getViewport({ scale: Math.min(1600 / width, 4000 / height) })
    place.style.aspectRatio = `${width} / ${height}`
    Object.assign(canvas, { width: viewport.width, height: viewport.height })
    await page.render({ canvas, viewport }).promise
  } catch {
    place.replaceChildren('本页无法显示，请下载查看')
  }
}
