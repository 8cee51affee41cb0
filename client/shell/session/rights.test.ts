/*
 * Plays one user whose rights change while the page stays open, and checks that a screen is drawn
 * anew by them but a half-filled form is not. The answers read `perms` at each request, and a
 * `focus` event makes `followRights` ask again. The steps build on one another, so their order
 * matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Permission } from '../../../api/modules'
import { html } from '../../kit/page'
import { answer, enter, openPage } from '../../testing/page'
import { may, state } from './user'
import { followRights } from './rights'
import { drawScreen, show } from '../routing/routing'

afterEach(() => void vi.restoreAllMocks())

/**
 * The search form must not hold up a new drawing: `UNDER_WAY` leaves out `role="search"`, whereas
 * a plain form like that of `vMatNew` blocks it.
 */
const vWms = () =>
  drawScreen(
    html`${may('wms.edit') && html`<button>入库</button>`}
      <form role="search"><input type="search" /></form>
      <p>库存</p>`,
  )
const vMatNew = () => drawScreen(html`<form><input value="铜版纸" /></form>`)
const company = { id: 9, name: '青禾包装', shortName: '', logo: '', industry: 'general', isPlatform: false }
const user = { id: 1, name: '李敏', role: 'staff', seePrice: false } as NonNullable<typeof state.me>['user']

test('an open page follows what its user may do, but no form is lost over it', async () => {
  openPage({ vWms: async () => ({ vWms }), vMatNew: async () => ({ vMatNew }) })
  enter()
  state.role = 'staff'
  // Without `cloud`, `askForRights` returns before it sends a request.
  state.auth = { u: 'limin', r: 'staff', cloud: true }
  let perms: Permission[] = ['wms.edit']
  answer({
    'GET /me': () => ({ user, company }),
    'GET /perm/my': () => ({ perms, isOwner: false, roleName: '仓管' }),
  })
  followRights()
  // Until the back end has told, a worker has what every worker may.
  await show('vWms')
  expect(document.querySelector('button')).toBeNull()

  const comeBack = () => dispatchEvent(new Event('focus'))
  comeBack()
  await expect.poll(() => document.querySelector('#content button')!.textContent).toBe('入库')

  perms = ['wms.view']
  comeBack()
  await expect.poll(() => document.querySelector('#content button')).toBeNull()

  // What it takes stands in place of a screen that is left out of the role, and the screen follows the right.
  perms = []
  comeBack()
  await expect.poll(() => document.querySelector('#content')!.textContent).toContain('「WMS 仓储」的查看权限')
  perms = ['wms.view']
  comeBack()
  await expect.poll(() => document.querySelector('#content')!.textContent).toContain('库存')

  await show('vMatNew')
  document.querySelector('input')!.value = '白卡纸'
  perms = ['wms.edit']
  comeBack()
  // Waits until the new rights have arrived. Otherwise the check below could pass merely because
  // nothing had happened yet.
  await expect.poll(() => may('wms.edit')).toBe(true)
  expect(document.querySelector('input')!.value).toBe('白卡纸')
})
