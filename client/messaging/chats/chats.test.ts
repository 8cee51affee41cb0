/*
 * Runs the chats' own modules against the device's storage, with `fetch` replaced. Each test
 * begins as user 1 of company 9, with an empty store and a network that fails; a test that needs
 * answers sets them itself. Calling `enter` again stands for a reload: the lists in memory begin
 * anew, so what is read next comes from storage. Much of the work goes on after a call has
 * returned, hence the polling.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { drawAgain } from '../../kit/following'
import { device } from '../../shell/storage/device'
import { refill, reloadLists } from '../../shell/storage/lists'
import { isOpen, openByRights, show, useScreens } from '../../shell/routing/routing'
import { SECURITY } from '../../shell/session/security'
import { CHATS, loadChats, COLLEAGUES, directChat, openChat, saveChats } from './chats'
import { deliver, send } from './delivery'
import { membershipOf } from './demo-groups'
import { fetchChats } from './receiving'
import {
  contentsRestored,
  deleteMessages,
  saveMessages,
  type Message,
  MESSAGES,
  loadOlderMessages,
  openMessages,
  STORE,
} from './messages'
import { screens } from '../screens'
import '../../kit/look.css'
import '../../kit/kit.css'
import '../../shell/frame/frame.css'
import { layOut } from '../../testing/page'

/** Begins as the page does for somebody who has signed in. */
function enter(user: number, company = 9) {
  device.write('ly_user', { id: user })
  device.write('ly_company', { id: company, name: '青禾包装' })
  device.set('ly_token', 't')
  // Comes last, as the lists go over to a new owner only here. Writing `ly_company` without it
  // leaves them with the old one, which the first test relies on.
  reloadLists()
}

const said = (t: string, more: Partial<Message> = {}): Message => ({ n: '王敏', t, time: '08:00', ...more })

/**
 * Adds to the list in memory and stores just these messages, as both steps are needed for them to
 * outlast `enter`.
 */
async function write(chat: string, ...messages: Message[]) {
  ;(await openMessages(chat)).push(...messages)
  return saveMessages(chat, ...messages)
}

const texts = async (chat: string) => (await openMessages(chat)).map(({ t }) => t)

beforeEach(async () => {
  layOut('<div id="content"></div><div id="bottom"></div><div id="side"></div><i id="msgdot"></i>')
  useScreens({ screens: async () => screens, afterDraw() {}, buildBars() {} })
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('no network'))
  // The settings are shared by the tests, and one of them turns encryption on.
  SECURITY.chatEnc = false
  // Before `enter`, so that the lists begin over an empty store.
  await STORE.remove(...(await STORE.all()).keys())
  enter(1)
})

test('messages stay on the device, for their owner alone', async () => {
  await write('dm_王敏', said('早'), said('在吗'))
  enter(2)
  // A colleague on the same device sees nothing, and neither does the same user in another
  // company.
  expect(await texts('dm_王敏')).toEqual([])
  enter(1, 7)
  expect(await texts('dm_王敏')).toEqual([])
  enter(1)
  expect(await texts('dm_王敏')).toEqual(['早', '在吗'])
  // Another company has been entered, and the page is about to load again.
  device.write('ly_company', { id: 7 })
  await write('dm_王敏', said('晚'))
  enter(1, 7)
  expect(await texts('dm_王敏')).toEqual([])
  enter(1)
  // 晚 was written when `ly_company` already said 7, yet it belongs to company 9, whose lists were
  // still open.
  expect(await texts('dm_王敏')).toEqual(['早', '在吗', '晚'])
  expect(await deleteMessages('dm_王敏')).toBe(true)
  enter(1)
  // The size shows that the records themselves are gone, not just the list in memory.
  expect([await texts('dm_王敏'), (await STORE.all()).size]).toEqual([[], 0])
})

