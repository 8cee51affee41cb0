/** What a file is by its name, how large it is in words, and how it gets onto the device. */
import type { Colour } from './colours'
import { saveFile, saveLink } from './files'
import { toast } from './page'

type Meta = readonly [icon: string, colour: Colour, label: string]

const OTHER: Meta = ['📎', '#64748b', '文件']
const METAS: Record<string, Meta> = {}
const meta = (endings: string, ...as: Meta) => endings.split(' ').forEach((ending) => (METAS[ending] = as))
meta('jpg jpeg png gif', '🖼', '#2563eb', '图片')
meta('xls xlsx', '📊', '#10b981', 'Excel')
meta('csv', '📊', '#10b981', 'CSV')
meta('doc docx', '📄', '#2563eb', 'Word')
meta('pdf', '📕', '#ef4444', 'PDF')
meta('zip rar 7z', '🗜', '#f59e0b', '压缩包')
meta('mp4 mov', '🎬', '#7c3aed', '视频')
meta('ppt', '📽', '#f97316', 'PPT')
meta('pptx', '📊', '#e8590c', 'PPT')
meta('dwg', '📐', '#0ea5e9', '图纸')
meta('ai', '🎨', '#ec4899', '设计稿')
meta('ofd', '🧾', '#0ea5e9', 'OFD')

export function fileMeta(name: string): Meta {
  const ending = endingOf(name)
  return Object.hasOwn(METAS, ending) ? METAS[ending]! : OTHER
}

export function endingOf(name: string) {
  return name.split('.').pop()!.toLowerCase()
}

/** The kinds by which lists of files are filtered. */
export const FILE_KINDS = ['图片', '视频', '文档', '其他'] as const
type FileKind = (typeof FILE_KINDS)[number]

export function fileKind(name: string): FileKind {
  const [, , label] = fileMeta(name)
  if (label === '图片' || label === '视频') return label
  return ['Word', 'Excel', 'PDF', 'PPT', 'CSV'].includes(label) ? '文档' : '其他'
}

/** Whether a browser can show it as a picture. */
export function isPictureName(name: string) {
  return /^(jpe?g|png|gif|webp|bmp)$/.test(endingOf(name))
}

/** 820 B, 12.5 KB, 3.0 MB; megabytes with as many decimals as wanted. */
export function fmtSize(bytes: number, decimals = 1) {
  const size = Number(bytes) || 0
  if (size < 1024) return `${size} B`
  return size < 1_048_576 ? `${(size / 1024).toFixed(1)} KB` : `${(size / 1_048_576).toFixed(decimals)} MB`
}

/** A file with its content, wherever that is at hand. */
export interface Content {
  name?: string
  /** An object address made for this page. */
  objUrl?: string
  dataUrl?: string
  blob?: Blob
}

export function downloadContent({ name = 'file', objUrl, dataUrl, blob }: Content) {
  const address = objUrl || dataUrl || ''
  if (/^(blob|data|https?):/.test(address)) saveLink(name, address)
  else if (blob) saveFile(name, blob)
  else toast('文件不可用', false)
}
