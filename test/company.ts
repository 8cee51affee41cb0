/** A newly registered company with its people, for roads that must hold without any demonstration rows. */
import { vi } from 'vitest'
import type { Api, BodyOf, DataOf } from '../api/contract'
import type { House, Looks } from './browser'
import { PASSWORD } from './browser'

let phones = 0
const newPhone = () => `137${String(++phones).padStart(8, '0')}`

/** Has an SMS code sent to that number, and answers it. */
export async function codeFor(house: House, phone: string) {
  await person(house, '').send('POST /auth/sendcode', { phone })
  const sent = new RegExp(`${phone}.*验证码 (\\d{6})`)
  await vi.waitUntil(() => sent.test(house.printed()), 180_000)
  return sent.exec(house.printed())![1]!
}

/** Registers a company, and answers its owner. */
export async function newCompany(house: House, ownerName = '沈海棠', industry = 'general') {
  const nobody = person(house, '')
  const phone = newPhone()
  const { token, user } = await nobody.send('POST /company/register', {
    companyName: `海棠制造${phones}厂`,
    industry,
    scale: '',
    phone,
    code: await codeFor(house, phone),
    password: PASSWORD,
    name: ownerName,
    agentCode: '',
    province: '浙江',
    city: '',
  })
  const owner = person(house, token, user.id)

  /** Gives a colleague an account. */
  async function hire(name: string, role: '管理层' | '中层' | '员工', dept = '总经办') {
    const account = newPhone()
    const { password } = await owner.send('POST /account/save', {
      u: account,
      n: name,
      r: role,
      st: '启用',
      ph: account,
      dept,
      password: '',
    })
    const device = { device_type: 'pc', device_id: account, device_name: '' } as const
    const session = await nobody.send('POST /auth/login', {
      loginType: 'password',
      account,
      password,
      ...device,
    })
    if (!('token' in session)) throw new Error(`${name} was not let in`)
    const colleague = person(house, session.token, session.user.id)
    await colleague.send('POST /auth/change-pwd', { oldPwd: password, newPwd: PASSWORD })
    return colleague
  }
  return { ...owner, hire }
}

/** Somebody who has this token. */
export function person(house: House, token: string, id = 0) {
  return {
    id,
    token,

    /**
     * Sends a request as this person, and answers its data. A refusal throws with its message. Where a figure has moved
     * since its `seen`, the person means it and sends it again. Asked whether it is what a colleague has entered, they say no.
     */
    async send<Key extends keyof Api>(key: Key, body?: BodyOf<Key>): Promise<DataOf<Key>> {
      const [method, path] = key.split(' ')
      const response = await fetch(new URL(`/api${path}`, house.address), {
        method,
        headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
        body: method === 'GET' ? undefined : JSON.stringify(body ?? {}),
      })
      const reply = await response.json()
      const { seen } = (body ?? {}) as { seen?: object }
      if (seen && reply.stands)
        return this.send(key, { ...(body as object), seen: { ...seen, ...reply.stands } } as BodyOf<Key>)
      const { twins } = (body ?? {}) as { twins?: object }
      if (reply.twin)
        return this.send(key, {
          ...(body as object),
          twins: { ...twins, [reply.twin.id]: 'other' },
        } as BodyOf<Key>)
      if (!reply.ok) throw new Error(reply.msg)
      return reply.data
    },

    /** A new device of this person, at the workbench or opened cold by a link such as "go=wms". */
    async open(link = '', looks?: Looks) {
      const page = await house.open(looks)
      await page.evaluate((token) => localStorage.setItem('ly_token', token), token)
      await page.goto(`${house.address}local.html?${link}`)
      await page.waitForSelector('#content .page, #content[data-screen] > *, dialog[open]')
      return page
    },
  }
}
