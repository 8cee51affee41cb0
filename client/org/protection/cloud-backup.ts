/** Copies of this device's entries on the back end: made, listed, put back. Only their maker sees them. */
import type { DataOf, Reply } from '../../../api/contract'
import type { Backup } from '../../../api/org/backups'
import { html, button, callout, card, empty, failed, loading, toast } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { ymdHM } from '../../kit/dates'
import { ask } from '../../kit/dialogs'
import { progress, row, rows } from '../../kit/records'
import { fmtSize } from '../../kit/file-kinds'
import { readChatTexts, restoreChatTexts } from '../../messaging/chats/chat-backup'
import { companyKey, personalKey } from '../../shell/storage/device'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { drawPage, here, newest, show } from '../../shell/routing/routing'
import { type Entries, openVaultFor, readEntries, restorable, restore } from './backup'
import { reloadPage } from '../../shell/routing/reload'

type List = Reply<DataOf<'GET /backup/list'>>

/** Nothing until the back end has answered. */
let backups: List | undefined

export async function vCloudBackup() {
  // Forgets the list of an earlier visit, so that the cards show that they are loading and not old
  // figures.
  backups = undefined
  drawPage(() => [
    {
      back: ['返回 我的', () => show('vMine')],
      title: '云端备份',
      sub: '数据存到厂家服务器 · 换机不丢',
    },
    callout([
      '· 备份内容：保存在本机的业务数据（工单、物料、合同、聊天文本、设置等）\n· 不含：聊天里的图片/视频文件（体积大）\n· 服务器保留最近 ',
      html`<b>10 份</b>`,
      '，超出自动清理最旧的',
    ]),
    backups?.ok ? space(backups.data) : card('💾 已用空间', backups ? '—' : loading()),
    button('☁️ 立即备份到云端', backUpNow, 'main'),
    card('历史备份', backups ? list(backups) : loading()),
  ])
  // Comes after the drawing: the page is given as a function that reads `backups`, which is still
  // undefined when it first appears.
  await loadBackups()
}

/**
 * Keeps failed replies too, because `list` shows their message; it is also what the retry there
 * calls.
 */
export async function loadBackups() {
  backups = await newest('backups', apiGet('/backup/list'))
}

function space({ usedMb, quotaMb }: DataOf<'GET /backup/list'>) {
  // 512 of 1024 MB gives 50. A quota of 0 would divide by zero, so it counts as 0, and use beyond
  // the quota is held at 100.
  const percent = quotaMb ? Math.min(100, Math.round((usedMb / quotaMb) * 100)) : 0
  // The limits themselves belong to the milder colour: 90 is still amber and 70 still green.
  const colour: Colour = percent > 90 ? 'red' : percent > 70 ? 'amber' : 'green'
  return card(
    '💾 已用空间',
    html`${progress(percent, 100, colour)}
      <p class="note">${usedMb} MB / ${(quotaMb / 1024).toFixed(1)} GB</p>`,
    html`<b class=${percent > 90 ? 'bad' : ''}>${percent}%</b>`,
  )
}

function list(reply: List) {
  if (!reply.ok) return failed(reply.msg || '加载失败', loadBackups)
  const { list } = reply.data
  if (!list.length) return empty('还没有备份，点上方按钮创建第一份', undefined, '☁️')
  return rows(list.map(backupRow))
}

function backupRow({ id, created_at, size, note }: Backup) {
  return row({
    icon: '📦',
    title: ymdHM(new Date(created_at)),
    text: html`${sizeText(size)}${note && ` · ${note}`}`,
    buttons: [
      button('恢复', () => restoreFromCloud(id), 'small'),
      button('删除', () => deleteBackup(id), 'small danger'),
    ],
  })
}

/** What belongs to the device, to the company in which the user works, and there to the user: never another's. */
function isMine(key: string) {
  const at = key.indexOf('@')
  return at < 0 || [companyKey(''), personalKey('')].includes(key.slice(at))
}

/** Chats lie outside the device's entries, so they travel under a key of their own. */
const chatsKey = () => personalKey('ly_chat_texts')

/**
 * Joins the entries and the chat texts into one flat record. Without chats the length 0 is spread,
 * which adds nothing, so no empty chat key is stored.
 */
export async function collect(): Promise<Entries> {
  const texts = await readChatTexts()
  return { ...readEntries(isMine), ...(texts.length && { [chatsKey()]: JSON.stringify(texts) }) }
}

export async function backUpNow() {
  // Has to come before `collect`, which leaves out whatever the vault still keeps locked.
  await openVaultFor(isMine)
  const entries = await collect()
  const count = Object.keys(entries).length
  if (!count) return toast('没有可备份的数据')
  toast(`正在打包上传（${count} 项数据）…`)
  const upload = apiPost('/backup/upload', { data: JSON.stringify(entries), note: '手动备份' })
  // One request is followed in two ways: `settled` gives the outcome for the messages, while the
  // promise from `here` is waited for just before the list is loaded again.
  const stillShown = here(upload)
  const reply = await settled(upload)
  if (!reply.ok) return toast(`备份失败：${reply.msg}`, false)
  const { rawSize, size } = reply.data
  toast(`✅ 备份成功，共 ${sizeText(rawSize)} 原始数据，压缩后 ${sizeText(size)}`)
  await stillShown
  await loadBackups()
}

/**
 * The download goes through `restorable` with the same `isMine` as the backup, so entries with
 * another company's or user's ending are dropped even when the copy holds them.
 */
export async function restoreFromCloud(id: number) {
  if (!(await ask('恢复将覆盖当前所有数据，确定继续？\n（建议先做一次备份再恢复）'))) return
  const reply = await settled(apiGet(`/backup/download?id=${id}`))
  if (!reply.ok) return toast(`读取失败：${reply.msg}`, false)
  try {
    // The chats are taken out first, since they go back through `restoreChatTexts`; left among the
    // entries they would be written to the device under their travelling key.
    const { [chatsKey()]: chats, ...entries } = restorable(JSON.parse(reply.data.data || '{}'), isMine)
    const count = await restore(entries)
    // `restore` has already told the user that there is no room and has undone its writes, so
    // nothing is added here.
    if (count === undefined) return
    if (chats && !(await restoreChatTexts(JSON.parse(chats))))
      throw new Error('设备存储空间不足，聊天记录未能恢复')
    // The chats count as one item however many there are: 12 entries and the chats show 13.
    toast(`✅ 已恢复 ${count + (chats ? 1 : 0)} 项数据，正在重新加载…`)
    // The pause leaves the message readable before the reload removes it.
    setTimeout(reloadPage, 1500)
  } catch (error) {
    toast(`恢复失败：${(error as Error).message}`, false)
  }
}

export async function deleteBackup(id: number) {
  if (!(await ask('删除这份备份？不可恢复', '删除'))) return
  const reply = await here(apiPost('/backup/delete', { id }))
  if (!reply.ok) return toast(`删除失败：${reply.msg}`, false)
  toast('已删除')
  // The same reply holds the list and the space used, so this brings both cards up to date.
  await loadBackups()
}

const sizeText = (bytes: number) => fmtSize(bytes, 2)
