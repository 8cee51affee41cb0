/** The user's own files, kept on this device, encrypted where the security settings say so. */
import { adding, button, card, empty, failed, loading, toast } from '../../kit/page'
import { asOptions, chips, search } from '../../kit/choices'
import { today } from '../../kit/dates'
import { ask, say } from '../../kit/dialogs'
import { downloadContent, FILE_KINDS, fileKind, fileMeta, fmtSize, isPictureName } from '../../kit/file-kinds'
import { chooseFiles } from '../../kit/files'
import { previewImg } from '../../kit/pictures'
import { row, rows } from '../../kit/records'
import { myUser } from '../../shell/session/user'
import { decryptContent, encryptContent } from '../../shell/storage/encryption'
import { indexedStore } from '../../shell/storage/indexed-store'
import { onlyHere } from '../../shell/storage/only-here'
import { drawPage, here, leaving, show } from '../../shell/routing/routing'
import { SECURITY, canEncrypt } from '../../shell/session/security'
import { signInName } from '../people/myself'
import { isFound } from '../../shell/words/demo-words'

/**
 * A record holds either `blob`, or `enc`, `iv` and `ct` together. The row's lock mark goes by
 * `enc`, while `contentOf` goes by `iv` and `ct`, so the three must be written as a set.
 */
interface MyFile {
  id: string
  name: string
  size: number
  type: string
  time: number
  owner: string
  /** The owner's id, which stays when they sign in by another phone number. */
  user?: number
  /** The content, or its ciphertext with what deciphers it. */
  blob?: Blob
  enc?: 1
  iv?: number[]
  ct?: Blob
}

const FILES = indexedStore<MyFile>('ly_file_v1', 'files')

/** Nothing until they are loaded; "unreadable" where the device has no storage for them. */
let myFiles: MyFile[] | 'unreadable' | undefined
/**
 * The search and the kind are kept outside the view, so they survive both a redraw and leaving the
 * page.
 */
let searched = ''
let shownKind = '全部'

/**
 * Draws first and loads afterwards. Until the load ends the page shows the list of the last visit,
 * or the loading sign if there was none.
 */
export async function vMyFiles() {
  drawPage(() => {
    const shown = Array.isArray(myFiles) ? matching(myFiles) : []
    return [
      {
        back: ['返回', () => show('vMine')],
        title: '📁 我的文件',
        sub: '个人文件存储 · 本地保存',
        tools: onlyHere(),
      },
      adding('＋ 上传文件', upload, '正在保存…'),
      ...filters(searched, shownKind, (query, kind) => ([searched, shownKind] = [query, kind])),
      card(`文件列表（${shown.length}）`, list(shown)),
    ]
  })
  await load()
}

async function load() {
  // The second handler turns a failed read into a value, so that `list` can tell it from an empty
  // store and offer another try.
  const files = FILES.all().then(
    (all) => [...all.values()],
    () => 'unreadable' as const,
  )
  myFiles = await here(files)
}

/** The search box and the kinds over a list of files. */
export function filters(query: string, kind: string, change: (query: string, kind: string) => unknown) {
  // Keeps no state of its own: each control hands back its new value with the other's current one,
  // so changing the kind doesn't clear the search.
  const kinds = asOptions(['全部', ...FILE_KINDS])
  return [
    search(query, '搜索文件名…', (next) => change(next, kind)),
    chips(kinds, kind, (next) => change(query, next)),
  ]
}

export function matches(name: string, query: string, kind: string) {
  return isFound(query, name) && (kind === '全部' || fileKind(name) === kind)
}

function matching(files: MyFile[]) {
  // `filter` makes a new array, so the sort, newest first, leaves `myFiles` in its own order.
  return files
    .filter((file) => isMine(file) && matches(file.name, searched, shownKind))
    .sort((a, b) => b.time - a.time)
}

function isMine({ owner, user }: MyFile) {
  // A record without an owner is shown to everybody. The check for undefined keeps a record
  // without an id from matching a user who has none either.
  return !owner || owner === signInName() || (user !== undefined && user === myUser().id)
}

function list(shown: MyFile[]) {
  if (!myFiles) return loading()
  if (myFiles === 'unreadable') return failed('无法读取本机的文件存储，浏览器可能处于无痕模式', load)
  // Tells a search without results from a store without files, which get different words.
  const filtered = searched || shownKind !== '全部'
  return rows(shown.map(fileRow), empty(filtered ? '无匹配文件' : '暂无文件，点击上方上传', undefined, '📁'))
}

