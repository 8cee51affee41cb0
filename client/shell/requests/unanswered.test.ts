/*
 * Runs `untilAnswered` in the browser against a fake back end kept in a few variables that
 * `beforeEach` resets. A test sets `line` to a fault, sends or presses a button, then sets it to
 * "works" and sets off the next try: by another press, an "online" event, an opened vault or a new
 * page's `begin`. What passes from one page to the next is what lies in localStorage, as after a
 * reload. `booked` then shows what counted, `kept` what still waits on the device, and `dialog`
 * what the user was told.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page as browser } from 'vitest/browser'
import type { Reply } from '../../../api/contract'
import { DAY, HOUR } from '../../../api/times'
import { button } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { enter, openPage } from '../../testing/page'
import { request } from './rest'
import { drawScreen, show, type ScreenName } from '../routing/routing'
import { saved, savedAfterAsking } from './service'
import { SECURITY } from '../session/security'
import { cipherOf } from '../storage/vault'
import { useCipher } from '../storage/device'
import { unsaved } from '../storage/unsaved'
import { untilAnswered } from './unanswered'

/** The back end: it carries out a request once, however often that comes, and repeats its answer. */
let answers: Map<string, Reply>
/**
 * In the order of booking: a bare quantity for "/in", and a pair such as ["/out", 5] for other
 * paths.
 */
let booked: unknown[]
/**
 * Asked only about a key that has no answer yet; undefined lets the request through.
 */
let refuse: ((body: { qty: number }) => Reply | undefined) | undefined
/** On a bad line, the request arrives and its answer doesn't; or nothing arrives. */
let line: 'works' | 'loses answers' | 'is cut'
/**
 * Not reset between tests, so that the next `openNext` also closes the last page of the test
 * before.
 */
let pages: { isOpen: boolean }[] = []

/** A page of the application. The one before it has been left. */
function openNext() {
  // Left pages keep their "online" and vault listeners. With `isOpen` false they send nothing
  // again, which would otherwise mix with the new page's tries.
  for (const each of pages) each.isOpen = false
  const page = { isOpen: true }
  pages = [page]
  const changes = untilAnswered(
    async ({ path, body }, key) => {
      // Thrown before anything is noted, so the next try under this key is the first to count. The
      // throw further down comes after the answer is stored, so there the next try only fetches
      // that answer.
      if (line === 'is cut') throw new TypeError('offline')
      const given = JSON.parse(body)
      const known = answers.get(key)
      const answer = known ?? refuse?.(given) ?? { ok: true, data: null }
      // A question comes as `ok` with data and books nothing; nor does a repeated key.
      if (!known && answer.ok && !answer.data) booked.push(path === '/in' ? given.qty : [path, given.qty])
      answers.set(key, answer)
      if (line === 'loses answers') throw new TypeError('offline')
      return answer
    },
    () => page.isOpen,
  )
  const send = (body: object, path = '/in') =>
    changes.send({ method: 'POST', path, body: JSON.stringify(body) })
  return { ...changes, send }
}

const kept = () => Object.keys(localStorage).filter((key) => key.startsWith('ly_unsent_changes'))
/**
 * Without a dialog this gives an empty text, so a poll can go on until one appears.
 */
const dialog = () => [...document.querySelectorAll('dialog')].at(-1)?.textContent!.replace(/\s+/g, ' ') ?? ''
const tap = (name: string) => browser.getByRole('button', { name, exact: true }).last().click()
/**
 * Sets off the next try at once, where the page would otherwise wait 15 seconds.
 */
const back = () => void dispatchEvent(new Event('online'))

beforeEach(() => {
  ;[answers, booked, line, refuse] = [new Map(), [], 'works', undefined]
  localStorage.clear()
  openPage({ vOther: async () => ({ vOther: () => drawScreen('') }) })
  enter()
})

test.each(['loses answers', 'is cut'] as const)(
  'what was sent while the line %s counts once, also from the next page',
  async (fault) => {
    line = fault
    const before = openNext()
    const reply = await before.send({ qty: 100 })
    expect(reply).toMatchObject({
      ok: false,
      offline: true,
      msg: expect.stringContaining('再点一次也不会重复'),
    })
    expect(before.left()).toContain('还有 1 项提交没有收到答复')
    line = 'works'
    await openNext().begin()
    // With lost answers, 100 was booked by the first page and the second only learns of it; with a
    // cut line, the second page books it. Both end at one booking.
    expect([booked, kept()]).toEqual([[100], []])
    expect(dialog()).toContain('已经成功')
    await tap('知道了')
  },
)

