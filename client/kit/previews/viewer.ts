/** Shows a file over the screen: pictures, videos, PDF files, documents, spreadsheets and presentations. */
import { html, button, failed, loading, type View } from '../page'
import { layer, say } from '../dialogs'
import { endingOf, isPictureName } from '../file-kinds'
import { pictureUrl } from '../links'
import { previewImg } from '../pictures'
import { contentOf, readableAs, type Source } from './content'
import { PreviewFault } from './fault'

export interface Previewed {
  name: string
  /** Missing when the file is known only by its name. */
  source?: Source
  /** Its media type, and its size in bytes. */
  type?: string
  size?: number
}

/** The viewer of a record's attachment. `download` is what its button does. */
export function previewFile({ name, source, type = '', size = 0 }: Previewed, download: () => unknown) {
  const ending = endingOf(name)
  const kind = readableAs(ending)
  const foot = button('⬇ 下载文件', download, 'main')
  openViewer({ id: 'fileView', name, close: '✕ 关闭', foot }, async (show, signal) => {
    const address = source && addressOf(source, signal)
    const unreadable = () => show(failed('解析失败，请下载查看'))
    if (!address) return show(html`<p class="empty lines">${`演示附件（未真实上传）\n\n${name}`}</p>`)
    if (type.startsWith('image/') || isPictureName(name))
      return show(html`<img src=${address} alt=${name} @error=${unreadable} />`)
    if (type.startsWith('video/') || ['mp4', 'mov', 'webm'].includes(ending))
      return show(html`<video src=${address} controls playsinline @error=${unreadable}></video>`)
    if (!kind) return show(notShown(name, ending, size))
    try {
      show(await contentOf(kind, typeof source === 'string' ? address : source, signal))
    } catch (error) {
      show(failed(error instanceof PreviewFault ? error.message : '解析失败，请下载查看'))
    }
  })
}

const MARKS: Record<string, string> = { doc: '📘', zip: '🗜', rar: '🗜', ofd: '🧾' }

function notShown(name: string, ending: string, size: number) {
  const hint =
    ending === 'ofd'
      ? 'OFD 版式文档，建议下载后用 WPS 或 OFD 阅读器打开'
      : ['doc', 'ppt'].includes(ending)
        ? '老版 Office 格式，建议用 WPS 打开或另存为新版后在线预览'
        : '该格式不支持内联预览'
  return html`<div class="empty">
    <span>${Object.hasOwn(MARKS, ending) ? MARKS[ending] : '📄'}</span><b>${name}</b>
    <p>${(size / 1024).toFixed(0)} KB · ${hint}</p>
  </div>`
}

/** The viewer of an attachment that was fetched from another system. Its name alone decides how it is shown. */
export function previewUrl(url: string | undefined, name = '') {
  const address = pictureUrl(url)
  if (!address) return void say('附件尚未同步到本地，请先同步审批')
  if (isPictureName(name)) return previewImg(address)
  const ending = endingOf(name)
  const kind = readableAs(ending)
  const inBrowser = (text: string) =>
    html`<a class="btn small" href=${address} target="_blank" rel="noopener noreferrer">${text}</a>`
  // A browser opens a file of another origin instead of saving it, and that must not replace the application.
  const download = (text: string) =>
    html`<a class="btn small" href=${address} download=${name} target="_blank" rel="noopener noreferrer"
      >${text}</a
    >`
  const waysOut = html`<div class="ways-out">
    ${inBrowser('🌐 用浏览器打开')} ${download('⬇ 下载后用 WPS 打开')}
  </div>`
  const pdfHelp = html`<div class="ways-out">
    <p class="note">若下方显示空白或乱码，请点右上角「⬇ 下载」后用 WPS 打开，或点下面按钮用浏览器打开</p>
    ${inBrowser('🌐 用浏览器打开 PDF')}
  </div>`
  const tool = download('⬇ 下载')
  openViewer({ id: 'pvUrl', name, close: '✕', tool }, async (show, signal) => {
    if (!kind || kind === 'slides')
      return show([html`<p class="empty">该格式（.${ending}）暂不支持在线预览</p>`, waysOut])
    const above = kind === 'pdf' && pdfHelp
    show([above, loading({ pdf: '加载中…', sheets: '加载表格中…', words: '加载文档中…' }[kind])])
    try {
      show([above, await contentOf(kind, address, signal)])
    } catch (error) {
      const reason = error instanceof PreviewFault ? error.message : '文件已损坏或格式不符'
      show([above, failed(`预览失败：${reason}`), kind === 'sheets' && waysOut])
    }
  })
}

interface Frame {
  id: string
  name: string
  close: string
  /** Stands beside the name, and under the content. */
  tool?: View
  foot?: View
}

/** `fill` draws the content, as often as it likes. `signal` tells it that the viewer was closed or replaced. */
function openViewer(
  { id, name, close, tool, foot }: Frame,
  fill: (show: (content: View) => void, signal: AbortSignal) => Promise<void>,
) {
  const work = new AbortController()
  let body: View = loading()
  const viewer = layer(
    (self) =>
      html`<div class="preview">
        <header>
          <h2 class="one-line">${name}</h2>
          ${tool}
          <button class="btn small" aria-label="关闭" @click=${self.close}>${close}</button>
        </header>
        <div class="preview-body" tabindex="0">${body}</div>
        ${foot}
      </div>`,
    { id, as: 'box', closed: () => work.abort() },
  )
  void fill((content) => {
    body = content
    if (!work.signal.aborted) viewer.redraw()
  }, work.signal)
}

function addressOf(source: Source, signal: AbortSignal) {
  if (typeof source === 'string') return pictureUrl(source)
  const address = URL.createObjectURL(source)
  signal.addEventListener('abort', () => URL.revokeObjectURL(address))
  return address
}
