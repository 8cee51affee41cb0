/*
 * Tests the password rules, the security score and the permission labels against the real modules.
 * All of them read the one shared SECURITY object, so a test changes its fields in place and the
 * hook puts the defaults back before the next one. The number of administrators is the exception:
 * it reaches the score through a faked request.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { SECURITY } from '../../shell/session/security'
import { passwordFaults, passwordScore } from '../accounts/passwords'
import { permissionLabel } from '../accounts/roles'
import { loadAdmins, securityScore } from './security-score'

/**
 * A copy taken before any test runs; a mere reference would change along with SECURITY and restore
 * nothing.
 */
const DEFAULTS = { ...SECURITY }
beforeEach(() => void Object.assign(SECURITY, DEFAULTS))

test.each([
  ['abc', 0],
  ['abcdef', 20],
  ['Abcdef12', 70],
  ['Abcdefgh12#x', 100],
  ['', 0],
])('the password %s scores %i', (password, score) => expect(passwordScore(password)).toBe(score))

// Each row gives a password, the settings that differ from the defaults, and the complaints in
// their expected order: length, digit, letter. With pwdMin 0 the message still asks for 8
// characters.
test.each<[string, Partial<typeof SECURITY>, string[]]>([
  ['12345678', {}, ['需包含字母']],
  ['abc', {}, ['长度至少 8 位', '需包含数字']],
  ['#!', { pwdMin: 0 }, ['长度至少 8 位', '需包含数字', '需包含字母']],
  ['abcdef', { pwdMin: 6, pwdNum: false }, []],
])('the password %s under %o is told %j', (password, rules, problems) => {
  Object.assign(SECURITY, rules)
  expect(passwordFaults(password)).toEqual(problems)
})

describe('the security score', () => {
  // The count lives in a module variable that the hook doesn't reset, so each score test loads its
  // own. The token must be stored first, because loadAdmins returns without asking when there is
  // no session.
  const withAdmins = async (admins: number) => {
    localStorage.setItem('ly_token', 'T')
    vi.stubGlobal('fetch', async () => Response.json({ ok: true, data: { admins, waiting: 0 } }))
    await loadAdmins()
    vi.unstubAllGlobals()
  }

  // The defaults with one administrator earn 4 × 20 = 80, without the two encryption checks. Both
  // of those add 15 each, and 110 is capped at 100. A fourth administrator costs 20, as does
  // dropping the digit rule: 80 − 40 = 40.
  test.each<[Partial<typeof SECURITY>, number, number]>([
    [{}, 1, 80],
    [{ chatEnc: true, vaultEnc: true }, 3, 100],
    [{ loginMax: 0, sessMin: 0 }, 1, 40],
    [{ pwdNum: false }, 4, 40],
  ])('with %o and %i administrators is %s', async (settings, admins, score) => {
    Object.assign(SECURITY, settings)
    await withAdmins(admins)
    expect(securityScore().score).toBe(score)
  })

  test('names the effective length of a lock, and too many administrators', async () => {
    // A lock of 0 minutes is not shown as 0: the text is expected to name the 10 minutes that
    // lockMinutes falls back to.
    SECURITY.lockMin = 0
    await withAdmins(4)
    const details = securityScore().checks.map(({ passed, good, bad }) => (passed ? good : bad))
    expect(details).toContain('连续 5 次失败锁定 10 分钟')
    expect(details).toContain('4 个启用中的管理员（过多，建议 ≤3）')
  })
})

test.each([
  ['*', '*'],
  ['odd.view', 'odd(看)'],
  ['odd.edit', 'odd(改)'],
  ['odd', 'odd'],
])('the permission %s reads %s', (permission, label) => expect(permissionLabel(permission)).toBe(label))
