/*
 * Runs backups and restores against the real `localStorage`, the real encryption and the dialogs
 * in the page. A test starts an operation without waiting for it, answers its questions through
 * `question`, `type` and `agree`, and then compares the storage with what it was. The vault counts
 * as locked once it has been turned on and the cipher taken away. An operation that asks something
 * goes no further until its dialog is answered, so the order of the answers matters.
 */
import { beforeEach, expect, test } from 'vitest'
import { useCipher } from '../../shell/storage/device'
import { encryptText } from '../../shell/storage/encryption'
import { SECURITY, saveSecurity } from '../../shell/session/security'
import { vaultTurnOn } from '../../shell/storage/vault'
import { openVaultFor, readEntries, restorable, restore, restoreBackup } from './backup'

/**
 * With the filter for `ly_` keys two of these five may be restored: the token and the salt belong
 * to the device, and `theme` lacks the prefix. With a filter that takes everything, `theme` makes
 * it three.
 */
const DATA = {
  'ly_cust_v2@8': '[{"n":"海纳"}]',
  ly_qp: '{"a":1}',
  ly_token: 'other',
  ly_dk_salt: 'x',
  theme: 'dark',
}

async function backupFile(data: unknown = DATA, phrase = 'four') {
  const payload = { app: 'lanyu', ver: 'v500', at: '2025-03-05T01:02:03.000Z', keys: 5, data }
  // The type stays outside the encrypted part, because a restore checks it before asking for the
  // phrase.
  return JSON.stringify({ type: 'lanyu-backup', ...(await encryptText(JSON.stringify(payload), phrase)) })
}

/** The text of the question that is open; `type` and `agree` answer it. */
async function question() {
  // Dialogs open some time after the call that leads to them, so this polls instead of looking
  // once.
  await expect.poll(() => document.querySelector('dialog[open] .lines')).toBeTruthy()
  return document.querySelector('dialog[open] .lines')!.textContent
}
function agree() {
  document.querySelector<HTMLButtonElement>('dialog[open] .btn.main')!.click()
}
async function type(text: string) {
  await question()
  document.querySelector<HTMLInputElement>('#answer')!.value = text
  agree()
}

beforeEach(() => {
  document.querySelectorAll('dialog').forEach((dialog) => dialog.remove())
  localStorage.clear()
  // `SECURITY` lives in memory, where clearing the storage does not reach it; without this a vault
  // turned on by one test would still count as on in the next.
  SECURITY.vaultEnc = false
  saveSecurity()
  useCipher(undefined)
  localStorage.setItem('ly_token', 'mine')
  localStorage.setItem('ly_cust_v2@8', '[{"n":"本机"}]')
  localStorage.setItem('ly_only_here', '1')
})

test.each([
  ['cut in half', async () => (await backupFile()).slice(0, 300), '', '备份文件格式不正确'],
  ['an export of another kind', async () => '{"_meta":{}}', '', '不是本系统导出的备份文件'],
  ['not even an object', async () => 'null', '', '不是本系统导出的备份文件'],
  ['a wrong phrase', backupFile, 'five', '口令错误或备份文件已损坏'],
  ['an empty phrase', backupFile, '', '口令错误或备份文件已损坏'],
  [
    'damaged inside',
    async () => (await backupFile()).replace(/"ct":"..../, '"ct":"AAAA'),
    'four',
    '口令错误或备份文件已损坏',
  ],
  ['without data', () => backupFile(null), 'four', '口令错误或备份文件已损坏'],
])('a backup that is %s changes nothing and says so', async (_, make, phrase, message) => {
  const before = { ...localStorage }
  const done = restoreBackup(new Blob([await make()]))
  // Files refused for their form show the message straight away; the others ask for a phrase
  // first, and only those get one typed.
  if ((await question()) === '请输入备份口令') await type(phrase)
  await expect.poll(question).toBe(message)
  agree()
  await done
  // `ly_dev_key` can be written during the run without being part of the restore, so it is taken
  // out before the comparison.
  const { ly_dev_key: _made, ...after } = { ...localStorage }
  expect(after).toEqual(before)
})

test('a restore puts back what the backup holds, and keeps the session, the keys and what only this device has', async () => {
  void restoreBackup(new Blob([await backupFile()]))
  await type('four')
  await expect.poll(question).toBe('将覆盖本机 2 项数据（备份时间 2025-03-05），确定恢复？')
  agree()
  // This last message is left unanswered, which keeps `restoreBackup` short of `reloadPage`; a
  // reload would end the test page.
  await expect.poll(question).toBe('恢复完成，页面将重新加载')
  expect({ ...localStorage }).toMatchObject({
    'ly_cust_v2@8': DATA['ly_cust_v2@8'],
    ly_qp: DATA.ly_qp,
    ly_token: 'mine',
    ly_only_here: '1',
  })
  expect(localStorage.getItem('ly_dk_salt')).toBe(null)
})

test('what the locked vault holds is neither taken nor overwritten, and the password brings both back', async () => {
  await vaultTurnOn('old')
  // The entries stay encrypted in the storage while the key is gone from memory, which is what
  // locked means here.
  useCipher(undefined)
  expect(Object.keys(readEntries(() => true))).not.toContain('ly_cust_v2@8')
  const restored = restore(restorable(DATA, () => true))
  expect(await question()).toContain('1 项数据属于数据保险箱')
  await type('old')
  // `ly_cust_v2@8`, `ly_qp` and `theme` are put back; the password typed above is what lets the
  // first be written, and it is encrypted again, as the next line checks.
  expect(await restored).toBe(3)
  expect(localStorage.getItem('ly_cust_v2@8')).toMatch(/^ENC1:/)
  expect(readEntries(() => true)).toMatchObject({ 'ly_cust_v2@8': DATA['ly_cust_v2@8'], theme: 'dark' })
})

test('a backup asks for the vault’s password first, and says what is missing without it', async () => {
  await vaultTurnOn('old')
  useCipher(undefined)
  const declined = openVaultFor(() => true)
  expect(await question()).toContain('1 项数据在数据保险箱中')
  // The button that is not the main one declines the unlocking.
  document.querySelector<HTMLButtonElement>('dialog[open] .btn:not(.main)')!.click()
  await expect.poll(question).toContain('不含其中的 1 项数据')
  agree()
  await declined
  const opened = openVaultFor(() => true)
  await type('old')
  await opened
  expect(readEntries(() => true)).toHaveProperty('ly_cust_v2@8', '[{"n":"本机"}]')
})

test('a device without room for all of it stays as it was', async () => {
  const before = { ...localStorage }
  // The small entry comes first and is written before the large one fails, so the test also proves
  // that a write already made is undone.
  const restored = restore({ 'ly_cust_v2@8': '[]', ly_big: 'x'.repeat(6_000_000) })
  expect(await question()).toContain('设备存储空间不足')
  agree()
  expect(await restored).toBe(undefined)
  expect({ ...localStorage }).toEqual(before)
})
