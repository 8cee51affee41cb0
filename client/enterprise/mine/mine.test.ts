/*
 * Draws the "我的" page and the page viewer into the markup of local.html and reads the resulting
 * DOM. Every request is made to fail, so what a test sees comes from the role in state, the
 * records in localStorage and the arguments it passes. The helper open() sets role and company,
 * starts the page and returns its row labels, which the role tests compare as lists. Storage, the
 * loaded profile and the markup are reset before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import page from '../../local.html?raw'
import { useScreens } from '../../shell/routing/routing'
import { type Role, state } from '../../shell/session/user'
import { vMine } from './mine'
import { vPlatWeb } from '../operator/page-viewer'
import { layOut } from '../../testing/page'

const $ = (selector: string) => document.querySelector<HTMLElement>(selector)!

useScreens({ screens: async () => ({}), afterDraw() {}, buildBars() {} })

beforeEach(() => {
  localStorage.clear()
  delete state.me
  layOut(page)
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('offline'))
})

/**
 * The default company name contains markup on purpose: the head must show it as literal text, not
 * as a bold element.
 */
function open(role: Role, company: object = { id: 9, name: '<b>青禾</b>' }) {
  state.role = role
  localStorage.ly_company = JSON.stringify(company)
  // Not awaited, because the labels are read on the next line: vMine has to draw before it waits
  // for its requests.
  void vMine()
  return [...document.querySelectorAll('.groups .row b')].map((label) => label.textContent)
}

test('each role finds its own rows', () => {
  const ofAdmins = ['管理员后台', '操作日志（安全审计）', '申请成为合作伙伴', '账号管理']
  const rows = { staff: open('staff'), manager: open('manager'), admin: open('admin') }
  // Works in one direction. A row that staff have and managers lack would not show up in
  // only(manager, staff).
  const only = (labels: (string | null)[], others: (string | null)[]) =>
    labels.filter((label) => !others.includes(label))
  expect(only(rows.manager, rows.staff)).toEqual(['车间排班表', '管理后台'])
  expect(only(rows.admin, rows.manager)).toEqual(ofAdmins)
  expect(open('admin', { id: 1, name: '平台', isPlatform: true })).not.toContain('申请成为合作伙伴')
})

test('without an answer, the head shows what was stored at sign-in', () => {
  const user = { id: 7, name: '李"小满"', avatar: '/api/files/x', phone: '', realname: '2', role: 'staff' }
  localStorage.ly_user = JSON.stringify(user)
  open('staff')
  expect($('#meHead h1').textContent!.replace(/\s+/g, ' ')).toBe('李"小满" 已实名')
  expect($('#meHead').textContent).toContain('ID 7 · 未绑定手机')
  expect($('#meHead p b').textContent).toBe('<b>青禾</b>')
  expect($('#meHead img').getAttribute('src')).toBe('/api/files/x')
})

test('one page at a time is shown over the application', () => {
  // Both calls use the layer id platWeb, so the second page must replace the first instead of
  // stacking on it.
  vPlatWeb('/factory/kit.html?1', '第一页')
  vPlatWeb('/factory/kit.html?2', '第二页')
  expect([...document.querySelectorAll('#platWeb iframe')].map((frame) => frame.getAttribute('src'))).toEqual(
    ['/factory/kit.html?2'],
  )
  $('#platWeb header button').click()
  expect($('#platWeb')).toBeNull()
})

test('a shop has the shorter page, with its own rows for those who lead it', () => {
  const shop = { id: 9, name: '小店', industry: 'shop' }
  const ofStaff = open('staff', shop)
  expect(ofStaff).toContain('企业认证')
  expect(ofStaff).not.toContain('我的排班')
  expect(open('manager', shop).filter((label) => !ofStaff.includes(label))).toEqual([
    '我的网店',
    '订单与商品',
    '平台账号',
    '智能人事',
    '巡检管理',
  ])
})
