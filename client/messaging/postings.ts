/** What announcements and posts have in common: their pins, and the pictures and files that they carry. */
import type { Reply } from '../../api/contract'
import type { Attached } from '../../api/messaging/attachments'
import { backendAddress } from '../kit/backend'
import { downloadContent } from '../kit/file-kinds'
import { chooseFiles } from '../kit/files'
import { button, link, spread } from '../kit/page'
import { apiPost, settled } from '../shell/requests/rest'
import { here, leaving } from '../shell/routing/routing'
import { isTooLarge, uploadData } from './uploads'
import './collaboration.css'

/** Pins an announcement or a post, or takes its pin off. */
export const pinButton = (isPinned: boolean, act: () => unknown) =>
  button(isPinned ? '取消置顶' : '📌 置顶', act, 'small')

export const sizeText = ({ size }: File) => `${Math.round(size / 1024)}KB`

/** What the user has chosen for the text that they write. */
export class ChosenFiles {
  media: { type: 'image' | 'video'; file: File; address: string } | undefined
  files: File[] = []

  async pickMedia(type: 'image' | 'video') {
    const [file] = await here(chooseFiles({ accept: `${type}/*` }))
    if (file) this.media = { type, file, address: previewAddress(file) }
  }

  async pickFiles() {
    const chosen = await here(chooseFiles({ many: true }))
    if (chosen.length) this.files = chosen
  }
}

/** A form that is sent again after a refusal doesn't store its files a second time. */
const addresses = new WeakMap<File, string>()

/** Stores the chosen picture or video and the files on the back end, then sends the record that names them. */
export async function withUploads<Data>(
  { media, files }: ChosenFiles,
  send: (media: Attached | undefined, files: Attached[]) => Promise<Reply<Data>>,
): Promise<Reply<Data>> {
  const stored: Attached[] = []
  for (const file of media ? [media.file, ...files] : files) {
    const name = file.name.slice(0, 200)
    if (!addresses.has(file)) {
      if (isTooLarge(file)) return { ok: false, msg: `「${name}」超过 20 MB，无法上传` }
      const data = await uploadData(file)
      if (!data) return { ok: false, msg: `「${name}」无法读取，可能已被移动或修改` }
      const reply = await settled(apiPost('/files', { data, name }))
      if (!reply.ok) return reply
      addresses.set(file, reply.data.url)
    }
    stored.push({ name, url: addresses.get(file)!, size: sizeText(file) })
  }
  return send(media && stored.shift(), stored)
}

/** The address under which a chosen file shows until the screen is left. */
function previewAddress(file: File) {
  const address = URL.createObjectURL(file)
  leaving(() => URL.revokeObjectURL(address))
  return address
}

export const attachedFiles = (files: readonly Attached[]) =>
  files.map(({ name, url, size }) =>
    spread(
      `📎 ${name} ${size}`,
      link('下载', () => downloadContent({ name, objUrl: backendAddress(url) })),
    ),
  )