test('the latest of several saves stands, and a damaged record doesn’t stop the others', async () => {
  const messages = Array.from({ length: 120 }, (_, at) => said(`${at}`))
  await write('g', ...messages)
  messages[119]!.t = 'first'
  // Not awaited, so that this save and the next one overlap.
  void saveMessages('g', messages[119]!)
  // Moves the last message from place 119 to 118 between the two saves, so a save can't rely on
  // the place it had before.
  MESSAGES.g!.splice(118, 1)
  messages[119]!.t = 'latest'
  await saveMessages('g', messages[119]!)
  // This record held messages 50 to 99, which are therefore the ones missing below.
  await STORE.put(['9/1/g/1', 'damaged'])
  enter(1)
  await openMessages('g')
  // Each call brings in older messages, until one reports that there are no more.
  while (await loadOlderMessages('g'));
  const kept = await texts('g')
  // 50 messages before the damaged record, 18 after it and the last one, with the text of the
  // later save.
  expect(kept).toEqual(
    [...messages.slice(0, 50), ...messages.slice(100, 118), messages[119]!].map(({ t }) => t),
  )
})

test('a file is encrypted when the settings say so, and opens again after a reload', async () => {
  SECURITY.chatEnc = true
  const file = { name: '图纸.dwg', size: '6 B', blob: new Blob(['secret'], { type: 'image/x' }) }
  await write('g', said('', { file }))
  const stored = [...(await STORE.all()).values()]
  expect(stored).toContainEqual(
    expect.objectContaining({ enc: 1, iv: expect.any(Array), ct: expect.anything() }),
  )
  // A stored value may be a list of messages, hence `flat`: in none of them may the file's content
  // lie unencrypted.
  expect(stored.flat().some((each) => (each as { file?: { blob?: Blob } }).file?.blob)).toBe(false)
  enter(1)
  const [message] = await openMessages('g')
  // The messages are there before the contents of their files, so reading the blob has to wait for
  // this.
  await contentsRestored()
  expect(await message!.file!.blob!.text()).toBe('secret')
})

test('what is refused because the session has ended goes on waiting for the next one', async () => {
  const { id } = directChat('王敏', 2)
  const [list, { deliver, send }] = await Promise.all([openMessages(id), import('./delivery')])
  const asked = vi.spyOn(globalThis, 'fetch')
  asked.mockImplementation(async () => Response.json({ ok: false, msg: '登录已失效' }, { status: 401 }))
  send(CHATS[0]!, { t: '到了' })
  await deliver()
  // Still waiting and not marked as refused: a 401 concerns the session, not the message.
  expect(list).toMatchObject([{ t: '到了', waits: true }])
  expect(list[0]!.refused).toBeUndefined()
  await saveChats()

  enter(1)
  // After `enter`, which writes the old token again.
  device.set('ly_token', 'next')
  asked.mockImplementation(async () => Response.json({ ok: true, data: { id: 7, at: 1 } }))
  await loadChats()
  await deliver()
  // The same single message, now with the id from the back end, so it was neither lost nor
  // doubled.
  expect(await openMessages(id)).toMatchObject([{ t: '到了', id: 7 }])
})

test('a message that the device has no room for says so until it has arrived', async () => {
  const chat = directChat('王敏', 2)
  await openChat(chat.id)
  const { deliver, send } = await import('./delivery')
  // False is how the store reports that it has no room.
  vi.spyOn(STORE, 'put').mockResolvedValue(false)
  send(chat, { t: '到了' })
  const state = () => document.querySelector('.said .state')!.textContent
  await expect.poll(state).toContain('送达前请不要关闭页面')
  // `dispatchEvent` returns false when a listener has prevented the default, which is how a page
  // makes the browser ask before it closes.
  const leave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(leave()).toBe(false)
  vi.mocked(fetch).mockImplementation(async () => Response.json({ ok: true, data: { id: 7, at: 1 } }))
  await deliver()
  await expect.poll(state).toContain('已读 0/1')
  expect(leave()).toBe(true)
  // `STORE` is shared, so the tests that follow need its real `put` back.
  vi.mocked(STORE.put).mockRestore()
})

