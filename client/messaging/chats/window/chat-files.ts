/** The files of a chat: their list, their previews, and saving one. */
import { shortTime } from '../../../../api/times'
import { backendAddress } from '../../../kit/backend'
import { html, button, toast } from '../../../kit/page'
import { ymdHM } from '../../../kit/dates'
import { sheet } from '../../../kit/dialogs'
import { tag, row, rows } from '../../../kit/records'
import { downloadContent, endingOf, fileMeta } from '../../../kit/file-kinds'
import { readableAs } from '../../../kit/previews/content'
import { apiGet, settled } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import type { Chat } from '../chats'
import { type Attachment, contentsRestored, loadAllMessages, type Message, MESSAGES } from '../messages'

export async function vChatFiles(chat: Chat) {
  const files = await here(filesOf(chat))
  sheet(html`📂 群文件 · ${chat.name}（${files.length}）`, () =>
    rows(files, fileRow, '暂无文件，发送图片/视频/文档后可在本群集中查看'),
  )
}

type Listed = Pick<Message, 'id' | 'ts'> & { file: Attachment }

/** The back end also knows the files of messages that this device has never loaded. */
async function filesOf({ id, ckey, deleted }: Chat): Promise<Listed[]> {
  // Only a chat with a `ckey` can be asked about. For others `reply` stays undefined, which below
  // means "not asked" and not "failed".
  const reply = ckey ? await settled(apiGet(`/corp/files?ckey=${encodeURIComponent(ckey)}`)) : undefined
  // Without a good answer the device's messages are the whole list, so all of them are loaded
  // first, together with their contents.
  if (!reply?.ok) await loadAllMessages([id]).then(contentsRestored)
  // The sound of a voice message is a file too, but isn't listed as one.
  const onDevice = (MESSAGES[id] ?? []).flatMap(({ id, ts, file, voice }) =>
    file && !voice ? [{ id, ts, file }] : [],
  )
  // Compared with false so that a chat that was never asked about shows no error.
  if (reply?.ok === false)
    toast(`${reply.offline ? '网络错误' : reply.msg || '加载失败'}，只列出本机已有的文件`, false)
  if (!reply?.ok) return onDevice
  const carried = reply.data
    .filter((message) => !deleted?.includes(message.id))
    .map(({ id, at, more }) => ({
      id,
      ts: at,
      file: { ...more!.file!, objUrl: backendAddress(more!.file!.url) },
    }))
  // Messages with an id are left to the back end's list, so none appears twice. If it answers with
  // 7 and 8 and the device holds 8 and one still without an id, the list is 7, 8 and that one.
  return [...carried, ...onDevice.filter((message) => !message.id)]
}

function fileRow({ file, ts }: Listed) {
  const [icon, colour, label] = fileMeta(file.name)
  return row({
    icon,
    title: file.name,
    mark: tag(label, colour),
    text: ts ? `${file.size} · ${shortTime(ymdHM(new Date(ts)))}` : file.size,
    buttons: [
      canPreview(file) && button('👁 预览', () => previewFileOf(file), 'small'),
      button('⬇ 下载', () => downloadFile(file), 'small'),
    ],
  })
}

/**
 * What is held in memory comes before an address to fetch it from. Preview and download both ask
 * here whether there is any content.
 */
const contentOf = ({ blob, objUrl, dataUrl }: Attachment) => blob ?? objUrl ?? dataUrl

/**
 * Needs content as well as an ending that the viewer can read.
 */
export const canPreview = (file: Attachment) => Boolean(contentOf(file) && readableAs(endingOf(file.name)))

/** Each reader's device converts the file itself: no markup of the sender's is ever shown. */
export async function previewFileOf(file: Attachment) {
  // The viewer is loaded only when something is previewed, which keeps it out of the chat's own
  // start.
  const { previewFile } = await import('../../../kit/previews/viewer')
  previewFile({ name: file.name, source: contentOf(file) }, () => downloadFile(file))
}

export function downloadFile(file: Attachment) {
  if (!contentOf(file)) return toast('该文件无数据（过大或历史消息）', false)
  downloadContent(file)
  toast(`开始下载：${file.name}`)
}
