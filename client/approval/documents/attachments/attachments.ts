/** A document's attachments: their list, their download and their preview. */
import type { ApprovalDocument, Attachment } from '../../../../api/approval/documents/record'
import { link, links, card, type View } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { fileMeta } from '../../../kit/file-kinds'
import { saveFile } from '../../../kit/files'
import { pictureUrl } from '../../../kit/links'
import { row, rows } from '../../../kit/records'

type WithFiles = Pick<ApprovalDocument, 'vals' | 'files'>
/** A value may name a file that was never uploaded. */
type Listed = Attachment | { name: string; url?: undefined }

const NAMES_A_FILE = /\.(jpe?g|png|gif|pdf|docx?|xlsx?|zip|txt)$/i

/** The block "📎 附件", or nothing when the document has no attachment. */
export function attachmentList(doc: WithFiles): View {
  const files = attachmentsOf(doc)
  if (!files.length) return false
  const line = (file: Listed) =>
    row({
      title: `${fileMeta(file.name)[0]} ${file.name}`,
      end: links(
        link('预览', () => preview(file)),
        link('下载', () => download(file)),
      ),
    })
  return card(
    '📎 附件',
    rows(files, line),
    link('📦 打包下载', () => downloadAll(doc)),
  )
}

function attachmentsOf({ vals, files }: WithFiles): Listed[] {
  return [...new Set([...Object.keys(vals), ...Object.keys(files)])].flatMap((label): Listed[] => {
    if (Object.hasOwn(files, label) && files[label]!.length) return files[label]!
    const value = vals[label] ?? ''
    return NAMES_A_FILE.test(value) ? value.split('、').map((name) => ({ name })) : []
  })
}

async function preview(file: Listed) {
  const { previewFile } = await import('../../../kit/previews/viewer')
  previewFile({ ...file, source: file.url }, () => download(file))
}

async function download(file: Listed) {
  if (!file.url) return say(`演示附件（未真实上传）\n${file.name}\n正式版可直接下载`)
  const content = await contentOf(file.url)
  if (!content) return say(`下载失败，请检查网络后重试\n${file.name}`)
  saveFile(file.name, content)
  return say(`已开始下载\n${file.name}`)
}

async function downloadAll(doc: WithFiles) {
  const all = attachmentsOf(doc)
  const files = all.filter((file) => file.url !== undefined)
  if (!files.length)
    return say(`演示附件（未真实上传）\n共 ${all.length} 个文件\n${all.map(({ name }) => name).join('\n')}`)
  const contents = await Promise.all(files.map(({ url }) => contentOf(url)))
  if (contents.includes(undefined)) return say('下载失败，请检查网络后重试')
  // Browsers drop downloads that start at the same moment.
  files.forEach(({ name }, at) => setTimeout(() => saveFile(name, contents[at]!), at * 400))
  return say(`开始打包下载 ${files.length} 个文件`)
}

/** Fetched first, because a link to a back end at another origin would open the file in place of the application. */
async function contentOf(url: string) {
  try {
    const reply = await fetch(pictureUrl(url))
    return reply.ok ? await reply.blob() : undefined
  } catch {
    return undefined
  }
}