test('a form pressed again sends its old body, and once it was changed, tells what became of that', async () => {
  const page = openNext()
  let qty = 40
  const heard: unknown[] = []
  sheet('报工', () => [
    button('提交', async () => heard.push(await page.send({ qty, taken: heard.length }))),
    button('数量', () => qty++),
  ])
  line = 'loses answers'
  await tap('提交')
  line = 'works'
  await tap('提交')
  expect([booked, heard[1]]).toEqual([[40], { ok: true, data: null }])

  line = 'loses answers'
  await tap('提交')
  // A press of another button comes between, so the next one no longer counts as repeating the
  // lost request. That one is settled with 40 first, and 41 needs one more press.
  await tap('数量')
  line = 'works'
  await tap('提交')
  expect(heard[3]).toMatchObject({
    ok: false,
    msg: expect.stringMatching(/「报工 · 提交」已经成功。现在填写的还没有提交/),
  })
  await tap('提交')
  expect(booked).toEqual([40, 40, 41])
  await tap('关闭')
})

test('nothing overtakes a lost request on its way, and one press may send several', async () => {
  const page = openNext()
  const heard: Reply[] = []
  sheet('审批', () => [
    button('甲', async () => heard.push(await page.send({ qty: 1 }), await page.send({ qty: 2 }))),
    button('乙', async () => heard.push(await page.send({ qty: 3 }))),
  ])
  line = 'is cut'
  await tap('甲')
  await tap('乙')
  expect(heard.map((reply) => reply.msg!.includes('这一次还没有提交'))).toEqual([false, true, true])
  // Only requests of the same method and path wait for each other, so this one is tried itself and
  // may have arrived.
  expect(await page.send({ qty: 9 }, '/out')).toMatchObject({ msg: expect.stringContaining('可能已经提交') })
  line = 'works'
  await tap('乙')
  // The press first settles the lost 1 and then sends its own 3. The 2 was turned away before it
  // got a key, so it never follows.
  expect(booked).toEqual([1, 3])
  await expect.poll(dialog).toContain('「审批 · 甲」已经成功')
  await tap('知道了')
  await tap('关闭')
})

test('what one person left behind waits for them, and nobody else sends it', async () => {
  line = 'is cut'
  await openNext().send({ qty: 100 })
  line = 'works'
  // A different user or a different company is enough to change the place under which requests are
  // looked up.
  for (const other of [{ user: 2 }, { company: 8 }]) {
    enter(other)
    await openNext().begin()
  }
  expect(booked).toEqual([])
  enter()
  await openNext().begin()
  expect(booked).toEqual([100])
  await tap('知道了')
})

// 13 hours lie past the 12 after which the user is asked, and 21 days past the 20 after which a
// request is given up without a choice.
test.each([
  [13 * HOUR, '再次提交', [100]],
  [13 * HOUR, '取消', []],
  [21 * DAY, '知道了', []],
])('after %d ms the user is asked first, or has to look: %s', async (age, answer, result) => {
  line = 'is cut'
  await openNext().send({ qty: 100 })
  line = 'works'
  const now = Date.now()
  // Set only after the sending, so that the request keeps its true time and looks `age` old to the
  // next page.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now + age)
  // Not awaited yet: `begin` ends only once the dialog is answered.
  const beginning = openNext().begin()
  await expect.poll(dialog).toContain('没有收到答复')
  await tap(answer)
  await beginning
  clock.mockRestore()
  expect([booked, kept()]).toEqual([result, []])
  if (result.length) await tap('知道了')
})

test('the vault enciphers what waits, and gives it back when it opens; passwords are never kept', async () => {
  const cipher = cipherOf(new Uint8Array(32))
  SECURITY.vaultEnc = true
  useCipher(cipher)
  line = 'is cut'
  await openNext().send({ qty: 100, name: '顺达' })
  expect(localStorage.getItem(kept()[0]!)).toMatch(/^ENC1:(?!.*顺达)/)
  useCipher(undefined)
  line = 'works'
  const page = openNext()
  await page.begin()
  expect(booked).toEqual([])
  // What is sent meanwhile lies on this page alone, and who leaves it is asked.
  line = 'is cut'
  await page.send({ qty: 5 }, '/out')
  expect([unsaved.size, kept().length]).toEqual([1, 1])
  // Its user is told so, and the page waits for the answer.
  expect(page.hereAlone()).toBe(1)
  expect(page.left()).toContain('本机也没有保存')
  line = 'works'
  useCipher(cipher)
  // The request of this page was waiting first; the enciphered one joins behind it when the vault
  // opens, and they are sent in that order.
  await expect.poll(() => booked).toEqual([['/out', 5], 100])
  expect([unsaved.size, kept()]).toEqual([0, []])
  SECURITY.vaultEnc = false
  useCipher(undefined)
  await tap('知道了')
  await tap('知道了')

  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('offline'))
  await request('POST', '/auth/change-pwd', { oldPwd: 'a', newPwd: 'b' }).catch(() => {})
  expect(kept()).toEqual([])
  // Has no `catch`, unlike the password's request, so it must come back with a reply although
  // `fetch` fails.
  await request('POST', '/inv/batch/in', {})
  expect(kept()).toHaveLength(1)
})