test('a large file on its way holds up no other chat, and a message takes the back end’s time', async () => {
  const [first, second] = [directChat('王敏', 2), directChat('何青', 3)]
  const [, list] = await Promise.all([openMessages(first.id), openMessages(second.id)])
  // 5 March, as months count from zero. Built and shown in local time, so it reads 08:05 in any
  // time zone.
  const at = new Date(2026, 2, 5, 8, 5).getTime()
  // The upload never ends, so the second message can arrive only if it doesn't wait for the first
  // chat.
  vi.mocked(fetch).mockImplementation(async (url) =>
    String(url).endsWith('/files') ? new Promise(() => {}) : Response.json({ ok: true, data: { id: 7, at } }),
  )
  send(first, { file: { name: '换版.mp4', size: '19 MB', blob: new Blob(['x']) } })
  send(second, { t: '停机！' })
  await expect.poll(() => list).toMatchObject([{ t: '停机！', id: 7, time: '08:05' }])
})

test('a busy group opens at the message that mentions the user', async () => {
  // The ids begin at 1 and the texts at 0, so the mention in message 21 is the bubble 第 20 条.
  const chat = Object.assign(directChat('王敏'), { unread: 80, atMe: 21 })
  await write(chat.id, ...Array.from({ length: 100 }, (_, at) => said(`第 ${at} 条`, { id: at + 1 })))
  await openChat(chat.id)
  await expect.poll(() => document.querySelector('.found .bubble')?.textContent).toBe('第 20 条')
  expect(chat).toMatchObject({ atMe: false, unread: 0 })
})

test('a short chat is read to its end, also from a message that mentions the user', async () => {
  const chat = Object.assign(directChat('王敏'), { unread: 2, atMe: 1 })
  await write(chat.id, said('@我 面团', { id: 1 }), said('配方', { id: 2 }))
  await openChat(chat.id)
  await expect.poll(() => document.querySelector('.found .bubble')?.textContent).toBe('@我 面团')
  // Both messages fit into the window, so the end is in view already and nothing is left to jump
  // to.
  expect(document.querySelector<HTMLElement>('.to-end')!.hidden).toBe(true)
})

test('a search leads to the message itself, however long ago it was, and one tap to the newest', async () => {
  const { id } = directChat('王敏')
  await write(id, ...Array.from({ length: 400 }, (_, at) => said(`第 ${at} 条`, { id: at + 1 })))
  await openChat(id, said('第 40 条', { id: 41 }))
  const bubbles = () => [...document.querySelectorAll('.said .bubble')].map(({ textContent }) => textContent)
  await expect.poll(() => document.querySelector('.found .bubble')?.textContent).toBe('第 40 条')
  const [log, found] = ['.log', '.found'].map((each) => document.querySelector(each)!.getBoundingClientRect())
  // The found message lies wholly within the visible part of the log, and fewer than 200 bubbles
  // are drawn although 360 messages run from it to the end.
  expect([found!.top > log!.top, found!.bottom < log!.bottom, bubbles().length < 200]).toEqual([
    true,
    true,
    true,
  ])
  document.querySelector<HTMLElement>('.to-end')!.click()
  expect(bubbles().at(-1)).toBe('第 399 条')
})

test('a draft, its field and the reader’s place survive whatever draws the window again', async () => {
  const { id } = directChat('王敏')
  await write(id, ...Array.from({ length: 80 }, (_, at) => said(`第 ${at} 条`, { id: at + 1 })))
  await openChat(id)
  const field = document.querySelector<HTMLTextAreaElement>('.chat textarea')!
  const log = document.querySelector('.log')!
  field.focus()
  field.value = '写到一半'
  // Setting `value` from code fires no event, so without this one the draft wouldn't be noticed.
  field.dispatchEvent(new InputEvent('input'))
  log.scrollTop = log.scrollHeight / 2
  // The button appears once the window has noticed the scrolling; only then is the place worth
  // remembering.
  await expect.poll(() => document.querySelector<HTMLElement>('.to-end')!.hidden).toBe(false)
  const place = log.scrollTop

  await openByRights()
  MESSAGES[id]!.push(said('又来一条'))
  drawAgain()
  await expect.poll(() => log.textContent).toContain('又来一条')
  // The same field element still has the focus, so it was kept and not drawn anew.
  expect([document.activeElement, field.value, log.scrollTop]).toEqual([field, '写到一半', place])

  // Another window of the browser has stored older chats: who writes here goes on, and takes over the rest.
  const { draft, ...others } = CHATS.find((chat) => chat.id === id)!
  expect(draft).toBe('写到一半')
  // A channel doesn't hear its own messages, but another object of the same name in this page
  // reaches the listener in `chats.ts`.
  const other = new BroadcastChannel('ly_chats')
  // Belongs to user 2 and must be ignored; if it were obeyed, it would empty the list.
  other.postMessage(['9/2', []])
  other.postMessage(['9/1', [{ ...others, draft: '写', pinned: true }]])
  // The pin is taken over, but not the draft 写, since this chat is on the screen of a page that
  // has the focus.
  await expect.poll(() => CHATS).toMatchObject([{ id, pinned: true, draft: '写到一半' }])
  other.close()

  // Also a reload, which a session that has ended asks for.
  await saveChats()
  enter(1)
  await loadChats()
  await (await screens.vChatList()).vChatList()
  await openChat(id)
  expect(document.querySelector<HTMLTextAreaElement>('.chat textarea')!.value).toBe('写到一半')
  expect(isOpen('renderChat')).toBe(true)
})

