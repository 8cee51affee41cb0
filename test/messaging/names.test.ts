/*
 * Checks that the chat tells own messages from others' by something other than the name "我", which
 * is also how the interface could address its reader. The worker takes that name and writes from
 * one page; the administrator reads and replies on another.
 */
import { expect, test } from 'vitest'
import { openHouse, openTab, signIn } from '../browser'

const house = await openHouse()

test('a colleague who is called "我" writes under that name, not as the reader', async () => {
  const worker = await house.open()
  await signIn(worker, 'staff')
  await worker.evaluate(async () => {
    const headers = { authorization: `Bearer ${localStorage.ly_token}`, 'content-type': 'application/json' }
    const post = (path: string, body: object) =>
      fetch(`/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    // Awaited first, so that the message and the notice after it are sent under the new name.
    await post('/me/profile', { name: '我' })
    await post('/corp/msg', { ckey: 'all', content: '同意加薪' })
    await post('/notice/push', { to: '', title: '🔥 火警', body: '马上撤离', category: 'fire' })
  })

  const boss = await house.open()
  await signIn(boss, 'admin')
  await openTab(boss, '消息')
  await boss.getByText('💬 同事「我」：🔥 火警').waitFor()
  // The group moves to the top when its message arrives.
  await boss.locator('.chat-row', { hasText: '同意加薪' }).click()
  await boss.locator('.said', { hasText: '同意加薪' }).waitFor()
  await boss.fill('.chat textarea', '谁说的？')
  await boss.press('.chat textarea', 'Enter')
  await boss.locator('.said.own', { hasText: '谁说的？' }).waitFor()
  // Only the administrator's reply counts as own; the worker's message would make it two.
  expect(await boss.locator('.said.own').count()).toBe(1)
  expect(await boss.locator('.said', { hasText: '同意加薪' }).locator('.who').textContent()).toBe('我')
})
