/** The device's entries in and out: what a backup takes, what a restore puts back, and the file under a pass phrase. */
import { today, ymd } from '../../kit/dates'
import { ask, askText, say } from '../../kit/dialogs'
import { chooseFiles, saveFile } from '../../kit/files'
import { toast } from '../../kit/page'
import { logAudit } from '../../shell/session/audit'
import { device, isProtected, raw } from '../../shell/storage/device'
import { type EncryptedText, decryptText, encryptText } from '../../shell/storage/encryption'
import { SECURITY, canEncrypt } from '../../shell/session/security'
import { askUnlock } from '../../shell/storage/unlock'
import { reloadPage } from '../../shell/routing/reload'

export type Entries = Record<string, string>

/** The session, who may sign in here, and the device's own keys: no backup holds them, no restore replaces them. */
const OWN = new Set(
  (
    'ly_token ly_company ly_user ly_agent_tk ly_acc_v1 ly_sess_at ly_last_login ly_last_company ' +
    'ly_dev ly_dev_key ly_dk_salt ly_dk_check ly_dk_change ly_bio_on ly_bio_id'
  ).split(' '),
)

/** Nor what is still on its way from this device. */
function isOwn(key: string) {
  return OWN.has(key) || key.startsWith('ly_unsent_')
}

/** The entries as their owners read them. What the locked vault holds is left out. */
export function readEntries(wanted: (key: string) => boolean): Entries {
  const entries: Entries = {}
  for (const key of Object.keys(localStorage)) {
    const text = isOwn(key) || !wanted(key) ? null : device.get(key)
    if (text !== null) entries[key] = text
  }
  return entries
}

/** Offers to open the vault for what would be missing in a backup; whoever declines is told. */
export async function openVaultFor(wanted: (key: string) => boolean) {
  const held = Object.keys(localStorage).filter((key) => wanted(key) && device.isLocked(key)).length
  if (held && !(await askUnlock(`🔒 有 ${held} 项数据在数据保险箱中\n输入密码解锁后才能一起备份`)))
    await say(`数据保险箱未解锁，备份将不含其中的 ${held} 项数据`)
}

/** What of a backup may be put back; anything else in the file is ignored. */
export function restorable(data: unknown, wanted: (key: string) => boolean): Entries {
  if (!data || typeof data !== 'object') throw new Error('备份内容无法识别')
  const entries = Object.entries(data)
  return Object.fromEntries(
    entries.filter(([key, text]) => typeof text === 'string' && !isOwn(key) && wanted(key)),
  )
}

/**
 * Puts the entries back and answers how many; nothing when the device has no room for them all, which is told and
 * leaves everything as it was. The vault's own need its key.
 */
export async function restore(entries: Entries): Promise<number | undefined> {
  const held = Object.keys(entries).filter((key) => isProtected(key) && device.isLocked(key))
  if (held.length)
    await askUnlock(`🔒 备份中有 ${held.length} 项数据属于数据保险箱\n输入密码解锁后才能恢复这些数据`)
  const before = new Map<string, string | null>()
  let locked = 0
  for (const [key, text] of Object.entries(entries)) {
    before.set(key, raw(key))
    const kept = device.set(key, key === 'ly_sec_v1' ? withVaultAsItIs(text) : text)
    if (kept === 'locked') locked++
    if (kept === 'full') {
      for (const put of before.keys()) localStorage.removeItem(put)
      for (const [put, old] of before) if (old !== null) localStorage.setItem(put, old)
      await say('设备存储空间不足，没有恢复\n本机数据没有改动')
      return undefined
    }
  }
  if (locked) await say(`数据保险箱未解锁，其中 ${locked} 项数据没有恢复`)
  return before.size - locked
}

/** Whether the vault is on goes with the entries of this device, not with those of the backup. */
function withVaultAsItIs(settings: string) {
  try {
    return JSON.stringify({ ...JSON.parse(settings), vaultEnc: SECURITY.vaultEnc })
  } catch {
    return JSON.stringify(SECURITY)
  }
}

const ours = (key: string) => key.startsWith('ly_')

interface BackupFile extends EncryptedText {
  type: 'lanyu-backup'
}

/** Writes every entry into a file that only the pass phrase opens, on whichever device. */
export async function saveBackup() {
  if (!canEncrypt()) return say('当前环境不支持加密备份')
  const phrase = await askText('设置备份口令（用于加密，请务必牢记，丢失无法恢复）', '', { secret: true })
  if (phrase === null) return
  if (phrase.length < 4) return say('口令至少 4 位')
  await openVaultFor(ours)
  const data = readEntries(ours)
  const keys = Object.keys(data).length
  toast('正在加密备份…')
  try {
    const payload = { app: 'lanyu', ver: 'v596', at: new Date().toISOString(), keys, data }
    const { v, salt, iv, ct } = await encryptText(JSON.stringify(payload), phrase)
    const file = JSON.stringify({ type: 'lanyu-backup', v, salt, iv, ct } satisfies BackupFile)
    saveFile(`岚峪备份-${today()}.lybak`, new Blob([file], { type: 'application/json' }))
  } catch {
    return say('备份失败，请重试')
  }
  logAudit('数据备份', `导出加密备份，${keys} 项数据`)
  toast('备份已导出')
}

export async function chooseBackup() {
  const [file] = await chooseFiles({ accept: '.lybak,.json' })
  if (file) await restoreBackup(file)
}

/** Puts a backup's entries back. Until the user agrees, and when anything is wrong with the file, nothing changes. */
export async function restoreBackup(chosen: Blob) {
  let file: BackupFile
  try {
    file = JSON.parse(await chosen.text())
  } catch {
    return say('备份文件格式不正确')
  }
  if (file?.type !== 'lanyu-backup') return say('不是本系统导出的备份文件')
  if (!canEncrypt()) return say('当前环境不支持加密备份')
  const phrase = await askText('请输入备份口令', '', { secret: true })
  if (phrase === null) return
  let entries: Entries
  let at: string
  try {
    const payload = JSON.parse(await decryptText(file, phrase))
    entries = restorable(payload.data, ours)
    at = ymd(new Date(payload.at))
  } catch {
    return say('口令错误或备份文件已损坏')
  }
  const count = Object.keys(entries).length
  if (!(await ask(`将覆盖本机 ${count} 项数据（备份时间 ${at}），确定恢复？`))) return
  const restored = await restore(entries)
  if (restored === undefined) return
  logAudit('数据恢复', `从备份恢复 ${restored} 项数据`)
  await say('恢复完成，页面将重新加载')
  reloadPage()
}
