/** What a viewer shows of a file. Each reader is loaded only when a file of its kind is opened. */
import { html, type View } from '../page'
import { PreviewFault, TOO_LARGE } from './fault'
import './previews.css'

/** A file that lies at an address, or that the page holds. */
export type Source = string | Blob

export type Readable = 'pdf' | 'words' | 'sheets' | 'slides'

const READABLE = new Map<string, Readable>([
  ['pdf', 'pdf'],
  ['docx', 'words'],
  ['xlsx', 'sheets'],
  ['xls', 'sheets'],
  ['csv', 'sheets'],
  ['pptx', 'slides'],
])

export const readableAs = (ending: string) => READABLE.get(ending)

const MB = 1_048_576
const LARGEST = { pdf: 50 * MB, words: 12 * MB, sheets: 12 * MB, slides: 50 * MB }

/** Reads the file and draws it. Fails when it is damaged or too large. `signal` ends the work and frees what it holds. */
export async function contentOf(kind: Readable, source: Source, signal: AbortSignal): Promise<View> {
  const bytes = await bytesOf(source, LARGEST[kind], signal)
  if (kind === 'pdf') return (await import('./pdf')).pdfPages(bytes, signal)
  const office = await import('./office')
  const draw = { words: office.wordsOf, sheets: office.sheetsOf, slides: office.parsePptx }[kind]
  return html`<div class="paper">${await draw(bytes, signal)}</div>`
}

async function bytesOf(source: Source, most: number, signal: AbortSignal) {
  const blob = typeof source === 'string' ? await download(source, most, signal) : source
  if (blob.size > most) throw new PreviewFault(TOO_LARGE)
  return new Uint8Array(await blob.arrayBuffer())
}

async function download(address: string, most: number, signal: AbortSignal) {
  const reply = await fetch(address, { signal }).catch(() => undefined)
  if (!reply) throw new PreviewFault('网络错误，请稍后重试')
  if (!reply.ok) throw new PreviewFault(reply.status === 404 ? '文件不存在或已删除' : '文件加载失败')
  if (Number(reply.headers.get('content-length')) > most) throw new PreviewFault(TOO_LARGE)
  return reply.blob()
}
