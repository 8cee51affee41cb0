/** What the user does in a chat: texts, mentions, files, code, places, and taking a message back. */
import { drawAgain } from '../../../kit/following'
import { askText, menu, say } from '../../../kit/dialogs'
import { fmtSize } from '../../../kit/file-kinds'
import { chooseFiles } from '../../../kit/files'
import { copyText } from '../../../kit/links'
import { toast } from '../../../kit/page'
import { locate } from '../../../kit/position'
import { workingEmployees } from '../../../org/people/employees'
import { may } from '../../../shell/session/user'
import { apiPost, settled } from '../../../shell/requests/rest'
import { downloadFile } from './chat-files'
import { type Chat, saveChats } from '../chats'
import { resend, send } from '../delivery'
import { isOwn, dropContent, makeRecalled, type Message, MESSAGES } from '../messages'
import { isTooLarge } from '../../uploads'
import { askForRelease, listedWordsIn } from '../screening/listed-words'
import { voiceToText } from '../voice/transcription'
import { keepWritten } from '../written'

/** What the user has begun to write. It is kept, so that nothing that redraws or reloads the page loses it. */
export function setDraft(chat: Chat, text: string) {
  chat.draft = text
  clearTimeout(saving)
  saving = setTimeout(saveChats, 400)
}
let saving: ReturnType<typeof setTimeout> | undefined

/** The page may never come back. */
addEventListener('pagehide', () => void saveChats())

/** Sends what stands in the field, unless the company has something against a word in it. */
export async function sendText(chat: Chat) {
  const text = (chat.draft ?? '').trim()
  if (!text) return
  // The field is free for the next message at once.
  setDraft(chat, '')
  const hits = await listedWordsIn(text)
  if (!hits.length) return send(chat, { t: text, at: mentionsIn(text) })
  if (await askForRelease(chat, text, hits)) return
  setDraft(chat, [text, chat.draft].filter(Boolean).join('\n'))
  drawAgain()
}

/** Tries a refused message again. One that the back end refused for a listed word is offered for release instead. */
export async function sendAgain(chat: Chat, message: Message) {
  const hits = await listedWordsIn(message.t)
  if (!hits.length) resend(chat, message)
  else if (await askForRelease(chat, message.t, hits)) await deleteMessage(chat, message)
}

function mentionsIn(text: string) {
  const names = [...workingEmployees().map(({ name }) => name), '所有人'].filter(
    (name) => name && text.includes(`@${name}`),
  )
  return names.length ? names : undefined
}

export function chooseMention(chat: Chat) {
  if (chat.type === '单聊') return say('单聊无需 @ 提醒')
  menu('选择要提醒的人', [
    ['@所有人', () => insertAt(chat, '所有人')],
    ...workingEmployees().map(
      ({ name, dept }) => [`${name}（${dept}）`, () => insertAt(chat, name)] as const,
    ),
  ])
}

function insertAt(chat: Chat, name: string) {
  setDraft(chat, `${chat.draft ?? ''}@${name} `)
  document.querySelector<HTMLElement>('.chat textarea')?.focus()
}

export function copyCode({ code }: Message) {
  return copyText(code?.text ?? '', '代码已复制', '复制失败，请长按选择')
}

/** The device's position, or a place that the user names. */
export async function sendPlace(chat: Chat) {
  const found = await locate(8000)
  if (!found) return sendNamedPlace(chat)
  const [longitude = 0, latitude = 0] = found.coord.split(',').map(Number)
  send(chat, { loc: [latitude, longitude], t: '我的位置' })
}

async function sendNamedPlace(chat: Chat) {
  const place = (await askText('输入位置名称（如：一号车间东门）：'))?.trim()
  if (place) send(chat, { loc: place, t: `📍 ${place}` })
}

const ACCEPT = { image: 'image/*', video: 'video/*', file: '' }

export async function pickFiles(chat: Chat, kind: keyof typeof ACCEPT) {
  sendFiles(chat, await chooseFiles({ accept: ACCEPT[kind], many: true }))
}

function sendFiles(chat: Chat, files: File[]) {
  for (const file of files) {
    const { name, size, type } = file
    if (isTooLarge(file)) {
      void say(`「${name}」超过 20 MB，无法发送`)
      continue
    }
    const kind = /^(image|video)\//.exec(type)?.[1] as 'image' | 'video' | undefined
    send(chat, {
      file: {
        name,
        size: fmtSize(size),
        ext: name.split('.').pop()!.toLowerCase(),
        kind: kind ?? 'file',
        blob: file,
        objUrl: URL.createObjectURL(file),
      },
    })
  }
}

export function messageMenu(chat: Chat, message: Message) {
  const { code, file, voice } = message
  menu('', [
    !!file?.objUrl && !voice && ['⬇ 下载文件', () => downloadFile(file)],
    !!code && ['复制代码', () => copyCode(message)],
    !!voice && ['转文字', () => voiceToText(chat, message)],
    isOwn(message) && (!chat.ckey || may('chat.edit')) && ['撤回', () => recall(chat, message)],
    ['删除', () => deleteMessage(chat, message), 'danger'],
  ])
}

/** Takes a message back, at the colleagues' too. */
async function recall(chat: Chat, message: Message) {
  if (message.id && chat.ckey) {
    const reply = await settled(apiPost('/corp/recall', { ckey: chat.ckey, id: message.id }))
    if (!reply.ok) return toast(reply.msg || '撤回失败', false)
  }
  void dropContent(chat.id, message)
  makeRecalled(message)
  void keepWritten(chat, message)
}

/** Removes a message from this device alone. */
async function deleteMessage(chat: Chat, message: Message) {
  const list = MESSAGES[chat.id]!
  const at = list.indexOf(message)
  if (at >= 0) list.splice(at, 1)
  if (message.id) chat.deleted = [...(chat.deleted ?? []), message.id]
  void saveChats()
  await Promise.all([dropContent(chat.id, message), keepWritten(chat, message)])
  drawAgain()
}
