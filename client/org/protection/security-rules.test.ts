import { beforeEach, describe, expect, test, vi } from 'vitest'
import { SEC } from '../../shell/security'
import { secPwdCheck, secPwdScore } from '../accounts/passwords'
import { permLabel } from '../accounts/roles'
import { loadAdmins, secScore } from './security-centre'

const DEFAULTS = { ...SEC }
beforeEach(() => void Object.assign(SEC, DEFAULTS))

test.each([
  ['abc', 0],
  ['abcdef', 20],
  ['Abcdef12', 70],
  ['Abcdefgh12#x', 100],
  ['', 0],
])('the password %s scores %i', (password, score) => expect(secPwdScore(password)).toBe(score))

test.each<[string, Partial<typeof SEC>, string[]]>([
  ['12345678', {}, ['需包含字母']],
  ['abc', {}, ['长度至少 8 位', '需包含数字']],
  ['#!', { pwdMin: 0 }, ['长度至少 8 位', '需包含数字', '需包含字母']],
  ['abcdef', { pwdMin: 6, pwdNum: false }, []],
])('the password %s under %o is told %j', (password, rules, problems) => {
  Object.assign(SEC, rules)
  expect(secPwdCheck(password)).toEqual(problems)
})

describe('the security score', () => {
  const withAdmins = async (admins: number) => {
    localStorage.setItem('ly_token', 'T')
    vi.stubGlobal('fetch', async () => Response.json({ ok: true, data: { admins, waiting: 0 } }))
    await loadAdmins()
    vi.unstubAllGlobals()
  }

  test.each<[Partial<typeof SEC>, number, number]>([
    [{}, 1, 80],
    [{ chatEnc: true, vaultEnc: true }, 3, 100],
    [{ loginMax: 0, sessMin: 0 }, 1, 40],
    [{ pwdNum: false }, 4, 40],
  ])('with %o and %i administrators is %s', async (settings, admins, score) => {
    Object.assign(SEC, settings)
    await withAdmins(admins)
    expect(secScore().sc).toBe(score)
  })

  test('names the effective length of a lock, and too many administrators', async () => {
    SEC.lockMin = 0
    await withAdmins(4)
    const details = secScore().items.map((item) => item.d)
    expect(details).toContain('连续 5 次失败锁定 10 分钟')
    expect(details).toContain('4 个启用中的管理员（过多，建议 ≤3）')
  })
})

test.each([
  ['*', '*'],
  ['odd.view', 'odd(看)'],
  ['odd.edit', 'odd(改)'],
  ['odd', 'odd'],
])('the permission %s reads %s', (permission, label) => expect(permLabel(permission)).toBe(label))