test('a group of the demonstration has its members also where an older version has stored it', async () => {
  const stored = { id: 'print', name: '印刷车间群', type: '部门', members: 4 }
  // Stored without `membership`, so the four members have to come from somewhere other than this
  // record.
  await STORE.put(['9/1', { chats: [stored], colleagues: [] }])
  enter(1)
  await loadChats()
  expect(membershipOf(CHATS[0]!).members).toHaveLength(4)
})

test('a note to oneself stays on the device and has no receipt', async () => {
  await loadChats()
  // The colleague is the user: with the user's own id `directChat` gives the chat no `ckey`.
  refill(COLLEAGUES, [{ id: 1, name: '沈海棠', pos: '' }])
  const chat = directChat('沈海棠', 1)
  const list = await openMessages(chat.id)
  send(chat, { t: '备忘' })
  await deliver()
  expect(list).toMatchObject([{ t: '备忘', readN: undefined }])
  // The network fails in this test, yet the note doesn't wait, as it has nowhere to go.
  expect(list[0]!.waits).toBeUndefined()
})

test('what was read offline stays read, what was read elsewhere mentions nobody, and a fast clock hides no answer', async () => {
  const chat = Object.assign(directChat('王敏', 2), {
    next: 5,
    unread: 2,
    atMe: true,
    ts: Date.now() + 7_200_000,
  })
  await write(chat.id, said('在吗', { id: 5 }))
  // Opening marks the chat as read up to change 5, its `next`, while the back end can't be told.
  await openChat(chat.id)
  await show('vChatList')

  // How far the back end believes the user has read: at 3 of 5 it still counts two unread
  // messages.
  let seen = 3
  const row = {
    ckey: 'dm:1-2',
    name: '王敏',
    ctype: 'direct',
    peerUid: 2,
    members: 2,
    lastUid: 2,
    lastName: '王敏',
  }
  const answers = (url: string) => {
    const { pathname, searchParams } = new URL(url, location.href)
    if (pathname.endsWith('/corp/msgs')) {
      // Never goes back. A request that names no `seen` counts as having read up to 6.
      seen = Math.max(seen, Number(searchParams.get('seen') ?? 6))
      return { me: 1, msgs: [], next: 6, more: false, seen, readers: [] }
    }
    const unread = Math.max(0, 5 - seen)
    const chats = [{ ...row, last: '好的', lastAt: Date.now(), unread, changes: 5 }]
    return pathname.endsWith('/corp/chats') ? { me: 1, chats, members: [], stamp: 's' } : undefined
  }
  vi.mocked(fetch).mockImplementation(async (url) => Response.json({ ok: true, data: answers(String(url)) }))
  await fetchChats()
  // 5 and not 6: the back end was told how far the user had read offline, not that everything was
  // read.
  expect(seen).toBe(5)
  // 好的 is shown although the chat's own `ts` lies two hours ahead of the answer, and `readTo` is
  // dropped once it has been passed on.
  expect(chat).toMatchObject({ unread: 0, last: '好的', readTo: undefined })

  // Stands for a mention that was read on another device: the back end now counts nothing unread,
  // which clears it here.
  chat.atMe = true
  await fetchChats()
  expect(chat.atMe).toBe(false)
})
