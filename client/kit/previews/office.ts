/** Word-processing documents, spreadsheets and presentations. Their markup comes from outside, so it is cleaned. */
import purify from 'dompurify'
import { unzipSync } from 'fflate'
import { html, type View } from '../page'
import { PreviewFault, TOO_LARGE } from './fault'
import { isArchive } from './archive'
import type { Sheet } from './sheets.worker'
import type { Slide } from './slides.worker'

export async function wordsOf(bytes: Uint8Array, signal: AbortSignal): Promise<View> {
  refuseBomb(bytes)
  const worker = new Worker(new URL('./words.worker.ts', import.meta.url), { type: 'module' })
  const markup = await answerOf<string>(worker, bytes, signal)
  return markup ? cleaned(markup) : '(空文档)'
}

export async function sheetsOf(bytes: Uint8Array, signal: AbortSignal): Promise<View> {
  refuseBomb(bytes)
  const worker = new Worker(new URL('./sheets.worker.ts', import.meta.url), { type: 'module' })
  return (await answerOf<Sheet[]>(worker, bytes, signal)).map(
    ({ name, table, isCut }) =>
      html`<h3>📄 ${name}</h3>
        <div class="scroll" tabindex="0">${cleaned(table)}</div>
        ${isCut && html`<p class="note">表格较大，仅预览开头部分，完整内容请下载查看</p>`}`,
  )
}

/** The texts of a presentation, slide by slide. */
export async function parsePptx(bytes: Uint8Array, signal: AbortSignal): Promise<View> {
  refuseBomb(bytes)
  const worker = new Worker(new URL('./slides.worker.ts', import.meta.url), { type: 'module' })
  const slides = await answerOf<Slide[]>(worker, bytes, signal)
  if (!slides.length) return '暂无预览内容'
  return slides
    .sort((a, b) => a.number - b.number)
    .map(({ xml }, at) => {
      const runs = new DOMParser().parseFromString(xml, 'text/xml').getElementsByTagName('a:t')
      const texts = [...runs].map((run) => run.textContent.trim()).filter(Boolean)
      return html`<section class="slide">
        <h3>幻灯片 ${at + 1}</h3>
        <p class="lines">${texts.join('\n') || '（无文本内容）'}</p>
      </section>`
    })
}

const TAGS = 'h1 h2 h3 h4 h5 h6 p br strong b em i u s sub sup ul ol li a img table thead tbody tr th td'

/** Text, tables, links to the web and embedded pictures stay. Nothing in the result runs or loads from elsewhere. */
export function cleaned(markup: string) {
  const content = purify.sanitize(markup, {
    ALLOWED_TAGS: TAGS.split(' '),
    ALLOWED_ATTR: ['href', 'src', 'alt', 'colspan', 'rowspan'],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    RETURN_DOM_FRAGMENT: true,
  })!
  for (const picture of content.querySelectorAll('img:not([src^="data:image/"])')) picture.remove()
  for (const link of content.querySelectorAll('a')) {
    if (!/^https?:\/\//i.test(link.getAttribute('href') ?? '')) link.removeAttribute('href')
    Object.assign(link, { target: '_blank', rel: 'noopener noreferrer' })
  }
  return [...content.childNodes]
}

const MOST_UNPACKED = 150 * 1_048_576

/**
 * A small archive can unpack to gigabytes. Its directory tells the sizes without anything being unpacked; whoever
 * unpacks it then gives no entry more room than that.
 */
function refuseBomb(bytes: Uint8Array) {
  if (!isArchive(bytes)) return
  let size = 0
  unzipSync(bytes, {
    filter({ size: packed, originalSize }) {
      size += Math.max(packed, originalSize)
      return false
    },
  })
  if (size > MOST_UNPACKED) throw new PreviewFault(TOO_LARGE)
}

const PATIENCE = 60_000

/** The readers run beside the page: a difficult file can't freeze it, and closing the viewer stops them. */
function answerOf<Answer>(worker: Worker, bytes: Uint8Array, signal: AbortSignal) {
  let timer: number
  return new Promise<Answer>((done, fail) => {
    signal.throwIfAborted()
    timer = window.setTimeout(() => fail(new PreviewFault(TOO_LARGE)), PATIENCE)
    signal.addEventListener('abort', () => fail(signal.reason))
    worker.addEventListener('error', (event) => {
      event.preventDefault()
      fail(new PreviewFault('网络错误，请稍后重试'))
    })
    worker.addEventListener('message', ({ data }) =>
      data === null ? fail(new Error('The file is damaged.')) : done(data),
    )
    worker.postMessage(bytes, [bytes.buffer])
  }).finally(() => {
    clearTimeout(timer)
    worker.terminate()
  })
}
