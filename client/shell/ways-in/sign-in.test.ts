/*
 * Signs in through the real card in a laid-out page, with fetch replaced by a table of answers by
 * path. Each test fills in that table, acts, and then checks the toasts, the page, the stored
 * token and the list of requests sent. The tests cover refusals and the lock, the start and
 * restoring of a session, the choice among companies, and leaving a company or signing out. The
 * modules keep their state from one test to the next, so what isn't reset before each test has to
 * be put right inside it.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import page from '../../local.html?raw'
import { device } from '../storage/device'
import { unsaved } from '../storage/unsaved'
import { countFailedSignIn, forgetFailures } from './lockout'
import { apiPost } from '../requests/rest'
import { isOpen, useScreens } from '../routing/routing'
import { switchCompany } from '../session/company-switch'
import { signOut, tryAutoLogin } from '../session/session'
import { loginByAccount } from './sign-in'
import { state } from '../session/user'
import { layOut, standIns } from '../../testing/page'

type Answer = [status: number, body: unknown]

const $ = <E extends HTMLElement = HTMLInputElement>(selector: string) => document.querySelector<E>(selector)!
const lastToast = () => [...document.querySelectorAll('.toast')].at(-1)?.textContent
let answers: Record<string, Answer>
let sent: { path: string; headers: Record<string, string>; body: unknown }[]

useScreens({ screens: async () => standIns({ vDashboard: '工作台' }), afterDraw() {}, buildBars() {} })

// The failure count lives in a module and would otherwise carry over into the next test. The
// signed-in state isn't reset here, which is why some tests clear state.auth themselves.
beforeEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
  layOut(page)
  forgetFailures()
  answers = {}
  sent = []
  vi.spyOn(window, 'fetch').mockImplementation(async (url, init) => {
    const path = String(url)
    // Noted before an answer is chosen, so a request that then fails as offline is in the list
    // too.
    sent.push({
      path,
      headers: init!.headers as Record<string, string>,
      body: init!.body && JSON.parse(init!.body as string),
    })
    // A path without an entry is refused with 404. Status 0 stands for no connection and makes
    // fetch reject.
    const [status, body] = answers[path] ?? [404, { ok: false }]
    if (!status) throw new TypeError('offline')
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
  })
})

async function signIn(answer: Answer, account = ' 13800000001 ', password = ' se cret ') {
  answers['/api/auth/login'] = answer
  $('#u').value = account
  $('#p').value = password
  await loginByAccount()
}

// The third case has needJoin but no invite, so it is handled as a plain refusal. The fourth and
// the last have bodies that aren't JSON, which leaves only the status to choose the text by: 200
// gives the password message, 502 the server one.
test.each([
  [401, {}, '❌ 账号或密码错误'],
  [200, { ok: false, msg: '账号已停用' }, '❌ 账号已停用'],
  [200, { ok: false, needJoin: true }, '❌ 账号或密码错误'],
  [200, 'no envelope', '❌ 账号或密码错误'],
  [429, {}, '❌ 请求过于频繁，请稍后再试'],
  [429, { msg: '请 10 分钟后再试' }, '❌ 请 10 分钟后再试'],
  [502, '<html>', '❌ 服务器出错，请稍后重试'],
] as const)('the answer %s %o: %s, and what was typed stays', async (status, body, text) => {
  await signIn([status, body])
  expect(lastToast()).toBe(text)
  expect([$('#u').value, $('#p').value, $('#loginBtn').ariaBusy]).toEqual([
    ' 13800000001 ',
    ' se cret ',
    null,
  ])
  // The account loses its outer spaces, but the password goes out exactly as typed, since spaces
  // may belong to it.
  expect(sent[0]!.body).toMatchObject({ account: '13800000001', password: ' se cret ' })
})

test.each([
  ['  ', 'x', '请输入登录账号或手机号'],
  ['138', '', '请输入密码'],
])('the fields "%s" and "%s" send nothing', async (account, password, text) => {
  await signIn([200, {}], account, password)
  expect([lastToast(), sent]).toEqual([text, []])
})

// Each round sends one refusal and one attempt without an answer, and only the second counts.
// Rounds 1 to 4 show the hint, and the fifth counted failure starts the lock. In round 6 the lock
// stops both attempts before anything is sent.
test('five attempts without an answer lock the card; refusals by the server do not count', async () => {
  const texts = []
  for (let i = 0; i < 6; i++) {
    await signIn([401, {}])
    await signIn([0, ''])
    texts.push(lastToast())
  }
  const hint = '❌ 账号或密码错误（连续失败 5 次将锁定 10 分钟）'
  expect(texts).toEqual([
    ...Array(4).fill(hint),
    '❌ 登录失败次数过多，账号已锁定 10 分钟',
    '❌ 登录失败次数过多，请 10 分钟后再试',
  ])
  // Moves only the clock, by the 10 minutes of the lock. Starting the lock also set the count back
  // to 0, so this failure is the first again and shows the hint.
  vi.setSystemTime(Date.now() + 600_000)
  await signIn([0, ''])
  expect(lastToast()).toBe(hint)
  vi.useRealTimers()
})

describe('with an accepted password', () => {
  const session = {
    token: 't1',
    company: { id: 9, name: '<b>青禾</b> "包装"', shortName: '' },
    user: { name: '陈国梁', role: 'leader', account: '', phone: '138' },
  }

  test('the session starts: stored, shown, in the role’s place', async () => {
    countFailedSignIn()
    await signIn([200, { ok: true, data: session }])
    expect([$('#login').hidden, $('#app').hidden, $('#ava').textContent]).toEqual([true, false, '国'])
    expect(state).toMatchObject({ user: '陈国梁', role: 'manager', auth: { u: '138', cloud: true } })
    expect(isOpen('vDashboard')).toBe(true)
    expect(localStorage.getItem('ly_token')).toBe('t1')
    expect($('#side .company').title).toBe('<b>青禾</b> "包装"')
  })

  test('a late refusal of the session before leaves the new one alone', async () => {
    device.set('ly_token', 'old')
    state.auth = undefined
    let refuse = () => {}
    const late = new Promise<Response>((go) => (refuse = () => go(new Response('{}', { status: 401 }))))
    // Serves just the next request, the one from tryAutoLogin, so that has to be called before
    // signIn.
    vi.mocked(fetch).mockReturnValueOnce(late)
    const restored = tryAutoLogin()
    await signIn([200, { ok: true, data: session }])
    refuse()
    expect(await restored).toBe(false)
    expect([localStorage.getItem('ly_token'), $('dialog')]).toEqual(['t1', null])
  })

  test('the stored session is asked for until the back end answers, however slow the line', async () => {
    vi.useFakeTimers()
    device.set('ly_token', 't1')
    state.auth = undefined
    let replies = 0
    vi.mocked(fetch).mockImplementation(async (address) => {
      if (!String(address).endsWith('/me')) return Response.json({ ok: false })
      await new Promise((go) => setTimeout(go, 9000))
      // The first request for the session fails after 9 seconds, and later ones succeed after as
      // long.
      if (!replies++) throw new TypeError('offline')
      return Response.json({ ok: true, data: session })
    })
    const restored = tryAutoLogin()
    await vi.advanceTimersByTimeAsync(8500)
    // The page goes on with the card, and says what it waits for.
    expect([await restored, $('#restoring').hidden]).toEqual([false, false])
    // Now 21.5 seconds have passed. An answer takes 9 seconds, so the successful attempt must have
    // begun by 12.5, at most 3.5 seconds after the first one failed.
    await vi.advanceTimersByTimeAsync(13_000)
    expect([$('#login').hidden, $('#restoring').hidden]).toEqual([true, true])
    vi.useRealTimers()
  })

  test('a user of several companies enters one, once, and without the session before', async () => {
    const companies = [
      { id: 8, name: '演示工厂', shortName: '', role: 'admin', isDefault: true },
      { id: 9, name: '', shortName: '', role: '', isDefault: false },
    ]
    await signIn([200, { ok: true, data: { needSelect: true, ticket: 'k', companies } }])
    const rows = [...document.querySelectorAll<HTMLElement>('#pickOv .row')]
    const lines = rows.map((row) => row.textContent!.replace(/\s+/g, ' ').trim())
    // The second company has neither name nor role, so its icon falls back to 企 and its texts are
    // empty.
    expect(lines).toEqual(['演 演示工厂 管理层 · 上次进入 ›', '企 ›'])
    answers['/api/auth/pick'] = [200, { ok: true, data: session }]
    rows[1]!.click()
    // The second click comes while the first is still being handled, and must not send another
    // pick.
    rows[1]!.click()
    await expect.poll(() => $('#pickOv')).toBe(null)
    const picks = sent.filter(({ path }) => path === '/api/auth/pick')
    expect(picks.map(({ body, headers }) => [body, headers.Authorization])).toEqual([
      [expect.objectContaining({ ticket: 'k', companyId: 9 }), undefined],
    ])
  })
})

test.each([
  ['signs out', signOut],
  ['enters another company', () => switchCompany(9)],
])('who %s is asked about what the device didn’t take', async (_, leave) => {
  const rows = {}
  unsaved.add(rows)
  const left = leave()
  await expect.poll(() => $('dialog').textContent).toContain('有内容还没有保存')
  $('dialog button').click()
  await left
  // The registry is shared by the tests; an entry left here would make the next company switch
  // stop and ask.
  unsaved.delete(rows)
  expect(sent.filter(({ path }) => /logout|switch/.test(path))).toEqual([])
})

test('a company is left only once every save has been answered', async () => {
  // Taken before the mock is replaced, or the new one would call itself without end.
  const fetched = vi.mocked(window.fetch).getMockImplementation()!
  let arrive = () => {}
  const slow = new Promise<void>((go) => (arrive = go))
  vi.mocked(window.fetch).mockImplementation(async (...request) => {
    // Called before the wait, so the save is listed as sent while its answer is still held back.
    const answer = fetched(...request)
    if (request[0] === '/api/notice/read') await slow
    return answer
  })
  answers['/api/auth/switch'] = [200, { ok: false, msg: '你不是该企业的成员' }]
  const save = () => apiPost('/notice/read', { all: 1 })
  // The second save starts only when the first is answered, so the switch has to wait for one that
  // didn't exist when it was asked for.
  void save().then(save)
  void switchCompany(9)
  // Gives a switch that doesn't wait the time to show up too early in the list.
  await new Promise((go) => setTimeout(go, 120))
  arrive()
  const order = () => sent.map(({ path }) => path).filter((path) => /read|switch/.test(path))
  await expect.poll(order).toContain('/api/auth/switch')
  expect(order()).toEqual(['/api/notice/read', '/api/notice/read', '/api/auth/switch'])
})
