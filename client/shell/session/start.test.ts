/*
 * Pins down the small pure rules that the start of a session rests on: reading the address,
 * choosing what a link may open, and naming the role, device, user and company. Most are tables of
 * input and expected result, so a new case is one more row. Only the company's name depends on
 * stored state, which its test writes first.
 */
import { expect, test } from 'vitest'
import { companyName, roleOfMember } from './user'
import { parseQuery } from '../routing/page-address'
import { avatarLetter } from '../frame/frame'
import { LINKED_SCREENS } from '../routing/linked'
import { deviceName, deviceType } from '../platform/identity'

// The later `go` wins, a second `=` ends the value, and `+` stays a plus instead of becoming a
// space.
test.each([
  ['?go=erp&embed=1', { go: 'erp', embed: '1' }],
  ['go=erp=more&&x', { go: 'erp', x: '' }],
  ['?go=a&go=%E8%AE%A2%E5%8D%95+1', { go: '订单+1' }],
])('the address %s', (query, values) => expect(parseQuery(query)).toEqual(values))

// `constructor` is there because every plain object inherits that name: a lookup by `in` would let
// it through.
test('a link opens screens of the list, and none that needs a record or acts by itself', () => {
  const names = [
    'vAccount',
    'vFlowConfig',
    'vTplManage',
    'vDocTrace',
    'vMembers',
    'doLogout',
    'constructor',
    '',
  ]
  expect(names.filter((name) => LINKED_SCREENS.has(name))).toEqual(['vAccount', 'vFlowConfig', 'vTplManage'])
})

// Case doesn't matter, and an unknown or missing role gets the least, `staff`.
test.each([
  ['OWNER', 'admin'],
  ['ceo', 'admin'],
  ['Leader', 'manager'],
  ['finance', 'staff'],
  ['', 'staff'],
  [undefined, 'staff'],
])('the server role %s works as %s', (server, role) => expect(roleOfMember(server)).toBe(role))

const WINDOWS = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko)'
// Edge and WeChat also name Chrome, and the iPad says both `Mobile` and `Mac OS X`, so the order
// of the checks decides.
test.each([
  [`${WINDOWS} Chrome/126.0 Safari/537.36 Edg/126.0`, 'pc', 'Windows · Edge'],
  [
    'Mozilla/5.0 (Linux; Android 14; M2102  K1AC Build/UKQ1; wv) Chrome/120 Mobile MicroMessenger/8',
    'phone',
    'M2102 K1AC · Android · 微信',
  ],
  ['Mozilla/5.0 (Linux; Android 13; SM-S9180) Chrome/120.0 Mobile', 'phone', 'SM-S9180 · Android · Chrome'],
  ['Mozilla/5.0 (iPad; CPU OS 17_0 like Mac OS X) Version/17.0 Mobile Safari', 'tablet', 'iOS · Safari'],
  ['something else', 'pc', '未知系统 · 浏览器'],
])('the device %s', (agent, type, name) =>
  expect([deviceType(agent), deviceName(agent)]).toEqual([type, name]),
)

test.each([
  ['陈国梁', '国'],
  ['岚峪', '岚'],
  ['李', '岚'],
  ['', '岚'],
])('the letter of %s', (name, letter) => expect(avatarLetter(name)).toBe(letter))

// A short name equal to `BRAND` counts only when the full name is empty.
test.each([
  [{ shortName: '岚峪', name: '岚峪印刷厂' }, '岚峪印刷厂'],
  [{ shortName: ' 青禾 ', name: '青禾包装' }, '青禾'],
  [{ shortName: '岚峪', name: '' }, '岚峪'],
  [{}, '当前企业'],
])('the company %o', (company, name) => {
  // Each case overwrites the same record, so none sees the company before it.
  localStorage.setItem('ly_company', JSON.stringify(company))
  expect(companyName()).toBe(name)
})