function fileRow(file: MyFile) {
  const { id, name, size, time, enc } = file
  return row({
    icon: fileMeta(name)[0],
    title: name,
    text: `${fmtSize(size)} · ${today(new Date(time))}${enc ? ' · 🔒已加密' : ''}`,
    buttons: [
      isPictureName(name) && button('预览', () => preview(file), 'small'),
      button('下载', () => downloadFile(id), 'small'),
      button('删除', () => deleteFile(id), 'small danger'),
    ],
  })
}

export async function upload() {
  const chosen = await chooseFiles({ many: true })
  if (chosen.length) await storeFiles(chosen)
}

/** Stores the files one after the other, and says which of them couldn't be. */
export async function storeFiles(chosen: File[]) {
  // Read once for the whole batch, so flipping the switch midway can't leave the toast at odds
  // with how the files were stored.
  const encrypts = SECURITY.fileEnc && canEncrypt()
  const storing = keepFiles(chosen, encrypts)
  // The outcome is awaited on `storing` itself, so the toast and the dialog don't depend on
  // `here`; only the reload waits for that. With 5 files chosen and 2 refused, the toast counts 3
  // and the dialog names 2.
  const stillShown = here(storing)
  const refused = await storing
  const kept = chosen.length - refused.length
  if (kept) toast(`已上传 ${kept} 个文件${encrypts ? '（已加密）' : ''}`)
  if (refused.length) await say(`以下文件没有保存，设备存储空间可能不足：\n${refused.join('\n')}`)
  await stillShown
  await load()
}

/** Answers the names of those that couldn't be stored. */
async function keepFiles(files: File[], encrypts: boolean) {
  const refused: string[] = []
  // One at a time, so a refusal doesn't stop the rest and only one file's content is being
  // encrypted at once.
  for (const file of files) if (!(await keepFile(file, encrypts))) refused.push(file.name)
  return refused
}

async function keepFile(file: File, encrypts: boolean) {
  const time = Date.now()
  // The random part tells apart files stored in the same millisecond. A short fraction is filled
  // up: 0.5 is `0.i` in base 36, which gives `i0000`.
  const id = `F${time}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`
  try {
    // `slice` makes a plain Blob of the whole file. The type is passed on because a slice would
    // otherwise have none.
    const content = encrypts ? await encrypted(file) : { blob: file.slice(0, file.size, file.type) }
    const { name, size, type } = file
    // The `await` matters: without it a rejected write would pass by the catch below and break off
    // the whole batch.
    return await FILES.put([
      id,
      { id, name, size, type, time, owner: signInName(), user: myUser().id, ...content },
    ])
  } catch {
    // What should be encrypted and can't be isn't stored in the clear.
    return false
  }
}

async function encrypted(file: File) {
  // The whole file is read into memory. The ciphertext Blob carries no type; `contentOf` puts the
  // one from the record back.
  const { iv, ct } = await encryptContent(await file.arrayBuffer())
  return { enc: 1 as const, iv, ct: new Blob([ct]) }
}

/** Nothing for what this device can't decrypt. */
async function contentOf({ blob, iv, ct, type }: MyFile) {
  // A record without both parts is a plain one, and its blob is the content.
  if (!iv || !ct) return blob
  try {
    return new Blob([await decryptContent({ iv, ct: await new Blob([ct]).arrayBuffer() })], { type })
  } catch {
    return undefined
  }
}

function find(id: string) {
  return Array.isArray(myFiles) ? myFiles.find((file) => file.id === id) : undefined
}

async function preview(file: MyFile) {
  const blob = await here(contentOf(file))
  if (!blob) return toast('文件不可用', false)
  const address = URL.createObjectURL(blob)
  // The address keeps the content in memory until it is revoked. Revoking it right after
  // `previewImg` could come before the picture has loaded.
  leaving(() => URL.revokeObjectURL(address))
  previewImg(address)
}

export async function downloadFile(id: string) {
  const file = find(id)
  // The list may no longer hold the file; then name and content are both undefined, and
  // `contentOf` isn't called with nothing.
  downloadContent({ name: file?.name, blob: file && (await contentOf(file)) })
}

export async function deleteFile(id: string) {
  if (!(await ask('删除该文件？', '删除'))) return
  // A failed removal leaves the list as it is, without a reload.
  if (!(await here(FILES.remove(id)))) return toast('删除失败，请重试', false)
  toast('已删除')
  await load()
}