test('a form whose answer comes late goes on by itself; who has left it is told, or asked, where they are', async () => {
  const page = openNext()
  const next = vi.fn()
  line = 'loses answers'
  expect(await saved(page.send({ qty: 1 }), { done: '已入库', next })).toBe(false)
  line = 'works'
  back()
  await expect.poll(dialog).toContain('已入库')
  expect(next).not.toHaveBeenCalled()
  await tap('知道了')
  expect(next).toHaveBeenCalledOnce()

  // A refusal that comes late is no passing word: the form stands there as if nothing had been sent.
  refuse = () => ({ ok: false, msg: '李敏 已登记' })
  line = 'is cut'
  await saved(page.send({ qty: 7 }), { next })
  line = 'works'
  back()
  await expect.poll(dialog).toContain('没有成功：李敏 已登记')
  await tap('知道了')
  expect(next).toHaveBeenCalledOnce()

  refuse = (body) =>
    'confirmed' in body && body.confirmed
      ? undefined
      : { ok: true, data: { question: '超出信用额度，仍要保存？' } }
  line = 'is cut'
  await savedAfterAsking((confirmed) => page.send({ qty: 2, confirmed }) as never, { done: '已保存', next })
  // The form's screen is left before the answer comes. The question is still asked and 2 is
  // booked, but `next` stays at its one call.
  await show('vOther' as ScreenName & 'vMine')
  line = 'works'
  back()
  await expect.poll(dialog).toContain('超出信用额度')
  await tap('确定')
  await expect.poll(dialog).toContain('已保存')
  await tap('知道了')
  expect([booked, next.mock.calls.length]).toEqual([[1, 2], 1])

  // After a reload, the same question is asked without the form.
  line = 'is cut'
  await page.send({ qty: 3 })
  line = 'works'
  // The new page has no one listening for this request, so it asks by itself and sends the old
  // body with `confirmed` added, under a new key.
  void openNext().begin()
  await expect.poll(dialog).toContain('超出信用额度')
  await tap('确定')
  await expect.poll(dialog).toContain('已经成功')
  expect(booked).toEqual([1, 2, 3])
  await tap('知道了')
})

test('whoever is asked whether a colleague has entered the same books it once, or nothing, and hears of a late question', async () => {
  const page = openNext()
  refuse = (body) =>
    'twins' in body
      ? undefined
      : { ok: false, msg: '李敏 已登记过 钢板 100 张。是同一批吗？', twin: { id: 'stock 1', same: '同一批' } }
  const next = vi.fn()
  // Stays pending while the question is open, so it is awaited only after the tap.
  const saving = saved(page.send({ qty: 1 }), { done: '已领料', next })
  await expect.poll(dialog).toContain('李敏 已登记过')
  await tap('是另外的')
  expect([await saving, booked, next.mock.calls.length]).toEqual([true, [1], 1])

  line = 'loses answers'
  void saved(page.send({ qty: 2 }), { done: '已领料', next })
  // Only a request already marked as lost is sent again on "online", so the test waits for that
  // before the line returns.
  await expect.poll(() => page.left()).toContain('1 项')
  line = 'works'
  back()
  await expect.poll(dialog).toContain('李敏 已登记过')
  await tap('是同一批')
  await expect.poll(dialog).toContain('已领料')
  await tap('知道了')
  // "The same" also sends the request again with the user's answer in it, and this back end books
  // whatever carries `twins`; hence the 2.
  expect([booked, next.mock.calls.length]).toEqual([[1, 2], 2])

  const cancelled = saved(page.send({ qty: 3 }), { done: '已领料', next })
  await expect.poll(dialog).toContain('李敏 已登记过')
  await tap('取消')
  expect([await cancelled, booked, next.mock.calls.length]).toEqual([false, [1, 2], 2])
  const told = [...document.querySelectorAll('.toast')].at(-1)!
  expect([told.textContent, told.role]).toEqual(['还没有提交', 'status'])
})
