/** What the test of a screen begins with: an empty page, somebody who has signed in, and a back end that answers. */
import { vi } from 'vitest'
import type { Api, BodyOf, DataOf } from '../../api/contract'
import { device } from '../shell/storage/device'
import { reloadLists } from '../shell/storage/lists'
import { drawScreen, type ScreenTable, useScreens } from '../shell/routing/routing'

/** Lays out a page from its markup. */
export function layOut(markup: string) {
  document.body.replaceChildren(...new DOMParser().parseFromString(markup, 'text/html').body.childNodes)
}

/** A page on which these screens can be opened. */
export function openPage(screens: ScreenTable = {}) {
  layOut('<b id="ptitle"></b><div id="side"></div><div id="content"></div><nav id="bottom"></nav>')
  useScreens({ screens: async () => screens, afterDraw() {}, buildBars() {} })
}

/** Begins as the page does for somebody who has signed in. */
export function enter({ user = 1, company = 9, name = '青禾包装' } = {}) {
  device.write('ly_user', { id: user })
  device.write('ly_company', { id: company, name })
  device.set('ly_token', 't')
  reloadLists()
}

type Answers = {
  [Key in keyof Api]?: DataOf<Key> | Refusal | ((body: BodyOf<Key>) => DataOf<Key> | Refusal)
}

class Refusal {
  constructor(readonly msg: string) {}
}

/** What the back end answers when it doesn't do what it was asked for. */
export const refusal = (msg: string) => new Refusal(msg)

/** Answers each request by its key in the contract, and any other as if there were no network. Lists what was sent. */
export function answer(answers: Answers) {
  const sent: [key: string, body: unknown][] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (address, { method = 'GET', body } = {}) => {
    const key = `${method} ${String(address).replace(/^\/api|\?.*$/g, '')}`
    const given = body && JSON.parse(body as string)
    sent.push([key, given])
    if (!(key in answers)) throw new TypeError('offline')
    const known = answers[key as keyof Api] as unknown
    const data = typeof known === 'function' ? known(given) : known
    return Response.json(data instanceof Refusal ? { ok: false, msg: data.msg } : { ok: true, data })
  })
  return sent
}

/** Screens of other subsystems for `openPage`: each only draws its title. */
export function standIns(titles: Record<string, string>): ScreenTable {
  return Object.fromEntries(
    Object.entries(titles).map(([name, title]) => [name, async () => ({ [name]: () => drawScreen(title) })]),
  )
}
