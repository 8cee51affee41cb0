/*
 * Takes the vault through turning on, unlocking, changing its password and turning off, and checks
 * that the stored values survive. Each test starts from `STORED` in plain text with no cipher in
 * use. `stored` reads through the device and `enciphered` looks at the raw values, so together
 * they tell what can be read and how it is kept. The table at the end puts three changes through
 * the same two failures: writes that stop partway and a full device.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { device, raw, useCipher } from './device'
import { keep } from './lists'
import { SECURITY, saveSecurity } from '../session/security'
import { vaultRekey, vaultTurnOff, vaultTurnOn, vaultUnlock } from './vault'

const STORED = {
  ly_cust_v2: '[{"name":"海纳 \\"纸业\\" <集团>"}]',
  'ly_cust_v2@8': '[]',
  'ly_ctr_v1@8': '[{"no":"HT-1"}]',
  'ly_fin_v1@9': '',
}

function stored() {
  return Object.fromEntries(Object.keys(STORED).map((key) => [key, device.get(key)]))
}

function enciphered() {
  return Object.keys(STORED).filter((key) => raw(key)?.startsWith('ENC1:')).length
}

/** What a new page knows: what the device has stored, and no key. */
function reload() {
  useCipher(undefined)
  dispatchEvent(new StorageEvent('storage', { key: 'ly_sec_v1' }))
}

beforeEach(() => {
  localStorage.clear()
  SECURITY.vaultEnc = false
  saveSecurity()
  useCipher(undefined)
  for (const [key, text] of Object.entries(STORED)) localStorage.setItem(key, text)
})
afterEach(() => {
  vi.restoreAllMocks()
  // A locked list offers to unlock, and nobody answers that dialog here, so it could stay into the
  // next test.
  document.querySelectorAll('dialog').forEach((dialog) => dialog.remove())
})

test('locked data are neither shown nor overwritten, whatever the password; the right one brings them back', async () => {
  expect(await vaultTurnOn('old')).toBe('kept')
  expect([enciphered(), stored()]).toEqual([4, STORED])
  // A copy of the whole storage, so that one comparison shows that neither the wrong password nor
  // the refused calls changed anything.
  const before = { ...localStorage }
  reload()
  expect(await vaultUnlock('wrong')).toBe('bad')
  expect(Object.values(stored())).toEqual([null, null, null, null])
  expect(device.set('ly_cust_v2', '[]')).toBe('locked')
  expect(vaultTurnOff()).toBe('locked')
  expect({ ...localStorage }).toEqual(before)
  expect(await vaultUnlock('old')).toBe('ok')
  expect(stored()).toEqual(STORED)
  expect(vaultTurnOff()).toBe('kept')
  expect({ ...localStorage }).toMatchObject(STORED)
  // With all in plain text the next vault may have another password.
  expect(await vaultTurnOn('other')).toBe('kept')
})

test('what was entered while the vault was locked joins the stored rows', async () => {
  const open = keep<{ name: string }>('ly_supp_v1', { key: 'name', demo: () => [{ name: '示例' }] })
  open.unshift({ name: '甲' })
  open.save()
  await vaultTurnOn('old')
  reload()
  const list = keep<{ name: string }>('ly_supp_v1', { key: 'name', demo: () => [{ name: '示例' }] })
  // Not even the demonstration row shows, since a locked list can't tell whether rows are stored.
  expect([...list]).toEqual([])
  list.unshift({ name: '乙' })
  expect(list.save()).toBe('locked')
  // Unlocking makes the list catch up and then save, as it is still marked unsaved. 乙 is unknown
  // to the device, so it goes in front of the stored 甲 and 示例.
  await vaultUnlock('old')
  const names = ['乙', '甲', '示例']
  expect(list.map((row) => row.name)).toEqual(names)
  expect(device.read<{ name: string }[]>('ly_supp_v1', []).map((row) => row.name)).toEqual(names)
})

describe.each([
  { name: 'turning it on', change: () => vaultTurnOn('new'), passwords: ['new'], room: 2, answer: 'full' },
  {
    name: 'turning it off',
    password: 'old',
    change: vaultTurnOff,
    passwords: ['old'],
    room: 0,
    answer: 'kept',
  },
  {
    name: 'a new password',
    password: 'old',
    change: () => vaultRekey('old', 'new'),
    passwords: ['old', 'new'],
    room: 0,
    answer: 'full',
  },
])('$name', ({ password, change, passwords, room, answer }) => {
  /** Unlocks as the next sign-in would, with whichever password is in force. */
  async function signIn() {
    reload()
    const answers = []
    if (SECURITY.vaultEnc) for (const each of passwords) answers.push(await vaultUnlock(each))
    const fitting = passwords[answers.indexOf('ok')]
    // Ends on the password that fits: if 'old' opens the vault and 'new' then fails, 'old' is
    // entered again. When none fits, the index is -1 and nothing is retried.
    if (fitting) await vaultUnlock(fitting)
    return stored()
  }

  test('loses nothing when the page ends after any of its writes', async () => {
    const { setItem, removeItem } = Storage.prototype
    for (let writes = 0; writes < 12; writes++) {
      localStorage.clear()
      SECURITY.vaultEnc = false
      saveSecurity()
      for (const [key, text] of Object.entries(STORED)) localStorage.setItem(key, text)
      if (password) await vaultTurnOn(password)
      let left = writes
      // Writes and removals draw on one count, and those past it vanish without an error, as if
      // the page had ended there. With `left` at 2, the third and later ones do nothing.
      vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, text) {
        if (left-- > 0) setItem.call(this, key, text)
      })
      vi.spyOn(Storage.prototype, 'removeItem').mockImplementation(function (this: Storage, key) {
        if (left-- > 0) removeItem.call(this, key)
      })
      await change()
      vi.restoreAllMocks()
      expect(await signIn(), `after ${writes} writes`).toEqual(STORED)
      // A mixture, such as 2 of the 4 values enciphered, would mean that the change was neither
      // completed nor undone.
      expect([0, 4], `all or none, after ${writes} writes`).toContain(enciphered())
    }
  })

  test('loses nothing when the device is full, and says so', async () => {
    if (password) await vaultTurnOn(password)
    const { setItem } = Storage.prototype
    let left = room
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, text) {
      const more = text.length - (this.getItem(key)?.length ?? 0)
      // Only a write that lengthens its value uses up room; the others pass even at 0, which lets
      // turning the vault off succeed. With room for 2, the third growing write throws.
      if (more > 0 && left-- <= 0) throw new DOMException('', 'QuotaExceededError')
      setItem.call(this, key, text)
    })
    expect(await change()).toBe(answer)
    // Checked before signing in again, because the page that met the full device must still read
    // everything too.
    expect(stored()).toEqual(STORED)
    vi.restoreAllMocks()
    expect(await signIn()).toEqual(STORED)
  })
})
