/** Whoever has just what a screen asks for by its entry isn't refused when it opens. */
import { expect, test, vi } from 'vitest'
import { commands } from 'vitest/browser'
import type { Permission } from '../../../api/modules'
import { mayUse, permissionsFor, type Right } from '../../../api/rights'
import { screens } from '../../subsystems'
import { enter, openPage } from '../../testing/page'
import { holder, state } from '../session/user'
import { type ScreenName, show } from './routing'
import { rightFor } from './screen-rights'

/** It tells of each part whether the user may see it. */
const IN_PARTS = ['vBackup']

test('no screen is missing among the rights', async () => {
  const needs = await readNeeds()
  openPage(screens)
  enter()
  const refused = new Set<string>()
  for (const [name, load] of Object.entries(screens)) {
    const { [name]: screen } = (await load()) as Record<string, unknown>
    // One that needs a record is opened from a list that needs the same.
    if ((screen as () => unknown).length || IN_PARTS.includes(name)) continue
    const right = rightFor(name as ScreenName)
    const ways: (Permission | undefined)[] = permissionsFor(right)
    // Some ask for more where their user sees prices.
    for (const permission of ways.length ? ways : [undefined, 'erp.edit' as const]) {
      become(right, permission)
      vi.spyOn(window, 'fetch').mockImplementation(async (address, { method } = {}) => {
        for (const key of asked(String(address), method)) {
          const needed = needs.get(key) ?? 'member'
          if (!isAllowed(needed)) refused.add(`${name} asks for ${key}, which takes ${needed}`)
        }
        throw new TypeError('offline')
      })
      // Some screens wait for an answer of their user.
      await Promise.race([show(name as 'vMine'), new Promise((go) => setTimeout(go, 20))])
    }
  }
  expect([...refused]).toEqual([])
})

function become(right: Right, permission?: Permission) {
  const { role = 'staff', prices = false } =
    typeof right === 'object' ? right : { prices: right === 'prices' || right === 'everyone' }
  Object.assign(state, { role, perms: permission ? [permission] : [] })
  localStorage.setItem('ly_user', JSON.stringify({ id: 1, seePrice: prices }))
}

/** What each request and each list needs, by the table that is made from the back end's endpoints. */
async function readNeeds() {
  const table = (await commands.readFile('docs/rights.md')).split('\n')
  const at = table.find((line) => line.endsWith(' needs'))!.indexOf('needs')
  const lines = table.filter((line) => line.startsWith('/'))
  return new Map(lines.map((line) => [line.split(/ {2,}/)[0]!, line.slice(at)]))
}

/** `needed` reads like "role manager, and fin.view or erp.view". */
function isAllowed(needed: string) {
  return needed.split(', and ').every((part) => {
    if (part === 'member' || part === 'no session') return true
    const role = /^role (manager|admin)$/.exec(part)?.[1] as 'manager' | undefined
    if (role) return mayUse(holder(), { role, module: [] })
    return part.split(' or ').some((right) => mayUse(holder(), right as Right))
  })
}

/** The keys of a request in that table. One for lists has a key for each. */
function asked(address: string, method = 'GET') {
  const { pathname, searchParams } = new URL(address, location.href)
  const path = pathname.replace('/api', '')
  if (!path.startsWith('/lists')) return [`${path} ${method}`]
  const lists = path === '/lists' ? [...searchParams.keys()] : [searchParams.get('list')]
  return lists.map((list) => `/lists ${list}`)
}
