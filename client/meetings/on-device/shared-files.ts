/** Files that a host shows in the studio or in a meeting, one at a time. */
import { guard } from 'lit-html/directives/guard.js'
import { keyed } from 'lit-html/directives/keyed.js'
import { fmtSize } from '../../kit/file-kinds'
import { dataAddress } from '../../kit/files'
import { html, type View } from '../../kit/page'
import { printTable } from '../../kit/print'
import './on-device.css'
import './shared-files.css'

export interface SharedFile {
  name: string
  type: 'image' | 'pdf' | 'text' | 'file'
  /** A picture's data address, or the object address of a PDF. */
  url?: string
  text?: string
  size: number
  /** The ending of the name, in capitals. */
  ext: string
  /** Why it is shown as a card only. */
  note?: string
}

export interface Share {
  files: SharedFile[]
  /** Which of them is shown. */
  idx: number
}

const PICTURES = 'PNG JPG JPEG GIF WEBP BMP SVG'.split(' ')
const TEXTS = 'TXT MD CSV JSON LOG HTML JS CSS TS XML YML YAML'.split(' ')

interface Limits {
  /** How many characters of a text are shown. */
  characters: number
  /** A text file of more megabytes isn't read. */
  megabytes?: number
  /** The note on the card of a kind that can't be shown. */
  otherNote?: string
  /** A file that can't be read is left out, or shown as a card. */
  unreadable: 'drop' | 'card'
}

/** What needs no reading comes first; pictures and texts follow as they are read. */
export async function readShared(picked: File[], limits: Limits): Promise<SharedFile[]> {
  const { characters, megabytes = Infinity, otherNote, unreadable } = limits
  const files: SharedFile[] = []
  await Promise.all(
    picked.map(async (file) => {
      const { name, size, type } = file
      const ext = name.split('.').pop()!.toUpperCase()
      const card: SharedFile = { name, type: 'file', size, ext }
      if (type.startsWith('image/') || PICTURES.includes(ext)) {
        const url = await dataAddress(file)
        if (url) return files.push({ ...card, type: 'image', url })
      } else if (ext === 'PDF' || type === 'application/pdf') {
        // The frame must take it as a PDF, whatever the file says about itself.
        const url = URL.createObjectURL(file.slice(0, size, 'application/pdf'))
        return files.push({ ...card, type: 'pdf', ext: 'PDF', url })
      } else if (TEXTS.includes(ext) || type.startsWith('text/')) {
        if (size > megabytes * 2 ** 20) return files.push({ ...card, note: `文件过大（>${megabytes}MB）` })
        const text = await file.text().catch(() => undefined)
        if (text !== undefined) return files.push({ ...card, type: 'text', text: text.slice(0, characters) })
      } else return files.push({ ...card, note: otherNote })
      return unreadable === 'card' && files.push(card)
    }),
  )
  return files
}

/** Gives back the object addresses of files that are no longer shown. */
export function release(files: SharedFile[] = []) {
  for (const { type, url } of files) if (type === 'pdf' && url) URL.revokeObjectURL(url)
}

/** To the next or the previous file, around at both ends. */
export function turn(share: Share, by: 1 | -1) {
  share.idx = (share.idx + by + share.files.length) % share.files.length
}

/** The head of a share: which file is shown, and which of how many. */
export function shareTitle({ files, idx }: Share) {
  return html`<span class="pill blue">投屏中</span
    ><b class="one-line">${files[idx]!.name}</b>
    ${files.length > 1 && html`<span class="num">${idx + 1}/${files.length}</span>`}`
}

/** The file that is shown. It is drawn once, however often the clock beside it ticks. */
export function shareBody({ files, idx }: Share) {
  const file = files[idx]!
  return guard([file], () => keyed(file, html`<div class="shared" tabindex="0">${content(file)}</div>`))
}

function content({ name, type, url, text = '', size, ext, note }: SharedFile): View {
  if (type === 'image') return html`<img src=${url!} alt=${name} />`
  if (type === 'pdf')
    // Phones' browsers would download the file in place of showing it.
    return navigator.pdfViewerEnabled === false
      ? html`<div class="blank"><span>📕</span><b>${name}</b>PDF 无法预览</div>`
      : html`<iframe title=${name} src="${url!}#toolbar=0&navpanes=0"></iframe>`
  if (type === 'text') {
    if (ext === 'CSV') return csvTable(text)
    if (ext === 'MD') return markdown(text)
    return html`<pre class=${ext === 'HTML' ? 'source' : ''}>${text}</pre>`
  }
  return html`<div class="blank">
    <span>${iconOf(ext)}</span>
    <b>${name}</b>
    <p>${ext} · ${fmtSize(size)}</p>
    ${note && html`<p>${note}</p>`}
    <p>Office 文档需接入在线预览服务后展示</p>
    <p>可另存为 PDF / 图片后直接投屏</p>
  </div>`
}

export function iconOf(ext: string) {
  const icons = Object.entries({ PDF: '📕', PPT: '📊', DOC: '📄', XLS: '📈' })
  return icons.find(([kind]) => ext.includes(kind))?.[1] ?? '📎'
}

/** The first 40 lines and 8 columns. */
function csvTable(text: string) {
  const lines = text
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .slice(0, 40)
    .map((line) => line.split(','))
  const length = Math.min(8, Math.max(0, ...lines.map((cells) => cells.length)))
  return printTable(lines.map((cells) => Array.from({ length }, (_, at) => cells[at] ?? '')))
}

/** Headings, bullets, bold text and code; everything else stays as it was written. */
function markdown(text: string) {
  const lines = text.split(/\r?\n/).map((line) => {
    const [, marks, heading] = /^(#{1,6}) (.*)/.exec(line) ?? []
    if (marks)
      return html`<p role="heading" aria-level=${marks.length} .style=${`--level: ${marks.length}`}>
        ${inline(heading!)}
      </p>`
    if (line.startsWith('- ')) return html`<p class="bullet">• ${inline(line.slice(2))}</p>`
    return html`<p>${inline(line)}</p>`
  })
  return html`<div class="markdown">${lines}</div>`
}

function inline(line: string) {
  const code = (text: string) =>
    text.split(/`([^`]+)`/).map((piece, at) => (at % 2 ? html`<code>${piece}</code>` : piece))
  return line.split(/\*\*(.+?)\*\*/).map((piece, at) => (at % 2 ? html`<b>${code(piece)}</b>` : code(piece)))
}
